/*
 * Tells its own changes from the user's by reading the control back after writing and comparing
 * that reading later.
 */
#include "audiodev/mixer_ctl_saver.h"

#include <utility>

void MixerCtlSaver::Set(uint32_t value) {
    uint32_t current;
    if (!control_ || control_->Get(current) || current == value) return;
    if (control_->Set(value)) return;
    // With 100 at first, Set(200) then Set(300) keeps 100 as the value to restore. If the user
    // moves it to 250 in between, 250 is kept instead.
    if (!modified_ || current != lastSet_) saved_ = current;
    modified_ = true;
    // The card rounds to its steps, which must not look like the user's hand later.
    control_->Get(lastSet_);
    LogPrintfSafe(log_, kLogFull, "MixerCtrl[%u:%u]: %s changed %u (old=%u)", control_->LineId(),
                  control_->ControlId(), what_, value, current);
}

void MixerCtlSaver::Restore() {
    uint32_t current;
    // modified_ is set only after a write through control_, so control_ isn't null past the first
    // test.
    if (!std::exchange(modified_, false) || control_->Get(current) || current != lastSet_) return;
    const bool restored = control_->Set(saved_) == 0;
    LogPrintfSafe(log_, restored ? kLogFull : kLogWarnings,
                  restored ? "MixerCtrl[%u:%u]: %s restored %u (old=%u)"
                           : "MixerCtrl[%u:%u]: %s can't restore to %u (cur=%u)",
                  control_->LineId(), control_->ControlId(), what_, saved_, current);
}
