/*
 * Lets one VideoEnd send numbered pictures to another within a single thread, on a clock moved by
 * hand in steps of 20 ms. In each step the near end may encode and queue a picture, its packets
 * are taken to the far end, which decodes them, and the far end's answers go back. Between the
 * two, tests drop or garble packets or add those of strangers, then judge by the picture numbers
 * in far.shown.
 */
#include <gtest/gtest.h>

#include <random>

#include "base/big_endian.h"
#include "video/grey_picture.h"
#include "video/video_end.h"

namespace {

// One way to cope with loss, and how well it must do.
struct Way {
    const char* name;
    // The chance of losing each packet, from 0 to 1, whereas undamaged below is a percentage.
    double loss;
    tFecScheme parity;
    bool resending;
    double undamaged;  // percent, at least
    // Nothing is lost before this picture; then parity is off for a moment.
    uint32_t pauseAt = 0;
};

class TwoEnds : public testing::TestWithParam<Way> {};

// Empties the queue into the session. It has to follow each EncodeStep, as nothing else in these
// loops sends what was encoded.
void SendQueued(VideoEnd& end) {
    tPacketSinkFor sink([&](RTP_Packet& packet) { return end.net.session.SendPacket(packet); });
    while (end.queue.PopMediaPacket(sink) == tOutgoingQueue::kSent) {
    }
}

}  // namespace

TEST_P(TwoEnds, SeeThePictures) {
    const Way& way = GetParam();
    ManualClock clock;
    NumberedCamera camera;
    VideoEnd near(clock, 1), far(clock, 2);
    // A delay above 0 gives the far end time to get lost packets again; with 0 it doesn't wait for
    // them.
    far.receiving.rtxJBDelay = way.resending ? 500 : 0;
    near.encoder.SetParams({.fec = way.parity});
    near.encoder.SetFrameSource(&camera);

    // A fixed seed, so that each run loses the same packets.
    std::mt19937 random(7);
    // Drops packets before they are handed over, in both directions. Up to picture pauseAt the
    // left side of the condition is false and nothing is lost.
    const auto deliver = [&](VideoEnd& from, VideoEnd& to) {
        std::erase_if(from.net.rtp, [&](const Bytes&) {
            return camera.number > way.pauseAt &&
                   std::uniform_real_distribution<>()(random) < way.loss;
        });
        from.net.DeliverTo(to.net);
    };
    // Kept below 256: the numbers are compared modulo 256 elsewhere, and a wrap would spoil the
    // sorted check at the end.
    constexpr uint32_t kPictures = 250;
    // Goes on for a second after the last picture, so that late and resent packets can still
    // arrive.
    for (uint32_t now = 0; now < kPictures * NumberedCamera::kPeriodMs + 1000;
         now += 20, clock.Advance(20)) {
        // Works as long as the period is a multiple of the 20 ms step; a period of 50 would be met
        // only every 100 ms.
        if (now % NumberedCamera::kPeriodMs == 0 && camera.number < kPictures) {
            if (way.pauseAt != 0 && camera.number == way.pauseAt) {
                // Both calls fall between two pictures, so parity starts anew in the middle of the
                // stream, and only then does loss begin.
                near.encoder.SetParams({.fec = tFecScheme{}});
                near.encoder.SetParams({.fec = way.parity});
            }
            camera.Show(clock.TickMs());
            near.encoder.EncodeStep();
            SendQueued(near);
        }
        deliver(near, far);
        far.net.session.Process();
        far.decoder.ProcessDecode();
        if (now % 300 == 0) far.RequestMissingKeyPictures();
        deliver(far, near);
        near.net.session.Process();
    }
    EXPECT_TRUE(std::ranges::is_sorted(far.shown));
    EXPECT_GE(100.0 * double(far.shown.size()) / kPictures, way.undamaged);
    near.encoder.SetFrameSource(nullptr);
}

