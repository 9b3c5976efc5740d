// Rate control of pictures.
#include <gtest/gtest.h>

#include <random>

#include "ars/ars_feedback.h"
#include "ars/ars_stream_binding.h"
#include "ars/line_meter.h"
#include "ars/video_mode_range.h"
#include "base/codec_types.h"
#include "base/log.h"
#include "rtp/rtp_packet.h"
#include "support/allocation_counter.h"

namespace {

bool TakesAll(uint32_t, uint32_t, uint32_t) {
    return true;
}

TEST(VideoModeRange, FindsModesForABitRateWithinItsLimits) {
    tVideoModeRange range(CT_VIDEO_H264, TakesAll);
    EXPECT_EQ(range.GetLimits().minimumRate, 15000u);
    EXPECT_EQ(range.GetLimits().maximumRate, 1320000u);
    // The limits sort themselves: 100000 becomes the lower bit rate, at mode 20, and 600000 the
    // upper, at mode 55.
    range.SetLimits({600000, 100000, 30, 0});  // in any order
    EXPECT_EQ(range.GetMinModeIndex(), 20u);
    EXPECT_EQ(range.GetMaxModeIndex(), 55u);
    EXPECT_EQ(range.FindModeForBitrate(300000), 41u);
    EXPECT_EQ(range.FindNextModeUp(300000), 42u);
    EXPECT_EQ(range.FindNextModeDown(300000), 40u);
    // Below the lower limit the search ends at the lowest mode allowed.
    EXPECT_EQ(range.FindModeForBitrate(50000), 20u);
}

TEST(VideoModeRange, KeepsTheLimitsThatWereAskedForThroughAllSizes) {
    tVideoModeRange range(CT_VIDEO_H264, TakesAll);
    range.SetLimits({50000, 2500000, 5, 30});
    // The table ends here for the first picture size, but the 2500000 asked for is kept and counts
    // again as soon as a larger picture reaches it.
    EXPECT_EQ(range.GetLimits().maximumRate, 1320000u);
    EXPECT_TRUE(range.SetImageSize(1280, 720));
    EXPECT_EQ(range.GetLimits().minimumRate, 50000u);
    EXPECT_EQ(range.GetLimits().maximumRate, 2500000u);
}

TEST(VideoModeRange, ShowsAsManyPicturesAsTheClientKnowsToBeGood) {
    tVideoModeRange range(CT_VIDEO_H264, TakesAll);
    range.SetLimits({52500, 2500000, 5, 30});
    range.SetGoodPoint({300000, 25});
    const auto frameRate = [&](uint32_t bitrate) {
        tArsVideoMode mode;
        range.GetModeInfo(range.FindModeForBitrate(bitrate), mode);
        return mode.frameRate;
    };
    // The frame rate goes through the good point, stays there at twice its bit rate and has
    // reached the maximum at three times.
    EXPECT_EQ(frameRate(300000), 25);
    EXPECT_EQ(frameRate(600000), 25);
    EXPECT_EQ(frameRate(900000), 30);
    // The middle between 52500 and 300000 is 176250, and the middle between 5 and 25 pictures is
    // 15.
    EXPECT_NEAR(frameRate(180000), 15, 1) << "half way down";
    EXPECT_EQ(frameRate(52500), 5);
}

TEST(VideoModeRange, GivesSlowModesASmallerPicture) {
    tVideoModeRange range(CT_VIDEO_H264, TakesAll);
    range.SetLimits({0, 9000000, 5, 15});
    tArsVideoMode mode;
    EXPECT_TRUE(range.GetModeInfo(10, mode));
    EXPECT_EQ(mode.frameRate, 5);
    EXPECT_EQ(mode.areaScale, 1);
    EXPECT_TRUE(range.SetScalingEnabled(true));
    // Tells whether anything changed, so the second call is false although scaling is on.
    EXPECT_FALSE(range.SetScalingEnabled(true));
    range.GetModeInfo(10, mode);
    // Mode 10 is held at the lowest frame rate and gets a quarter of the area. Mode 60 reaches the
    // highest and keeps its full picture.
    EXPECT_EQ(mode.areaScale, 0.25f);
    range.GetModeInfo(60, mode);
    EXPECT_EQ(mode.frameRate, 15);
    EXPECT_EQ(mode.areaScale, 1);
    // The table has modes 0 to 73.
    EXPECT_FALSE(range.GetModeInfo(74, mode));
}

TEST(VideoModeTable, GrowsWithThePicture) {
    tVideoModeTable table(CT_VIDEO_H264,
                          [](uint32_t, uint32_t width, uint32_t) { return width != 100; });
    // Fetched once and read after each change of size, so the table must refill its modes in
    // place.
    const auto modes = table.GetModes();
    EXPECT_FALSE(table.SetImageSize(100, 100));
    EXPECT_TRUE(table.SetImageSize(704, 576));
    // Bit rates grow with the square root of the area: 704 x 576 has four times the area of 352 x
    // 288 and twice the rate. Likewise mode 1 goes from 9375 to 18750 between the two smaller
    // sizes.
    EXPECT_EQ(modes[0].bitrate, 30000u);
    EXPECT_EQ(modes[73].bitrate, 2640000u);
    EXPECT_TRUE(table.SetImageSize(176, 144));
    EXPECT_EQ(modes[1].bitrate, 9375u);
    EXPECT_TRUE(table.SetImageSize(352, 288));
    EXPECT_EQ(modes[1].bitrate, 18750u);
}

TEST(LineMeter, TellsALateReportFromALostOne) {
    tLineMeter meter;
    uint32_t count = 0;
    const auto report = [&](uint32_t sent, uint32_t arrival) {
        ++count;
        // The first value is when the report is back, 20 ms after the packet arrived.
        meter.Push({arrival + 20, sent, arrival, count * 1000, uint16_t(count), 0});
    };
    for (uint32_t sent = 0; sent < 3000; sent += 100) report(sent, sent + 20);
    // Sent 100 ms after the last one, but 720 ms on the way instead of 20. That alone may be a
    // queue or a gap in the reports; only the silence up to 4000 decides for losses.
    report(3000, 3720);
    EXPECT_FALSE(meter.LosesReports(3740)) << "it has just come";
    EXPECT_TRUE(meter.LosesReports(4000));
    // Sent 400 ms after the one before and arrived 1 ms after it.
    report(3400, 3721);
    EXPECT_FALSE(meter.LosesReports(4300)) << "the line only stood still: all came at once";
}

TEST(LineMeter, SeesAQueueThatWasThereBeforeTheFirstReport) {
    const struct {
        uint32_t trip, held;
        bool isFull;
    } cases[] = {{1100, 300, true}, {300, 300, false}, {20, 2000, false}};
    for (const auto& c : cases) {
        tLineMeter meter;
        // The reports are back after 1400, 600 and 2020 ms. Only without the time that the other
        // side held them does the way remain, so the last case, which took longest, has no queue
        // at all.
        meter.Push({c.trip + c.held, 0, c.trip, 1000, 1, 0, c.held});
        EXPECT_EQ(meter.GetQueue() != 0, c.isFull) << c.trip;
    }
}

TEST(LineMeter, TakesItsOwnSleepForNoQueue) {
    constexpr uint32_t kSleptMs = 20'000;
    tLineMeter meter;
    for (uint32_t sent = 0, count = 0; sent < 6000; sent += 100) {
        // From 3000 on the other clock is 20 s ahead: the packet of 3000 arrives at 23020 by that
        // clock, yet its report is here at 3040. A round trip of 40 ms leaves no room for a queue,
        // so the clocks have moved apart.
        const uint32_t arrival = sent + 20 + (sent < 3000 ? 0 : kSleptMs);
        ++count;
        meter.Push({sent + 40, sent, arrival, count * 1000, uint16_t(count), 0});
        EXPECT_EQ(meter.GetQueue(), 0u) << sent;
    }
}

// One video channel, and the reports that it gets.
class ArsVideo : public testing::Test {
protected:
    static constexpr uint32_t kPeer = 77;

