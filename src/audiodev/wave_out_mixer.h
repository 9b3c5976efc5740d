#pragma once

#include "audiodev/audio_mixer.h"
#include "audiodev/mixer_device.h"
#include "platform/lock.h"

// The playing side of a sound card's own mixer. Two volumes follow each other, one for what
// programs play ("wave") and one for all that is heard ("master"); a card may lack either.
class tWaveOutMixer final : public tOutputMixer {
public:
    tWaveOutMixer(tLog* log, tMessageHub* hub, tWaveDeviceEnum& devices);

    int32_t Open() override;
    uint32_t GetHandle() const override;
    bool HasVolumeControl() const override;
    int32_t GetVolume(uint16_t& volume) const override;
    int32_t SetVolume(uint32_t volume) override;
    int32_t GetMute(bool& mute) const override;
    int32_t SetMute(bool mute) override;
    void LevelVolumes(uint16_t known) override;
    Change OnControlChange(uint32_t control, uint32_t& value) override;
    tMixerLine* GetPlaybackLine(RecordingLine line) override;

private:
    mutable tLock lock_{LockRank::VolumeMixers, "output mixer"};
    tMixerDevice device_;
    tMixerLine master_;
    tMixerLine wave_;
    tMixerLine microphone_;
    tMixerLine lineIn_;
};
