/*
 * Decides when the channel's next RTCP report is due and fills the records for it from the link
 * and channel counters. RTCP_MultiSessionIsReportDue keeps the schedule, ages silent sources and
 * draws a new random interval whenever the old one has run out. Once it returns true,
 * RTCP_MultiSessionGetReadyPackets builds the report, a pending goodbye and the SDES items.
 * Building closes the counting interval of each reported link, so records that are made but not
 * sent lose their interval's figures.
 */
#include <algorithm>

#include "rtp/rtp_library_internal.h"

namespace {

constexpr uint32_t kMaxReportBlocks = 31;
constexpr uint32_t kReferenceLifeMs = 10000;
constexpr uint64_t kLongestInterval = 1'000'000 << 10;  // keeps times comparable

// Intervals are seconds with 10 fraction bits.
uint32_t ToMs(uint64_t interval) {
    // 2560 is 2.5 seconds: 2 * 1000 plus 512 * 1000 / 1024 gives 2500 ms.
    return static_cast<uint32_t>((interval >> 10) * 1000 + ((interval & 1023) * 1000 >> 10));
}

uint64_t Interval(const RTP_ReportTiming& timing, uint32_t sources, uint64_t bandwidth) {
    const uint64_t minimum = timing.initial ? 2560 : 5120;
    if (bandwidth == 0) return minimum;
    // Size and bandwidth both carry 10 fraction bits, which cancel in the division; the extra
    // shift gives them back to the result. 100 sources of 100 bytes at 1000 bytes/s give 10240,
    // ten seconds.
    return std::clamp((sources * timing.averageSize << 10) / bandwidth, minimum, kLongestInterval);
}

// A quarter of the bandwidth belongs to the senders while they are few. `sending`: whose share to
// reckon with.
uint64_t SharedInterval(const RTP_Channel& channel, bool sending) {
    const RTP_ReportTiming& timing = channel.timing;
    const uint32_t members = channel.Members();
    const uint32_t senders = channel.Senders();
    // With 8 members, 2 senders are still few: they share 250 of 1000 bytes/s and the other 6
    // share 750. A third sender puts all into one pool.
    if (senders > members / 4) return Interval(timing, members, timing.bandwidth);
    if (sending) return Interval(timing, senders, timing.bandwidth / 4);
    return Interval(timing, members - senders, timing.bandwidth / 4 * 3);
}

void AgeSources(RTP_Channel& channel) {
    const RTP_ReportTiming& timing = channel.timing;
    // This needs the schedule that has just run out, so the caller ages sources before it sets
    // `next` anew.
    const uint32_t senderLife = 2 * (timing.next - timing.last);
    const uint32_t life = 5 * ToMs(SharedInterval(channel, false));
    for (auto source = channel.sources.begin(); source != channel.sources.end();) {
        RTP_Link& link = *source->second;
        ++source;  // releasing the link takes its entry away
        if (channel.now - link.lastRtp > senderLife) link.sending = false;
        if (channel.now - link.lastActivity > life) RTP_ReleaseSource(channel, link);
    }
}

RTCP_ReportBlock MakeBlock(RTP_Link& link, uint32_t now) {
    RTCP_ReportBlock block;
    block.ssrc = link.ssrc;
    block.source = link.peer->id;
    block.highestSequence = link.cycles + link.highestSequence;
    // Who only sends reports of rates has no numbers yet.
    const uint32_t expected =
        link.received != 0 ? block.highestSequence - link.baseSequence + 1 : 0;
    block.lost =
        std::clamp<int32_t>(static_cast<int32_t>(expected - link.received), -0x800000, 0x7FFFFF);

    const uint32_t expectedNow = expected - link.expectedBefore;
    const int64_t lostNow = int64_t{expectedNow} - (link.received - link.receivedBefore);
    // 5 lost of 50 give 1280 / 50 = 25, in 256ths. More received than expected leaves the fraction
    // at its default.
    if (expectedNow != 0 && lostNow > 0) {
        // All of them lost would be 256.
        block.fractionLost =
            static_cast<uint8_t>(std::min<int64_t>((lostNow << 8) / expectedNow, 255));
    }
    link.expectedBefore = expected;
    link.receivedBefore = link.received;

    block.jitter = link.jitter >> 4;
    if (link.reportNtp != 0) {
        // The middle 32 bits of the NTP time, and the delay in 1/65536 s: 500 ms become 32768.
        block.lastReport = static_cast<uint32_t>(link.reportNtp >> 16);
        block.sinceLastReport =
            static_cast<uint32_t>((uint64_t{now - link.reportArrival} << 16) / 1000);
    }
    link.receivedSinceReport = false;
    return block;
}

// In turn, when there are more sources than blocks.
void AddReportBlocks(RTP_Channel& channel, RTCP_Packet& record) {
    auto link = channel.links.find(channel.nextReported);
    if (link == channel.links.end()) link = channel.links.begin();
    for (; link != channel.links.end() && record.reports.size() < kMaxReportBlocks; ++link) {
        RTP_Link& source = link->second;
        if (source.active && !source.contributorOnly && source.receivedSinceReport) {
            record.reports.push_back(MakeBlock(source, channel.now));
        }
    }
    // Of 40 sources the first report takes 31 and the next one the other 9. After the end, or when
    // the noted peer is gone, the turn starts at the first link.
    channel.nextReported = link == channel.links.end() ? 0 : link->first;
}

void MakeReport(RTP_Channel& channel, RTCP_Packet& record) {
    record.type = RTCP_Packet::kReceiverReport;
    if (channel.sentSinceReport || channel.sentInPreviousInterval) {
        record.type = RTCP_Packet::kSenderReport;
        if (channel.now - channel.referenceTime > kReferenceLifeMs) channel.referenceValid = false;
        if (channel.referenceValid) {
            record.ntpTime = channel.referenceNtp;
            record.rtpTimestamp = channel.referenceTimestamp;
        }
        record.packetCount = channel.packetsSent;
        record.octetCount = channel.octetsSent;
        // The flag moves on by one report, so a channel that stops sending makes one more sender
        // report before it turns to receiver reports.
        channel.sentInPreviousInterval = channel.sentSinceReport;
        channel.sentSinceReport = false;
    }
    record.senderSsrc = channel.ssrc;
    record.sender = channel.id;
    AddReportBlocks(channel, record);
}

RTCP_SdesItem MakePriv(std::string_view prefix, std::string_view value) {
    // An item holds at most 255 bytes, one of which is the prefix length: 100 + 154 + 1 just fits.
    // The value is cut only if shortening the prefix wasn't enough.
    if (prefix.size() + value.size() + 1 > 255) {
        prefix = prefix.substr(0, 100);
        if (prefix.size() + value.size() >= 255) value = value.substr(0, 154);
    }
    return {SdesType::Priv, value, prefix};
}

// Texts for which the reports leave no room are left out, the last first.
void MakeSdes(const RTP_Channel& channel, size_t reportBlocks, RTCP_Packet& record) {
    constexpr size_t kAllElse = 150;  // headers, a goodbye, and requests for pictures
    constexpr size_t kBlock = 24;
    size_t room = kMaxRtcpSize - kAllElse - kBlock * reportBlocks;
    const auto add = [&](const RTCP_SdesItem& item) {
        const size_t size = 3 + item.prefix.size() + item.text.size();
        // A text that doesn't fit is passed over, and a shorter one after it may still get in. The
        // CNAME is tried first; even with 31 blocks there are 578 bytes of room.
        if (size > room) return;
        room -= size;
        record.items.push_back(item);
    };
    record.type = RTCP_Packet::kSdes;
    const RTP_ChannelParams& params = channel.params;
    for (size_t i = 0; i < RTP_ChannelParams::kPrivPrefix; ++i) {
        if (params.flags & (RTP_ChannelParams::kCname << i))
            add({SdesType{static_cast<uint8_t>(i + 1)}, params.texts[i], {}});
    }
    if (params.flags & RTP_ChannelParams::kPriv) {
        add(MakePriv(params.texts[RTP_ChannelParams::kPrivPrefix],
                     params.texts[RTP_ChannelParams::kPrivValue]));
    }
    record.chunks.push_back(
        {channel.ssrc, channel.id, 0, static_cast<uint32_t>(record.items.size())});
}

// When sources leave, the next report comes earlier by their share. Else a flood of strangers would
// keep reports back for hours after it has passed.
void ReconsiderNextReport(RTP_ReportTiming& timing, uint32_t members, uint32_t now) {
    // Only a report still ahead is moved, which also keeps next - now from wrapping. If 10 members
    // become 5 with 4000 ms to go, 2000 remain.
    if (members < timing.members && timing.next - timing.last > now - timing.last) {
        timing.next =
            now + static_cast<uint32_t>(uint64_t{timing.next - now} * members / timing.members);
    }
    // Newcomers don't raise the number, since `next` was reckoned without them; their leaving
    // again must not bring the report forward.
    timing.members = std::min(timing.members, members);
}

}  // namespace

