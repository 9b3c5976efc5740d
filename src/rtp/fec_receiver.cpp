#include "rtp/fec_receiver.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

namespace {

bool Protects(const RTP_Packet& parity, uint16_t sequence) {
    const uint16_t offset = sequence - parity.fecSnBase;
    return offset < tFecScheme::kMaxData && (parity.fecCode >> offset & 1) != 0;
}

template <size_t N>
struct tSelection {
    std::array<const RTP_Packet*, N> packets;
    size_t count = 0;

    void Add(const RTP_Packet* packet) {
        if (count < N) packets[count++] = packet;
    }
    std::span<const RTP_Packet* const> Get() const { return std::span(packets).first(count); }
};

}  // namespace

bool tFecReceiver::Push(tPooledPacket packet, uint32_t now) {
    if (!decoder_) decoder_ = CreateRSDecoder();
    lastPacket_ = now;
    if (tFecScheme scheme; tFecScheme::Parse(scheme, packet->fecCode, nullptr))
        span_ = scheme.GetSpan();
    const auto isSame = [&](const tPooledPacket& other) {
        return other->sequence == packet->sequence && other->fecSnBase == packet->fecSnBase;
    };
    if (std::ranges::any_of(parity_, isSame)) return false;
    if (parity_.size() == capacity_) parity_.erase(parity_.begin());
    parity_.push_back(std::move(packet));
    return true;
}

void tFecReceiver::DropOld(uint16_t missing) {
    std::erase_if(parity_, [&](const tPooledPacket& packet) {
        return int16_t(missing - 3 - packet->fecSnBase) >= 16;
    });
}

const RTP_Packet* tFecReceiver::FindParity(uint16_t missing) const {
    for (const tPooledPacket& packet : parity_)
        if (Protects(*packet, missing)) return packet.get();
    return nullptr;
}

uint32_t tFecReceiver::Recover(uint16_t first, uint32_t gap, const tRingQueue& older,
                               const tRingQueue& newer, tiPacketSink& sink) {
    DropOld(first);
    uint32_t rebuilt = 0;
    std::optional<uint16_t> tried;
    for (uint32_t i = 0; i < gap; ++i) {
        const RTP_Packet* const parity = FindParity(uint16_t(first + i));
        if (!parity || parity->fecSnBase == tried) continue;
        tried = parity->fecSnBase;
        rebuilt += RecoverGroup(uint16_t(first + i), older, newer, sink);
    }
    return rebuilt;
}

uint32_t tFecReceiver::RecoverGroup(uint16_t missing, const tRingQueue& older,
                                    const tRingQueue& newer, tiPacketSink& sink) {
    tSelection<tFecScheme::kMaxData> parity;
    for (const tPooledPacket& packet : parity_) {
        const bool sameGroup =
            parity.count == 0 || packet->fecSnBase == parity.packets[0]->fecSnBase;
        if (sameGroup && Protects(*packet, missing)) parity.Add(packet.get());
    }

    tSelection<tFecScheme::kMaxData> media;
    for (const tRingQueue* ring : {&older, &newer})
        for (uint32_t i = 0; i < ring->Size(); ++i)
            if (Protects(*parity.packets[0], (*ring)[i]->sequence)) media.Add((*ring)[i]);

    return decoder_->Decode(media.Get(), parity.Get(), sink);
}
