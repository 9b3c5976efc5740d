/*
 * Drives a tPerfMonitor with a hand-turned clock and made-up processor times, and watches which
 * limits it sets on a fake encoder. The fixture closes a loop: the limits change what a picture
 * costs, the cost changes the load, and the next cycle reads that load. Reports must come before
 * the cycle that is to see them. The last test builds its own monitor for the quota mode, where
 * each picture asks for time first.
 */
#include "perf/perf_monitor.h"

#include <gtest/gtest.h>

#include "base/codec_types.h"

namespace {

// Keeps the last limit of each kind. Zero stands for no limit, both here and in the fixture's
// simulation.
struct tFakeEncoder final : tiEncoderPerfControl {
    void SetFrameRateLimit(float limit) override { frameRate = limit; }
    void SetEconomyMode(uint8_t value) override { mode = value; }
    void SetMaxPictureArea(uint32_t pixels) override { area = pixels; }

    float frameRate = 0;
    uint8_t mode = 0;
    uint32_t area = 0;
};

struct tFakeListener final : tiPerfListener {
    void OnPerfReport(std::span<const tPerfParticipantReport> reports) override {
        // Copied, because the tests look at the reports after the call, when the span may no
        // longer be valid.
        report.assign(reports.begin(), reports.end());
        ++reportCount;
    }
    void OnPictureAreaChanged() override { ++areaChanges; }

    std::vector<tPerfParticipantReport> report;
    int reportCount = 0;
    int areaChanges = 0;
};

// A machine with one video call: an encoder that does as it is told, and other programs. Turns the
// clock, and does the work of the monitor's thread.
class PerfMonitor : public testing::Test {
protected:
    static constexpr uint32_t kChannel = 1, kParticipant = 9;

    PerfMonitor() {
        EXPECT_TRUE(monitor_.RegisterChannel(kChannel, &listener_, &encoder_));
        EXPECT_TRUE(monitor_.Start());  // its own thread first looks after a second
    }

    // The width stays 352 and the area limit lowers the height: 50688 pixels give 144 lines.
    uint32_t Height() const { return encoder_.area ? std::min(encoder_.area / 352, 288u) : 288; }
    // Of one picture, in a share of a second.
    double Cost() const { return 0.02 * (encoder_.mode ? 0.8 : 1) * Height() / 288; }
    void Run(int seconds) {
        for (; seconds > 0; --seconds) {
            // Read once for each simulated second, so a new rate limit takes effect in the second
            // after the cycle that set it.
            const auto rate =
                uint32_t(encoder_.frameRate ? std::min(encoder_.frameRate, 30.0f) : 30);
            const auto ticks = uint64_t(Cost() * kPerfCounterFrequency);
            for (uint32_t i = 0; i < rate; ++i) {
                // The differences of rounded-down times add up to exactly 1000 ms: at 30 pictures
                // the steps are 33, 33, 34 and so on. A fixed step of 33 would lose 10 ms every
                // second.
                clock_.Advance((i + 1) * 1000 / rate - i * 1000 / rate);
                monitor_.ReportEncodeTime(&encoder_, CT_VIDEO_H264, ticks, ticks, 352, Height(),
                                          encoder_.mode);
            }
            const double load = Cost() * rate + otherLoad_;
            times_.process += int64_t(load * kPerfCounterFrequency);
            times_.idle += int64_t((1 - load) * kPerfCounterFrequency);
            monitor_.RunCycle();
        }
    }

