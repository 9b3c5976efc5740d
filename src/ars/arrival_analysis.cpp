/*
 * Each packet is placed by its sequence number relative to the newest one, which yields losses,
 * repetitions and late fills. Its change in delay since the last new timestamp then feeds a
 * running sum. Finished runs go into a ring, and its larger entries set the yardstick for the run
 * in progress. Restart drops the position and the runs but keeps the loss and repetition totals.
 */
#include "ars/arrival_analysis.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

namespace {

constexpr int32_t kLargestDistance = 63;
constexpr uint32_t kToleratedStrangers = 10;
constexpr uint32_t kFewestRuns = 5;
constexpr int32_t kSteepRamp = 40;  // tenths of the typical run

}  // namespace

bool tArrivalAnalysis::OnPacket(uint32_t arrival, uint32_t timestamp, uint16_t sequence) {
    if (!started_) {
        Restart(arrival, timestamp, sequence);
        return false;
    }
    // The cast to 16 bits carries the distance across a wrap: 2 after 65534 gives 4, so three
    // packets count as lost.
    const int32_t distance = static_cast<int16_t>(sequence - sequence_);
    bool news = distance > 1;
    if (std::abs(distance) > kLargestDistance) {
        // Strangers must come in a row, as a packet within range clears the count; the eleventh
        // restarts the analysis from itself.
        if (++strangers_ > kToleratedStrangers) Restart(arrival, timestamp, sequence);
        return news;
    }
    strangers_ = 0;
    if (distance < 1) {
        OnLate(static_cast<uint32_t>(-distance));
        return false;
    }
    sequence_ = sequence;
    received_ = received_ << distance | 1;
    lost_ += static_cast<uint32_t>(distance - 1);
    // Of packets in sequence that share a timestamp, only the first is measured.
    if (timestamp != timestamp_) {
        const auto change = static_cast<int32_t>((arrival - arrival_) - (timestamp - timestamp_));
        if (change >= -largestJump_ && change <= largestJump_) news |= OnDelayChange(change);
        arrival_ = arrival;
        timestamp_ = timestamp;
    }
    return news;
}

void tArrivalAnalysis::Restart(uint32_t arrival, uint32_t timestamp, uint16_t sequence) {
    started_ = true;
    arrival_ = arrival;
    timestamp_ = timestamp;
    sequence_ = sequence;
    received_ = 1;
    strangers_ = 0;
    runSum_ = 0;
    runLength_ = runCount_ = ramp_ = 0;
}

void tArrivalAnalysis::OnLate(uint32_t age) {
    const uint64_t bit = uint64_t{1} << age;
    if (received_ & bit) {
        ++duplicates_;
    } else {
        received_ |= bit;
        if (lost_ != 0) --lost_;
    }
}

bool tArrivalAnalysis::OnDelayChange(int32_t change) {
    if (change <= 0) {
        // An unchanged delay neither ends the run nor lengthens it.
        if (change < 0 && runLength_ != 0) {
            runs_[runCount_++ % runs_.size()] = runSum_;
            runSum_ = 0;
            runLength_ = 0;
        }
        if (runLength_ == 0) ramp_ = 0;
        return false;
    }
    runSum_ = static_cast<int32_t>(std::min<int64_t>(int64_t{runSum_} + change, largestJump_));
    ++runLength_;
    const int32_t typical = TypicalRun();
    // A run of 400 against a typical 100 gives 40, just enough to report. While the typical run is
    // unknown, the ratio stays 0.
    const int32_t ratio = typical ? static_cast<int32_t>(int64_t{runSum_} * 10 / typical) : 0;
    ramp_ = static_cast<uint32_t>(std::min<uint64_t>(uint64_t(ratio) * runLength_, 0xFFFF));
    return ratio >= kSteepRamp;
}

int32_t tArrivalAnalysis::TypicalRun() const {
    const uint32_t count = std::min<uint32_t>(runCount_, runs_.size());
    if (count < kFewestRuns) return 0;
    std::array<int32_t, kFewestRuns> largest;
    std::partial_sort_copy(runs_.begin(), runs_.begin() + count, largest.begin(), largest.end(),
                           std::greater<>());
    // One outlier may go.
    int64_t sum = 0;
    // Index 0, the largest, is skipped: 900, 100, 90, 80 and 70 give (340 + 2) / 4 = 85.
    for (uint32_t i = 1; i < kFewestRuns; ++i) sum += largest[i];
    return static_cast<int32_t>((sum + 2) / 4);
}
