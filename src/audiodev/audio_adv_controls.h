#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/log.h"
#include "platform/audio/card_mixer.h"
#include "platform/lock.h"

// The further switches of the microphone in its card's mixer, its boost among them. Values are the
// card's own steps: 0 and 1 for a switch, more for a boost in steps. Any thread.
class AudioAdvControls {
public:
    explicit AudioAdvControls(tLog* log) : log_(log) {}

    // An empty card has none.
    void Load(const std::string& card);

    uint32_t GetCount() const;
    // The characters copied, at most size - 1; 0 when there is no such control.
    uint32_t GetName(uint32_t index, char* buffer, uint32_t size) const;
    bool GetValue(uint32_t index, uint32_t& value) const;
    bool SetValue(uint32_t index, uint32_t value);

    std::optional<uint32_t> FindMicBoost() const;

    // Whether `control` of the card is the boost; its value then.
    bool IsBoostChange(uint32_t control, uint32_t& value) const;

private:
    tLog* const log_;
    mutable tLock lock_{LockRank::VolumeMixers, "advanced controls"};
    std::unique_ptr<CardMixer> card_;
    std::vector<CardControl> controls_;
};
