#pragma once

#include "audiodev/endpoint_mixer_device.h"

enum class RecordingLine : uint32_t { Other = 0, Microphone = 1, LineIn = 2 };

// The system's own volume of the selected microphone. A capture device is one recording source,
// whose index is its form factor.
class tEndpointVolumeMixer final : public tEndpointMixerDevice {
public:
    tEndpointVolumeMixer(tLog* log, AudioBackend& backend, tWaveDeviceEnum& devices)
        : tEndpointMixerDevice(log, backend, devices, kDeviceNoMicrophone, "IAudioEndpointVolume") {
        Open();
    }

    // The new volume, when that is what changed.
    bool OnControlChange(uint32_t control, uint16_t& volume) const {
        return control == kVolumeControl && GetVolume(volume) == kDeviceOk;
    }

    RecordingLine GetLineType() const {
        const uint32_t form = GetFormFactor();
        return form == kFormMicrophone ? RecordingLine::Microphone
               : form == kFormLine     ? RecordingLine::LineIn
                                       : RecordingLine::Other;
    }

private:
    VolumeTarget TargetOf(const AudioDevice& device) const override { return {device.id}; }
};
