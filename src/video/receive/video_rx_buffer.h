#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "rtp/fec_receiver.h"
#include "rtp/packet_ring.h"
#include "rtp/pooled_packet.h"
#include "rtp/rtcp_packet.h"
#include "video/receive/playout_margin.h"
#include "video/receive/retransmission.h"

// The jitter buffer of one remote video stream: puts its packets into order, gives each out when
// its time has come, and knows which are missing. Its owner's lock guards it.
class tVideoRxBuffer {
public:
    struct Counters {
        uint32_t lost = 0;
        uint32_t rebuilt = 0;
        uint32_t resent = 0;
        uint32_t restarts = 0;
    };

    explicit tVideoRxBuffer(const Clock& clock) : clock_(clock) {}
    tVideoRxBuffer(const tVideoRxBuffer&) = delete;
    tVideoRxBuffer& operator=(const tVideoRxBuffer&) = delete;

    bool PushMedia(tPooledPacket packet);
    bool PushParity(tPooledPacket packet);

    // The next packet whose time has come, and that time. A hole before it is given up. When there
    // is none yet, `due` may still tell when. `heldMs`: for how long pictures then wait for the
    // sound, and packets for them.
    tPooledPacket Take(uint32_t& due, uint32_t heldMs = 0);
    bool PlaysNext(uint16_t sequence) const {
        return !queue_.IsEmpty() && queue_.Front()->sequence == sequence;
    }
    // The next packet, if it is the first of a picture.
    const RTP_Packet* NextPicture() const {
        const RTP_Packet* const next = queue_.IsEmpty() ? nullptr : queue_.Front();
        return next && uint32_t(next->mediaTimestamp) != takenTimestamp_ ? next : nullptr;
    }
    // What was taken comes back when it is decoded: it helps to rebuild others.
    void Retire(tPooledPacket packet);

    // When the next packet is missing, rebuilds what it can of that one's group, as copies in
    // `pool`. They are PushMedia's once the session has completed them.
    void Rebuild(tiAllocator& pool, std::vector<tPooledPacket>& rebuilt);

    // Fills in the missing packets that are to be asked for now.
    void CollectRequests(std::vector<RTCP_Nack>& requests);

    // Drops everything; what comes next begins a stream.
    void Restart();

    // Each true once after it happened. A hole counts as given up from the start when the answers
    // are known to come too late.
    bool TakeRestarted() { return std::exchange(restarted_, false); }
    bool TakeGivenUp() { return std::exchange(givenUp_, false); }

    uint32_t GetRtxJBDelay() const { return retransmission_.Limit(); }
    void SetRtxJBDelay(uint32_t ms) { retransmission_.SetLimit(ms); }
    uint32_t Hold() const { return retransmission_.Hold(); }

    // The timestamp that plays at this tick, as the last packet taken tells.
    uint32_t ToRtpTime(uint32_t tick) const { return takenTimestamp_ + (tick - takenDue_) * 90; }
    uint32_t GetBufferedSpan() const;  // ms

    const Counters& GetCounters() const { return counters_; }
    void ResetLossCounters() { counters_.lost = counters_.rebuilt = 0; }

private:
    // Most packets that wait, and how far numbers may run ahead of playing.
    static constexpr uint32_t kQueue = 2048;
    static constexpr uint32_t kHistory = 16;
    static constexpr uint32_t kParity = 30;
    static constexpr uint32_t kParityMs = 3000;

    struct OldStream {
        uint32_t since;
        uint16_t first;
        uint16_t last;
        uint32_t timestamp;
    };

    bool IsOfOldStream(const RTP_Packet& packet, uint32_t now);
    bool Start(tPooledPacket packet, uint32_t now);
    bool Place(tPooledPacket packet, uint32_t now);
    bool PushStray(tPooledPacket packet, uint32_t now);
    bool PushAhead(tPooledPacket packet, uint32_t now);
    void FollowOrder();
    void CatchUp();
    bool PushLate(tPooledPacket packet, uint32_t now);
    bool Insert(tPooledPacket packet);
    RTP_Packet* Follower(uint16_t sequence) const;

    bool WaitForMissing(uint32_t now, uint32_t due) const;
    bool WaitForParity(uint32_t now, uint32_t due, float margin);
    void RememberParityWait();

    uint16_t Gap() const;  // missing before the first packet
    uint32_t Missing() const;
    void Clear();

    const Clock& clock_;
    tRingQueue queue_{kQueue};
    tRingQueue history_{kHistory};
    tFecReceiver parity_{kParity, kParityMs};
    float parityWait_ = 0;  // of the hole that playing has come to
    float parityHold_ = 0;  // what such waits taught to hold every packet back
    tPlayoutMargin margin_;
    tRetransmission retransmission_;
    Counters counters_;

    bool started_ = false;
    uint32_t startedAt_ = 0;
    bool playing_ = false;      // a packet was taken since the start
    uint16_t highest_ = 0;      // sequence numbers
    uint16_t taken_ = 0;        // the last taken; before the first, the one before the lowest
    uint32_t lastArrival_ = 0;  // of the packet `highest_`
    uint32_t lastTimestamp_ = 0;
    uint32_t newestTimestamp_ = 0;
    // Some senders code pictures before others that are shown first. So many ms before its time
    // each is then decoded, and so much longer it waits.
    uint32_t lead_ = 0;

    uint32_t takenDue_ = 0;
    uint32_t takenArrival_ = 0;
    uint32_t takenTimestamp_ = 0;

    struct Hole {
        uint16_t first;
        uint16_t count;
        uint32_t since;
    };
    Hole lastHole_{};  // that was given up

    std::vector<tPooledPacket> strays_;  // in a row, that don't belong to the stream

    std::optional<OldStream> oldStream_;
    bool restarted_ = false;
    bool givenUp_ = false;
};