    // Keeps what rate control sets and counts what it asks for, so that the tests can read both.
    // It refuses audio modes, since this channel has none.
    struct tFakeChannel final : tiArsChannel {
        uint32_t GetLocalSSRC() override { return 1234; }
        bool SendArsPacket(std::span<uint8_t>) override { return ++reports, true; }
        bool GetAudioMode(tArsAudioMode&) override { return false; }
        bool SetAudioMode(const tArsAudioMode&) override { return false; }
        bool GetVideoMode(tArsVideoMode& m) override { return m = mode, true; }
        bool SetVideoMode(const tArsVideoMode& m) override { return mode = m, true; }
        uint32_t GetCaptureRates(std::span<float> out) override {
            std::ranges::copy(offered, out.begin());
            return uint32_t(offered.size());
        }
        void SetCaptureRate(float rate) override { captureRate = rate; }
        void RequestIntraFrame() override { ++intraRequests; }
        void RequestIntraFrameAfterLoss() override { ++refreshes; }

        tArsVideoMode mode;
        std::vector<float> offered;
        float captureRate = 0;
        int intraRequests = 0;
        int refreshes = 0;
        int reports = 0;
    };

    ArsVideo() {
        channel_.mode.width = 352;
        channel_.mode.height = 288;
        rateControl_.SetRateRange(now_, 2000000, 50000);
        rateControl_.AddParticipant(now_, kPeer);
        rateControl_.SetOn(true);
        rateControl_.SetRate(now_, 300000);
        // The channel's own SSRC; a record about another source is not taken for this stream.
        record_.source = 1234;
        record_.payloadType = 34;
        record_.flags = 0x1FEF;
        record_.fecData = 5;
    }

