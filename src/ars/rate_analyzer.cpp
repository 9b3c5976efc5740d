/*
 * Compares the rate that a participant reports with the rate sent to it, and notes a problem when
 * the difference is more than a threshold plus what bursts of losses explain. Begin opens a report
 * and resets the result, then Check runs for its records. Check only sets the problem, so one bad
 * record is enough.
 */
#include "ars/rate_analyzer.h"

#include <algorithm>
#include <utility>

#include "base/log.h"

namespace {

constexpr uint32_t kSettleMs = 2000;

// What a burst of losses explains: no reason to send less.
uint64_t BurstAllowance(const tArsFeedbackRecord& record, uint32_t sentRate) {
    if (!(record.flags & tArsFeedbackRecord::kBurstShare) || record.burstShare == 0) return 0;
    // A share of 64 at 1000000 bit/s allows 250000.
    const uint64_t allowance = uint64_t{record.burstShare} * sentRate / 256;
    if (!(record.flags & tArsFeedbackRecord::kBurstGrowth) || record.burstGrowth <= 16) {
        return allowance;
    }
    // At least 1, as smaller values returned above, so the division is valid. The cap keeps 20 -
    // growth from wrapping: from a burstGrowth of 36 on, nothing is allowed.
    const uint32_t growth = std::min(record.burstGrowth - 16, 20);
    return (20 - growth) * allowance / growth;
}

}  // namespace

void tRateAnalyzer::Restart(uint32_t now) {
    *this = tRateAnalyzer(now);
}

bool tRateAnalyzer::Begin(uint32_t now) {
    // On false the last result and rate stay.
    if (now - startTime_ < kSettleMs) return false;
    problem_ = false;
    received_ = 0;
    return true;
}

void tRateAnalyzer::Check(const tArsFeedbackRecord& record, uint32_t sentRate, bool video,
                          bool rising, uint32_t participant, tLog* log) {
    const uint32_t rate = record.receiveRate;
    received_ = rate;
    uint64_t allowance = 0;
    if (rate < sentRate) {
        // At 1000000 bit/s video may miss 50000, other media 100000; while the rate rises, video
        // only 45000.
        uint32_t threshold = sentRate / (video ? 20 : 10);
        if (rising) threshold = static_cast<uint32_t>(uint64_t{threshold} * 9 / 10);
        allowance = BurstAllowance(record, sentRate);
        if (sentRate - rate > threshold + allowance) {
            problem_ = true;
            LogPrintfSafe(log, kLogFull,
                          "ARS: Rate Analyzer of Participant %u detected problem in Stream: 1, PT: "
                          "%u\tDifference of Outgoing and Incoming rates: %u more than sum of "
                          "Threshold: %u and Burst Loss: %u rates",
                          participant, record.payloadType, sentRate - rate, threshold,
                          static_cast<uint32_t>(allowance));
        }
    }
    if (!std::exchange(checked_, true) && allowance != 0) ++problems_;
}
