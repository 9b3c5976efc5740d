#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "rtp/packet_fec.h"
#include "rtp/packet_ring.h"
#include "rtp/pooled_packet.h"

// Keeps a stream's parity packets, and rebuilds lost packets with them. Times are in
// the owner's unit, and wrap. Its owner's lock guards it.
class tFecReceiver {
public:
    // Protection counts as on for `activeTime` after a parity packet.
    tFecReceiver(uint32_t capacity, uint32_t activeTime)
        : capacity_(capacity), activeTime_(activeTime) {
        parity_.reserve(capacity);
    }

    // False for a duplicate.
    bool Push(tPooledPacket packet, uint32_t now);

    bool IsActive(uint32_t now) const { return decoder_ && now - lastPacket_ < activeTime_; }
    uint32_t Span() const { return span_; }  // how many packets a group takes to arrive

    // Rebuilds what it can of the groups in which the next `gap` packets from `first` on are
    // missing, from the parity packets and those of the two rings, which are in order, the older
    // ones first. The number rebuilt.
    uint32_t Recover(uint16_t first, uint32_t gap, const tRingQueue& older, const tRingQueue& newer,
                     tiPacketSink& sink);

    void Reset() { parity_.clear(); }

private:
    void DropOld(uint16_t missing);
    const RTP_Packet* FindParity(uint16_t missing) const;
    uint32_t RecoverGroup(uint16_t missing, const tRingQueue& older, const tRingQueue& newer,
                          tiPacketSink& sink);

    std::unique_ptr<tRSDecoder> decoder_;
    const uint32_t capacity_;
    const uint32_t activeTime_;
    // In the order of arrival, not by number: a sender that switches parity off and on again
    // counts from 0.
    std::vector<tPooledPacket> parity_;
    uint32_t lastPacket_ = 0;
    uint32_t span_ = 0;
};