    // Pictures go both ways, with parity in every other five seconds, and a report comes each 300
    // ms.
    void Run(uint32_t ms) {
        RTP_Packet packet;
        packet.codecType = CT_VIDEO_H264;
        packet.payloadType = 34;
        packet.payloadSize = 1000;
        packet.participantKey = kPeer;
        RTP_Packet parity = packet;
        parity.codecType = TAV_FEC;
        parity.payloadType = 125;
        // Compared for equality because the clock wraps on the way, where a less-than would end
        // the loop at once. So ms must be a multiple of 10.
        for (const uint32_t end = now_ + ms; now_ != end; now_ += 10) {
            packet.sequence = ++sequence_;
            rateControl_.OnPacketSent(now_, packet);
            rateControl_.OnPacketReceived(now_, packet);
            if (now_ / 5000 % 2) {
                ++parity.sequence;
                rateControl_.OnPacketSent(now_, parity);
                rateControl_.OnPacketReceived(now_, parity);
            }
            rateControl_.Process(now_);
            // Thirty packets of 10 ms each make the 300 ms.
            if (sequence_ % 30 == 0) Report();
        }
    }
    void Report() {
        record_.lastSequence = sequence_;
        record_.holdTime = 0;
        rateControl_.OnFeedback(now_, kPeer, record_);
        // A request goes out with one report only; a test that wants another sets the flag again.
        record_.flags &= ~tArsFeedbackRecord::kWantsIntra;
    }

