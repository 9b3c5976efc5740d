/*
 * Drives the sending encoder step by step with a clock that moves by hand. A camera made for the
 * test hands in even pictures, the encoder passes the newest to a codec, and a sink keeps the
 * packets that come out. Most tests replace the built-in codec by one that writes down its
 * settings and sends a single byte, which tells which picture was coded. Others plug in a client's
 * codec, or use the built-in one to count heap allocations.
 */
#include "video/send/ql_encoder.h"

#include <gtest/gtest.h>

#include <functional>
#include <future>
#include <vector>

#include "base/codec_types.h"
#include "support/allocation_counter.h"
#include "video/ext_video_encoder.h"

namespace {

using Coded = tiVideoEncoder::Coded;

class Camera : public tFrameSourceImpl {
public:
    using tFrameSourceImpl::NotifyFrameReady;
    explicit Camera(const Clock& clock) : clock_(clock) {}

    // Every byte of the picture has the same value.
    void Show(uint8_t value, uint32_t width = 352, uint32_t height = 288) {
        // Freed when this returns, while the encoder codes in a later step: it can't rely on these
        // pixels and needs its own copy.
        tOwnedImage image = AllocImage(kI420, width, height);
        std::fill_n(image.pixels.get(), GetImageBufferSize(kI420, width, height), value);
        NotifyFrameReady({image.View(), clock_.TickMs()});
    }

private:
    const Clock& clock_;
};

// The payload is copied because the pointer in the packet is good only during the push; don't
// follow it later.
struct Sent {
    RTP_Packet packet;
    std::vector<uint8_t> payload;
};

struct Line : tiPacketSink {
    std::vector<Sent> sent;
    bool PushMediaPacket(RTP_Packet& packet) override {
        sent.push_back({packet, {packet.payload, packet.payload + packet.payloadSize}});
        return true;
    }
};

// Stands for the built-in codec: one packet a picture, with the picture's first byte.
struct CoderNotes {
    tVideoCodecParams params;
    // At 0 no real source is refused.
    uint32_t refusedWidth = 0;  // of sources
    bool keyAsked = false;
    // Counts coders over the whole test, as the encoder may make a new one when settings or
    // formats change.
    int made = 0;
    // Runs in the middle of coding a picture, which lets a test act at that very moment.
    std::function<void()> whileCoding;
};

class NotedCoder : public tiVideoEncoder {
public:
    // The notes come in through the client pointer of the descriptor. They belong to the test and
    // outlive each coder, so they still tell what a replaced one was given.
    explicit NotedCoder(const tVideoCodecDescriptor& info)
        : info_(info), notes_(*static_cast<CoderNotes*>(const_cast<void*>(info.client))) {
        // A size to report before anyone has set one.
        params_.codedSize = {352, 288};
        ++notes_.made;
    }
    static std::unique_ptr<tiVideoEncoder> Create(const tVideoCodecDescriptor& info, tLog*) {
        return std::make_unique<NotedCoder>(info);
    }

    void Reset() override {}
    const tVideoCodecDescriptor& GetInfo() const override { return info_; }
    bool GetParams(tVideoCodecParams& params) override {
        params = params_;
        return true;
    }
    bool SetParams(const tVideoCodecParams& params) override {
        // Refuses before taking anything over, so that the former settings and the notes stay as
        // they were.
        if (params.sourceFormat && params.sourceFormat->width == notes_.refusedWidth) return false;
        params_.Take(params);
        notes_.params = params_;
        return true;
    }
    Coded EncodeRTP(const tPictureView& picture, uint32_t, tiVideoPacketSink& sink,
                    bool forceKey) override {
        if (notes_.whileCoding) notes_.whileCoding();
        notes_.keyAsked = forceKey;
        RTP_Packet packet;
        // Points into the picture itself; whoever gets the packet has to copy the byte before the
        // push returns.
        packet.payload = const_cast<uint8_t*>(picture.plane[0]);
        packet.payloadSize = 1;
        packet.marker = 1;
        sink.PushPacket(&packet);
        return forceKey ? Coded::KeyPicture : Coded::Picture;
    }

private:
    const tVideoCodecDescriptor info_;
    CoderNotes& notes_;
    tVideoCodecParams params_;
};

// The coder that takes notes is registered in place of the built-in one before H.264 is chosen, so
// the encoder never works with the real codec here. The encoder is the last member and goes first,
// while the line, the camera, the clock and the notes it refers to still exist.
struct QLEncoder : testing::Test {
    QLEncoder() {
        encoder.GetCodecManager().Unregister(CT_VIDEO_H264);
        encoder.GetCodecManager().Register(
            {.codecType = CT_VIDEO_H264, .createEncoder = NotedCoder::Create, .client = &coder});
        encoder.SetParams({.codecType = CT_VIDEO_H264});
        encoder.SetFrameSource(&camera);
    }

