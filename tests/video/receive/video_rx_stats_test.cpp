/*
 * Feeds the statistics 8 seconds of a steady stream, 25 pictures a second of two packets each, and
 * one parity packet, then compares totals, rates and jitter with values worked out by hand.
 */
#include "video/receive/video_rx_stats.h"

#include <gtest/gtest.h>

TEST(VideoRxStats, RatesCoverTwoSecondsAndTotalsAll) {
    tVideoRxStats stats;
    RTP_Packet packet;
    packet.payloadSize = 1000;
    packet.packetSize = 1012;
    uint32_t now = 0xFFFFF000;  // wraps in the second half
    for (int picture = 0; picture < 200; ++picture, now += 40) {
        // Every fifth is 25 ms late, and costs two samples of jitter.
        const uint32_t arrival = now + (picture % 5 ? 0 : 25);
        packet.mediaTimestamp = picture * 3600;
        for (int i = 0; i < 2; ++i, ++packet.sequence) stats.CountPacket(arrival, packet);
        stats.CountPicture(arrival, picture == 0);
    }
    // This one raises packets to 401 and bytes by 1012, but leaves payloadBytes at 400 times 1000.
    packet.isFec = 1;
    stats.CountPacket(now - 1, packet);

    EXPECT_EQ(stats.GetTotals().packets, 401u);
    EXPECT_EQ(stats.GetTotals().payloadBytes, 400'000u);
    EXPECT_EQ(stats.GetTotals().bytes, 401u * 1012);
    EXPECT_EQ(stats.GetTotals().pictures, 200u);
    EXPECT_EQ(stats.GetTotals().keyPictures, 1u);
    // The last two seconds hold 50 pictures, so 100 packets and 100,000 bytes of payload, which
    // are halved for one second. The tolerance allows for one picture more or less.
    const tVideoRates rates = stats.GetRates(now - 1);
    EXPECT_NEAR(rates.payloadBytes, 50'000, 1000);
    EXPECT_NEAR(rates.milliPictures, 25'000, 500);
    EXPECT_NEAR(rates.milliPackets, 50'000, 1000);
    EXPECT_EQ(stats.GetJitterMs(), 25u);

    EXPECT_EQ(stats.GetRates(now + 3000).bytes, 0u);
}
