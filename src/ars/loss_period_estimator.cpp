/*
 * Splits the packets that arrive into periods, each a good stretch followed by a burst of losses,
 * and sums them up for statistics and estimates. OnPacket drops late packets and hands the others
 * to OnGap or OnNext, depending on whether sequence numbers are missing before them. A single loss
 * waits in pending_ until another loss makes it part of a burst, or enough packets in order make
 * it part of the good stretch. Closed periods stay in a ring behind the open one, and Sum walks
 * them from the oldest on for both getters. Nothing here locks, so calls must not overlap.
 */
#include "ars/loss_period_estimator.h"

#include <algorithm>

namespace {

constexpr uint32_t kPacketsAfterLoss = 16;  // that make a period good again
constexpr uint32_t kLongBurstMs = 2000;     // not by chance: the link has no room

double Share(uint32_t part, uint32_t whole) {
    return whole ? double(part) / whole : 0.0;
}

// The cap makes the result fit one byte: 3 of 4 gives 192, but 4 of 4 gives 255 instead of 256.
uint32_t In256(uint32_t part, uint32_t whole) {
    return whole ? static_cast<uint32_t>(std::min<uint64_t>(uint64_t{part} * 256 / whole, 255)) : 0;
}

}  // namespace

void tLossPeriodEstimator::Stretch::Add(const Stretch& other) {
    packets += other.packets;
    losses += other.losses;
    time += other.time;
}

const tLossPeriodEstimator::Period& tLossPeriodEstimator::Back(uint32_t periods) const {
    // 0 is the open period. The subtraction may wrap below zero, which comes out right only
    // because the ring's size is a power of two: head 1 and 3 back give slot 6 of 8.
    return periods_[(head_ - periods) % periods_.size()];
}

void tLossPeriodEstimator::OnPacket(uint32_t timestamp, uint32_t arrival, uint16_t sequence) {
    // The cast to 16 bits carries the count over the wrap: from 65534 to 1 the distance is 3.
    const uint16_t distance = sequence - sequence_;
    if (started_) {
        // Leaving here keeps a late packet counted as lost, because the gap was booked when a
        // newer one came.
        if (distance == 0 || distance > 0x7FFF) return;  // repeated or late
        const uint32_t elapsed = arrival - arrival_;
        // Packets of one frame can share a timestamp, and the division below needs a difference.
        if (timestamp != timestamp_) {
            timeRatio_ =
                static_cast<float>((double(elapsed) / (timestamp - timestamp_) + timeRatio_) * 0.5);
        }
        if (distance > 1) {
            OnGap(distance, distance - 1u, elapsed);
            // Each new gap moves this on, so the count of packets in order starts again.
            lossSequence_ = sequence;
        } else {
            OnNext(elapsed, sequence);
        }
    }
    started_ = true;
    arrival_ = arrival;
    timestamp_ = timestamp;
    sequence_ = sequence;
}

void tLossPeriodEstimator::OnGap(uint32_t distance, uint32_t lost, uint32_t elapsed) {
    Period& period = Head();
    // A second loss before the stream was good again proves a burst: what waited, with the packets
    // received in between, belongs to it.
    if (!good_) {
        period.burst.Add(pending_);
        period.burst.Add({distance, lost, elapsed});
        period.hasBurst = true;
        pending_ = {};
        return;
    }
    good_ = false;
    // Divides the time between the received packet and the lost ones. With sequences 10 and 13 and
    // 900 elapsed, the good stretch gets one packet and 300, the loss two packets and 600.
    const uint32_t perPacket = elapsed / distance;
    period.good.Add({1, 0, perPacket});
    const Stretch loss{lost, lost, elapsed - perPacket};
    if (lost < 2) {
        pending_ = loss;
    } else {
        period.burst.Add(loss);
        period.hasBurst = true;
    }
}

void tLossPeriodEstimator::OnNext(uint32_t elapsed, uint16_t sequence) {
    pending_.Add({1, 0, elapsed});
    if (!good_) {
        // With the last gap ending at 100, packet 115 still waits and 116 makes the stream good.
        if (static_cast<uint16_t>(sequence - lossSequence_) < kPacketsAfterLoss) return;
        // The ring must move before pending_ is added below, so that the packets since the last
        // loss open the new period. Without a burst the period goes on, and the single loss counts
        // as a loss of its good stretch.
        if (Head().hasBurst) {
            ++completed_;
            // One slot is taken by the open period, so at most 7 complete ones are kept.
            complete_ = std::min<uint32_t>(complete_ + 1, periods_.size() - 1);
            head_ = (head_ + 1) % periods_.size();
            Head() = {};
        }
        good_ = true;
    }
    Head().good.Add(pending_);
    pending_ = {};
}

void tLossPeriodEstimator::AddBurst(const Period& period, uint32_t previousBurst, Totals& totals) {
    totals.time += period.burst.time;
    totals.burst.Add(period.burst);
    totals.shortestBurst = std::min(totals.shortestBurst, period.burst.time);
    totals.longestBurst = std::max(totals.longestBurst, period.burst.time);
    // Adding the previous burst only now keeps the newest out of the sum, so that it can be
    // compared with the earlier ones.
    totals.earlierBursts += totals.lastBurst;
    totals.lastBurst = period.burst.time;
    if (previousBurst != 0) {
        // From the start of one burst to the start of the next. The oldest kept period has no
        // known burst before it and gives no interval.
        const uint32_t interval = previousBurst + period.good.time;
        totals.shortestInterval = std::min(totals.shortestInterval, interval);
        totals.longestInterval = std::max(totals.longestInterval, interval);
    }
}