    // The value of the picture that was coded, -1 for none.
    int Step() {
        const size_t before = line.sent.size();
        encoder.EncodeStep();
        // Looks at the first packet this step added; a picture may give several.
        return line.sent.size() > before ? line.sent[before].payload.front() : -1;
    }
    // One picture at 25 a second: time moves on by 40 ms before it is shown, so each pass also
    // counts towards the waits that tests measure.
    int Pass(uint8_t value = 1, uint32_t width = 352, uint32_t height = 288) {
        clock.Advance(40);
        camera.Show(value, width, height);
        return Step();
    }
    // Takes 40 ms and a picture, like every pass. The answer is that of the last picture coded, so
    // it means something only if this one is.
    bool AsksForKey() {
        Pass();
        return coder.keyAsked;
    }

    ManualClock clock;
    Camera camera{clock};
    Line line;
    CoderNotes coder;
    tQLEncoderImpl encoder{line, nullptr, clock};
};

// Cuts pictures into payloads; the first byte of the picture says how large they are.
struct Cutter {
    std::vector<std::pair<bool, bool>> told;  // settings, image
    // Called once for each picture. It hands out pieces of equal size and marks the one that ends
    // the picture, which becomes the marker of the last packet.
    static uint32_t Encode(void* context, uint32_t, tZelVideoEncodeRequest* request) {
        static_cast<Cutter*>(context)->told.emplace_back(request->settings, request->image);
        EXPECT_EQ(request->maximum_size, 1156u);  // up to 1400 go out all the same
        constexpr uint32_t kPicture = 352 * 288 * 3 / 2;
        // A picture of value 10 gives payloads of 1400 bytes, one of value 11 payloads of 1401.
        const uint32_t most = 1390 + request->picture[0];
        for (uint32_t at = 0; at < kPicture; at += most) {
            const uint32_t size = std::min(most, kPicture - at);
            request->packet(request->cookie, request->picture + at, size, at + size == kPicture);
        }
        return 0;
    }
};

}  // namespace

