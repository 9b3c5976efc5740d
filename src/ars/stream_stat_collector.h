#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "ars/ars_feedback.h"
#include "ars/ars_interface.h"
#include "ars/ars_random.h"
#include "ars/loss_period_estimator.h"
#include "platform/lock.h"

struct RTP_Packet;

// How far back a receive rate looks: the worse the jitter, the longer.
uint32_t GetRateWindow(uint32_t jitterMs);

// What arrives from one remote source, by payload type, and the feedback records about it. Any
// thread may call. The first packet of a payload type allocates, the others don't.
class tStreamStatCollector {
public:
    explicit tStreamStatCollector(uint32_t now);
    ~tStreamStatCollector();

    void Clear();
    void PushPacket(uint32_t now, uint32_t clockRate, const RTP_Packet& packet);
    // A packet that will be pushed later, perhaps after it waited for others: reports name it now.
    void NoteArrival(uint32_t clockRate, const RTP_Packet& packet);
    // Whether there has been news for the sender since the last call.
    bool TakeReportReady();
    // One record for each payload type that is heard; returns their number. None when nothing has
    // arrived since the last call: else whoever sends a single packet makes us send hundreds.
    uint32_t BuildRecords(uint32_t now, std::span<tArsFeedbackRecord> records);
    bool GetStatistics(uint8_t payloadType, tLossPeriodEstimator::Statistics& statistics) const;
    void SetParams(const tArsCollectorParams& params);

private:
    class Stream;
    void ForgetSilentStreams(uint32_t now);

    Stream* Find(uint8_t payloadType) const;
    Stream& Provide(uint32_t clockRate, const RTP_Packet& packet);  // of its payload type

    mutable tLock lock_{LockRank::ArsCollector, "ARS receive collector"};
    std::vector<std::unique_ptr<Stream>> streams_;  // by payload type; the silent ones are empty
    tArsRandom random_;
    uint32_t lastMaintenance_;
    uint32_t maintenancePeriod_;
    bool reportReady_ = false;
    bool heard_ = false;  // since the last records
    tArsCollectorParams params_;
};
