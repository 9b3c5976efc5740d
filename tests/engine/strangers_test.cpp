// A call in the middle of a flood: packets from sources that nobody knows, each only once.
#include <gtest/gtest.h>

#include <chrono>
#include <random>

#include "engine/client_kit.h"
#include "engine/l16_codec.h"
#include "engine/wire.h"

namespace {

using Millis = std::chrono::duration<double, std::milli>;

void PutBig32(std::vector<uint8_t>& bytes, uint32_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(uint8_t(value >> shift));
}

// 1000 new strangers a second by RTP, and as many by RTCP, until it goes.
class Flood {
public:
    explicit Flood(uint32_t channel) : thread_([this, channel] { Run(channel); }) {}
    ~Flood() { stop_ = true, thread_.join(); }

private:
    void Run(uint32_t channel) {
        using namespace std::chrono;
        const auto start = steady_clock::now();
        for (int ms = 0; !stop_; ++ms) {
            std::vector<uint8_t> voice{0x80, 96};
            PutBig32(voice, random_()), PutBig32(voice, random_());
            voice.resize(8);
            PutBig32(voice, random_());
            voice.resize(voice.size() + 640, 1);
            ZelaudioPushMediaPacket(channel, ZEL_PACKET_RTP, voice.data(), uint32_t(voice.size()));
            if (ms % 31 == 0) Introduce(channel);
            std::this_thread::sleep_until(start + milliseconds(ms));
        }
    }
    // 31 names in one description.
    void Introduce(uint32_t channel) {
        std::vector<uint8_t> report{0x80, 201, 0, 1};
        PutBig32(report, random_());
        report.insert(report.end(), {0x80 | 31, 202, 0, 62});
        for (int i = 0; i < 31; ++i)
            PutBig32(report, random_()), PutBig32(report, 0x01010000 | 'x' << 8);
        ZelaudioPushMediaPacket(channel, ZEL_PACKET_RTCP, report.data(), uint32_t(report.size()));
    }

    std::mt19937 random_{1};
    std::atomic<bool> stop_{false};
    std::thread thread_;
};

TEST(Strangers, DontDisturbACall) {
    const VirtualSound sound(Tone(1000, 16000, 20));
    ASSERT_EQ(ZelInit(), 0u);
    tSolvaneSettings plain{};
    ASSERT_EQ(ZelaudioGetSolvaneParams(&plain), 0u);
    plain.echo_cancellation = plain.noise_suppression = plain.gain_control = 0;
    ASSERT_EQ(ZelaudioSetSolvaneParams(&plain), 0u);
    {
        Notifications notifications;
        WireEnd a, b;
        a.Connect(b);
        for (const WireEnd* end : {&a, &b}) {
            ASSERT_EQ(ZelaudioRegisterCodec(end->channel, &l16::kCodec, nullptr), 0u);
            tZelAudioEncoder encoder{};
            encoder.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE;
            encoder.codec = "L16";
            encoder.payload_type = 96;
            ASSERT_EQ(ZelaudioSetEncoderParams(end->channel, &encoder), 0u);
        }
        ZelaudioSetMute(b.channel, 1);
        ASSERT_EQ(b.Start(), 0u);
        ASSERT_EQ(a.Start(), 0u);
        const auto speaker = uint32_t(notifications.Wait(ZEL_EVENT_FIRST_JOINED, b.channel));
        Sleep(500);

        double slowest = 0;
        tZelAudioStatistics before{}, after{};
        EXPECT_EQ(ZelaudioGetIncomingStatistics(b.channel, speaker, &before), 0u);
        {
            const Flood flood(b.channel);
            for (int i = 0; i < 400; ++i) {
                const auto asked = std::chrono::steady_clock::now();
                EXPECT_EQ(ZelaudioGetIncomingStatistics(b.channel, speaker, &after), 0u);
                slowest =
                    std::max(slowest, Millis(std::chrono::steady_clock::now() - asked).count());
                Sleep(10);
            }
        }
        uint32_t participants = 0;
        ZelaudioGetParticipantCount(b.channel, &participants);
        EXPECT_GT(participants, 1000u);
        EXPECT_EQ(after.lost, before.lost);
        if (kKeepsUp) {
            EXPECT_LT(slowest, 50);
            const auto played = ReadWave(sound.Folder() / "speaker.wav");
            size_t silent = 0;
            for (size_t at = played.size() - 3 * 48000; at + 480 <= played.size(); at += 480)
                silent +=
                    ToneLevel({played.begin() + at, played.begin() + at + 480}, 1000, 48000) < 500;
            EXPECT_LE(silent, 1u);  // of 300 blocks
        }
    }
    EXPECT_EQ(ZelExit(), 0u);
}

}  // namespace