TEST_F(QLEncoder, SendsWhatAClientsCodecMakesOfThePictures) {
    Cutter cutter;
    const tZelVideoCodec client{"cutter", 100, Cutter::Encode, nullptr, nullptr, &cutter};
    encoder.GetCodecManager().Register(
        {.codecType = 0x48001, .createEncoder = tExtVideoEncoder::Create, .client = &client});
    ASSERT_TRUE(encoder.SetParams({.codecType = 0x48001}));

    Pass(10);
    // 152,064 bytes are 108 payloads of 1400 and one of 864.
    constexpr size_t kPayloads = 109;  // of 1400 bytes and less
    ASSERT_EQ(line.sent.size(), kPayloads);
    size_t bytes = 0;
    for (const Sent& sent : line.sent) bytes += sent.payload.size();
    EXPECT_EQ(bytes, 352u * 288 * 3 / 2);
    const RTP_Packet first = line.sent.front().packet, last = line.sent.back().packet;
    EXPECT_EQ(first.sequence, 1);
    EXPECT_EQ(last.sequence, kPayloads);
    EXPECT_EQ(first.codecType, 0x48001u);
    EXPECT_EQ(static_cast<uint32_t>(last.rtpTimestamp), encoder.GetClock());
    EXPECT_EQ(first.marker, 0);
    EXPECT_EQ(last.marker, 1);

    // 108 payloads of 1401 bytes are too large: only the rest goes out, and the numbers tell.
    Pass(11);
    // What is left over has 756 bytes. It carries number 218, since the 108 that were dropped used
    // up theirs, and the receiver can see the gap.
    ASSERT_EQ(line.sent.size(), kPayloads + 1);
    EXPECT_EQ(line.sent.back().packet.sequence, kPayloads + 109);
    // 40 ms on the 90 kHz clock of RTP video are 3600 ticks.
    EXPECT_EQ(line.sent.back().packet.rtpTimestamp - last.rtpTimestamp, 40u * 90);

    // Changes a setting but not the picture format, so the next request must announce settings
    // alone.
    encoder.SetParams({.codec = {.bitRate = 100'000}});
    Pass(10);
    // One entry for each of the three pictures: everything is new to the first, nothing to the
    // second, and the third has another bit rate.
    const std::vector<std::pair<bool, bool>> expected{{true, true}, {false, false}, {true, false}};
    EXPECT_EQ(cutter.told, expected);
    // The codec and its context are locals of this test, but the encoder lives on in the fixture,
    // so it has to let go of them first.
    encoder.SetParams({.codecType = 0});
}

TEST_F(QLEncoder, CodesTheNewestPictureOnly) {
    // Five pictures arrive without a step in between; each replaces the one before.
    for (uint8_t value = 1; value <= 5; ++value) {
        clock.Advance(40);
        camera.Show(value);
    }
    EXPECT_TRUE(encoder.GetFrameEvent().IsSet());
    EXPECT_EQ(Step(), 5);
    EXPECT_FALSE(encoder.GetFrameEvent().IsSet());
    // The picture was used up by the step before, and the same one isn't coded twice.
    EXPECT_EQ(Step(), -1);
}

TEST_F(QLEncoder, NeverWaitsForThePictureWhereItSaysSo) {
    bool ranMeanwhile = false;
    // Runs inside EncodeStep. If one of these calls needed a lock that is held while coding, the
    // other thread would wait for the step and the step for the other thread.
    coder.whileCoding = [&] {
        auto others = std::async(std::launch::async, [&] {
            encoder.RequestIntra(true);
            encoder.ReportLoss();
            encoder.PostParams({.codec = {.bitRate = 77'000}});
            encoder.SetMaxPictureArea(50'688);
            camera.Show(9);
            // Posted settings can be read back at once, although the codec gets them later.
            return encoder.GetParams().codec.bitRate == 77'000u;
        });
        ranMeanwhile = others.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
        if (!ranMeanwhile) std::abort();  // else the future waits for good
        EXPECT_TRUE(others.get());
    };
    // Not from the camera's thread: it is in use above.
    Pass(1);
    EXPECT_TRUE(ranMeanwhile);
    // Otherwise the next step would start it all again.
    coder.whileCoding = nullptr;
    // The picture shown during the coding wasn't lost, and the settings posted then hold for it.
    EXPECT_EQ(Step(), 9);
    EXPECT_EQ(coder.params.bitRate, 77'000u);
    // 50,688 is half of 352 x 288, so each side shrinks by the root of a half, to 248.9 and 203.6,
    // and ends at a multiple of 8.
    EXPECT_EQ(coder.params.codedSize, (tVideoCodecParams::Size{248, 200}));
}

// Each question moves the clock by 40 ms, and the distance to the last key picture decides. After
// the forced one, a question 540 ms later gets none, and one 1080 ms later does.
TEST_F(QLEncoder, AsksForKeyPicturesOnceASecondUnlessForced) {
    encoder.RequestIntra(false);
    EXPECT_TRUE(AsksForKey());
    EXPECT_FALSE(AsksForKey());
    encoder.RequestIntra(false);
    EXPECT_FALSE(AsksForKey()) << "within a second it is forgotten";
    encoder.RequestIntra(true);
    EXPECT_TRUE(AsksForKey());
    clock.Advance(500);
    // Unlike a plain request, this one isn't dropped when it comes too early: it stays due until
    // the second has passed.
    encoder.OweIntra();
    EXPECT_FALSE(AsksForKey()) << "but not for who asks only once";
    clock.Advance(500);
    EXPECT_TRUE(AsksForKey());

    // Long enough for another key picture, which shows that none comes unasked.
    clock.Advance(1000);
    EXPECT_FALSE(AsksForKey());
    // With parity a reported loss asks for nothing, even though the second is over; without parity
    // the same report does.
    encoder.SetParams({.fec = tFecScheme{4, 1, 0}});
    encoder.ReportLoss();
    EXPECT_FALSE(AsksForKey()) << "parity packets repair it";
    encoder.SetParams({.fec = tFecScheme{}});
    encoder.ReportLoss();
    EXPECT_TRUE(AsksForKey());

    encoder.Reset();  // for another call, in which nobody sees anything yet
    clock.Advance(1000);
    // The two requests are 340 ms apart and both are answered, which the limit of one a second
    // would forbid later in a call.
    for (int joining = 0; joining < 2; ++joining, clock.Advance(300)) {
        encoder.RequestIntra(false);
        EXPECT_TRUE(AsksForKey());
    }
}

// The cap on the area and the share in percent both apply, and the smaller result counts: 75
// percent of 640 x 480 are 230,400 pixels, but the cap allows 153,600. That is half, so the sides
// become 452.5 and 339.4, and 456 x 336 to the nearest multiples of 8.
TEST_F(QLEncoder, CodesNoMorePixelsThanAllowed) {
    struct {
        uint32_t width, height, percent, area, codedWidth, codedHeight;
    } const cases[] = {
        {352, 288, 100, 76'800, 304, 248}, {352, 288, 50, 0, 248, 200},
        {352, 288, 75, 50'688, 248, 200},  {640, 480, 75, 153'600, 456, 336},
        {640, 480, 100, 0, 640, 480},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.area);
        encoder.SetMaxPictureArea(c.area);
        encoder.SetParams({.pixelPercent = c.percent});
        // The share holds for a new size too.
        encoder.SetParams({.codec = {.codedSize = tVideoCodecParams::Size{c.width, c.height}}});
        EXPECT_EQ(coder.params.codedSize, (tVideoCodecParams::Size{c.codedWidth, c.codedHeight}));
        // The settings still tell the size that was asked for, not the smaller one in use;
        // otherwise it couldn't grow back when the cap goes.
        EXPECT_EQ(encoder.GetParams().codec.codedSize,
                  (tVideoCodecParams::Size{c.width, c.height}));
    }
}

TEST_F(QLEncoder, WorksFasterWhenTheMachineIsBusy) {
    using Speed = tVideoCodecParams::Speed;
    encoder.SetParams({.codec = {.speed = Speed::ProfileA}});
    encoder.SetEconomyMode(2);
    // Shows no picture: the step itself brings the new speed to the codec.
    Step();
    EXPECT_EQ(coder.params.speed, Speed::ProfileB);
    encoder.SetEconomyMode(0);
    Step();
    EXPECT_EQ(coder.params.speed, Speed::ProfileA);

    encoder.SetFrameRateLimit(5);
    int coded = 0;
    // Pass comes first in the condition, so that it runs in the first hundred rounds too, in which
    // the limiter settles. The other hundred last 4 s, which at 5 a second are 20 pictures.
    for (int i = 0; i < 200; ++i) coded += Pass() >= 0 && i >= 100;
    EXPECT_NEAR(coded, 20, 1);
    // The limit leaves out pictures but isn't told to the codec as its frame rate.
    EXPECT_EQ(coder.params.frameRate, (tVideoCodecParams::Rate{25, 1}));
}

TEST_F(QLEncoder, FollowsThePicturesFormatAndOutlivesOneThatIsRefused) {
    encoder.SetParams({.codec = {.bitRate = 123'000}});
    EXPECT_EQ(Pass(1), 1);
    EXPECT_EQ(Pass(2, 640, 480), 2);
    EXPECT_EQ(coder.params.sourceFormat->width, 640u);
    // The change of format must not cost the codec its other settings.
    EXPECT_EQ(coder.params.bitRate, 123'000u);

    coder.refusedWidth = 176;
    EXPECT_EQ(Pass(3, 176, 144), -1);
    const int made = coder.made;
    // The same format again is turned down without making another coder, or each picture of such a
    // camera would cost one.
    EXPECT_EQ(Pass(4, 176, 144), -1);
    EXPECT_EQ(coder.made, made) << "asked once";
    EXPECT_EQ(Pass(5, 640, 480), 5);
    coder.refusedWidth = 0;
    // New settings may make the format acceptable, so the refusal no longer holds.
    EXPECT_TRUE(encoder.SetParams({.codec = {.bitRate = 300'000}}));
    EXPECT_EQ(Pass(6, 176, 144), 6) << "and again with other settings";
}

TEST_F(QLEncoder, HasItsSizeAndRateAgainAfterAClientsCodec) {
    using Size = tVideoCodecParams::Size;
    constexpr uint32_t kClients = 0x48001;
    // Has no functions at all, which is enough here as no picture is shown while it is in use.
    const tZelVideoCodec client{};
    encoder.GetCodecManager().Register(
        {.codecType = kClients, .createEncoder = &tExtVideoEncoder::Create, .client = &client});
    encoder.SetParams({.codec = {.bitRate = 700'000, .codedSize = Size{640, 480}}});
    // The client's codec takes over and gives way again; size and rate set before have to survive
    // both changes.
    encoder.SetParams({.codecType = kClients});
    encoder.SetParams({.codecType = CT_VIDEO_H264});
    EXPECT_EQ(coder.params.bitRate, 700'000u);
    EXPECT_EQ(encoder.GetParams().codec.codedSize, (Size{640, 480}));

    encoder.SetParams({.codecType = kClients, .codec = {.bitRate = 400'000}});
    encoder.SetParams({.codecType = CT_VIDEO_H264, .codec = {.codedSize = Size{320, 240}}});
    EXPECT_EQ(coder.params.bitRate, 400'000u) << "what was set last holds";
    EXPECT_EQ(coder.params.codedSize, (Size{320, 240}));
}

// Of a camera picture with another shape the largest part that fits is taken. From 1280 x 720, a
// size of 640 x 480 leaves the full height and 720 * 4 / 3 = 960 columns; 1024 x 512 leaves the
// full width and 640 rows.
TEST_F(QLEncoder, KeepsTheShapeOfThingsWhenTheCameraHasAnother) {
    struct {
        uint32_t width, height, takenWidth, takenHeight;
    } const cases[] = {{640, 480, 960, 720},
                       {1280, 720, 1280, 720},
                       {480, 640, 540, 720},
                       {640, 360, 1280, 720},
                       {1024, 512, 1280, 640}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.width);
        // Only posted, so it takes effect in the step that Pass makes.
        encoder.PostParams({.codec = {.codedSize = tVideoCodecParams::Size{c.width, c.height}}});
        EXPECT_EQ(Pass(1, 1280, 720), 1);
        EXPECT_EQ(coder.params.sourceFormat->width, c.takenWidth);
        EXPECT_EQ(coder.params.sourceFormat->height, c.takenHeight);
    }
}

TEST_F(QLEncoder, ProtectsPacketsWithParity) {
    EXPECT_FALSE(encoder.SetParams({.fec = tFecScheme{16, 1, 0}}));
    EXPECT_TRUE(encoder.SetParams({.fec = tFecScheme{4, 1, 0}}));
    // Each picture is one packet and every four get one of parity: eight pictures make ten
    // packets, with parity in the fifth and tenth place.
    for (int i = 0; i < 8; ++i) Pass();
    ASSERT_EQ(line.sent.size(), 10u);
    EXPECT_EQ(line.sent[4].packet.codecType, TAV_FEC);
    EXPECT_EQ(line.sent[9].packet.codecType, TAV_FEC);
}

TEST(QLEncoderWithTheBuiltInCodec, TakesNothingFromTheHeapOnceWarm) {
    if (!AllocationCounter::IsActive()) GTEST_SKIP();
    ManualClock clock;
    Camera camera(clock);
    size_t packets = 0;
    // Counts and keeps nothing, as a sink that stored packets would take memory itself.
    tPacketSinkFor line([&](RTP_Packet&) { return ++packets != 0; });
    tQLEncoderImpl encoder(line, nullptr, clock);
    ASSERT_TRUE(encoder.SetParams({.codecType = CT_VIDEO_H264, .fec = tFecScheme{4, 1, 0}}));
    encoder.SetFrameSource(&camera);

    tOwnedImage image = AllocImage(kI420, 640, 480);
    // Uses one image allocated beforehand; a new one for each picture would spoil the count.
    const auto pass = [&](int pictures) {
        for (int i = 0; i < pictures; ++i) {
            clock.Advance(40);
            // Changes scattered bytes, other ones in each picture, so that the codec has something
            // to code. The indices stay below 300,000, within the 460,800 bytes of the image.
            for (int k = 0; k < 5000; ++k) image.pixels[(i * 7919 + k * 61) % 300'000] += 40;
            camera.NotifyFrameReady({image.View(), clock.TickMs()});
            encoder.EncodeStep();
        }
    };
    std::fill_n(image.pixels.get(), GetImageBufferSize(kI420, 640, 480), 100);
    pass(20);
    // Made after twenty pictures, by which time buffers have grown to the size they need.
    const AllocationCounter counter;
    packets = 0;
    pass(20);
    EXPECT_GE(packets, 20u);
    EXPECT_EQ(counter.Count(), 0u);
}