    // Starts 4096 ms before 2^32, so a 32-bit count of milliseconds wraps during the fifth second
    // of a run.
    ManualClock clock_{0xFFFFF000};
    tPerfMonitor::tTimes times_{};
    tFakeEncoder encoder_;
    tFakeListener listener_;
    double otherLoad_ = 0;
    // Declared last, so that it is built after the clock and the times it reads, and destroyed
    // before the listener and the encoder it holds pointers to.
    tPerfMonitor monitor_{clock_, [this] { return times_; }};
};

TEST_F(PerfMonitor, LeavesEncodersAloneWhileThereIsRoom) {
    Run(60);
    // 30 pictures at 0.02 seconds each make 0.6.
    EXPECT_NEAR(monitor_.GetLoads().process, 0.6, 0.02);
    EXPECT_NEAR(monitor_.GetLoads().system, 0.6, 0.02);
    EXPECT_EQ(encoder_.mode, 0);
    EXPECT_EQ(encoder_.frameRate, 0);
    EXPECT_EQ(encoder_.area, 0u);
}

TEST_F(PerfMonitor, MakesVideoCheaperStepByStepAndGivesItBack) {
    struct Case {
        double otherLoad;
        bool slower, smaller;
    };
    // The cases build on each other, as the limits stay from one to the next. With economy mode,
    // 30 pictures cost 0.48. Beside 0.30 that makes 0.78 and is enough; beside 0.50 it makes 0.98,
    // so the rate must fall. Beside 0.80 even 10 pictures make 0.96, so the size must shrink too.
    for (const Case& c :
         {Case{0.30, false, false}, Case{0.50, true, false}, Case{0.80, true, true}}) {
        SCOPED_TRACE(c.otherLoad);
        otherLoad_ = c.otherLoad;
        Run(40);
        EXPECT_EQ(encoder_.mode, 1);
        EXPECT_EQ(encoder_.frameRate != 0 && encoder_.frameRate < 29, c.slower);
        EXPECT_EQ(encoder_.area != 0, c.smaller);
        EXPECT_LT(monitor_.GetLoads().system, 0.95f);
    }
    EXPECT_GT(listener_.areaChanges, 0);
    EXPECT_GE(encoder_.frameRate, 10);
    EXPECT_GE(encoder_.area, 160u * 120u);

    otherLoad_ = 0;
    Run(300);
    EXPECT_EQ(encoder_.mode, 0);
    // A limit that has been raised again stays a number; unlike after Stop, it need not go back to
    // zero.
    EXPECT_GE(encoder_.frameRate, 29);
    EXPECT_GE(encoder_.area, 352u * 288u);
}

TEST_F(PerfMonitor, TakesItsLimitsBackWhenItStops) {
    otherLoad_ = 0.8;
    Run(40);
    ASSERT_NE(encoder_.area, 0u);
    monitor_.Stop();
    EXPECT_FALSE(monitor_.IsRunning());
    // No cycle runs after Stop, so Stop itself must have lifted the limits.
    EXPECT_EQ(encoder_.mode, 0);
    EXPECT_EQ(encoder_.frameRate, 0);
    EXPECT_EQ(encoder_.area, 0u);
    EXPECT_FALSE(monitor_.ReportEncodeTime(&encoder_, CT_VIDEO_H264, 1, 1, 352, 288, 0));
    EXPECT_TRUE(monitor_.Start());
}

TEST_F(PerfMonitor, TellsAChannelWhatItsParticipantsCost) {
    const int key = 0;
    EXPECT_FALSE(monitor_.RegisterParticipant(2, kParticipant, &key));
    EXPECT_TRUE(monitor_.RegisterParticipant(kChannel, kParticipant, &key));
    // The key already belongs to kParticipant, and reports of decoding name only the key, so it
    // can't stand for two participants.
    EXPECT_FALSE(monitor_.RegisterParticipant(kChannel, 10, &key));
    for (int i = 0; i < 200; ++i) {
        clock_.Advance(40);
        monitor_.ReportDecodeFormat(&key, 0);
        monitor_.ReportDecodeTime(&key, 1000000, 2000000);
        monitor_.ReportRenderTime(kChannel, kParticipant, 800000);
    }
    monitor_.RunCycle();
    monitor_.SendChannelReports();
    ASSERT_EQ(listener_.report.size(), 1u);
    EXPECT_EQ(listener_.report[0].participant, kParticipant);
    // 2 ms of decoding 25 times a second, and a share of the window for one painting.
    EXPECT_NEAR(listener_.report[0].costPerFrame, 0.002 + 0.0001, 2e-5);
    EXPECT_NEAR(listener_.report[0].decodeCostPerFrame, 0.002, 2e-5);

    monitor_.UnregisterChannel(kChannel);
    // A participant outlives its channel; only its own removal makes the monitor forget the key.
    EXPECT_TRUE(monitor_.ReportRenderTime(kChannel, kParticipant, 1));
    EXPECT_TRUE(monitor_.UnregisterParticipant(kChannel, kParticipant));
    EXPECT_FALSE(monitor_.ReportDecodeTime(&key, 1, 1));
}

TEST_F(PerfMonitor, KeepsItsListsShort) {
    int taken = 0;
    for (int i = 0; i < 2000; ++i) {
        taken += monitor_.ReportEncodeTime(&encoder_, CT_VIDEO_H264, 1, 1, 352, 288, 0);
    }
    // No report after the 1001st is taken, as the test neither moves the clock nor runs a cycle in
    // between.
    EXPECT_EQ(taken, 1001);
    EXPECT_FALSE(monitor_.ReportEncodeTime(&encoder_, CT_VIDEO_H264, 1, 1, 0, 288, 0));
    // Another codec begins afresh.
    EXPECT_TRUE(monitor_.ReportEncodeTime(&encoder_, CT_VIDEO_H263, 1, 1, 352, 288, 0));
}

TEST_F(PerfMonitor, RefusesThresholdsOutsideTheirRange) {
    EXPECT_TRUE(monitor_.SetThresholds({0.5f, 1}));
    EXPECT_FALSE(monitor_.SetThresholds({0.5f, 1.2f}));
    EXPECT_FALSE(monitor_.SetThresholds({-0.1f, 0.5f}));
    // A refused call changes nothing: the 1 is from the first call, which also shows that the
    // upper bound itself is allowed.
    EXPECT_EQ(monitor_.GetThresholds().system, 1);
    EXPECT_FALSE(monitor_.RegisterChannel(kChannel, nullptr, nullptr));
}

// Where a container may use little of a processor, pictures take what the voice leaves.
TEST(PerfMonitorWithQuota, LetsPicturesGiveWayToTheVoice) {
    constexpr uint32_t kSeconds = 20;
    struct Case {
        double voice;           // share of the time
        uint32_t fewest, most;  // pictures a second
    };
    // A picture costs 10 ms to encode and 5 ms to decode, 0.375 of each 40 ms. Beside a voice of
    // 0.1 nearly all 25 fit. Beside 0.55 the sum would be 0.925, yet at most 16 may pass, so some
    // time must stay free.
    for (const Case& c : {Case{0.1, 24, 25}, Case{0.55, 4, 16}, Case{0.99, 0, 1}}) {
        SCOPED_TRACE(c.voice);
        ManualClock clock;
        tFakeEncoder encoder;
        tPerfMonitor::tTimes times{};
        const int decoder = 0;
        tPerfMonitor monitor{clock, [&] { return times; }, true};
        ASSERT_TRUE(monitor.RegisterChannel(1, nullptr, &encoder));
        ASSERT_TRUE(monitor.RegisterParticipant(1, 1, &decoder));
        ASSERT_TRUE(monitor.Start());
        uint32_t coded = 0, decoded = 0;
        for (uint32_t i = 0; i < kSeconds * 25; ++i) {
            clock.Advance(40);
            times.process += int64_t(c.voice * 0.04 * kPerfCounterFrequency);
            // A key picture now and then doesn't keep the next ones away.
            const uint64_t cost = kPerfCounterFrequency / 1000 * (i % 100 == 0 ? 60 : 10);
            // Asked before the work, while the cost is reported after it. Decoding asks first in
            // each slot, and in the end must not have got fewer pictures than encoding.
            if (monitor.HasTimeToDecode(&decoder, i % 2 == 0)) {
                ++decoded;
                times.process += int64_t(cost / 2);
                monitor.ReportDecodeTime(&decoder, cost / 2, cost / 2);
            }
            if (monitor.HasTimeToEncode(&encoder)) {
                ++coded;
                times.process += int64_t(cost);
                monitor.ReportEncodeTime(&encoder, CT_VIDEO_H264, cost, cost, 352, 288, 0);
            }
        }
        EXPECT_GE(coded, c.fewest * kSeconds);
        EXPECT_LE(coded, c.most * kSeconds);
        EXPECT_GE(decoded, coded);
        // Even a voice that takes 0.99 must not stop the pictures altogether: at least 9 come
        // through in 20 seconds.
        EXPECT_GE(coded, kSeconds / 2 - 1);
    }
}

}  // namespace
