#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "audio/device_control.h"
#include "audio/mic_auto_detect.h"
#include "audio/playback/playback_map.h"
#include "audio/wizard/audio_wizard.h"

// The audio side of the engine: owns the control of the devices, the way of the samples between
// them, playback, wizard and microphone search. The engine's calls come from one thread at a time,
// under the caller's own lock, and never from a data callback.
class tSpeechEnh final : private tiAudioInterfaceSink, private tiMixerHost {
public:
    // `events` gets device events (records beginning with a tNotification); `timers` and `messages`
    // serve the tracking of devices. All three outlive this; each may be null.
    tSpeechEnh(std::shared_ptr<AudioBackend> backend, tiNotificationPost* events, tiTimers* timers,
               tMessageHub* messages, uint32_t logLevel = kLogNone,
               const Clock& clock = Clock::System());
    ~tSpeechEnh();  // stops the audio

    AudioInterface& GetDevices() { return devices_; }
    tDeviceControl& GetDeviceControl() { return control_; }
    tDuplexSettings& GetDuplexSettings() { return duplex_; }
    tiExtendedIO& GetExtendedIO() { return mixer_; }
    tPlaybackMap& GetPlaySndControl() { return playback_; }
    tMicAutoDetect& GetMicAutoDetect() { return detection_; }
    tAudioWizard& GetAudioWizard() { return wizard_; }
    tAudioDataHook* GetAudioDataHook(uint32_t id);  // 1 to 5, else null

    // 0 after success, else a code of GetErrorText or of the device layer.
    int32_t GetLastError() const { return log_.GetError(); }
    bool SetLogLevel(uint32_t level) { return log_.SetLevel(level); }
    void SetSampleTrace(bool on);

    // These two as the device control's, once a wizard or microphone search that runs has ended.
    bool Start(CaptureMode microphone = CaptureMode::Required);
    bool SelectDevice(Dir side, const std::string& name);

    int32_t GetDeviceCapabilities(uint32_t& flags);  // 0 on success
    int32_t SetAudioInterfaceType(uint32_t type);    // 0 on success

    // Peaks of 16-bit samples: what is sent, and what is played.
    uint16_t GetMicLevel();
    uint16_t GetSpeakerLevel();

private:
    int32_t OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) override;
    int32_t OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) override;
    void OnDefaultDeviceChange() override;
    void OnDeviceListChange() override { control_.OnDeviceListChange(); }

    size_t ReadProcessed(std::span<int16_t> out, bool* speech) override {
        return path_.ReadProcessed(out, speech);
    }
    bool HasInputData() const override { return path_.HasInputData(); }
    void OnPlayers() override { playback_.OnPlayers(); }
    void OnLastEndpointGone() override { playback_.OnLastEndpointGone(); }

    void StopAssistants();

    const std::shared_ptr<AudioBackend> backend_;
    tLog log_;
    tLock stateLock_{LockRank::AudioState, "audio state"};
    tLock audioLock_{LockRank::Audio, "audio"};
    tExtendedIOImpl mixer_;
    AudioInterface devices_;
    tSamplePath path_;
    tDuplexSettings duplex_;
    tDeviceControl control_;
    tPlaybackMap playback_;
    tMicAutoDetect detection_;
    tAudioWizard wizard_;
};
