#pragma once

#include <cstdint>
#include <memory>

#include "rtp/packet_fec.h"
#include "rtp/packet_ring.h"
#include "rtp/pooled_packet.h"

// Keeps a stream's parity packets, and rebuilds lost packets with them. Times are in ticks of
// 1/8000 s. Its owner's lock guards it.
class tFecReceiver {
public:
    ~tFecReceiver() { Reset(); }

    // False for a duplicate.
    bool Push(tPooledPacket packet, uint32_t now);

    bool IsActive(uint32_t now) const { return decoder_ && now - lastPacket_ < kActiveTicks; }
    uint32_t Span() const { return span_; }  // how many packets a group takes to arrive

    // Rebuilds what it can of the group that holds packet `missing`, from the parity packets and
    // those of the two rings, which are in order, the older ones first. The number rebuilt.
    uint32_t Recover(uint16_t missing, const tRingQueue& older, const tRingQueue& newer,
                     tiPacketSink& sink);

    void Reset();

private:
    static constexpr uint32_t kQueue = 30;
    static constexpr uint32_t kActiveTicks = 24000;

    void DropOld(uint16_t missing);

    std::unique_ptr<tRSDecoder> decoder_;
    tRingQueue queue_{kQueue};
    uint32_t lastPacket_ = 0;
    uint32_t span_ = 0;
};
