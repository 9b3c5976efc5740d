#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "audiodev/audio_device_interface.h"
#include "audiodev/wave_device_enum.h"
#include "base/log.h"

// The devices that the client has selected. No lock: each direction has one user at a time.
class tiWaveAudioDeviceInterface final : public tiAudioDeviceInterface {
public:
    tiWaveAudioDeviceInterface(tLog* log, AudioBackend& backend, tWaveDeviceEnum& inputs,
                               tWaveDeviceEnum& outputs);

    int32_t CreateDevice(Dir direction, uint32_t rate) override;
    int32_t StartDevice(Dir direction) override;
    void CloseDevice(Dir direction) override;
    bool IsDeviceOpen(Dir direction) const override { return Of(direction).isOpen; }
    int32_t Read(tWaveBuffer& buffer) override;
    int32_t Write(tWaveBuffer& buffer) override;
    int32_t GetPosition(Dir direction, uint32_t& samples) override;
    uint32_t GetExcessLatencyMs() override;

    // Whether it plays or records on the device that is selected now, or where the user has moved
    // it, or there is none to open.
    bool IsUpToDate(Dir direction) const;

    // The devices' own rates, at most 48000 Hz; kDeviceNotAvailable when one is missing.
    int32_t GetMaxKsRate(uint32_t& captureRate, uint32_t& renderRate);

private:
    struct Side {
        const char* name;  // as calls are logged
        const char* wave;
        tWaveDeviceEnum& devices;
        std::unique_ptr<PcmStream> stream;
        std::string id;  // of its device
        std::atomic<bool> isOpen{false};
    };
    Side& Of(Dir direction) { return direction == Dir::Capture ? capture_ : render_; }
    const Side& Of(Dir direction) const { return direction == Dir::Capture ? capture_ : render_; }

    tLog* const log_;
    AudioBackend& backend_;
    Side capture_;
    Side render_;
};
