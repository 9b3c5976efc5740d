#pragma once

#include <atomic>
#include <bitset>
#include <cstdint>
#include <span>

#include "base/pool.h"
#include "rtp/rtcp_packet.h"
#include "rtp/rtp_packet.h"

// What was sent lately and may be asked for again. Its owner's lock guards all but GetWindow.
class tSentPackets {
public:
    // As it went out. It lies in a block of the pool, its bytes behind it.
    struct Packet {
        Packet* next;
        uint32_t tick;
        uint32_t length;
        uint32_t codecType;
        uint16_t sequence;
        bool wasResent = false;

        std::span<uint8_t> Bytes() { return {reinterpret_cast<uint8_t*>(this + 1), length}; }
    };

    explicit tSentPackets(tRawPool& pool) : pool_(pool) {}
    ~tSentPackets() { Clear(); }

    void SetWindow(uint32_t ms);  // for how long packets are kept; 0: not at all
    uint32_t GetWindow() const { return window_; }
    // Bit/s that rate control leaves to the media; 0: any. Where they are few, a line that is full
    // would stay so for seconds with the answers to all requests.
    void SetRate(uint32_t rate);

    void Keep(const RTP_Packet& packet, std::span<const uint8_t> wire, uint32_t now);
    void Forget(uint32_t now);  // what has become too old
    void Clear();

    // Gives `send` each packet that is asked for, as far as there is credit. Those who aren't where
    // this end sends to leave some to the others.
    template <typename Send>
    void Resend(std::span<const RTCP_Nack> nacks, uint32_t now, bool isFromElsewhere, Send send) {
        const Numbers wanted = NumbersOf(nacks);
        const uint32_t spare = isFromElsewhere ? least_ / 2 : 0;
        Forget(now);
        for (Packet* packet = oldest_; packet; packet = packet->next) {
            if (!wanted[packet->sequence]) continue;
            // On so narrow a line the first answer is still on its way.
            if (packet->wasResent && least_ == kTwoSmallPackets) continue;
            if (packet->length + spare > credit_) break;
            credit_ -= packet->length;
            packet->wasResent = true;
            send(*packet);
        }
    }

private:
    // Marking them first sends each packet once, however often the request names it.
    using Numbers = std::bitset<0x10000>;
    static Numbers NumbersOf(std::span<const RTCP_Nack> nacks);

    tRawPool& pool_;
    std::atomic<uint32_t> window_{1000};
    Packet* oldest_ = nullptr;
    Packet* newest_ = nullptr;
    uint32_t bytes_ = 0;  // of all these
    // What may be sent again at present, about half of what is sent anyway. On a line that is too
    // full, answers to all requests would leave no room for anything else.
    static constexpr uint32_t kLeast = 10'000, kTwoSmallPackets = 700;
    uint32_t least_ = kLeast;
    uint32_t credit_ = kLeast;
};
