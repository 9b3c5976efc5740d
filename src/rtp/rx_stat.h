#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "platform/clock.h"
#include "platform/lock.h"
#include "rtp/rtp_packet.h"
#include "rtp/rx_history.h"

// How one remote source's packets arrive. Times are in ticks of 1/8 ms, rates in bytes per second.
struct tRxCounters {
    static constexpr uint32_t kUnknownSpread = tRxHistory::kUnknownSpread;
    static constexpr uint32_t kUnknownRate = tRxHistory::kUnknownRate;

    uint32_t spread = kUnknownSpread;  // of the one-way delay
    uint32_t smoothedSpread = kUnknownSpread;
    uint32_t ageMs = 0;
    uint32_t timingA = 0;
    uint32_t timingB = 0;
    uint32_t mediaBytes = 0;
    uint32_t totalBytes = 0;  // with 40 bytes of overhead a packet
    uint32_t mediaRate = kUnknownRate;
    uint32_t overheadRate = kUnknownRate;
    uint32_t totalRate = kUnknownRate;
};

// What arrived, by the packets' own numbers.
struct tRxOrder {
    uint32_t seen = 0;
    uint32_t late = 0;     // or a second time
    uint32_t highest = 0;  // sequence number, counted on past its wraps
    uint16_t base = 0;     // the first sequence number - 1
};

struct tRxReport {
    uint8_t version = 1;
    uint8_t zero1 = 0;
    uint16_t zero2 = 0;
    uint32_t source = 0;
    uint16_t flags = 0;  // 1 media time, 2 adjusted media time, 4 the newest packet is parity
    uint16_t zero3 = 0;
    uint32_t receivedRate = 0;
    uint16_t sequence = 0;
    uint16_t zero4 = 0;
    uint32_t mediaTime = 0;
    uint32_t adjustedMediaTime = 0;
    uint16_t spread = 0;
    uint16_t smoothedSpread = 0;
    int16_t driftA = 0;
    int16_t driftB = 0;
    uint8_t lossFraction = 0;  // in 1/256
    uint8_t argument = 0;
    uint16_t zero5 = 0;
};
static_assert(sizeof(tRxReport) == 40);

struct tRxTiming {
    uint32_t flags;  // 1, 2: which reference is valid
    uint32_t referenceA;
    uint32_t referenceB;
};

// The playout and the client's statistics ask for the counters. UpdateTiming, GetReport, GetOrder
// and Reset are for a receiver that reports to the source, which no channel does yet. Any thread
// may call.
class tRxStat {
public:
    tRxStat(uint32_t source, const Clock& clock);

    void Update(const RTP_Packet& packet, uint32_t argument);
    void UpdateTiming(const tRxTiming& timing, uint32_t mediaTime, uint32_t referenceTime,
                      uint32_t& timingA, uint32_t& timingB);

    tRxCounters GetCounters() const;
    tRxReport GetReport() const;
    tRxOrder GetOrder(bool fec) const;

    void Reset();  // the history of arrivals stays

private:
    struct Last {
        bool valid = false;
        uint32_t time = 0;
        uint32_t mediaTime = 0;
        uint32_t argument = 1;
    };
    static void Count(tRxOrder& order, uint16_t sequence);
    uint32_t Now() const { return clock_.TickMs() * 8; }

    const uint32_t source_;
    const Clock& clock_;
    const uint32_t startMs_;
    mutable tLock lock_{LockRank::ReceiveStatistics, "receive statistics"};
    tRxHistory history_;
    tRxOrder media_;
    tRxOrder fec_;
    tRxCounters counters_;  // of the last update
    float timingA_ = -1;
    float timingB_ = -1;
    Last last_;
};

// One tRxStat for each source. Any thread may call.
class tRxStatRegistry {
public:
    explicit tRxStatRegistry(const Clock& clock = Clock::System()) : clock_(clock) {}

    void AddSource(uint32_t id);  // an existing one stays
    void RemoveSource(uint32_t id);
    void Clear();
    std::shared_ptr<tRxStat> FindStat(uint32_t id) const;  // null when unknown

    // 0, or -21 when the packet's source is unknown.
    int32_t Update(const RTP_Packet& packet, uint32_t argument);

private:
    const Clock& clock_;
    mutable tLock lock_{LockRank::ReceiveStatistics, "receive statistics registry"};
    std::map<uint32_t, std::shared_ptr<tRxStat>> stats_;
};
