/*
 * Keeps copies of sent packets, oldest first, for Resend to search. Keep appends and earns credit,
 * Forget drops from the front by age. The credit limits the bytes sent again, and SetRate moves it
 * with its base.
 */
#include "rtp/sent_packets.h"

#include <algorithm>
#include <utility>

void tSentPackets::SetWindow(uint32_t ms) {
    constexpr uint32_t kLongestMs = 3000;
    window_ = std::min(ms, kLongestMs);
    if (ms == 0) Clear();
}

void tSentPackets::SetRate(uint32_t rate) {
    // Bit/s over 16 is bytes per half second: 64'000 gives 4000. Below 11'200 it stays at 700, by
    // which Resend knows a narrow line.
    const uint32_t halfSecond = rate / 16;
    const uint32_t before =
        std::exchange(least_, rate ? std::clamp(halfSecond, kTwoSmallPackets, kLeast) : kLeast);
    credit_ = least_ < before ? std::min(credit_, least_) : credit_ + (least_ - before);
}

void tSentPackets::Keep(const RTP_Packet& packet, std::span<const uint8_t> wire, uint32_t now) {
    if (window_ == 0) return;
    void* const block = pool_.Alloc(sizeof(Packet) + wire.size());
    if (block == nullptr) return;
    Packet* const entry = ::new (block)
        Packet{nullptr, now, static_cast<uint32_t>(wire.size()), packet.codecType, packet.sequence};
    std::ranges::copy(wire, entry->Bytes().begin());
    (newest_ ? newest_->next : oldest_) = entry;
    newest_ = entry;
    bytes_ += entry->length;
    // A packet of 1000 bytes earns 500, but the credit ends at least_ plus half of what is kept.
    credit_ = std::min(credit_ + entry->length / 2, least_ + bytes_ / 2);
}

void tSentPackets::Forget(uint32_t now) {
    const uint32_t window = window_;
    while (oldest_ && now - oldest_->tick >= window) {
        bytes_ -= oldest_->length;
        FreeBlock(std::exchange(oldest_, oldest_->next));
    }
    // Else Keep would link the next packet to a freed block.
    if (oldest_ == nullptr) newest_ = nullptr;
}

void tSentPackets::Clear() {
    while (oldest_) FreeBlock(std::exchange(oldest_, oldest_->next));
    newest_ = nullptr;
    bytes_ = 0;
    credit_ = least_;
}

tSentPackets::Numbers tSentPackets::NumbersOf(std::span<const RTCP_Nack> nacks) {
    Numbers numbers;
    for (const RTCP_Nack& nack : nacks) {
        numbers.set(nack.pid);
        for (uint32_t bit = 0; bit < 16; ++bit) {
            // Sequence numbers wrap: bit 0 after 65535 means 0.
            if (nack.blp >> bit & 1) numbers.set((nack.pid + bit + 1u) & 0xFFFF);
        }
    }
    return numbers;
}
