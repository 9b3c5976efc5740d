/*
 * Remembers what was sent for each payload type, and finds the packet that a feedback record names
 * to tell when it left and at what rate the stream was sent then. PushPacket fills one history per
 * payload type and now and then empties those that fell silent. FindMatch picks the stream and
 * lets it look up the packet, then add up the bytes sent before it. Both work under the
 * collector's lock; the streams themselves don't lock.
 */
#include "ars/loss_stat_collector.h"

#include <algorithm>

#include "ars/packet_history.h"
#include "ars/stream_stat_collector.h"
#include "rtp/rtp_packet.h"

namespace {

constexpr uint32_t kSilentMs = 4000;
constexpr size_t kFewestPackets = 20;

}  // namespace

class tLossStatCollector::Stream {
public:
    explicit Stream(uint8_t payloadType) : payloadType_(payloadType) {}

    uint8_t PayloadType() const { return payloadType_; }
    void Clear() {
        history_.Clear();
        sentBytes_ = 0;
    }
    bool IsSilent(uint32_t now) const {
        // An empty stream isn't silent: there is nothing left to clear.
        return !history_.IsEmpty() && now - history_.Newest().time >= kSilentMs;
    }

    void PushPacket(uint32_t now, const RTP_Packet& packet) {
        // Added before the push, so an entry's sum includes its own packet.
        sentBytes_ += packet.payloadSize;
        history_.Push(
            {now, sentBytes_, packet.sequence, static_cast<uint16_t>(packet.payloadSize)});
    }

    bool FindMatch(const tArsFeedbackRecord& record, Match& match) const {
        size_t found = 0;
        // On false `match` is left as it was.
        if (history_.IsEmpty() || !Find(record.lastSequence, found)) return false;
        match.sendTime = history_[found].time;
        match.sentBytes = history_[found].sentBytes;
        match.sentRate = 0;
        // Without its jitter the record's window isn't known.
        match.isEarly = history_.Size() < kFewestPackets ||
                        ((record.flags & tArsFeedbackRecord::kHoldTime) && record.holdTime != 0 &&
                         !(record.flags & tArsFeedbackRecord::kJitter));
        // The send time and the bytes are valid even so; only the rate stays 0.
        if (match.isEarly) return true;

        // The receiver measures its rate over this same window. Both sides must use one formula,
        // or the two rates don't compare.
        const uint32_t window = GetRateWindow(record.jitter);
        // The packet was held for the whole window, so no sent bytes fall into it.
        if (window <= record.holdTime) return true;
        uint64_t bytes = 0;
        uint32_t span = 0;
        for (size_t age = found; age < history_.Size(); ++age) {
            // The report's moment, moved to the send clock: with 100 ms of hold time, a packet
            // sent 400 ms before the named one is 500 ms back. Packets sent after the named one
            // are not counted.
            const uint32_t back = match.sendTime + record.holdTime - history_[age].time;
            if (back >= window) break;
            bytes += history_[age].size;
            span = back;
        }
        // Bytes over ms to bit/s, rounded: 5000 bytes in 400 ms give 100000.
        if (span != 0) match.sentRate = static_cast<uint32_t>((bytes * 8000 + span / 2) / span);
        return true;
    }

private:
    struct Entry {
        uint32_t time;
        uint32_t sentBytes;
        uint16_t sequence;
        uint16_t size;
    };

    // Other payload types use up sequence numbers too, so a packet is at most as far back as the
    // numbers say.
    bool Find(uint16_t sequence, size_t& age) const {
        const uint16_t distance = history_.Newest().sequence - sequence;
        // Starts at the farthest place possible and comes nearer: with 1010 as the newest, 1000 is
        // sought from age 10 on. If a number was sent twice, the older entry within reach is
        // found.
        for (size_t left = std::min<size_t>(distance, history_.Size() - 1) + 1; left > 0; --left) {
            if (history_[left - 1].sequence != sequence) continue;
            age = left - 1;
            return true;
        }
        return false;
    }

    const uint8_t payloadType_;
    uint32_t sentBytes_ = 0;
    tPacketHistory<Entry, 1024> history_;
};

tLossStatCollector::tLossStatCollector(uint32_t now)
    : random_(now), lastMaintenance_(now), maintenancePeriod_(random_.Between(1000, 500)) {}

tLossStatCollector::~tLossStatCollector() = default;

void tLossStatCollector::Clear() {
    const tLockGuard guard(lock_);
    // The streams themselves stay, so that the next packet needs no memory.
    for (const auto& stream : streams_) stream->Clear();
}

void tLossStatCollector::PushPacket(uint32_t now, const RTP_Packet& packet) {
    const tLockGuard guard(lock_);
    auto stream = std::ranges::find(streams_, packet.payloadType,
                                    [](const auto& entry) { return entry->PayloadType(); });
    if (stream == streams_.end()) {
        stream = streams_.insert(stream, std::make_unique<Stream>(packet.payloadType));
    }
    (*stream)->PushPacket(now, packet);
    if (now - lastMaintenance_ < maintenancePeriod_) return;
    // Runs after the push, so the stream that just got a packet isn't taken for silent.
    for (const auto& entry : streams_) {
        if (entry->IsSilent(now)) entry->Clear();
    }
    lastMaintenance_ = now;
    maintenancePeriod_ = random_.Between(1000, 500);
}

bool tLossStatCollector::FindMatch(const tArsFeedbackRecord& record, Match& match) const {
    using Record = tArsFeedbackRecord;
    // Without these flags the fields that the search relies on aren't set.
    if (!(record.flags & Record::kPresent) || !(record.flags & Record::kLastSequence)) return false;
    const tLockGuard guard(lock_);
    for (const auto& stream : streams_) {
        if (stream->PayloadType() == record.payloadType) return stream->FindMatch(record, match);
    }
    return false;
}
