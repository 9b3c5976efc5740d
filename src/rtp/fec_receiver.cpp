#include "rtp/fec_receiver.h"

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
    return queue_.PushOverwrite(std::move(packet));
}

void tFecReceiver::DropOld(uint16_t missing) {
    while (!queue_.IsEmpty() && int16_t(missing - 3 - queue_.Front()->fecSnBase) >= 16)
        queue_.Pop();
}

const RTP_Packet* tFecReceiver::FindParity(uint16_t missing) const {
    for (uint32_t i = 0; i < queue_.Size(); ++i)
        if (Protects(*queue_[i], missing)) return queue_[i];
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
    for (uint32_t i = 0; i < queue_.Size(); ++i) {
        const RTP_Packet* const packet = queue_[i];
        const bool sameGroup =
            parity.count == 0 || packet->fecSnBase == parity.packets[0]->fecSnBase;
        if (sameGroup && Protects(*packet, missing)) parity.Add(packet);
    }

    tSelection<tFecScheme::kMaxData> media;
    for (const tRingQueue* ring : {&older, &newer})
        for (uint32_t i = 0; i < ring->Size(); ++i)
            if (Protects(*parity.packets[0], (*ring)[i]->sequence)) media.Add((*ring)[i]);

    return decoder_->Decode(media.Get(), parity.Get(), sink);
}