bool RTCP_MultiSessionIsReportDue(RTP_Channel& channel, uint32_t now) {
    channel.now = now;
    RTP_ForgetDeparted(channel);
    RTP_ReportTiming& timing = channel.timing;
    if (timing.started) {
        ReconsiderNextReport(timing, channel.Members(), now);
        if (now - timing.last < timing.next - timing.last) return false;
        AgeSources(channel);
    }
    // Somewhere between a half and one and a half of the interval, so that reports spread.
    const uint64_t spread = 512 + channel.session->random() % 1024;
    // The interval is drawn again after ageing, so it reflects who is there now, and the report is
    // put off if the new one is longer. An interval of 5120 becomes 2050 to 6149 ms. The first
    // call is due at once.
    const uint32_t interval = ToMs(SharedInterval(channel, channel.sentEver) * spread / 1248);
    const bool due = !timing.started || now - timing.last >= interval;
    if (due) timing.last = now;
    timing.next = timing.last + interval;
    timing.members = channel.Members();
    if (due) timing.initial = false;
    timing.started = true;
    return due;
}

uint32_t RTCP_MultiSessionGetReadyPacketsCount(const RTP_Channel& channel) {
    return channel.byePending ? 3 : 2;
}

RTP_Error RTCP_MultiSessionGetReadyPackets(RTP_Channel& channel, std::span<RTCP_Packet> records,
                                           uint32_t& count, uint32_t now) {
    count = 0;
    const uint32_t needed = RTCP_MultiSessionGetReadyPacketsCount(channel);
    if (records.empty()) return RTP_Error::InvalidArgument;
    // Nothing has been changed up to here, so the caller can try again with more records.
    if (records.size() < needed) return RTP_Error::MorePackets;
    channel.now = now;
    for (RTCP_Packet& record : records.first(needed)) record.Clear();

    MakeReport(channel, records[0]);
    if (channel.byePending) {
        records[1].type = RTCP_Packet::kBye;
        records[1].byes.push_back({channel.byeSsrc, channel.id});
        channel.byePending = false;
    }
    // The SDES record comes last because its room depends on how many blocks the report took.
    // `needed` dates from before byePending was cleared and still counts the goodbye.
    MakeSdes(channel, records[0].reports.size(), records[needed - 1]);
    count = needed;
    return RTP_Error::Ok;
}
