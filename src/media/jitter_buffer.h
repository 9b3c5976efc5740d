#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>

#include "base/log.h"
#include "media/participant_records.h"
#include "rtp/fec_receiver.h"
#include "rtp/packet_ring.h"
#include "rtp/pooled_packet.h"

// Puts one source's packets into order: what is taken, what comes next, what is missing. How and
// when it is played is tParticipantPlayout's matter. Times are in ticks of 1/8000 s and wrap.
// Its owner's lock guards it.
class tJitterBuffer {
public:
    // Makes a complete packet of one that was rebuilt from parity packets; null refuses it.
    using Completer = std::function<tPooledPacket(const RTP_Packet&)>;

    enum class Answer {
        Taken,
        Refused,
        NewStream,  // the source has begun anew: Reset, then insert the packet again
    };

    tJitterBuffer(uint32_t participantId, tLog* log, Completer complete);

    // Leaves the packet to the caller unless it is taken.
    Answer Insert(tPooledPacket& packet, uint32_t now);

    // Drops all packets and waits for a new start. The counters stay.
    void Reset(uint32_t now);

    // Waits for a new start with the packets that are here.
    void StartAgain() { started_ = false; }

    // The next packet to play, null when there is none; not necessarily the one that is due.
    const RTP_Packet* Front() const { return queue_.Front(); }
    // Sequence numbers missing before the front; 0 before playing has started.
    uint32_t Gap() const;
    // A key's packet takes a number of the voice's, and so does comfort noise: it is missing from
    // it, but not lost.
    void NoteKey(uint16_t sequence);
    uint32_t LostInGap() const { return LostAfter(lastPlayed_, Gap()); }
    // Of the `missing` packets behind this one.
    uint32_t LostAfter(uint16_t sequence, uint32_t missing) const;
    uint16_t LastPlayed() const { return lastPlayed_; }
    // Takes the front away; Retire keeps it for rebuilding others.
    tPooledPacket Pop();
    void Retire(tPooledPacket packet);
    // Before playing starts: whether those behind the front are enough for a delay of `ticks`.
    bool IsFrontOld(uint32_t ticks) const;
    void Skip() { Retire(queue_.Pop()); }
    // The packet with this sequence number, if it waits.
    const RTP_Packet* Find(uint16_t sequence) const;
    // With parity packets. True when something was rebuilt.
    bool RecoverGap(uint32_t now);

    bool IsStarted() const { return started_; }
    bool IsEmpty() const { return queue_.IsEmpty(); }
    bool IsFull() const { return queue_.IsFull(); }
    uint32_t LastAcceptTime() const { return lastAcceptTime_; }

    // From the front's timestamp to that of the last packet: of all, or before the first gap.
    uint32_t Span() const;
    uint32_t SpanInSequence() const;

    // How long a lost packet may take to be rebuilt, in packets; 0 without parity packets.
    uint32_t FecSpan(uint32_t now) const { return fec_.IsActive(now) ? fec_.Span() : 0; }

    void CountLost(uint32_t packets) { counters_.lost += packets; }
    void CountRebuilt(uint32_t packets) { counters_.rebuilt += packets; }
    const tPacketCounters& Counters() const { return counters_; }
    void ResetCounters() { counters_ = {}; }

private:
    static constexpr uint32_t kQueue = 128;
    static constexpr uint32_t kHistory = 10;
    static constexpr uint32_t kParity = 30;
    static constexpr uint32_t kParityTicks = 24000;

    Answer InsertMedia(tPooledPacket& packet, uint32_t now, bool rebuilt);
    bool IsTimestampJump(uint32_t timestamp, uint32_t now);
    Answer JudgeFarSequence(uint16_t sequence);
    bool InsertLate(tPooledPacket& packet, bool rebuilt);
    int16_t Ahead(uint16_t sequence) const { return int16_t(sequence - lastPlayed_); }

    const uint32_t participantId_;
    tLog* const log_;
    const Completer complete_;

    tRingQueue queue_{kQueue};
    tRingQueue history_{kHistory};  // played, or too late for it by a little
    tFecReceiver fec_{kParity, kParityTicks};

    bool started_ = false;
    uint16_t lastPlayed_ = 0;
    uint32_t lastAcceptTime_ = 0;
    std::optional<uint32_t> lastTimestamp_;
    uint32_t timestampJumps_ = 0;  // in a row
    uint16_t farSequence_ = 0;     // the last of a run of packets far outside the window
    uint32_t farRun_ = 0;

    std::array<uint16_t, 256> keys_{};  // sequence numbers; the oldest are written over
    uint32_t keyCount_ = 0;

    tPacketCounters counters_;
};
