/*
 * Keeps the listeners of one picture source and calls them one after another under lock_: on a new
 * format or rate, for each picture, and at the end. Since calls and removals use the same lock,
 * RemoveListener waits for a call in progress on another thread.
 */
#include "video/frame_source.h"

#include <algorithm>

// The derived producer is already destroyed when listeners hear of the end from here.
tFrameSourceImpl::~tFrameSourceImpl() {
    RemoveAllListeners();
}

bool tFrameSourceImpl::AddListener(tiFrameListener* listener) {
    if (!listener) return false;
    const tLockGuard guard(lock_);
    // Adding a listener twice succeeds without a second entry or a second report.
    if (std::ranges::find(listeners_, listener) != listeners_.end()) return true;
    listener->OnFrameSourceParamsChanged(
        tiFrameListener::kFormatChanged | tiFrameListener::kRateChanged, params_);
    listeners_.push_back(listener);
    count_ = static_cast<uint32_t>(listeners_.size());
    return true;
}

bool tFrameSourceImpl::RemoveListener(tiFrameListener* listener) {
    const tLockGuard guard(lock_);
    std::erase(listeners_, listener);
    count_ = static_cast<uint32_t>(listeners_.size());
    return true;
}

float tFrameSourceImpl::GetFrameRate() {
    const tLockGuard guard(lock_);
    // The denominator starts as 0; taken as 1 it gives a rate of 0 for a source that has set none
    // yet.
    return static_cast<float>(params_.rateNumerator) /
           static_cast<float>(std::max(params_.rateDenominator, 1u));
}

void tFrameSourceImpl::SetFrameRate(uint32_t numerator, uint32_t denominator) {
    const tLockGuard guard(lock_);
    params_.rateNumerator = numerator;
    params_.rateDenominator = denominator;
    NotifyParams(tiFrameListener::kRateChanged);
}

void tFrameSourceImpl::SetImageFormat(const tImageFormat& format) {
    const tLockGuard guard(lock_);
    params_.format = format;
    NotifyParams(tiFrameListener::kFormatChanged);
}

void tFrameSourceImpl::NotifyParams(uint32_t changed) {
    for (tiFrameListener* const listener : listeners_) {
        listener->OnFrameSourceParamsChanged(changed, params_);
    }
}

void tFrameSourceImpl::NotifyFrameReady(const tSourceFrame& frame) {
    const tLockGuard guard(lock_);
    for (tiFrameListener* const listener : listeners_) listener->OnFrameReady(frame);
}

void tFrameSourceImpl::RemoveAllListeners() {
    const tLockGuard guard(lock_);
    // The list is emptied first, so a RemoveListener from within OnFrameSourceClosed doesn't
    // change the one being walked.
    const std::vector<tiFrameListener*> listeners = std::move(listeners_);
    listeners_.clear();
    count_ = 0;
    for (tiFrameListener* const listener : listeners) listener->OnFrameSourceClosed();
    params_ = {};
}
