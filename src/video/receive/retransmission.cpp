/*
 * Learns from the answers to retransmission requests how long to hold back playing for a lost
 * packet and how long to wait between requests. The hold jumps up as soon as an answer needs it,
 * within the limit, and sinks slowly through repeated calls of Relax.
 */
#include "video/receive/retransmission.h"

#include <algorithm>

namespace {

constexpr uint32_t kShortestInterval = 40;
constexpr uint32_t kMemoryMs = 3000;
constexpr uint32_t kRelaxPeriodMs = 200;
constexpr uint32_t kRelaxStep = 20;

}  // namespace

void tRetransmission::SetLimit(uint32_t ms) {
    limit_ = std::min(ms, kHighestLimit);
    useless_ = false;
    hold_ = std::min(hold_, limit_);
}

uint32_t tRetransmission::Interval() const {
    // Averages of 60 and a longest of 100 give 70 ms; 20 and 40 give 25, which is raised to 40.
    return std::max(static_cast<uint32_t>((3 * answerTime_ + longestAnswer_) / 4),
                    kShortestInterval);
}

void tRetransmission::OnAnswer(uint32_t now, std::optional<uint32_t> sinceRequest, uint32_t late) {
    if (sinceRequest) {
        useless_ = false;
        hasAnswered_ = true;
        const auto time = static_cast<float>(*sinceRequest);
        if (time >= longestAnswer_) {
            longestAnswer_ = time;
            longestAnswerAt_ = now;
            answerTime_ += (time - answerTime_) / 4;
        } else {
            // The average climbs faster than it falls, and a new longest answer above moves it by
            // a quarter: from 40, an answer of 80 makes it 50.
            answerTime_ += (time - answerTime_) / (time > answerTime_ ? 16.0f : 32.0f);
        }
    }
    if (late > longestWait_) {
        longestWait_ = late;
        if (late >= hold_) {
            hold_ = std::min(late, limit_);
            raisedAt_ = now;
        }
    }
}

void tRetransmission::OnLateAnswer(uint32_t waited) {
    hasAnswered_ = true;
    // An answer that even the longest permitted hold would have missed makes asking pointless.
    useless_ = waited >= limit_;
}

void tRetransmission::OnNoAnswer() {
    constexpr uint32_t kEnough = 3;
    // One answer, even a late one, ends this counting for good.
    if (!hasAnswered_ && ++unanswered_ >= kEnough) useless_ = true;
}

void tRetransmission::Relax(uint32_t now, bool missing) {
    if (missing) {
        relaxAt_ = now + kMemoryMs;
        if (now - raisedAt_ >= kMemoryMs) {
            // A hold of 100 with a longest wait of 60 becomes 80.
            hold_ = std::min((hold_ + longestWait_) / 2, limit_);
            longestWait_ /= 2;
            raisedAt_ = now;
        }
        if (now - longestAnswerAt_ >= kMemoryMs) {
            longestAnswer_ = (answerTime_ + longestAnswer_) / 2;
            longestAnswerAt_ = now;
        }
    } else if (hold_ > 0 && static_cast<int32_t>(now - relaxAt_) >= 0) {
        relaxAt_ = now + kRelaxPeriodMs;
        hold_ -= std::min(hold_, kRelaxStep);
        // Otherwise a shorter wait than the old longest couldn't raise the hold again.
        if (hold_ == 0) longestWait_ = 0;
    }
}

void tRetransmission::Restart() {
    hold_ /= 2;
    longestWait_ /= 2;
    answerTime_ /= 2;
    longestAnswer_ /= 2;
}