    uint32_t now_ = 0u - 15'000;  // wraps when losses begin
    uint16_t sequence_ = 0;
    tArsFeedbackRecord record_;
    tLog log_{"ArsVideo.log"};
    tFakeChannel channel_;
    std::atomic<uint32_t> videosOn_{0};
    // Declared last because it is given the clock, the log, the counter and the channel, which
    // must exist before it and outlive it.
    tArsStreamBinding rateControl_{now_, channel_, videosOn_, &log_,
                                   std::make_unique<tArsStreamProfile>(TakesAll)};
};

TEST_F(ArsVideo, GrowsWhileAllArrivesAndGivesWayToLosses) {
    EXPECT_EQ(channel_.mode.bitrate, 300000u);
    Run(15000);
    const uint32_t grown = channel_.mode.bitrate;
    EXPECT_GE(grown, 375000u);
    EXPECT_EQ(channel_.refreshes, 0);

    // The count is a running total, so three more mean three new losses. One report is enough to
    // lower the rate by at least an eighth and to ask for one refresh.
    record_.lost += 3;
    Report();
    EXPECT_LE(channel_.mode.bitrate, grown * 7 / 8);
    EXPECT_EQ(channel_.refreshes, 1);

    // 2,592,000,000 ms is more than half the range of 32 bits, so a time from before would seem to
    // lie in the future if the difference were read with a sign.
    now_ += 30 * 24 * 3'600'000u;
    rateControl_.SetRate(now_, 300000);
    Run(15000);
    EXPECT_GE(channel_.mode.bitrate, grown) << "another call begins anew, also a month later";
}

TEST_F(ArsVideo, CountsTheLossesOfEachReceiverForItself) {
    constexpr uint32_t kOther = kPeer + 1;
    rateControl_.AddParticipant(now_, kOther);
    tArsFeedbackRecord other = record_;
    // The total stays at 1 while that of the first receiver stays at 0. If both were compared with
    // one remembered number, each change of receiver would look like a loss.
    other.lost = 1;  // of long ago
    for (int i = 0; i < 50; ++i) {
        Run(300);
        other.lastSequence = sequence_;
        rateControl_.OnFeedback(now_, kOther, other);
    }
    EXPECT_GE(channel_.mode.bitrate, 375000u);
    EXPECT_EQ(channel_.refreshes, 0);
}

TEST_F(ArsVideo, StaysWithinItsRangeWhateverReportsSay) {
    rateControl_.SetAnalysisEnabled(true);
    std::mt19937 random(1);
    // One value in four is all ones, which remains so in the narrower fields too. The others are
    // shifted by 0 to 31 bits, so that small numbers are as likely as large ones.
    const auto any = [&] { return random() % 4 ? random() >> random() % 32 : 0xFFFFFFFF; };
    for (int i = 0; i < 20000; ++i) {
        if (i % 20 == 0) Run(100);
        // One of the last 50 packets sent, so that the report isn't set aside for its sequence
        // number alone.
        tArsFeedbackRecord record{1234, uint16_t(any()), 34, uint16_t(sequence_ - random() % 50)};
        record.holdTime = any();
        record.reserved = any();
        record.receiveRate = any();
        record.jitter = uint16_t(any());
        record.delayTrend = int16_t(any());
        record.burstShare = uint8_t(any());
        record.burstGrowth = uint8_t(any());
        record.lost = uint16_t(any());
        record.fecData = uint8_t(any());
        record.fecParity = uint8_t(any());
        rateControl_.OnFeedback(now_, kPeer, record);
        ASSERT_GE(channel_.mode.bitrate, 2900u);  // a picture in 10 s
        // The last mode for 352 x 288 ends here, below the 2000000 that the client allows.
        ASSERT_LE(channel_.mode.bitrate, 1320000u);
    }
}

TEST_F(ArsVideo, ReportsOnlyWhatIsNew) {
    RTP_Packet packet;
    packet.codecType = CT_VIDEO_H264;
    packet.payloadType = 34;
    packet.participantKey = kPeer;
    rateControl_.OnPacketReceived(now_, packet);
    // Thirty seconds in which nothing more arrives: the one packet is reported once and not again.
    for (int i = 0; i < 3000; ++i) rateControl_.Process(now_ += 10);
    EXPECT_EQ(channel_.reports, 1);
    Run(10'000);
    EXPECT_GT(channel_.reports, 25);
}

TEST_F(ArsVideo, TakesNoMemoryOnceItRuns) {
    if (!AllocationCounter::IsActive()) GTEST_SKIP();
    // Long enough for two stretches with parity and two without, so that both kinds of packet have
    // been seen before the counting starts.
    Run(20000);
    const AllocationCounter counter;
    Run(20000);
    EXPECT_EQ(counter.Count(), 0u);
}

TEST_F(ArsVideo, PassesRequestsForIntraPicturesAndFecOn) {
    rateControl_.SetAnalysisEnabled(true);
    Run(1000);
    EXPECT_EQ(channel_.mode.fecParity, 0);
    record_.flags |= tArsFeedbackRecord::kWantsIntra;
    record_.fecData = 4;
    record_.fecParity = 1;
    Report();
    // A request of the receiver is passed on as such and doesn't count among the refreshes after
    // loss.
    EXPECT_EQ(channel_.intraRequests, 1);
    EXPECT_EQ(channel_.mode.fecData, 4);
    EXPECT_EQ(channel_.mode.fecParity, 1);

    // The record that carries the request may be about parity.
    Run(10000);
    record_.flags |= tArsFeedbackRecord::kWantsIntra;
    record_.payloadType = 125;
    Report();
    EXPECT_EQ(channel_.intraRequests, 2);

    // The request is set once more, but for a source that isn't this channel, so the count must
    // stay.
    record_.source = 99;  // about somebody else's pictures
    record_.flags |= tArsFeedbackRecord::kWantsIntra;
    Report();
    EXPECT_EQ(channel_.intraRequests, 2);
}

TEST_F(ArsVideo, ChoosesTheCamerasRateForACall) {
    // With 15, 25 and 60 on offer it takes 25. Where both are above 30 it takes the lower one,
    // although it comes second, and a camera that names no rates is asked for 30.
    for (const auto& [offered, chosen] :
         {std::pair{std::vector<float>{15, 25, 60}, 25.0f},
          std::pair{std::vector<float>{60, 50}, 50.0f}, std::pair{std::vector<float>{}, 30.0f}}) {
        // The rate is chosen when rate control goes on, and the fixture has done that already, so
        // it must go off before a new offer is looked at.
        rateControl_.SetOn(false);
        channel_.offered = offered;
        rateControl_.SetOn(true);
        EXPECT_EQ(channel_.captureRate, chosen);
    }
}

}  // namespace
