#pragma once

#include <cstdint>
#include <string>

#include "base/log.h"
#include "platform/audio/card_mixer.h"

// Numbers of a card's lines in log lines. Recording sources have their index.
enum MixerLineId : uint32_t {
    kSpeakersLine = 4,
    kLineInLine = 4098,
    kMicrophoneLine = 4099,
    kWaveLine = 4104,
};

// A volume of a card, from 0 to 65535 whatever its steps, or a mute. It is absent until Open finds
// it. Its owner's lock guards it.
class MixerCtrl {
public:
    enum class Kind { Volume, Mute };

    MixerCtrl(tLog* log, Kind kind) : log_(log), kind_(kind) {}

    // `line` is the driver's name of it: "Mic Playback".
    int32_t Open(CardMixer& card, uint32_t lineId, const std::string& line);
    void Reset() { card_ = nullptr; }
    bool IsPresent() const { return card_ != nullptr; }

    int32_t Get(uint32_t& value) const;
    int32_t Set(uint32_t value);

    // What Get says after Set(volume).
    uint32_t Round(uint32_t volume) const { return FromCard(ToCard(volume)); }

    // Whether this control has moved since the last call, or since Open.
    bool CheckChanged(uint32_t control, uint32_t& value);

    uint32_t LineId() const { return lineId_; }
    uint32_t ControlId() const { return control_.id; }

private:
    int32_t ToCard(uint32_t value) const;
    uint32_t FromCard(int32_t value) const;

    tLog* const log_;
    const Kind kind_;
    CardMixer* card_ = nullptr;
    uint32_t lineId_ = 0;
    CardControl control_;
    uint32_t last_ = 0;
};

struct tMixerLine {
    explicit tMixerLine(tLog* log)
        : volume(log, MixerCtrl::Kind::Volume), mute(log, MixerCtrl::Kind::Mute) {}

    // False without a volume; it may have no mute.
    bool Open(CardMixer& card, uint32_t lineId, const std::string& line) {
        mute.Open(card, lineId, line);
        return volume.Open(card, lineId, line) == 0;
    }
    void Reset() {
        volume.Reset();
        mute.Reset();
    }

    MixerCtrl volume;
    MixerCtrl mute;
};
