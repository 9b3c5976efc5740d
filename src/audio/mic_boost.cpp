/*
 * Apply notes the control and its old value so that Restore can put it back; once it has changed
 * something, another Apply does nothing until then.
 */
#include "audio/mic_boost.h"

void tMicBoost::Apply() {
    // A value of 2 counts as on, so a request for on leaves it alone.
    if (applied_ || !(wantOn_ || wantOff_) || !devices_.FindMicBoostControl(&kind_, &index_) ||
        !devices_.GetAdvControlValue(kind_, index_, &before_) || (before_ != 0) == wantOn_) {
        return;
    }
    applied_ = devices_.SetAdvControlValue(kind_, index_, wantOn_);
    if (applied_) {
        log_.Print(kLogFull, "Microphone boost is changed (%u:%u:%d)", kind_, index_, wantOn_);
    } else {
        log_.Print(kLogWarnings, "Failed to change microphone boost");
    }
}

void tMicBoost::Restore() {
    if (applied_) devices_.SetAdvControlValue(kind_, index_, before_);
    applied_ = false;
}
