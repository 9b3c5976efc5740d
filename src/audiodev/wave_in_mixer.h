#pragma once

#include <array>
#include <string>
#include <vector>

#include "audiodev/audio_mixer.h"
#include "audiodev/mixer_device.h"
#include "platform/lock.h"

// The recording side of a sound card's own mixer: one of several sources is heard, and the volume
// is that source's. Where the card can't record its stereo mix, the sound server's monitor of the
// output device is one, which has no volume.
class tWaveInMixer final : public tInputMixer {
public:
    tWaveInMixer(tLog* log, tMessageHub* hub, AudioBackend& backend, tWaveDeviceEnum& devices,
                 tWaveDeviceEnum& outputs);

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
    bool MixesPlaybackLines() const override;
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
    std::string FindMonitor() const;
    bool RecordMonitor(bool record);
    void OpenGain();
    void LogSource(const char* what, int32_t index) const;

    tLog* const log_;
    mutable tLock lock_{LockRank::VolumeMixers, "input mixer"};
    AudioBackend& backend_;
    tWaveDeviceEnum& outputs_;
    tMixerDevice device_;
    const CardControl* choice_ = nullptr;  // null: the card has one source
    std::vector<Source> sources_;
    int32_t stereoMix_ = -1;
    bool hasMonitor_ = false;  // as the stereo mix
    bool isMonitored_ = false;
    int32_t selected_ = -1;            // whose gain it is
    std::array<int32_t, 3> lastOf_{};  // by RecordingLine: the source last selected, or -1
    tMixerLine gain_;
    uint32_t wanted_ = 0;  // the volume last set
};
