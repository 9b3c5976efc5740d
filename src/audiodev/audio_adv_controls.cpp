/*
 * Lists the microphone's extra controls of one card and reads and sets them by their index in that
 * list. Load replaces the card and the list together, which makes indexes from before it
 * meaningless. The public methods hold lock_ throughout, and some call one another while they hold
 * it, so the lock has to be one that its owner can take again.
 */
#include "audiodev/audio_adv_controls.h"

#include <algorithm>

#include "audiodev/audio_device_params.h"
#include "audiodev/device_names.h"
#include "audiodev/mixer_labels.h"
#include "base/text.h"

namespace {

bool IsBoost(const CardControl& control) {
    return StrContainsNoCase(control.name, "boost") || StrContainsNoCase(control.name, "20db");
}

// Drivers have the boost as a switch or as a volume in steps of 10 dB. All other volumes and the
// mutes are no further switches.
bool IsMicSwitch(const CardControl& control) {
    // A name that ends like a mute still passes if it also names a boost, as "Mic Boost Capture
    // Switch" does.
    const bool isMute =
        control.name.ends_with("Playback Switch") || control.name.ends_with("Capture Switch");
    return GetLineOfLabel(control.name) == RecordingLine::Microphone &&
           (control.type == CardControl::Type::Switch
                ? !isMute || IsBoost(control)
                : control.type == CardControl::Type::Volume && IsBoost(control));
}

}  // namespace

void AudioAdvControls::Load(const std::string& card) {
    const tLockGuard guard(lock_);
    // Emptied before anything can fail: without a card the list has no entries, so the index
    // checks elsewhere also keep card_ from being used while it is null.
    controls_.clear();
    card_.reset();
    if (card.empty()) return;
    int error = 0;
    card_ = CardMixer::Open(card, {}, error);
    if (!card_) {
        LogPrintfSafe(log_, kLogWarnings, "AudioAdvCtls: can't open mixer; err=%d", error);
        return;
    }
    for (const CardControl& control : card_->Controls()) {
        // Of several controls with the same name only the first is kept.
        const bool isListed =
            std::ranges::find(controls_, control.name, &CardControl::name) != controls_.end();
        if (!IsMicSwitch(control) || isListed) continue;
        controls_.push_back(control);
        LogPrintfSafe(log_, kLogWarnings, "\t%s", control.name.c_str());
    }
    if (const auto boost = FindMicBoost()) {
        LogPrintfSafe(log_, kLogFull, "Microphone boost detected (name=%s)",
                      controls_[*boost].name.c_str());
    }
}

uint32_t AudioAdvControls::GetCount() const {
    const tLockGuard guard(lock_);
    return uint32_t(controls_.size());
}

uint32_t AudioAdvControls::GetName(uint32_t index, char* buffer, uint32_t size) const {
    const tLockGuard guard(lock_);
    if (index >= controls_.size()) return 0;
    return uint32_t(SafeStrCpyLen(buffer, controls_[index].name.c_str(), size));
}

bool AudioAdvControls::GetValue(uint32_t index, uint32_t& value) const {
    const tLockGuard guard(lock_);
    if (index >= controls_.size()) return false;
    const auto now = card_->Get(controls_[index]);
    if (!now) {
        LogPrintfSafe(log_, kLogWarnings, "AudioAdvCtls: can't get control details; err=%d",
                      kDeviceFailed);
        return false;
    }
    // Callers count from 0 whatever the card's range is: in a range from -1 to 2, the card's 1 is
    // reported as 2.
    value = uint32_t(*now - controls_[index].minimum);
    return true;
}

bool AudioAdvControls::SetValue(uint32_t index, uint32_t value) {
    const tLockGuard guard(lock_);
    if (index >= controls_.size()) return false;
    const CardControl& control = controls_[index];
    const uint32_t highest = uint32_t(control.maximum - control.minimum);
    // A value above the range sets the maximum: for a range from 0 to 3, 7 becomes 3.
    if (card_->Set(control, control.minimum + int32_t(std::min(value, highest)))) return true;
    LogPrintfSafe(log_, kLogWarnings, "AudioAdvCtls: can't set control details.; err=%d",
                  kDeviceFailed);
    return false;
}

std::optional<uint32_t> AudioAdvControls::FindMicBoost() const {
    const tLockGuard guard(lock_);
    // The first match in the card's order counts as the boost, even if there are more.
    const auto found = std::ranges::find_if(controls_, IsBoost);
    if (found == controls_.end()) return std::nullopt;
    return uint32_t(found - controls_.begin());
}

bool AudioAdvControls::IsBoostChange(uint32_t control, uint32_t& value) const {
    const tLockGuard guard(lock_);
    const auto boost = FindMicBoost();
    // The value is read only after the id has matched, so for another control the caller's
    // variable stays untouched.
    return boost && controls_[*boost].id == control && GetValue(*boost, value);
}
