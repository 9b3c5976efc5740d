#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "ars/ars_feedback.h"
#include "ars/ars_random.h"
#include "platform/lock.h"

struct RTP_Packet;

// What a channel sent, by payload type, so that a feedback record can be matched to the packet that
// it names. Any thread may call. The first packet of a payload type allocates, the others don't.
class tLossStatCollector {
public:
    struct Match {
        uint32_t sendTime = 0;   // ms
        uint32_t sentRate = 0;   // bit/s, over the time that the record's receive rate covers
        uint32_t sentBytes = 0;  // of this type up to that packet; wraps
        bool isEarly = false;    // too little was sent yet to tell a rate
    };

    explicit tLossStatCollector(uint32_t now);
    ~tLossStatCollector();

    void Clear();
    void PushPacket(uint32_t now, const RTP_Packet& packet);
    bool FindMatch(const tArsFeedbackRecord& record, Match& match) const;

private:
    class Stream;

    mutable tLock lock_{LockRank::ArsCollector, "ARS send collector"};
    std::vector<std::unique_ptr<Stream>> streams_;
    tArsRandom random_;
    uint32_t lastMaintenance_;
    uint32_t maintenancePeriod_;
};
