#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "audio/audio_thread.h"
#include "audio/duplex_settings.h"
#include "audio/extio/extended_io_impl.h"
#include "audio/mic_auto_detect.h"
#include "audio/mic_boost.h"
#include "audio/playback/playback_map.h"
#include "audio/sample_path.h"
#include "audio/wizard/audio_wizard.h"
#include "audiodev/audio_interface.h"

// The audio side of the engine: owns its parts, runs its thread and chooses its devices. The
// engine's calls come from one thread at a time, under the caller's own lock, and never from a data
// callback.
//
// Locks: control, held by whoever starts or stops the devices, then state, for settings, then the
// mixer's, the processing and the audio lock, for whatever sounds. What runs on the audio thread or
// inside the processor waits only for the last.
class tSpeechEnh final : private tiAudioInterfaceSink, private tiMixerHost {
public:
    // `events` gets device events (records beginning with a tNotification); `timers` and `messages`
    // serve the tracking of devices. All three outlive this; each may be null.
    tSpeechEnh(std::shared_ptr<AudioBackend> backend, tiNotificationPost* events, tiTimers* timers,
               tMessageHub* messages, const Clock& clock = Clock::System());
    ~tSpeechEnh();  // stops the audio

    tDuplexSettings& GetDuplexSettings() { return duplex_; }
    tiExtendedIO& GetExtendedIO() { return mixer_; }
    tPlaybackMap& GetPlaySndControl() { return playback_; }
    tMicAutoDetect& GetMicAutoDetect() { return detection_; }
    tAudioWizard& GetAudioWizard() { return wizard_; }
    tAudioDataHook* GetAudioDataHook(uint32_t id);  // 1 to 5, else null

    // An internal error code, which GetErrorText knows; 0 after success.
    int32_t GetLastError() const { return log_.GetError(); }
    bool SetLogLevel(uint32_t level) { return log_.SetLevel(level); }
    void SetSampleTrace(bool on);

    // Opens the devices; a wizard or microphone search that has them ends. When it fails,
    // GetLastError says why.
    bool Start(CaptureMode microphone = CaptureMode::Required);
    // The audio goes on for players and recorders that are still registered.
    bool Stop();
    bool IsRunning() const { return wanted_; }  // also while it waits for a lost device
    int32_t GetAudioStatus();                   // not 0: a device is lost

    std::string GetInputDeviceName() { return GetName(Side::Input); }
    std::string GetOutputDeviceName() { return GetName(Side::Output); }
    // Empty: the system's default. A wizard or microphone search that runs ends.
    bool SetInputDeviceName(const std::string& name);
    bool SetOutputDeviceName(const std::string& name);
    std::vector<std::string> EnumInputDeviceNames() { return EnumNames(Side::Input); }
    std::vector<std::string> EnumOutputDeviceNames() { return EnumNames(Side::Output); }
    int32_t GetDeviceCapabilities(uint32_t& flags);  // 0 on success

    // Peaks of 16-bit samples: what is sent, and what is played.
    uint16_t GetMicLevel();
    uint16_t GetSpeakerLevel();

    // Gains run from 0 to 65535. While the wizard plays with them, these speak of what holds
    // afterwards.
    uint16_t GetMicGain() { return gainsTaken_ ? micGain_.load() : devices_.GetMicGain(); }
    void SetMicGain(uint16_t gain);
    uint16_t GetSpeakerGain() {
        return gainsTaken_ ? speakerGain_.load() : devices_.GetSpeakerGain();
    }
    void SetSpeakerGain(uint16_t gain);
    bool GetSpeakerMute() { return devices_.GetSpeakerMute(); }
    void SetSpeakerMute(bool mute);

    std::vector<uint32_t> EnumAudioInterfaceTypes();
    uint32_t GetAudioInterfaceType() { return devices_.GetInterfaceType(); }
    int32_t SetAudioInterfaceType(uint32_t type);  // 0 on success

