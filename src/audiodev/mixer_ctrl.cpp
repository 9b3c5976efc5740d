/*
 * Finds a volume or switch on a card by name and converts between the card's steps and the range
 * from 0 to 65535. Open binds the control and takes a first reading, which CheckChanged then
 * compares with.
 */
#include "audiodev/mixer_ctrl.h"

#include <utility>

#include "audiodev/audio_device_params.h"

namespace {

constexpr uint32_t kFull = 65535;
constexpr uint32_t kMostChannels = 16;

}  // namespace

int32_t MixerCtrl::Open(CardMixer& card, uint32_t lineId, const std::string& line) {
    // Comes first, so that a failed search leaves the control absent and not bound to the former
    // card.
    Reset();
    const bool isVolume = kind_ == Kind::Volume;
    const CardControl* const found = card.Find(line + (isVolume ? " Volume" : " Switch"));
    const auto type = isVolume ? CardControl::Type::Volume : CardControl::Type::Switch;
    // Equal limits would make the range 0, by which FromCard divides.
    if (!found || found->type != type || found->minimum == found->maximum) return kDeviceNoControl;
    if (found->channels > kMostChannels) {
        LogPrintfSafe(log_, kLogWarnings, "MixerCtrl[%u:%u]: Too many channels", lineId, found->id);
        return kDeviceFailed;
    }
    card_ = &card;
    lineId_ = lineId;
    control_ = *found;
    return Get(last_);
}

int32_t MixerCtrl::Get(uint32_t& value) const {
    value = 0;
    if (!card_) return kDeviceNoControl;
    const auto now = card_->Get(control_);
    if (now) {
        value = FromCard(*now);
        return kDeviceOk;
    }
    LogPrintfSafe(log_, kLogWarnings, "MixerCtrl[%u:%u]: can't get %s; err=%d", lineId_,
                  control_.id, kind_ == Kind::Volume ? "UNSIGNED" : "BOOL", kDeviceFailed);
    return kDeviceFailed;
}

int32_t MixerCtrl::Set(uint32_t value) {
    if (!card_) return kDeviceNoControl;
    if (card_->Set(control_, ToCard(value))) return kDeviceOk;
    LogPrintfSafe(log_, kLogWarnings, "MixerCtrl[%u:%u]: can't set %s (%u); err=%d", lineId_,
                  control_.id, kind_ == Kind::Volume ? "UNSIGNED" : "BOOL", value, kDeviceFailed);
    return kDeviceFailed;
}

bool MixerCtrl::CheckChanged(uint32_t control, uint32_t& value) {
    uint32_t now;
    // The order matters: last_ is replaced only after the control matched and the reading
    // succeeded, so other messages don't swallow a change.
    if (!card_ || control != control_.id || Get(now) || std::exchange(last_, now) == now)
        return false;
    value = now;
    return true;
}

// A card's switch is on while the line is heard.
int32_t MixerCtrl::ToCard(uint32_t value) const {
    if (kind_ == Kind::Mute) return value == 0;
    // The limits are widened before subtracting, since a range from a negative minimum may not fit
    // in 32 bits.
    const uint64_t range = uint64_t(int64_t{control_.maximum} - control_.minimum);
    // Adding half the divisor rounds to the nearest step. On a card from 0 to 31, 30000 becomes
    // step 14, which FromCard reads as 29596; that is why callers compare with a reading or with
    // Round.
    return int32_t(control_.minimum + int64_t((value * range + kFull / 2) / kFull));
}

uint32_t MixerCtrl::FromCard(int32_t value) const {
    if (kind_ == Kind::Mute) return value == 0;
    const uint64_t range = uint64_t(int64_t{control_.maximum} - control_.minimum);
    return uint32_t((uint64_t(int64_t{value} - control_.minimum) * kFull + range / 2) / range);
}
