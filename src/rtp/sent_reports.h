#pragma once

#include <array>
#include <cstdint>

#include "rtp/rtcp_packet.h"
#include "zelaudiolib.h"

// RTCP's reports as the client's records. Their ages hold the tick, until somebody asks.
tZelSenderReport SenderReportOf(const RTCP_Packet& report, uint32_t now);
tZelReceiverReport ReceiverReportOf(const RTCP_ReportBlock& block, uint32_t now);

template <typename Report>
Report WithAge(Report report, uint32_t now) {
    if (report.age != 0) report.age = now - report.age;  // 0 stays "never"
    return report;
}

// The sender reports of this end. Who answers one tells how long both ways take. Its owner's lock
// guards it.
class tSentReports {
public:
    void Add(const RTCP_Packet& report, uint32_t now);
    const tZelSenderReport& GetLast() const { return last_; }

    // In 1/65536 s; 0 when the answered report isn't known.
    int64_t GetRoundTrip(const RTCP_ReportBlock& answer, uint32_t now) const;

private:
    struct Sent {
        uint32_t ntpMiddle;
        uint32_t tick;
    };

    std::array<Sent, 11> sent_{};  // the newest first
    tZelSenderReport last_{};
};