tLossPeriodEstimator::Totals tLossPeriodEstimator::Sum() const {
    Totals totals;
    uint32_t previousBurst = 0;
    for (uint32_t age = complete_; age > 0; --age) {
        const Period& period = Back(age);
        totals.time += period.good.time;
        totals.good.Add(period.good);
        AddBurst(period, previousBurst, totals);
        previousBurst = period.burst.time;
    }
    // The open period lasts until the next packet, one packet's time from now.
    Stretch open = Back(0).good;
    open.Add(pending_);
    // 10 packets in 900 become 11 in 990.
    if (open.packets != 0) open.time += open.time / open.packets;
    ++open.packets;
    totals.time += open.time;
    totals.good.Add(open);
    totals.bursts = complete_;
    if (Back(0).hasBurst) {
        AddBurst(Back(0), previousBurst, totals);
        ++totals.bursts;
    }
    // With fewer than two bursts no interval was measured. The mean stands in, so both distances
    // to it come out as 0.
    if (totals.longestInterval == 0) {
        totals.shortestInterval = totals.longestInterval =
            totals.time / std::max(totals.bursts, 1u);
    }
    return totals;
}

tLossPeriodEstimator::Statistics tLossPeriodEstimator::GetStatistics() const {
    if (!started_) return {};
    const Totals totals = Sum();
    const auto toMs = [this](uint32_t time) {
        // Needs 64 bits: at 90000 Hz, 48 s times 1000 is already too much for 32.
        return static_cast<uint32_t>(uint64_t{time} * 1000 / clockRate_);
    };
    Statistics out;
    out.bursts = completed_ + (Back(0).hasBurst ? 1 : 0);
    out.burstLoss = In256(totals.burst.losses, totals.burst.packets);
    out.gapLoss = In256(totals.good.losses, totals.good.packets);
    const uint32_t interval = totals.time / std::max(totals.bursts, 1u);
    out.interval = toMs(interval);
    // The lengths below divide by the number of bursts, and their extremes still hold their start
    // values.
    if (totals.bursts == 0) return out;

    const auto distance = [&](uint32_t time, uint32_t mean) {
        return toMs(std::max(time, mean) - std::min(time, mean));
    };
    const uint32_t length = totals.burst.time / totals.bursts;
    out.shortestInterval = distance(totals.shortestInterval, interval);
    out.longestInterval = distance(totals.longestInterval, interval);
    out.length = toMs(length);
    out.shortestLength = distance(totals.shortestBurst, length);
    out.longestLength = distance(totals.longestBurst, length);
    return out;
}

bool tLossPeriodEstimator::GetEstimates(uint32_t window, Estimates& estimates) const {
    estimates = {};
    if (!started_ || complete_ == 0) return false;
    const Period& head = Back(0);
    Stretch burst = Back(1).burst;
    Stretch good = head.good;
    // A burst in the open period is the newest one, and only what came after it counts as good
    // since.
    if (head.hasBurst) {
        burst = head.burst;
        good = pending_;
        const uint32_t packets = head.good.packets + pending_.packets + head.burst.packets;
        if (packets != 0) {
            good.time += (head.good.time + head.burst.time + pending_.time) / packets;
        }
        ++good.packets;
    }
    const uint32_t span = window * (clockRate_ / 1000);
    // The burst has left the receive rate's window, so it explains nothing of that rate now: both
    // estimates stay 0.
    if (good.time >= span + burst.time) return true;
    const double burstLoss = Share(burst.losses, burst.packets);
    const double goodLoss = Share(good.losses, good.packets);
    if (burstLoss == 0 || goodLoss > burstLoss) return true;
    // If half the packets of a burst of 18000 are lost, none outside it, and the span is 90000,
    // then 0.5 * 18000 * 256 / 90000 gives 25.
    estimates.share =
        static_cast<uint8_t>(std::min((burstLoss - goodLoss) * burst.time * 256 / span, 255.0));
    // Stays at 255 while there are too few bursts to compare, or when the last one, in media time,
    // is a long one.
    estimates.growth = 255;
    if (complete_ < 2) return true;

    const Totals totals = Sum();
    const uint32_t mean = totals.earlierBursts / (complete_ - 1);
    if (mean == 0 || totals.lastBurst <= mean || !(timeRatio_ > 0)) {
        estimates.growth = 0;
    } else if (totals.lastBurst / timeRatio_ < double(kLongBurstMs) * clockRate_ / 1000) {
        // In quarters of the mean: a last burst of 9000 after a mean of 3000 gives 8.
        const uint64_t growth = uint64_t{totals.lastBurst - mean} * 4 / mean;
        estimates.growth = static_cast<uint8_t>(std::min<uint64_t>(growth, 255));
    }
    return true;
}
