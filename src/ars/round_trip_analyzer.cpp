#include "ars/round_trip_analyzer.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"

namespace {

constexpr uint32_t kLimitMs = 16000;
constexpr uint32_t kRisesForProblem = 10;
constexpr uint32_t kWorthActing = 800;
constexpr uint32_t kLeastDelay = 50;
constexpr uint32_t kRampMs = 1200;

uint32_t Smooth(uint32_t value, uint32_t next) {
    return value + static_cast<int32_t>(next - value) / 8;
}

}  // namespace

void tRoundTripAnalyzer::Push(uint32_t roundTrip, uint32_t reserved) {
    const auto own = static_cast<int32_t>(std::min(reserved, 0x7FFFFFFFu));
    reserved_ = reserved_ < 0 ? own : reserved_ + (own - reserved_) / 8;

    if (rampFactor_ == 0) {
        rises_ = smoothed_ != kUnknown && roundTrip > smoothed_ ? rises_ + 1 : 0;
        if (rises_ >= kRisesForProblem) problem_ = true;
    }
    smoothed_ = smoothed_ == kUnknown ? roundTrip : Smooth(smoothed_, roundTrip);
    sum_ += smoothed_;
    ++count_;
    if (smoothed_ > (rampFactor_ == 0 ? kLimitMs : critical_)) {
        worst_ = std::max(worst_, smoothed_);
        problem_ = true;
    }
}

void tRoundTripAnalyzer::CheckRamp(uint32_t now, uint32_t stream) {
    rampFactor_ = kFullRate;
    if (stream >= ramps_.size() || smoothed_ == kUnknown) return;
    Ramp& ramp = ramps_[stream];
    const uint32_t before = ramp.smoothed;
    ramp.smoothed = before == 0 ? smoothed_ : Smooth(before, smoothed_);
    if (ramp.smoothed < before) ramp.rises = 0;
    if (ramp.smoothed <= before || ramp.smoothed <= kLeastDelay) return;
    if (ramp.rises++ == 0) {
        ramp.startTime = now;
        ramp.startValue = ramp.smoothed;
    }
    const uint32_t duration = now - ramp.startTime;
    if (duration == 0 || (ramp.rises < kRisesForProblem && duration <= kRampMs)) return;

    // So much faster than the link takes them, packets are sent.
    const uint64_t grown = ramp.smoothed - ramp.startValue;
    const uint64_t excess = (duration / 2 + grown * 16) / duration;
    if (excess == 0) {
        ramp.rises = 0;
        return;
    }
    rampFactor_ = static_cast<uint32_t>(kFullRate - std::min<uint64_t>(excess, kFullRate - 1));
}

void tRoundTripAnalyzer::Report(tLog* log, uint32_t participant) {
    if (!problem_) return;
    char large[48] = "", often[48] = "";
    if (worst_ != 0) SafeSprintf(large, sizeof large, ", Large value of RTT %f", worst_ * 0.125);
    if (rises_ >= kRisesForProblem) {
        SafeSprintf(often, sizeof often, ", RTT increased %u times", rises_);
    }
    problem_ = worst_ >= kWorthActing;
    LogPrintfSafe(log, kLogFull, "ARS: RTT Analyzer of Participant %u detected problem%s%s%s",
                  participant, large, often,
                  problem_ ? "" : ", value is small for decision-making and is ignored");
}

void tRoundTripAnalyzer::ClearBaseline() {
    sum_ = 0;
    count_ = rises_ = worst_ = 0;
}

void tRoundTripAnalyzer::FixThresholds() {
    if (count_ == 0) return;
    critical_ =
        static_cast<uint32_t>(std::min<uint64_t>(sum_ * 3 / (uint64_t{count_} * 2), kLimitMs));
}