// One end has a cipher for a second already, the other one not yet.
TEST(VideoEnds, ASecondOfCiphertextCostsLittleMore) {
    ManualClock clock;
    NumberedCamera camera;
    VideoEnd near(clock, 1), far(clock, 2);
    near.encoder.SetFrameSource(&camera);
    std::mt19937 random(7);
    uint32_t lastWrong = 0;
    for (uint32_t now = 0; now < 6000; now += 20, clock.Advance(20)) {
        if (now % NumberedCamera::kPeriodMs == 0) {
            camera.Show(clock.TickMs());
            near.encoder.EncodeStep();
            SendQueued(near);
        }
        // For this second the payloads are noise. The headers stay readable, so the packets still
        // count as part of the stream.
        const bool isEnciphered = now >= 2000 && now < 3000;
        for (Bytes& packet : near.net.rtp) {
            for (size_t i = RTP_Packet::kHeaderSize; isEnciphered && i < packet.size(); ++i) {
                packet[i] ^= uint8_t(random());
            }
        }
        near.net.DeliverTo(far.net);
        far.decoder.ProcessDecode();
        if (now % 300 == 0) far.RequestMissingKeyPictures();
        far.net.DeliverTo(near.net);
        // Right means fewer than 8 pictures behind. The distance is taken modulo 256, so a 2 shown
        // at number 260 counts as 2 behind.
        const bool isRight = !far.shown.empty() && (camera.number - far.shown.back()) % 256 < 8;
        if (!isRight) lastWrong = now;
    }
    // The lower bound proves that the noise did harm until its end; the upper one allows half a
    // second to recover.
    EXPECT_GE(lastWrong, 3000u);
    EXPECT_LT(lastWrong, 3500u);
    near.encoder.SetFrameSource(nullptr);
}

// Their pictures take few bytes on the wire and much memory here.
TEST(VideoEnds, StrangersWithHugePicturesLeaveRoomForThePartner) {
    ManualClock clock;
    NumberedCamera camera;
    VideoEnd near(clock, 1), far(clock, 2);
    // The far end knows its partner's address before the strangers come.
    far.net.SendTo(near.net.address);
    uint32_t stranger = 100;
    // A picture of 4096 by 2304 takes 14 MB as I420, at 1.5 bytes for each pixel.
    for (const auto& [width, height] : {std::pair{4096, 2304}, {4096, 2304}, {2048, 768}}) {
        const auto payloads = GreyPicture(width, height);
        ++stranger;
        for (uint32_t n = 0; n < payloads.size(); ++n) {
            // An RTP header by hand: version 2, payload type 0x23 = 35, sequence numbers from 1,
            // timestamp 0 and the stranger as source. Adding n touches only the sequence number
            // while n stays below 65535.
            Bytes packet = Big32(0x80230001 + n) + Big32(0) + Big32(stranger) + payloads[n];
            // The marker bit, which tells that the picture ends with this packet.
            if (n + 1 == payloads.size()) packet[1] |= 0x80;
            far.net.session.ReceiveRtp({RTP_Address::kIPv4, 5000, stranger, {}}, packet);
        }
    }
    near.encoder.SetFrameSource(&camera);
    for (uint32_t now = 0; now < 2000; now += 20, clock.Advance(20)) {
        // The first second belongs to the strangers alone, so their pictures have taken their
        // memory before the partner begins.
        if (now >= 1000 && now % NumberedCamera::kPeriodMs == 0) {
            camera.Show(clock.TickMs());
            near.encoder.EncodeStep();
            SendQueued(near);
        }
        near.net.DeliverTo(far.net);
        far.decoder.ProcessDecode();
    }
    EXPECT_GT(far.shown.size(), 20u);
    near.encoder.SetFrameSource(nullptr);
}

// With neither parity nor resending, damage lasts until a requested key picture comes, hence only
// 45. The last number of ParityAgain is pauseAt.
INSTANTIATE_TEST_SUITE_P(Ways, TwoEnds,
                         testing::Values(Way{"Clean", 0, {}, false, 100},
                                         Way{"KeyPicturesOnRequest", 0.02, {}, false, 45},
                                         Way{"Resending", 0.05, {}, true, 98},
                                         Way{"Parity", 0.02, {4, 2, 0}, false, 95},
                                         Way{"ParityAgain", 0.05, {5, 3, 0}, false, 100, 100}),
                         [](const auto& tested) { return tested.param.name; });