    uint32_t GetRecordingLine();
    bool SetRecordingLine(uint32_t line);
    bool GetStereoMixMode(bool& active);
    bool SetStereoMixMode(bool on);

    // `side`: 1 input, 2 output.
    uint32_t GetAdvControlCount(uint32_t side) { return devices_.GetAdvControlCount(side); }
    bool GetAdvControlName(uint32_t side, uint32_t index, std::string& name);
    bool GetAdvControlValue(uint32_t side, uint32_t index, uint32_t& value) {
        return devices_.GetAdvControlValue(side, index, &value);
    }
    bool SetAdvControlValue(uint32_t side, uint32_t index, uint32_t value) {
        return devices_.SetAdvControlValue(side, index, value);
    }

    // While a device is lost, these three speak of what holds when it comes back.
    bool IsMicrophoneOpen();
    bool MicOpen();
    void MicClose();

    void GetMicBoost(bool& on, bool& off);
    bool SetMicBoost(bool on, bool off);  // false when both are asked

    // For the playback control's thread.
    void RunForPlayback();
    void StopAfterPlayback();

    // For the wizard and the microphone search.
    bool IsInUse();  // by anybody
    // Opens the devices for the wizard's thread, which plays with the gains and wants the sound as
    // it is. The end puts all back, also after a start that failed.
    // Once another device has taken the place of one, the gains are back already: the last three
    // are false then.
    bool StartMeasuring();
    bool TryMicGain(uint16_t gain);
    bool TrySpeakerGain(uint16_t gain);
    bool StopMeasuring();
    bool ListenTo(const std::string& inputDevice);  // for the search
    // Selects it even when it doesn't open, as a device that is lost for now.
    void PutBackInputDevice(const std::string& name);

private:
    enum class Side { Input, Output };

    int32_t OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) override;
    int32_t OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) override;
    void OnDefaultDeviceChange() override;
    void OnDeviceListChange() override;

    size_t ReadProcessed(std::span<int16_t> out, bool* speech) override {
        return path_.ReadProcessed(out, speech);
    }
    bool HasInputData() const override { return path_.HasInputData(); }
    void OnSpecialOutputs(int change) override { playback_.OnSpecialOutputs(change); }
    void OnLastEndpointGone() override { playback_.OnLastEndpointGone(); }

    // All these under the control lock.
    bool StartAudio(CaptureMode microphone);
    bool Restart();
    bool InternalStop();
    void CloseForPlayers();
    int32_t StartThread() { return StartThread(captureMode_); }
    int32_t StartThread(CaptureMode microphone);
    void StopThread();
    void StopAssistants();
    bool ReturnGains();
    bool SwitchDevice(Side side, const std::string& name);
    int32_t SelectDevice(Side side, const std::string& name);
    bool UpdateDeviceRates();

    std::string GetName(Side side);
    std::vector<std::string> EnumNames(Side side);

    const std::shared_ptr<AudioBackend> backend_;
    tLog log_;
    tLock controlLock_{LockRank::AudioControl, "audio control"};
    tLock stateLock_{LockRank::AudioState, "audio state"};
    tLock audioLock_{LockRank::Audio, "audio"};
    tExtendedIOImpl mixer_;
    AudioInterface devices_;
    tSamplePath path_;
    tDuplexSettings duplex_;
    tMicBoost boost_;
    tAudioThread thread_;
    tPlaybackMap playback_;
    tMicAutoDetect detection_;
    tAudioWizard wizard_;

    bool started_ = false;  // by the engine
    // By anybody. Without its thread a device is lost, and is opened again when it comes back.
    std::atomic<bool> wanted_{false};
    CaptureMode captureMode_ = CaptureMode::Required;
    std::atomic<bool> gainsTaken_{false};
    std::atomic<uint16_t> micGain_{0};  // while they are taken: the client's
    std::atomic<uint16_t> speakerGain_{0};
    std::atomic<uint32_t> captureRate_{0};  // sample rate codes
    std::atomic<uint32_t> playbackRate_{0};
};
