/*
 * Copies RTCP reports into the client's records and measures round trips. Add notes the middle 32
 * bits of a sent report's NTP time with the tick, and GetRoundTrip looks up the one that an answer
 * quotes.
 */
#include "rtp/sent_reports.h"

#include <algorithm>

tZelSenderReport SenderReportOf(const RTCP_Packet& report, uint32_t now) {
    return {.age = now,
            .ntp_seconds = static_cast<uint32_t>(report.ntpTime >> 32),
            .ntp_fraction = static_cast<uint32_t>(report.ntpTime),
            .rtp_time = report.rtpTimestamp,
            .packets = report.packetCount,
            .bytes = report.octetCount};
}

tZelReceiverReport ReceiverReportOf(const RTCP_ReportBlock& block, uint32_t now) {
    return {.age = now,
            .fraction_lost = block.fractionLost,
            .lost = block.lost,
            .highest_sequence = block.highestSequence,
            .jitter = block.jitter,
            .last_report = block.lastReport,
            .delay = block.sinceLastReport,
            .round_trip = 0};
}

void tSentReports::Add(const RTCP_Packet& report, uint32_t now) {
    std::shift_right(sent_.begin(), sent_.end(), 1);
    sent_[0] = {static_cast<uint32_t>(report.ntpTime >> 16), now};
    last_ = SenderReportOf(report, now);
}

int64_t tSentReports::GetRoundTrip(const RTCP_ReportBlock& answer, uint32_t now) const {
    const auto sent = std::ranges::find(sent_, answer.lastReport, &Sent::ntpMiddle);
    // Unused entries hold 0 too, so a 0 would match one of them.
    if (answer.lastReport == 0 || sent == sent_.end()) return 0;
    // Back after 250 ms with a delay of 6554: 16384 - 6554 = 9830, about 150 ms. Negative if the
    // peer names a longer delay than the time that passed.
    return int64_t{now - sent->tick} * 65536 / 1000 - answer.sinceLastReport;
}
