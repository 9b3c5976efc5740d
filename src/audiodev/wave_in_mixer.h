#pragma once

#include <string>
#include <vector>

#include "audiodev/audio_mixer.h"
#include "audiodev/mixer_device.h"
#include "platform/lock.h"

// The recording side of a sound card's own mixer: one of several sources is heard, and the volume
// is that source's.
class tWaveInMixer final : public tInputMixer {
public:
    tWaveInMixer(tLog* log, tMessageHub* hub, tWaveDeviceEnum& devices);

    int32_t Open() override;
    uint32_t GetHandle() const override;
    bool HasVolumeControl() const override;
    int32_t GetVolume(uint16_t& volume) const override;
    int32_t SetVolume(uint32_t volume) override;
    int32_t GetMute(bool& mute) const override;
    int32_t SetMute(bool mute) override;

    bool OnControlChange(uint32_t control, uint16_t& volume) override;
    int32_t GetLineIndex(RecordingLine line) const override;
    int32_t GetStereoMixIndex() const override;
    RecordingLine GetLineType(int32_t index) const override;
    bool SelectSource(int32_t index) override;
    int32_t GetSelectedSource() const override;
    void RefreshSelectedSource() override;

private:
    struct Source {
        std::string label;
        RecordingLine type;
    };

    void FindSources();
    int32_t FindStereoMix() const;
    void OpenGain();
    void LogSource(const char* what, int32_t index) const;

    tLog* const log_;
    mutable tLock lock_{LockRank::VolumeMixers, "input mixer"};
    tMixerDevice device_;
    const CardControl* choice_ = nullptr;  // null: the card has one source
    std::vector<Source> sources_;
    int32_t stereoMix_ = -1;
    int32_t selected_ = -1;  // whose gain it is
    tMixerLine gain_;
};
