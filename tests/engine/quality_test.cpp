// What people would hear, through the public interface.
#include <gtest/gtest.h>

#include "engine/client_kit.h"
#include "engine/wire.h"

namespace {

uint32_t SetChannelMute(uint32_t channel, uint8_t on) {
    return ZelaudioSetMute(channel, on);
}
uint32_t CloseMicrophone(uint32_t, uint8_t on) {
    return ZelaudioSetMicMute(on);
}

}  // namespace

TEST(CallQuality, TheDelayIsAsShortAfterAPauseAsBefore) {
    const VirtualSound sound(Hum(400, 16000, 20));
    ASSERT_EQ(ZelInit(), 0u);
    Notifications notifications;
    for (auto* const mute : {&SetChannelMute, &CloseMicrophone}) {
        WireEnd speaker, listener;
        speaker.Connect(listener);
        ASSERT_EQ(listener.Start(), 0u);
        ASSERT_EQ(speaker.Start(), 0u);
        const auto heard = notifications.Wait(ZEL_EVENT_JOINED, listener.channel);
        ASSERT_GT(heard, 0);
        Sleep(600);
        ASSERT_EQ(mute(speaker.channel, 1), 0u);
        Sleep(900);
        ASSERT_EQ(mute(speaker.channel, 0), 0u);
        Sleep(600);
        tZelAudioStatistics statistics{};
        ASSERT_EQ(ZelaudioGetIncomingStatistics(listener.channel, uint32_t(heard), &statistics),
                  0u);
        EXPECT_GT(statistics.received, kKeepsUp ? 30u : 0u);
        if (kKeepsUp) {
            EXPECT_LT(statistics.target_delay, 300);  // ms
        }
    }
    EXPECT_EQ(ZelExit(), 0u);
}
