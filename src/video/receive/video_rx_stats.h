#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "rtp/rtp_packet.h"

struct tVideoRates {
    uint32_t payloadBytes = 0;  // per second, over the last two
    uint32_t bytes = 0;
    uint32_t milliPictures = 0;  // per 1000 s
    uint32_t milliPackets = 0;
};

// Counts what comes of one remote video stream: in all, and over the last two seconds. Times are
// ticks in ms. Its owner's lock guards it.
class tVideoRxStats {
public:
    struct Totals {
        uint32_t packets = 0;
        uint32_t bytes = 0;
        uint32_t payloadBytes = 0;
        uint32_t pictures = 0;
        uint32_t keyPictures = 0;
    };

    void CountPacket(uint32_t now, const RTP_Packet& packet);
    void CountPicture(uint32_t now, bool key);
    void Reset() { *this = {}; }

    const Totals& GetTotals() const { return totals_; }
    tVideoRates GetRates(uint32_t now);
    uint32_t GetJitterMs() const { return jitter_ / 90; }

private:
    static constexpr uint32_t kSlotMs = 50;
    struct Slot {
        uint32_t start = 0;
        bool valid = false;
        uint32_t packets = 0;
        uint32_t bytes = 0;
        uint32_t payloadBytes = 0;
        uint32_t pictures = 0;
    };
    struct Arrival {
        uint32_t tick;
        uint32_t timestamp;
        uint16_t sequence;
    };

    Slot& SlotOf(uint32_t now);
    void NoteArrival(const Arrival& arrival);
    void SampleJitter(uint32_t now, uint32_t sample);

    Totals totals_;
    std::array<Slot, 40> slots_;
    uint32_t current_ = 0;

    std::optional<Arrival> last_;  // of the highest sequence number
    uint32_t jitter_ = 0;          // 90 kHz
    uint32_t jitterAt_ = 0;
    uint32_t recentPeak_ = 0;  // of the samples since
    uint32_t recentPeakAt_ = 0;
};
