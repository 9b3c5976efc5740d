#pragma once

#include <cstdint>
#include <optional>

#include "ars/packet_history.h"

// Tells from a receiver's reports when packets queue up on the way to it, and what the way takes.
// The queue shows long before packets are lost.
class tLineMeter {
public:
    // About the newest packet that a report names.
    struct Sample {
        uint32_t reported;  // ms, when the report came
        uint32_t sent;      // ms
        // By the receiver's clock: what queues up on the way back doesn't matter. Older receivers
        // don't tell: then by ours, late by the report's own way.
        uint32_t arrival;
        uint32_t sentBytes;  // all that was sent up to it; wraps
        uint16_t sequence;
        uint16_t lost;      // as the receiver counts
        uint32_t held = 0;  // ms, until the receiver reported it
    };

    // How many packets are lost on a full line with a short queue, and never by chance.
    struct HeavyLoss {
        uint32_t spanMs;
        uint32_t longestGapMs;  // between reports: in an outage none would come
        double share;
    };

    void Push(const Sample& sample);
    // Where packets wait so long for their turn, a line that loses some is too full.
    bool HasLongQueue() const { return GetQueue() > 150 && FindQueue() != 0; }
    bool IsFull(const HeavyLoss& loss) const;
    // Reports still come. Without packets to report on, the last one says nothing of the line now.
    bool IsCurrent(uint32_t now) const {
        constexpr int32_t kCurrentMs = 5000;
        return !samples_.IsEmpty() &&
               static_cast<int32_t>(now - samples_.Newest().reported) < kCurrentMs;
    }

    // Bit/s that let a queue drain, and once it has, those that keep it from coming back. Nothing
    // while the line isn't full. `pausedAt`: when next to nothing was sent, last.
    std::optional<uint32_t> GetFittingRate(uint32_t pausedAt);
    // For how many ms the newest packet had to wait: perhaps only by chance. 0: no longer than
    // usual.
    uint32_t GetQueue() const {
        return IsLate() ? static_cast<uint32_t>(samples_.Newest().queue) : 0;
    }
    // The line became full, and since then no report came: the way back is as full.
    bool LosesReports(uint32_t now) const;

private:
    struct Entry : Sample {
        double queue;  // ms
    };

    bool DrainsFast() const;  // as after the line only stood still
    bool IsLate() const { return !samples_.IsEmpty() && samples_.Newest().queue >= GetLimit(); }
    void Follow(const Sample& sample, uint32_t elapsed);
    uint32_t GetLimit() const;
    uint32_t GetSpan(size_t from) const {
        return samples_.Newest().arrival - samples_[from].arrival;
    }
    double GetLostShare(size_t from) const;
    uint32_t GetReceivedRate(size_t from) const;
    size_t FindHeavyLoss(const HeavyLoss& loss) const;
    size_t FindQueue() const;

    tPacketHistory<Entry, 32> samples_;
    uint32_t trip_ = 0;  // the last one, in ms: the difference of two clocks
    double extra_ = 0;   // how much longer it was than usual
    double stillExtra_ = 0;
    uint32_t stillSince_ = 0;  // it hasn't changed much
    uint16_t stillLost_ = 0;   // packets until then
    uint32_t lastInTime_ = 0;
    uint32_t answerMs_ = 0;  // from a packet to the report that names it, without a queue
    uint32_t change_ = 25;   // from one trip to the next, in the middle
    uint32_t lineRate_ = 0;  // the lowest that came through the full line; 0: it isn't full
};
