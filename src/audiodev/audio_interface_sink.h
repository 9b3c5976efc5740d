#pragma once

#include <cstdint>
#include <span>

// What the device layer asks of the audio engine.
class tiAudioInterfaceSink {
public:
    virtual ~tiAudioInterfaceSink() = default;

    // On the audio thread, inside Pump, under the locks DeviceCapture and DeviceRender. A result
    // other than 0 ends this service and comes back from Pump when it is -4 or -5.
    // `reference` is what the render buffer carried that was playing when `samples` were captured.
    virtual int32_t OnCaptureData(std::span<int16_t> samples,
                                  std::span<const int16_t> reference) = 0;
    virtual int32_t OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) = 0;

    // On the notification thread, with no lock held.
    virtual void OnDefaultDeviceChange() = 0;
    virtual void OnDeviceListChange() = 0;
};
