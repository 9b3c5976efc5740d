// A call in the middle of a flood: packets from sources that nobody knows, each only once.
#include <gtest/gtest.h>

#include "engine/client_kit.h"
#include "engine/flood.h"
#include "engine/l16_codec.h"
#include "engine/wire.h"

namespace {

TEST(Strangers, DontDisturbACall) {
    const VirtualSound sound(Tone(1000, 16000, 20));
    ASSERT_EQ(ZelInit(), 0u);
    tSolvaneSettings plain{};
    ASSERT_EQ(ZelaudioGetSolvaneParams(&plain), 0u);
    // The level of a pure tone is measured below, and these would be free to change it.
    plain.echo_cancellation = plain.noise_suppression = plain.gain_control = 0;
    ASSERT_EQ(ZelaudioSetSolvaneParams(&plain), 0u);
    {
        Notifications notifications;
        WireEnd a, b;
        a.Connect(b);
        for (const WireEnd* end : {&a, &b}) {
            ASSERT_EQ(ZelaudioRegisterCodec(end->channel, &l16::kCodec, nullptr), 0u);
            tZelAudioEncoder encoder{};
            // The flood below is given the same number, 96.
            encoder.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE;
            encoder.codec = "L16";
            encoder.payload_type = 96;
            ASSERT_EQ(ZelaudioSetEncoderParams(end->channel, &encoder), 0u);
        }
        // Only `a` is heard, so `b` has one real speaker, whose number comes with the
        // notification.
        ZelaudioSetMute(b.channel, 1);
        ASSERT_EQ(b.Start(), 0u);
        ASSERT_EQ(a.Start(), 0u);
        const auto speaker = uint32_t(notifications.Wait(ZEL_EVENT_FIRST_JOINED, b.channel));
        Sleep(500);

        tZelAudioStatistics before{}, after{};
        EXPECT_EQ(ZelaudioGetIncomingStatistics(b.channel, speaker, &before), 0u);
        double slowest = 0;
        {
            // Lives just for this block, so the counts below are taken after it has gone.
            const Flood flood(ZelaudioPushMediaPacket, b.channel, 96);
            const auto ask = [&] {
                EXPECT_EQ(ZelaudioGetIncomingStatistics(b.channel, speaker, &after), 0u);
            };
            slowest = SlowestMs(ask, 4000);
        }
        uint32_t participants = 0;
        ZelaudioGetParticipantCount(b.channel, &participants);
        // Shows that the strangers were really taken in; without this the test would also pass if
        // none of their packets had arrived.
        EXPECT_GT(participants, 1000u);
        EXPECT_LE(after.lost, before.lost + 5);
        if (kKeepsUp && kIsPlainMemory) {
            EXPECT_LT(slowest, 150);
            const auto played = ReadWave(sound.Folder() / "speaker.wav");
            size_t silent = 0;
            // Goes through the last three seconds in blocks of 480 samples, 10 ms each. A block
            // where the tone is below 500 counts as silent, and six of them make 60 ms.
            for (size_t at = played.size() - 3 * 48000; at + 480 <= played.size(); at += 480)
                silent +=
                    ToneLevel({played.begin() + at, played.begin() + at + 480}, 1000, 48000) < 500;
            EXPECT_LE(silent, 6u);  // of 300 blocks
        }
    }
    EXPECT_EQ(ZelExit(), 0u);
}

}  // namespace
