#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "audio/device_control.h"
#include "audio/playback/playback_record.h"
#include "audio/playback/playback_thread.h"
#include "audiodev/wave_device_enum.h"
#include "platform/thread.h"

// Plays sounds for the engine: into the speaker's mix, on a device of their own for ringing, or as
// a sequence of tones. Keeps the devices running while anybody plays into the mixer, and a moment
// longer. One thread at a time plays and breaks off. No exported function does so yet: clients play
// their sounds as streams.
class tPlaybackMap final : private tThread {
public:
    tPlaybackMap(tLog& log, tDeviceControl& control, tExtendedIOImpl& mixer, AudioBackend& backend);
    ~tPlaybackMap() override { tThread::Stop(); }

    using tThread::Start;
    using tThread::Stop;

    // The sound's handle; 0, mostly with an error in the log, when it can't be played. `rate` is a
    // sample rate code.
    struct tHow {
        bool ringing = false;  // on the ringing device
        uint32_t rate = 0;
        float gain = 1;  // for the log
    };
    uint32_t PlaySnd(const std::string& file, bool repeat, bool rawPcm, const tHow& how);
    uint32_t PlaySnd(std::unique_ptr<tAudioStreamSource> source, const tHow& how);
    // For 0: whether anything is. Only of what goes through the mixer.
    bool IsPlaying(uint32_t handle);
    // 0 ends all but the tones.
    void BreakSnd(uint32_t handle);

    std::string GetRingingDeviceName() const { return ringingDevice_.GetDeviceName(); }
    bool SetRingingDeviceName(const std::string& name) {
        return ringingDevice_.SetDeviceName(name.c_str());
    }

    // From the mixer. Any thread, under any lock.
    void OnPlayers() { wake_.Set(); }
    void OnLastEndpointGone();

private:
    void ThreadProc() override;
    void RemoveEnded();
    std::unique_ptr<PcmStream> OpenDevice(tWaveDeviceEnum& device, uint32_t hz);

    tLog& log_;
    tDeviceControl& control_;
    tExtendedIOImpl& mixer_;
    AudioBackend& backend_;
    tWaveDeviceEnum ringingDevice_;
    tWaveDeviceEnum toneDevice_;  // the system's default

    std::atomic<bool> lastEndpointGone_{false};
    Event wake_{Event::Reset::Automatic};

    uint32_t lastHandle_ = 0;
    uint32_t tones_ = 0;  // their handle
    tLock lock_{LockRank::Playback, "playback"};
    std::map<uint32_t, std::unique_ptr<tPlaybackRecord>> mixed_;
    tPlaybackThread ringing_;
};
