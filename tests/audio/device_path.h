/*
 * Runs the sound path of a call without hardware: the backend's blocks go through the device layer
 * to the sample path, and the mixer fetches the processed microphone from there. This object sits
 * in the middle as sink of the devices and host of the mixer, and its callbacks hand both on to
 * the path. Open has to come before any sound is expected.
 */
#pragma once

#include "audio/sample_path.h"
#include "base/rate_codes.h"
#include "platform/audio/virtual_audio.h"

// Device layer, sample path and mixer as in a call, over virtual devices on a turned clock.
class DevicePath : private tiAudioInterfaceSink, private tiMixerHost {
public:
    explicit DevicePath(const VirtualAudioSettings& settings = {}) : backend{settings, clock} {}

    // Rate codes of the devices.
    bool Open(uint32_t capture, uint32_t playback) {
        mixer.SetMicRate(ZEL_RATE_16000);
        mixer.SetDeviceRate(playback);
        path.SetDeviceRates(capture, playback, false);
        path.Open();
        path.SetListening(true);
        // Bytes in 10 ms of 16-bit mono: 48000 / 100 * 2 = 960, while 11025 gives 220, as the
        // division drops the remainder. The reference's 320 bytes are 10 ms at 16 kHz.
        const auto bytes = [](uint32_t rate) { return GetSampleRateHz(rate) / 100 * 2; };
        const tAudioDeviceParams params{.captureRate = GetSampleRateHz(capture),
                                        .renderRate = GetSampleRateHz(playback),
                                        .captureBytes = bytes(capture),
                                        .renderBytes = bytes(playback),
                                        .referenceBytes = 320};
        return devices.Open(params, CaptureMode::Required) == 0 && devices.Start() == 0;
    }
    // Before the readers of its outputs go.
    void Close() {
        devices.Close();
        mixer.Cleanup();
    }

    // Members are built in this order and destroyed in reverse: the path takes the mixer, the
    // devices and the clock, so it comes last and goes first.
    ManualClock clock;
    tLog log{"device_path.log"};
    tLock audioLock{LockRank::Audio, "audio"};
    VirtualAudio backend;
    tExtendedIOImpl mixer{log, audioLock, *this};
    AudioInterface devices{backend, *this, {.log = &log}, clock};
    tSamplePath path{log, audioLock, mixer, devices, clock};

private:
    int32_t OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) override {
        path.OnCaptureData(samples, reference);
        return 0;
    }
    int32_t OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) override {
        path.OnRenderRequest(samples, reference);
        return 0;
    }
    void OnDefaultDeviceChange() override {}
    void OnDeviceListChange() override {}
    size_t ReadProcessed(std::span<int16_t> out, bool* speech) override {
        return path.ReadProcessed(out, speech);
    }
    bool HasInputData() const override { return path.HasInputData(); }
    void OnPlayers() override {}
    void OnLastEndpointGone() override {}
};
