#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

#include "rtp/rtp_packet.h"

// The last 2048 arrivals of one source, and what follows from them. Times are in ticks of 1/8 ms.
// Not locked: for tRxStat.
class tRxHistory {
public:
    static constexpr uint32_t kUnknownSpread = 0x7FFFFFFF;
    static constexpr uint32_t kUnknownRate = 0xFFFFFFFF;

    struct Rates {  // bytes per second over four seconds
        uint32_t media = kUnknownRate;
        uint32_t total = kUnknownRate;
        uint32_t overhead = kUnknownRate;  // with 40 bytes more a packet
    };

    void Push(const RTP_Packet& packet, uint32_t now);

    uint32_t Spread() const { return spread_; }
    uint32_t SmoothedSpread() const;  // a 128th of the way up, a 256th down, twice a packet
    const Rates& GetRates() const { return rates_; }
    std::optional<double> DriftA() const { return driftA_; }
    std::optional<double> DriftB() const { return driftB_; }
    uint8_t LossFraction(uint32_t now) const;  // in 1/256

    bool IsEmpty() const { return count_ == 0; }
    bool IsNewestFec() const { return count_ && At(0).isFec; }
    uint16_t NewestSequence() const { return count_ ? At(0).sequence : 0; }
    uint32_t NewestRate() const { return count_ ? At(0).rate : kUnknownRate; }
    uint32_t MediaBytes() const { return mediaBytes_; }
    uint32_t OverheadBytes() const { return bytes_ + packets_ * kOverhead; }

private:
    static constexpr uint32_t kCapacity = 2048;  // a power of two: the count of packets wraps
    static constexpr uint32_t kOverhead = 40;

    struct Arrival {
        uint32_t time;
        uint32_t mediaTime;
        uint32_t bytesBefore;  // payload that came before it, since ever
        uint32_t mediaBytesBefore;
        uint32_t rate;
        uint64_t delay;  // media time less arrival time, counted on past the wraps of both
        uint16_t sequence;
        uint16_t size;
        bool isFec;
    };
    // Of the packets in a window, those whose delay no later one outdoes, the oldest first: so the
    // first is the extreme of the window.
    struct Extreme {
        std::array<uint16_t, kCapacity> slots;
        uint32_t first = 0;
        uint32_t end = 0;
    };
    struct Store {
        std::array<Arrival, kCapacity> ring;
        Extreme lowest;
        Extreme highest;
    };

    uint64_t CountOn(uint32_t delay) const;  // a new packet's, from the newest one's
    void EnterSpreadWindow(uint32_t slot);
    void LeaveSpreadWindow();
    uint64_t ExtremeDelay(const Extreme& extreme) const {
        return store_->ring[extreme.slots[extreme.first % kCapacity]].delay;
    }

    const Arrival& At(uint32_t back) const { return store_->ring[(next_ - 1 - back) % kCapacity]; }
    const Arrival& Oldest() const { return At(count_ - 1); }
    uint32_t CountWithin(uint32_t window, uint32_t now) const;  // from the newest back

    uint32_t ReceivedRate(uint32_t window) const;
    void UpdateRates(uint32_t now);
    void UpdateSpread(uint32_t now);
    void UpdateDrift(std::optional<double>& drift, uint32_t packets);

    std::unique_ptr<Store> store_;  // from the first packet on
    uint32_t next_ = 0;
    uint32_t count_ = 0;
    uint32_t packets_ = 0;
    uint32_t bytes_ = 0;
    uint32_t mediaBytes_ = 0;
    std::array<uint16_t, 2> newest_{};  // sequence numbers of media, of parity packets
    Rates rates_;
    uint32_t inSpreadWindow_ = 0;  // packets, from the newest back
    uint64_t delaySum_ = 0;        // theirs
    uint32_t spread_ = kUnknownSpread;
    std::optional<int64_t> smoothed_;  // x 512
    std::optional<double> driftA_;
    std::optional<double> driftB_;
};
