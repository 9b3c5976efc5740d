// Calls whose network has less room than they want.
#include <gtest/gtest.h>

#include <algorithm>

#include "engine/client_kit.h"
#include "engine/wire.h"

namespace {

using Time = std::chrono::steady_clock;

// Lets through what fits into a rate, and loses the rest.
class Bottleneck {
public:
    explicit Bottleneck(double bitsPerSecond) : rate_(bitsPerSecond) {}
    bool operator()(const SentPacket& packet) {
        constexpr size_t kHeaders = 28;
        const Time::time_point now = Time::now();
        const std::chrono::duration<double> took((double(packet.bytes.size()) + kHeaders) * 8 /
                                                 rate_);
        free_ = std::max(free_, now);
        if (free_ - now > std::chrono::milliseconds(200)) return false;
        free_ += std::chrono::duration_cast<Time::duration>(took);
        return true;
    }

private:
    const double rate_;
    Time::time_point free_{};
};

uint32_t GetMode(const WireEnd& end) {
    tZelAudioEncoder encoder{};
    EXPECT_EQ(ZelaudioGetEncoderParams(end.channel, &encoder), 0u);
    return encoder.value;
}

// Whoever can't send in time fills no line and hears nothing in time.
class Rate : public testing::Test {
    void SetUp() override {
        if (!kKeepsUp || !kIsPlainMemory) GTEST_SKIP() << "not with a sanitizer";
    }
};

TEST_F(Rate, OfSpeechFallsUntilItFitsAndTheCallGoesOn) {
    const VirtualSound sound(Tone(1000, 16000, 30));
    ASSERT_EQ(ZelInit(), 0u);
    {
        Notifications notifications;
        WireEnd a, b;
        a.Connect(b);
        a.SetFilter(Bottleneck(24000));
        tZelAudioArs ars{};
        ASSERT_EQ(ZelaudioGetArsParams(a.channel, &ars), 0u);
        ars.enable = 1;
        ars.profile = 1;
        EXPECT_EQ(ZelaudioSetArsParams(a.channel, &ars), 5u);
        ars.profile = 0;
        for (const WireEnd* end : {&a, &b}) ASSERT_EQ(ZelaudioSetArsParams(end->channel, &ars), 0u);
        EXPECT_EQ(GetMode(a), 5u);
        ASSERT_EQ(a.Start(), 0u);
        ASSERT_EQ(b.Start(), 0u);
        const int64_t speaker = notifications.Wait(ZEL_EVENT_FIRST_JOINED, b.channel);
        ASSERT_GT(speaker, 0);

        const Time::time_point end = Time::now() + std::chrono::seconds(40);
        while (GetMode(a) > 2 && Time::now() < end) {
            Sleep(100);
        }
        EXPECT_LE(GetMode(a), 2u);
        EXPECT_EQ(GetMode(b), 5u);

        const auto count = [&] {
            tZelAudioStatistics statistics{};
            ZelaudioGetIncomingStatistics(b.channel, uint32_t(speaker), &statistics);
            return std::pair(statistics.received, statistics.lost);
        };
        Sleep(1000);
        const auto before = count();
        Sleep(1500);
        const auto after = count();
        EXPECT_GT(after.first - before.first, 6u);  // at the lowest rate packets are long
        EXPECT_LE(after.second - before.second, (after.first - before.first) / 4);

        ASSERT_EQ(ZelaudioStopChannel(a.channel), 0u);
        EXPECT_EQ(GetMode(a), 5u) << "for the next call";
    }
    EXPECT_EQ(ZelExit(), 0u);
}

TEST_F(Rate, MostOfTheSpeechThatIsLostIsRebuiltFromCopies) {
    const VirtualSound sound(Hum(400, 16000, 30));
    ASSERT_EQ(ZelInit(), 0u);
    {
        Notifications notifications;
        struct tCall {
            WireEnd speaker, listener;
            std::atomic<uint32_t> sent{0};
            uint32_t participant = 0;

            tZelAudioStatistics Heard() const {
                tZelAudioStatistics statistics{};
                ZelaudioGetIncomingStatistics(listener.channel, participant, &statistics);
                return statistics;
            }
        };
        tCall fixed, adapting;
        const tZelAudioArs ars{1, 0, 60000, 2000, 34200};
        for (const WireEnd* end : {&adapting.speaker, &adapting.listener})
            ASSERT_EQ(ZelaudioSetArsParams(end->channel, &ars), 0u);
        for (tCall* call : {&fixed, &adapting}) {
            call->speaker.Connect(call->listener);
            call->speaker.SetFilter([call](const SentPacket& packet) {
                return !packet.IsRtp() || ++call->sent % 10 != 0;
            });
            ASSERT_EQ(call->speaker.Start(), 0u);
            ASSERT_EQ(call->listener.Start(), 0u);
        }
        for (tCall* call : {&fixed, &adapting}) {
            SCOPED_TRACE(call == &fixed ? "fixed rate" : "adapting rate");
            const auto speaker = notifications.Wait(ZEL_EVENT_FIRST_JOINED, call->listener.channel);
            ASSERT_GT(speaker, 0);
            call->participant = uint32_t(speaker);
            // Copies begin with the first report of losses.
            ASSERT_TRUE(WaitFor([&] { return call->Heard().rebuilt > 0; }, 60'000));
            const tZelAudioStatistics before = call->Heard();
            ASSERT_TRUE(
                WaitFor([&] { return call->Heard().rebuilt >= before.rebuilt + 10; }, 60'000));
            EXPECT_LE(call->Heard().lost - before.lost, 5u);
        }
    }
    EXPECT_EQ(ZelExit(), 0u);
}

}  // namespace
