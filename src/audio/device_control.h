#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "audio/audio_thread.h"
#include "audio/duplex_settings.h"
#include "audio/extio/extended_io_impl.h"
#include "audio/mic_boost.h"
#include "audio/sample_path.h"
#include "audiodev/audio_interface.h"

// Starts, stops and switches the devices for all who need them: a call, players, the wizard and the
// microphone search. Runs the audio thread.
//
// Locks: control, held by whoever starts or stops the devices, then state, for settings, then the
// mixer's, the processing and the audio lock, for whatever sounds. What runs on the audio thread or
// inside the processor waits only for the last.
class tDeviceControl {
public:
    tDeviceControl(tLog& log, tLock& stateLock, tExtendedIOImpl& mixer, AudioInterface& devices,
                   tSamplePath& path, tDuplexSettings& duplex);

    // For a call. When it fails, the log's error says why.
    bool Start(CaptureMode microphone = CaptureMode::Required);
    // The audio goes on for players and recorders that are still registered.
    bool Stop();
    void Close();                               // also for them
    bool IsRunning() const { return wanted_; }  // also while it waits for a lost device
    // Not 0: a device is lost. Clients hear of that by events, so only tests ask.
    int32_t GetStatus();

    std::vector<std::string> EnumNames(Dir side);
    // An empty name is the system's default. When that device doesn't open, the old one comes back.
    bool SwitchDevice(Dir side, const std::string& name);
    // Selects it even when it doesn't open, as a device that is lost for now.
    void PutBackInputDevice(const std::string& name);
    void OnDeviceListChange();

    // While a device is lost, these three speak of what holds when it comes back. The engine keeps
    // the client's wish itself, so only tests ask whether the microphone is open.
    bool IsMicrophoneOpen();
    bool MicOpen();
    void MicClose();

    // Gains run from 0 to 65535. While the wizard plays with them, these speak of what holds
    // afterwards.
    uint16_t GetMicGain() { return gainsTaken_ ? micGain_.load() : devices_.GetMicGain(); }
    void SetMicGain(uint16_t gain);
    uint16_t GetSpeakerGain() {
        return gainsTaken_ ? speakerGain_.load() : devices_.GetSpeakerGain();
    }
    void SetSpeakerGain(uint16_t gain);
    void SetSpeakerMute(bool mute);
    void GetMicBoost(bool& on, bool& off);
    bool SetMicBoost(bool on, bool off);  // false when both are asked

    // For the playback control's thread.
    void RunForPlayback();
    void StopAfterPlayback();

    // By anybody. An assistant, the wizard or the microphone search, says while it runs that it
    // does.
    bool IsInUse() const { return wanted_ || mixer_.HasPlayers() || assistant_; }
    void SetAssistant(const void* assistant) { assistant_ = assistant; }
    bool IsAssistant(const void* assistant) const { return assistant_ == assistant; }
    bool HasAssistant() const { return assistant_ != nullptr; }

    // Opens the devices for the wizard's thread, which plays with the gains and wants the sound as
    // it is. The end puts all back, also after a start that failed.
    // Once another device has taken the place of one, the gains are back already: the last three
    // are false then.
    bool StartMeasuring();
    bool TryMicGain(uint16_t gain);
    bool TrySpeakerGain(uint16_t gain);
    bool StopMeasuring();

private:
    // All these under the control lock.
    bool Restart();
    bool InternalStop();
    void CloseForPlayers();
    int32_t StartThread() { return StartThread(captureMode_); }
    int32_t StartThread(CaptureMode microphone);
    void StopThread();
    bool ReturnGains();
    int32_t SelectDevice(Dir side, const std::string& name);
    bool UpdateDeviceRates();

    std::string GetName(Dir side) const {
        return side == Dir::Capture ? devices_.GetInputDeviceName()
                                    : devices_.GetOutputDeviceName();
    }

    tLog& log_;
    tLock controlLock_{LockRank::AudioControl, "audio control"};
    tLock& stateLock_;
    tExtendedIOImpl& mixer_;
    AudioInterface& devices_;
    tSamplePath& path_;
    tDuplexSettings& duplex_;
    tMicBoost boost_;
    tAudioThread thread_;

    bool started_ = false;  // by the engine
    // By anybody. Without its thread a device is lost, and is opened again when it comes back.
    std::atomic<bool> wanted_{false};
    CaptureMode captureMode_ = CaptureMode::Required;
    std::atomic<const void*> assistant_{nullptr};
    std::atomic<bool> gainsTaken_{false};
    std::atomic<uint16_t> micGain_{0};  // while they are taken: the client's
    std::atomic<uint16_t> speakerGain_{0};
    std::atomic<uint32_t> captureRate_{0};  // sample rate codes
    std::atomic<uint32_t> playbackRate_{0};
};
