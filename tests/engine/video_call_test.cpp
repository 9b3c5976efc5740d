// Video calls through the public interface alone.
#include <gtest/gtest.h>

#include "engine/client_kit.h"
#include "engine/video_kit.h"

namespace {

// A channel with ports of its own.
struct Leg {
    Leg() {
        EXPECT_EQ(ZelVideoCreateChannel(&channel), 0u);
        EXPECT_EQ(ZelVideoAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0), 0u);
        EXPECT_EQ(ZelVideoGetUDPReceiver(channel, &port, nullptr), 0u);
    }
    ~Leg() { ZelVideoDeleteChannel(channel); }
    Leg(const Leg&) = delete;
    Leg& operator=(const Leg&) = delete;

    tZelVideoStart StartRecord(const Leg& other) const {
        tZelVideoStart start{};
        start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
        start.transport.to.udp.remote_host = "127.0.0.1";
        start.transport.to.udp.remote_port = other.port;
        start.transport.to.udp.local_port = port;
        start.retransmit_delay = 500;
        start.retransmit_window = 1000;
        return start;
    }
    uint32_t Start(const Leg& other) const {
        const tZelVideoStart start = StartRecord(other);
        return ZelVideoStartChannel(channel, &start);
    }

    uint32_t channel = 0;
    uint16_t port = 0;
};

class VideoCall : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(ZelInit(), 0u); }
    void TearDown() override { EXPECT_EQ(ZelExit(), 0u); }

    const VirtualSound sound_;
};

TEST_F(VideoCall, NeedsACameraOnlyToSend) {
    const Leg a, b;
    EXPECT_EQ(a.Start(b), ZEL_NO_CAPTURE);
    ZelVideoSetMute(a.channel, 1);
    EXPECT_EQ(a.Start(b), 0u);
    EXPECT_EQ(ZelVideoSetMute(a.channel, 0), ZEL_NO_CAPTURE);
}

TEST_F(VideoCall, ShowsThePicturesOfAClientsCameraAndCodec) {
    NumberedPictures camera;
    ASSERT_EQ(camera.opened, 0u);
    Screen screen(camera);
    PlainVideoCodec codec;
    const tZelVideoCodec record = codec.Record();
    const Leg a, b;
    for (const uint32_t channel : {a.channel, b.channel}) {
        ASSERT_EQ(ZelVideoRegisterCodec(channel, &record, 0), 0u);
        tZelVideoEncoder encoder{};
        ASSERT_EQ(ZelVideoGetEncoderParams(channel, &encoder), 0u);
        encoder.codec = "plain";
        encoder.payload_type = 100;
        encoder.width = 176;
        encoder.height = 144;
        ASSERT_EQ(ZelVideoSetEncoderParams(channel, &encoder), 0u);
    }
    const tVideoRenderParams target = screen.Target();
    ASSERT_EQ(ZelVideoSetRenderParams(b.channel, 0, &target), 0u);
    ASSERT_EQ(a.Start(b), 0u);
    ASSERT_EQ(b.Start(a), 0u);
    EXPECT_TRUE(WaitFor([&] { return screen.Get().pictures > 0; }));
    screen.Forget();
    const uint32_t before = camera.Count();
    Sleep(2000);
    const Screen::Seen seen = screen.Get();
    const uint32_t taken = camera.Count() - before;
    RecordProperty("delay", int(seen.middleDelay));
    std::printf("%u of %u pictures, %u ms\n", seen.pictures, taken, seen.middleDelay);
    EXPECT_EQ(seen.width, 176u);
    EXPECT_GE(seen.pictures, kKeepsUp ? taken * 9 / 10 : 1u);

    ASSERT_EQ(ZelVideoDeleteChannel(b.channel), 0u);
    EXPECT_EQ(screen.Get().closed, 1u);
}

// Two ends with the built-in codec; what `b` receives is shown.
class BuiltInCall : public VideoCall {
protected:
    void SetUp() override {
        VideoCall::SetUp();
        const tVideoRenderParams target = screen_.Target();
        ASSERT_EQ(ZelVideoSetRenderParams(b_.channel, 0, &target), 0u);
        ASSERT_EQ(a_.Start(b_), 0u);
        ASSERT_EQ(b_.Start(a_), 0u);
        ASSERT_TRUE(SeesPictures());
    }
    void TearDown() override {
        ZelVideoDeleteChannel(a_.channel);
        ZelVideoDeleteChannel(b_.channel);
        VideoCall::TearDown();
    }
    bool SeesPictures(int ms = 5000) {
        screen_.Forget();
        return WaitFor([&] { return screen_.Get().pictures > 0; }, ms);
    }

    struct Engine {
        Engine() { ZelInit(); }
    } engine_;
    NumberedPictures camera_;
    Screen screen_{camera_};
    Leg a_, b_;
};

TEST_F(BuiltInCall, ShowsAllPicturesInTime) {
    Sleep(1000);
    screen_.Forget();
    const uint32_t before = camera_.Count();
    Sleep(3000);
    const Screen::Seen seen = screen_.Get();
    const uint32_t taken = camera_.Count() - before;
    std::printf("%u of %u pictures, %u ms late, longest freeze %u ms\n", seen.pictures, taken,
                seen.middleDelay, seen.longestFreeze);
    EXPECT_GE(seen.pictures, kKeepsUp ? taken * 9 / 10 : 1u);
    EXPECT_EQ(seen.width, 352u);

    tZelVideoStatistics statistics{};
    ASSERT_EQ(ZelVideoGetIncomingStatistics(b_.channel, seen.participant, &statistics), 0u);
    EXPECT_STREQ(statistics.codec, "TAVREL H.264");
    EXPECT_EQ(statistics.width, 352u);
    EXPECT_EQ(statistics.lost, 0u);
    EXPECT_GE(statistics.pictures, seen.pictures);
}

}  // namespace
