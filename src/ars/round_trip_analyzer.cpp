/*
 * Smooths the round trip and raises a problem when it keeps growing or gets too long. Push gathers
 * the values; Report logs the problem and keeps it only if a long round trip was seen since the
 * last ClearBaseline.
 */
#include "ars/round_trip_analyzer.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"

namespace {

constexpr uint32_t kLimitMs = 16000;
constexpr uint32_t kRisesForProblem = 10;

uint32_t Smooth(uint32_t value, uint32_t next) {
    // The signed cast lets the value fall too: 800 with 720 gives 790. Differences under 8 change
    // nothing.
    return value + static_cast<int32_t>(next - value) / 8;
}

}  // namespace

void tRoundTripAnalyzer::Push(uint32_t roundTrip, uint32_t reserved) {
    // Capped to stay positive as a signed number, because below 0 means that none was named yet.
    const auto own = static_cast<int32_t>(std::min(reserved, 0x7FFFFFFFu));
    reserved_ = reserved_ < 0 ? own : reserved_ + (own - reserved_) / 8;

    // Compares with the mean before this value goes into it. One value that isn't higher starts
    // the count again.
    rises_ = smoothed_ != kUnknown && roundTrip > smoothed_ ? rises_ + 1 : 0;
    if (rises_ >= kRisesForProblem) problem_ = true;
    smoothed_ = smoothed_ == kUnknown ? roundTrip : Smooth(smoothed_, roundTrip);
    if (smoothed_ > kLimitMs) {
        worst_ = std::max(worst_, smoothed_);
        problem_ = true;
    }
}

void tRoundTripAnalyzer::Report(tLog* log, uint32_t participant) {
    if (!problem_) return;
    char large[48] = "", often[48] = "";
    if (worst_ != 0) SafeSprintf(large, sizeof large, ", Large value of RTT %f", worst_ * 0.125);
    if (rises_ >= kRisesForProblem) {
        SafeSprintf(often, sizeof often, ", RTT increased %u times", rises_);
    }
    problem_ = worst_ != 0;
    LogPrintfSafe(log, kLogFull, "ARS: RTT Analyzer of Participant %u detected problem%s%s%s",
                  participant, large, often,
                  problem_ ? "" : ", value is small for decision-making and is ignored");
}

void tRoundTripAnalyzer::ClearBaseline() {
    // The smoothed value stays, so the next Push still has something to compare with.
    rises_ = worst_ = 0;
}
