#pragma once

#include <cstdint>

#include "audiodev/audio_mixer.h"
#include "base/log.h"
#include "platform/thread.h"

// Keeps the gains at hand while the devices run: the client never waits for the sound system, and
// what the user moves in the system's own controls shows up within 50 ms. Any thread.
class tGainThread final : private tThread {
public:
    tGainThread(tLog* log, tInputMixer& input, tOutputMixer& output);
    ~tGainThread() override;

    uint16_t GetMicGain() { return uint16_t(Get(mic_)); }
    uint16_t GetSpeakerGain() { return uint16_t(Get(speaker_)); }
    bool GetSpeakerMute() { return Get(mute_) != 0; }
    void SetMicGain(uint32_t gain) { Set(mic_, gain & 0xFFFF); }
    void SetSpeakerGain(uint32_t gain) { Set(speaker_, gain & 0xFFFF); }
    void SetSpeakerMute(bool mute) { Set(mute_, mute); }

    void Start();
    void Stop();
    void Enable(bool enable);  // pauses it while a device is exchanged

private:
    // One gain with its way into the mixer.
    struct Gain {
        enum class Kind { Mic, Speaker, Mute } kind;
        uint32_t value = 0;
        bool pending = false;  // the mixer doesn't have it yet
    };

    uint32_t Get(Gain& gain);
    void Set(Gain& gain, uint32_t value);
    void ReadMixer(const Gain& gain, uint32_t& value);  // which stays when there is none
    void WriteMixer(const Gain& gain, uint32_t value);
    void Follow(Gain& gain);
    void RefreshSource();
    void ThreadProc() override;

    tLog* const log_;
    tInputMixer& input_;
    tOutputMixer& output_;
    tLock control_{LockRank::GainThreadControl, "gain thread"};
    bool started_ = false;
    bool enabled_ = true;

    tLock values_{LockRank::GainValues, "gain values"};
    bool cached_ = false;  // the thread cares for the values
    uint32_t sourceRefreshed_ = 0;
    Gain mic_{Gain::Kind::Mic};
    Gain speaker_{Gain::Kind::Speaker};
    Gain mute_{Gain::Kind::Mute};
};
