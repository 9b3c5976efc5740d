/*
 * Keeps arrival statistics for each remote source, found by its id. A packet goes from the
 * registry to its source's object, which counts sequence numbers, feeds the history and stores a
 * snapshot of the figures for GetCounters. Each object has its own lock, and the registry releases
 * its lock before an object's update takes that one.
 */
#include "rtp/rx_stat.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

constexpr int32_t kUnknownSource = -21;

// Goes by way of int32_t, since converting a negative float to unsigned is undefined: the initial
// -1 reads as 0xFFFFFFFF.
uint32_t Truncate(float value) {
    return static_cast<uint32_t>(static_cast<int32_t>(value));
}

uint16_t Clamp16(uint32_t value) {
    return static_cast<uint16_t>(std::min(value, 65535u));
}

// Clamped before the conversion, which is undefined out of range. A drift of 0.001 at scale 4096
// gives 4. 32767 stands for unknown, but a very large drift ends there too.
int16_t ScaleDrift(const std::optional<double>& drift, double scale) {
    if (!drift) return 32767;
    return static_cast<int16_t>(std::trunc(std::clamp(*drift * scale, -32768.0, 32767.0)));
}

}  // namespace

tRxStat::tRxStat(uint32_t source, const Clock& clock)
    : source_(source), clock_(clock), startMs_(clock.TickMs()) {}

void tRxStat::Update(const RTP_Packet& packet, uint32_t argument) {
    const tLockGuard guard(lock_);
    const uint32_t now = packet.arrivalTime * 8;
    // Set even for packets with codecType 0, which move the reported media time but aren't
    // counted. arrivalTime must be on the same clock as clock_, as GetReport sets one against the
    // other.
    last_ = {true, now, static_cast<uint32_t>(packet.mediaTimestamp), argument};
    if (packet.codecType == 0) return;

    Count(packet.isFec ? fec_ : media_, packet.sequence);
    history_.Push(packet, now);

    counters_.spread = history_.Spread();
    counters_.smoothedSpread = history_.SmoothedSpread();
    counters_.mediaBytes = history_.MediaBytes();
    counters_.totalBytes = history_.OverheadBytes();
    counters_.mediaRate = history_.GetRates().media;
    counters_.overheadRate = history_.GetRates().overhead;
    counters_.totalRate = history_.GetRates().total;
}

void tRxStat::Count(tRxOrder& order, uint16_t sequence) {
    if (order.seen++ == 0) {
        // For a first number of 0, base is 65535 and highest 65536, so that highest - base is the
        // count of numbers expected so far, here 1.
        order.base = static_cast<uint16_t>(sequence - 1);
        order.highest = order.base + 1u;
        return;
    }
    // The signed 16-bit distance sees past the wrap: from 65535 to 2 is 3 ahead.
    const auto ahead = static_cast<int16_t>(sequence - static_cast<uint16_t>(order.highest));
    if (ahead > 0) {
        order.highest += static_cast<uint32_t>(ahead);
    } else {
        ++order.late;
    }
}

void tRxStat::UpdateTiming(const tRxTiming& timing, uint32_t mediaTime, uint32_t referenceTime,
                           uint32_t& timingA, uint32_t& timingB) {
    const tLockGuard guard(lock_);
    last_.valid = true;
    last_.time = Now();
    last_.mediaTime = mediaTime;

    // Moves a sixteenth of the way to the difference in ms, a negative one taken as 0. From -1, a
    // difference of 160 ticks or 20 ms leads to 0.3125.
    const auto approach = [](float& estimate, uint32_t difference) {
        const int32_t ticks = std::max(static_cast<int32_t>(difference), 0);
        estimate += (static_cast<float>(ticks / 8) - estimate) / 16;
    };
    if (timing.flags & 1) approach(timingA_, referenceTime - timing.referenceA);
    if (timing.flags & 2) {
        approach(timingB_, referenceTime - timing.referenceB + history_.SmoothedSpread());
    }
    timingA = Truncate(timingA_);
    timingB = Truncate(timingB_);
}

tRxCounters tRxStat::GetCounters() const {
    const tLockGuard guard(lock_);
    tRxCounters counters = counters_;
    counters.ageMs = clock_.TickMs() - startMs_;
    counters.timingA = Truncate(timingA_);
    counters.timingB = Truncate(timingB_);
    return counters;
}

tRxReport tRxStat::GetReport() const {
    const tLockGuard guard(lock_);
    const uint32_t now = Now();
    tRxReport report;
    report.source = source_;
    report.receivedRate = history_.NewestRate();
    report.sequence = history_.NewestSequence();
    if (history_.IsNewestFec()) report.flags |= 4;
    if (last_.valid) {
        report.flags |= 1;
        // Carried on to the present: a media time of 1000 noted 40 ticks ago gives 1040.
        report.mediaTime = last_.mediaTime - last_.time + now;
        if (history_.Spread() != tRxHistory::kUnknownSpread) {
            report.flags |= 2;
            report.adjustedMediaTime = report.mediaTime - history_.Spread();
        }
    }
    report.spread = Clamp16(history_.Spread());
    report.smoothedSpread = Clamp16(history_.SmoothedSpread());
    report.driftA = ScaleDrift(history_.DriftA(), 4096);
    report.driftB = ScaleDrift(history_.DriftB(), 8192);
    report.lossFraction = history_.LossFraction(now);
    report.argument = static_cast<uint8_t>(last_.argument);
    return report;
}

tRxOrder tRxStat::GetOrder(bool fec) const {
    const tLockGuard guard(lock_);
    return fec ? fec_ : media_;
}

// The history and startMs_ stay, so the age runs on and the next counted packet brings back byte
// totals from before the reset.
void tRxStat::Reset() {
    const tLockGuard guard(lock_);
    media_ = fec_ = {};
    counters_ = {};
    timingA_ = timingB_ = -1;
    last_ = {};
}

void tRxStatRegistry::AddSource(uint32_t id) {
    const tLockGuard guard(lock_);
    // A new id gets a null pointer here, which tells it from an existing one.
    std::shared_ptr<tRxStat>& stat = stats_[id];
    if (!stat) stat = std::make_shared<tRxStat>(id, clock_);
}

void tRxStatRegistry::RemoveSource(uint32_t id) {
    const tLockGuard guard(lock_);
    stats_.erase(id);
}

void tRxStatRegistry::Clear() {
    const tLockGuard guard(lock_);
    stats_.clear();
}

std::shared_ptr<tRxStat> tRxStatRegistry::FindStat(uint32_t id) const {
    const tLockGuard guard(lock_);
    const auto found = stats_.find(id);
    return found == stats_.end() ? nullptr : found->second;
}

int32_t tRxStatRegistry::Update(const RTP_Packet& packet, uint32_t argument) {
    // The shared pointer keeps the object alive if the source is removed during the update.
    const std::shared_ptr<tRxStat> stat = FindStat(packet.source);
    if (!stat) return kUnknownSource;
    stat->Update(packet, argument);
    return 0;
}
