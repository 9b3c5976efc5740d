#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "rtp/fec_code.h"
#include "rtp/packet_sink.h"

// Makes parity packets for a stream of media packets. Not locked: its owner's lock guards it.
// Before a packet comes here it has its payload type, SSRC and RTP timestamp
// (RTP_MultiSessionPrepareBeforeFEC): they are protected with it.
class tRSEncoder {
public:
    tRSEncoder();  // 4+1, without interleaving
    ~tRSEncoder();

    const tFecScheme& GetFecType() const { return scheme_; }

    // False for more than 15+8; nothing changes then. Another scheme drops the group begun.
    bool SetFecType(const tFecScheme& scheme);

    // Forgets the group begun and counts parity packets from 0 again. Interleaved parity packets
    // that wait still go out with the next packets. For a stream that begins again; today's
    // owners make a new encoder.
    void Reset();

    // Parity packets that are due go to `sender`, with no codec type. Without a sender none are
    // made. False for a packet that is too long to be protected; its group then isn't.
    bool Encode(const RTP_Packet& packet, tiPacketSink* sender);

private:
    struct State;
    void SendPending(tiPacketSink& sender);
    void AddToGroup(const RTP_Packet& packet);
    void SendParity(uint64_t timestamp, tiPacketSink& sender);
    void DropGroup();

    tFecScheme scheme_;
    std::unique_ptr<State> state_;
};

// Rebuilds lost packets of a group. Not locked.
class tRSDecoder {
public:
    tRSDecoder();
    ~tRSDecoder();

    // `data`: the group's packets that arrived, in sequence order; others are passed over.
    // `parity`: its parity packets, in any order; of those that disagree with the first, none is
    // used. What is rebuilt goes to `sink`, with its payload type in codecType, for
    // RTP_MultiSessionProcessAfterFEC to complete. Returns how many packets that were.
    uint32_t Decode(std::span<const RTP_Packet* const> data,
                    std::span<const RTP_Packet* const> parity, tiPacketSink& sink);

    uint32_t GetSpan() const { return scheme_.GetSpan(); }  // of the last group's scheme

private:
    struct Group;
    uint32_t Deliver(const RTP_Packet& parity, tiPacketSink& sink);

    tFecScheme scheme_;
    std::unique_ptr<Group> group_;
};

// Never null; a program without memory ends in the allocation.
inline std::unique_ptr<tRSEncoder> CreateRSEncoder() {
    return std::make_unique<tRSEncoder>();
}
inline std::unique_ptr<tRSDecoder> CreateRSDecoder() {
    return std::make_unique<tRSDecoder>();
}
