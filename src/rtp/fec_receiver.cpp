#include "rtp/fec_receiver.h"

#include <array>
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

uint32_t tFecReceiver::Recover(uint16_t missing, const tRingQueue& older, const tRingQueue& newer,
                               tiPacketSink& sink) {
    DropOld(missing);

    tSelection<tFecScheme::kMaxData> parity;
    for (uint32_t i = 0; i < queue_.Size(); ++i) {
        const RTP_Packet* const packet = queue_[i];
        const bool sameGroup =
            parity.count == 0 || packet->fecSnBase == parity.packets[0]->fecSnBase;
        if (sameGroup && Protects(*packet, missing)) parity.Add(packet);
    }
    if (parity.count == 0) return 0;

    tSelection<tFecScheme::kMaxData> media;
    for (const tRingQueue* ring : {&older, &newer})
        for (uint32_t i = 0; i < ring->Size(); ++i)
            if (Protects(*parity.packets[0], (*ring)[i]->sequence)) media.Add((*ring)[i]);

    return decoder_->Decode(media.Get(), parity.Get(), sink);
}
