// Video calls through the public interface alone.
#include <gtest/gtest.h>

#include "ars/ars_feedback.h"
#include "base/big_endian.h"
#include "base/codec_types.h"
#include "engine/client_kit.h"
#include "engine/flood.h"
#include "engine/video_kit.h"
#include "engine/wire.h"
#include "rtp/fec_code.h"
#include "video/grey_picture.h"

namespace {

// A channel with ports of its own.
struct Leg {
    // A constructor can't use ASSERT, which returns from the function, so failures are only noted
    // here. The port is read back because the other leg needs it for its start record.
    Leg() {
        EXPECT_EQ(ZelVideoCreateChannel(&channel), 0u);
        EXPECT_EQ(ZelVideoAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0), 0u);
        EXPECT_EQ(ZelVideoGetUDPReceiver(channel, &port, nullptr), 0u);
    }
    ~Leg() { ZelVideoDeleteChannel(channel); }
    // The destructor deletes the channel, so a copy would delete it a second time.
    Leg(const Leg&) = delete;
    Leg& operator=(const Leg&) = delete;

    // Sends to the other leg's port and receives on its own; two legs that start with each other
    // make a call. It is apart from Start so that a test can change the record first.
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
    // Legs made in a test's body are gone by now, so their channels are deleted while the engine
    // still runs.
    void TearDown() override { EXPECT_EQ(ZelExit(), 0u); }

    const VirtualSound sound_{Hum(400, 16000, 30)};
};

TEST_F(VideoCall, NeedsACameraOnlyToSend) {
    const Leg a, b;
    tZelAudioStart sound{};
    sound.transport = a.StartRecord(b).transport;
    EXPECT_EQ(ZelaudioStartChannel(a.channel, &sound), 4u) << "a channel for pictures";
    // No camera was chosen and the channel isn't muted, so the start is refused; muted, the same
    // start works below.
    EXPECT_EQ(a.Start(b), ZEL_NO_CAPTURE);

    ZelVideoSetMute(b.channel, 1);
    tZelVideoStart early = b.StartRecord(a);
    early.keep_alive = 15;
    EXPECT_EQ(ZelVideoStartChannel(b.channel, &early), 0u);
    // `b` already sends to the ports that `a` has reserved but not started. The pause lets these
    // packets arrive before the call begins on that side.
    Sleep(200);
    ZelVideoSetMute(a.channel, 1);
    EXPECT_EQ(a.Start(b), 0u);
    const auto isThere = [&] {
        uint32_t partner = 0, count = 1;
        return ZelVideoEnumParticipants(a.channel, &count, &partner, 0) == 0 && count == 1;
    };
    EXPECT_TRUE(WaitFor(isThere, 100)) << "what he sent before counts, as there was no call yet";
    EXPECT_EQ(ZelVideoSetMute(a.channel, 0), ZEL_NO_CAPTURE);
    EXPECT_EQ(ZelVideoSetMute(a.channel, 0), ZEL_NO_CAPTURE) << "it is still muted";
}

// Sets a render target and mute, lets a start fail with 3, and reads both back: a refused start
// may not reset what was set before it.
TEST_F(VideoCall, KeepsWhatWasSetWhenAStartIsRefused) {
    const Leg a, b;
    tVideoRenderParams target{};
    target.type = RENDER_TYPE_CALLBACK;
    ASSERT_EQ(ZelVideoSetRenderParams(a.channel, 0, &target), 0u);
    ASSERT_EQ(ZelVideoSetMute(a.channel, 1), 0u);
    tZelVideoStart start = a.StartRecord(b);
    start.no_rtcp = 1;  // the ports were reserved with it
    ASSERT_EQ(ZelVideoStartChannel(a.channel, &start), 3u);
    uint8_t muted = 0;
    EXPECT_EQ(ZelVideoGetMute(a.channel, &muted), 0u);
    EXPECT_EQ(muted, 1);
    EXPECT_EQ(ZelVideoGetRenderParams(a.channel, 0, &target), 0u);
    EXPECT_EQ(target.type, uint32_t{RENDER_TYPE_CALLBACK});
}

TEST_F(VideoCall, KeepsWithinTheFrameRatesThatWereSetFromTheStart) {
    const Leg a;
    tZelVideoEncoder encoder{};
    ASSERT_EQ(ZelVideoGetEncoderParams(a.channel, &encoder), 0u);
    tZelVideoArs rates{};
    ASSERT_EQ(ZelVideoGetArsParams(a.channel, &rates), 0u);
    rates.enable = 1;
    // Starting at the encoder's own bit rate leaves the frame rate as the one thing that has to
    // change. It must be 10 at once, before the channel is started.
    rates.start_rate = encoder.bit_rate;
    rates.maximum_frame_rate = 10;
    ASSERT_EQ(ZelVideoSetArsParams(a.channel, &rates), 0u);
    ASSERT_EQ(ZelVideoGetEncoderParams(a.channel, &encoder), 0u);
    EXPECT_EQ(encoder.frame_rate, 10);
}

TEST_F(VideoCall, KeepsItsEncoderAsItWasWhenASizeIsRefused) {
    const Leg a;
    tZelVideoEncoder before{}, after{};
    ASSERT_EQ(ZelVideoGetEncoderParams(a.channel, &before), 0u);
    tZelVideoEncoder wanted = before;
    // One record carries a size that is refused together with a payload type and parity settings
    // that would do by themselves. None of them may be taken over, so a refusal leaves the encoder
    // as a whole unchanged.
    wanted.width = wanted.height = 10'000;
    wanted.payload_type = before.payload_type + 1;
    wanted.fec_data = 4;
    wanted.fec_parity = 1;
    EXPECT_EQ(ZelVideoSetEncoderParams(a.channel, &wanted), 1u);
    ASSERT_EQ(ZelVideoGetEncoderParams(a.channel, &after), 0u);
    EXPECT_EQ(after.payload_type, before.payload_type);
    EXPECT_EQ(after.fec_data, before.fec_data);
    EXPECT_EQ(after.width, before.width);
}

TEST_F(VideoCall, ShowsThePicturesOfAClientsCameraAndCodec) {
    // The order of these locals matters: they go in reverse, so the legs delete their channels
    // before the codec, the screen and the camera which those channels use.
    NumberedPictures camera;
    ASSERT_EQ(camera.opened, 0u);
    Screen screen(camera);
    PlainVideoCodec codec;
    const tZelVideoCodec record = codec.Record();
    const Leg a, b;
    for (const uint32_t channel : {a.channel, b.channel}) {
        // Both ends need the codec, one to encode with it and the other to decode.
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
    // Pictures are counted from here on both sides, so those of the start don't matter. Of 60
    // taken, at least 54 must be shown; a slow machine has to show just one.
    screen.Forget();
    const uint32_t before = camera.Count();
    Sleep(2000);
    const Screen::Seen seen = screen.Get();
    const uint32_t taken = camera.Count() - before;
    RecordProperty("delay", int(seen.middleDelay));
    EXPECT_EQ(seen.width, 176u);
    EXPECT_GE(seen.pictures, kKeepsUp ? taken * 9 / 10 : 1u);

    ASSERT_EQ(ZelVideoDeleteChannel(b.channel), 0u);
    // The target must be told once that it has ended, and by the time that the deletion returns.
    EXPECT_EQ(screen.Get().closed, 1u);
}

TEST_F(VideoCall, WritesDownWhatBecameOfThePictures) {
    ASSERT_EQ(zelSetLogPath((sound_.Folder() / "").c_str()), 0u);
    ASSERT_EQ(ZelaudioSetLvl(3), 0u);
    {
        // The block ends the channels before the log level is set back, so what they write while
        // they close is still in the file.
        NumberedPictures camera;
        Screen screen(camera);
        const Leg a, b;
        const tVideoRenderParams target = screen.Target();
        ASSERT_EQ(ZelVideoSetRenderParams(b.channel, 0, &target), 0u);
        ASSERT_EQ(a.Start(b), 0u);
        ASSERT_EQ(b.Start(a), 0u);
        EXPECT_TRUE(WaitFor([&] { return screen.Get().pictures > 0; }));
        tZelVideoEncoder encoder{};
        encoder.width = 176;
        encoder.height = 144;
        // Comes back in the log in thousandths: 10 pictures a second are 10000/1000 there. The 500
        // in RtxJBDelay is the retransmit_delay of the start record.
        encoder.frame_rate = 10;
        EXPECT_EQ(ZelVideoSetEncoderParams(a.channel, &encoder), 0u);
        EXPECT_TRUE(WaitFor([&] { return screen.Get().width == 176; }));
    }
    ASSERT_EQ(ZelaudioSetLvl(0), 0u);

    std::ifstream file(sound_.Folder() / "VideoEngine.log", std::ios::binary);
    const std::string log{std::istreambuf_iterator<char>(file), {}};
    for (const char* line : {
             "tCaptureImpl::Open(\"numbers\")",
             "Codec type changed to",
             "first media packet (SeqNum=1) push in outgoing queue",
             "first packet received",
             "first packet with codec type",
             "RtxJBDelay=500",
             "key frame is received",
             "UpdateFrameRate: encoder=10000/1000",
             "params has been set (size=(176,144)",
             "encoder settings changed dst=176,144",
             "Frame format changed to size(176,144)",
         }) {
        // Each line is looked for from the beginning of the file, so their order doesn't matter.
        EXPECT_NE(log.find(line), std::string::npos) << line;
    }
}

// The server sends what comes from one member to all others.
TEST_F(VideoCall, ShowsEachMemberOfAConference) {
    const NumberedPictures camera;
    // The engine hands back one context pointer. With the address of the whole array in each
    // member, any of them leads the callback to the others.
    struct Member {
        uint32_t channel = 0;
        const std::array<Member, 3>* all = nullptr;
    };
    std::array<Member, 3> members;
    // Captures nothing, so that it can be passed as a plain function pointer. It plays the server:
    // the packet goes to each channel but the one it came from, as a member would otherwise
    // receive himself.
    const auto serve = [](void* context, uint32_t kind, const void* data, uint32_t length,
                          uint32_t from) {
        for (const Member& member : *static_cast<Member*>(context)->all) {
            if (member.channel != from) ZelVideoPushMediaPacket(member.channel, kind, data, length);
        }
    };
    // Each member sends his own width, which tells later whose pictures a screen shows.
    constexpr uint32_t kWidths[] = {352, 176, 320};
    for (size_t i = 0; i < members.size(); ++i) {
        members[i].all = &members;
        ASSERT_EQ(ZelVideoCreateChannel(&members[i].channel), 0u);
        tZelVideoEncoder encoder{};
        ASSERT_EQ(ZelVideoGetEncoderParams(members[i].channel, &encoder), 0u);
        encoder.width = kWidths[i];
        encoder.height = 144;
        ASSERT_EQ(ZelVideoSetEncoderParams(members[i].channel, &encoder), 0u);
    }
    // A loop of its own, as `serve` pushes to all three channels from the first packet on: they
    // must have been created before one of them starts.
    for (Member& member : members) {
        tZelVideoStart start{};
        start.transport.to.application = {serve, nullptr, &member};
        ASSERT_EQ(ZelVideoStartChannel(member.channel, &start), 0u);
    }
    uint32_t others[2], count = 0;
    ASSERT_TRUE(WaitFor([&] {
        // Goes in as the room in `others` and comes out as the number found, so it is set again
        // for each try.
        count = 2;
        return ZelVideoEnumParticipants(members[0].channel, &count, others, 0) == 0 && count == 2;
    }));
    Screen screens[2] = {Screen(camera), Screen(camera)};
    for (int i : {0, 1}) {
        const tVideoRenderParams target = screens[i].Target();
        ASSERT_EQ(ZelVideoSetRenderParams(members[0].channel, others[i], &target), 0u);
    }
    EXPECT_TRUE(
        WaitFor([&] { return screens[0].Get().pictures > 10 && screens[1].Get().pictures > 10; }));
    // The order in which the others are listed isn't known, so the sum is compared: 176 + 320 =
    // 496. The next line rules out that both show the same one.
    EXPECT_EQ(screens[0].Get().width + screens[1].Get().width, kWidths[1] + kWidths[2]);
    EXPECT_NE(screens[0].Get().width, screens[1].Get().width);
    // Before the screens and the camera go, which these channels still use.
    for (const Member& member : members) ZelVideoDeleteChannel(member.channel);
}

// Two ends with the built-in codec; what `b` receives is shown.
class BuiltInCall : public VideoCall {
protected:
    void SetUp() override {
        VideoCall::SetUp();
        // Set before the start and for participant 0, as nobody is known yet. Whoever arrives
        // first is shown there.
        const tVideoRenderParams target = screen_.Target();
        ASSERT_EQ(ZelVideoSetRenderParams(b_.channel, 0, &target), 0u);
        ASSERT_EQ(a_.Start(b_), 0u);
        ASSERT_EQ(b_.Start(a_), 0u);
        ASSERT_TRUE(SeesPictures());
    }
    void TearDown() override {
        // The legs are members and would delete their channels only after ZelExit, so it is done
        // here, while the engine runs. What their destructors do later is no longer checked.
        ZelVideoDeleteChannel(a_.channel);
        ZelVideoDeleteChannel(b_.channel);
        VideoCall::TearDown();
    }
    // Forgets what was shown before, so only a picture that arrives after the call counts.
    bool SeesPictures(int ms = 5000) {
        screen_.Forget();
        return WaitFor([&] { return screen_.Get().pictures > 0; }, ms);
    }

    // Members are built before SetUp runs, but the legs need a running engine. This one is
    // declared before them and starts it; the ZelInit in VideoCall::SetUp then comes second and
    // has to return 0 as well.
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
    RecordProperty("delay", int(seen.middleDelay));
    RecordProperty("freeze", int(seen.longestFreeze));
    EXPECT_GE(seen.pictures, kKeepsUp ? taken * 9 / 10 : 1u);
    EXPECT_EQ(seen.width, 352u);

    tZelVideoStatistics statistics{};
    ASSERT_EQ(ZelVideoGetIncomingStatistics(b_.channel, seen.participant, &statistics), 0u);
    EXPECT_STREQ(statistics.codec, "TAVREL H.264");
    EXPECT_EQ(statistics.width, 352u);
    EXPECT_EQ(statistics.lost, 0u);
    // The screen counts from Forget on, while the engine has counted the pictures before it too,
    // so its number may be larger.
    EXPECT_GE(statistics.pictures, seen.pictures);
}

// The first two numbers of statm are the whole size and the resident part, in pages. With pages of
// 4096 bytes, 25000 resident ones are 102.4 MB.
size_t MemoryInUse() {
    size_t pages = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> pages >> resident;
    return resident * 4096;
}

TEST_F(BuiltInCall, GoesOnThroughAFloodOfStrangers) {
    const auto huge = GreyPicture(4096, 2304);
    const size_t memory = MemoryInUse();
    std::atomic<bool> stop{false};
    // A thousand a second: most send a few bytes, some noise, and some pictures that take much
    // room.
    std::thread strangers([&] {
        // A fixed seed gives the same strangers in each run.
        std::mt19937 random(1);
        const auto start = std::chrono::steady_clock::now();
        for (uint32_t i = 0; !stop; ++i) {
            // Of 20 strangers one sends a huge picture, three (5, 10 and 15) send three packets of
            // 500 bytes, and the other 16 send three packets of 2 bytes.
            const auto payloads =
                i % 20 == 0 ? huge : std::vector(3, std::vector<uint8_t>(i % 5 ? 2 : 500));
            const uint32_t ssrc = random();
            for (size_t n = 0; n < payloads.size(); ++n) {
                std::vector<uint8_t> packet(12);
                // An RTP header of version 2 with payload type 35 (0x23) and sequence numbers from
                // 1 on. The timestamp stays 0, so the packets of one stranger belong to one
                // picture.
                WriteBig32(&packet[0], 0x80230001 + uint32_t(n));
                // The marker bit on the last packet tells that the picture is complete.
                if (n + 1 == payloads.size()) packet[1] |= 0x80;
                WriteBig32(&packet[8], ssrc);
                packet.insert(packet.end(), payloads[n].begin(), payloads[n].end());
                // The huge picture must stay as it is, or it couldn't be decoded and wouldn't take
                // its room.
                if (i % 20 != 0) {
                    for (size_t at = 12; at < packet.size(); ++at) packet[at] = uint8_t(random());
                }
                ZelVideoPushMediaPacket(b_.channel, ZEL_PACKET_RTP, packet.data(),
                                        uint32_t(packet.size()));
            }
            // Waits for a fixed time after the start instead of a millisecond each round, so a
            // slow round is made up for and the rate stays at a thousand a second.
            std::this_thread::sleep_until(start + std::chrono::milliseconds(i));
        }
    });
    Sleep(1000);
    screen_.Forget();
    const uint32_t before = camera_.Count();
    const double slowest = SlowestMs(
        [&] {
            tZelVideoStatistics statistics{};
            ZelVideoGetIncomingStatistics(b_.channel, screen_.Get().participant, &statistics);
        },
        3000);
    const uint32_t taken = camera_.Count() - before;
    const size_t grown = MemoryInUse() - memory;
    RecordProperty("grown", int(grown / 1'000'000));
    // Joined before any check and before the locals go that the thread borrows. A std::thread that
    // is destroyed while it can still be joined ends the program.
    stop = true;
    strangers.join();
    if (kKeepsUp) {
        EXPECT_GT(screen_.Get().pictures, 0u);
    }
    if (kKeepsUp && kIsPlainMemory) {
        EXPECT_GE(screen_.Get().pictures, taken * 3 / 4);
        EXPECT_LT(slowest, 150);
        EXPECT_LT(grown, 300'000'000u);
    }
}

TEST_F(BuiltInCall, StopsForMuteAndHoldAndGoesOnWithinASecond) {
    // Switches a pause on and off through the given setter. The first 300 ms let through what was
    // on its way, then no picture may appear for 500 ms, and after switching off a new one must
    // come in time.
    const auto pauses = [&](uint32_t (*set)(uint32_t, uint32_t), uint32_t channel) {
        ASSERT_EQ(set(channel, 1), 0u);
        Sleep(300);
        screen_.Forget();
        Sleep(500);
        EXPECT_EQ(screen_.Get().pictures, 0u);
        ASSERT_EQ(set(channel, 0), 0u);
        EXPECT_TRUE(SeesPictures(kKeepsUp ? 1000 : 5000));
    };
    pauses(ZelVideoSetMute, a_.channel);
    pauses(ZelVideoSetHold, a_.channel);
    // Held on the receiving side, the pictures have to stop just the same.
    pauses(ZelVideoSetHold, b_.channel);
}

TEST_F(BuiltInCall, FollowsANewSizeOnBothSides) {
    Notifications notifications;
    tZelVideoEncoder encoder{};
    ASSERT_EQ(ZelVideoGetEncoderParams(a_.channel, &encoder), 0u);
    encoder.width = 640;
    encoder.height = 480;
    ASSERT_EQ(ZelVideoSetEncoderParams(a_.channel, &encoder), 0u);
    EXPECT_TRUE(WaitFor([&] { return screen_.Get().width == 640; }, 3000));
    EXPECT_EQ(notifications.Wait(ZEL_EVENT_PICTURE_FORMAT, b_.channel), 0);
    // The camera follows the encoder: nobody set the capture size here.
    tZelSize size{};
    EXPECT_EQ(ZelVideoGetCaptureFrameSize(&size), 0u);
    EXPECT_EQ(size.width, 640u);

    tVideoRenderParams target = screen_.Target();
    // Now the receiver asks for less. The encoder of `a` stays at 640, but the target gets
    // pictures of its own size.
    target.width = 176;
    target.height = 144;
    ASSERT_EQ(ZelVideoSetRenderParams(b_.channel, screen_.Get().participant, &target), 0u);
    EXPECT_TRUE(WaitFor([&] { return screen_.Get().width == 176; }, 3000));

    // Who still watches gets them whole again.
    const uint32_t participant = screen_.Get().participant;
    // Without the small target the decoded width has to return to 640. It is read from the
    // statistics, as there is no screen left to ask.
    ASSERT_EQ(ZelVideoSetRenderParams(b_.channel, participant, nullptr), 0u);
    tZelVideoStatistics statistics{};
    EXPECT_TRUE(WaitFor([&] {
        return ZelVideoGetIncomingStatistics(b_.channel, participant, &statistics) == 0 &&
               statistics.width == 640;
    }));
}

// The camera goes on for the other one.
TEST_F(BuiltInCall, KeepsNoPicturesOfAnEndThatStops) {
    if (!kIsPlainMemory) GTEST_SKIP() << "freed memory is kept";
    tVideoRenderParams target = screen_.Target();
    target.width = 3840;
    target.height = 2160;
    ASSERT_EQ(ZelVideoSetRenderParams(b_.channel, screen_.Get().participant, &target), 0u);
    ASSERT_TRUE(WaitFor([&] { return screen_.Get().width == target.width; }));
    const size_t before = MemoryInUse();
    ASSERT_EQ(ZelVideoStopChannel(b_.channel), 0u);
    // 3840 * 2160 * 3 is 24883200 bytes, two pictures at 1.5 bytes a pixel. The memory must be
    // back when the stop returns. Adding on the left avoids an unsigned subtraction that could
    // wrap.
    EXPECT_LT(MemoryInUse() + 3840 * 2160 * 3, before);
}

TEST_F(BuiltInCall, ShowsSomebodyWhoJoinsLateAPictureWithinASecond) {
    ASSERT_EQ(ZelVideoStopChannel(b_.channel), 0u);
    EXPECT_EQ(screen_.Get().closed, 1u);
    Sleep(2000);
    const tVideoRenderParams target = screen_.Target();
    // The stop has ended the old target, as the closed count shows, so it has to be set again
    // before the start.
    ASSERT_EQ(ZelVideoSetRenderParams(b_.channel, 0, &target), 0u);
    ASSERT_EQ(b_.Start(a_), 0u);
    // A sender gives at most one a second; the receiver asks every 300 ms.
    EXPECT_TRUE(SeesPictures(kKeepsUp ? 1600 : 5000));
}

// Notes the pictures that go by.
struct Watcher {
    static void OnPicture(const tZelVideoHookFrame* frame) {
        auto& self = *static_cast<Watcher*>(frame->context);
        self.participant = frame->participant;
        self.width = frame->picture.width;
        // Counted last: the hook is called on a thread of the engine, and who sees the count grow
        // must find the participant and the width of a picture already stored.
        ++self.pictures;
    }
    std::atomic<uint32_t> pictures{0}, participant{0}, width{0};
};

TEST_F(BuiltInCall, LetsClientsWatchWhatIsTakenAndWhatIsDecoded) {
    for (const uint32_t hook : {ZEL_VIDEO_HOOK_CAPTURED, ZEL_VIDEO_HOOK_DECODED}) {
        Watcher watcher;
        ASSERT_EQ(ZelVideoVideoDataHook_Register(b_.channel, hook, Watcher::OnPicture, &watcher),
                  0u);
        EXPECT_TRUE(WaitFor([&] { return watcher.pictures > 3; }, 2000));
        // Pictures from the own camera have no participant and come with 0; decoded ones name
        // their sender.
        EXPECT_EQ(watcher.participant,
                  hook == ZEL_VIDEO_HOOK_DECODED ? screen_.Get().participant : 0);
        EXPECT_EQ(watcher.width, 352u);
        // The hook holds the address of `watcher`, which goes at the end of this round, so it must
        // be taken out first. The second try finds nothing left and gets 3.
        EXPECT_EQ(ZelVideoVideoDataHook_Unregister(b_.channel, hook, Watcher::OnPicture, &watcher),
                  0u);
        EXPECT_EQ(ZelVideoVideoDataHook_Unregister(b_.channel, hook, Watcher::OnPicture, &watcher),
                  3u);
    }
}

// The context of a target may be freed when the target has ended.
TEST_F(BuiltInCall, NeverShowsAgainWhatWasEndedByItsParticipant) {
    // The target was set for participant 0 and is ended here under the participant's own number.
    // The entry for 0 must be empty afterwards too; otherwise the next picture would bring back a
    // target whose context may be gone.
    ASSERT_EQ(ZelVideoSetRenderParams(b_.channel, screen_.Get().participant, nullptr), 0u);
    EXPECT_EQ(screen_.Get().closed, 1u);
    tVideoRenderParams target{};
    EXPECT_EQ(ZelVideoGetRenderParams(b_.channel, 0, &target), 0u);
    EXPECT_EQ(target.type, 0u);
}

TEST_F(BuiltInCall, ShowsThePreviewBesideTheCall) {
    Screen mirror(camera_);
    const tVideoRenderParams target = mirror.Target();
    ASSERT_EQ(ZelVideoSetCaptureRender(&target), 0u);
    uint32_t listeners = 0;
    EXPECT_EQ(ZelVideoGetCaptureState(&listeners), 0u);
    // The two running channels and the preview.
    EXPECT_EQ(listeners, 3u);
    EXPECT_TRUE(WaitFor([&] { return mirror.Get().pictures > 3; }, 2000));
    // The camera is the preview's too: muting the channels leaves it running.
    ZelVideoSetMute(a_.channel, 1);
    ZelVideoSetMute(b_.channel, 1);
    mirror.Forget();
    EXPECT_TRUE(WaitFor([&] { return mirror.Get().pictures > 3; }, 2000));
    // And the client's own, who may show it elsewhere.
    EXPECT_EQ(ZelVideoSetCaptureState(1), 27u);
    ASSERT_EQ(ZelVideoSetCaptureRender(nullptr), 0u);
    EXPECT_EQ(mirror.Get().closed, 1u);
    uint32_t taken = camera_.Count();
    EXPECT_TRUE(WaitFor([&] { return camera_.Count() > taken + 3; }, 2000));
    ASSERT_EQ(ZelVideoSetCaptureState(0), 0u);
    // Read after the camera was stopped; a picture that came later would show up as a difference
    // after 300 ms.
    taken = camera_.Count();
    Sleep(300);
    EXPECT_EQ(camera_.Count(), taken);
}

TEST_F(BuiltInCall, KeepsDecodeSettingsForThoseWhoComeLater) {
    const uint32_t participant = screen_.Get().participant;
    tZelDecodeSettings settings{4, 4};
    // Under participant 0 the setting is for those who come later: it is read back there, while
    // the one who is already here keeps his flag cleared. Only setting it under his own number
    // changes him. A number that nobody has gives 16.
    ASSERT_EQ(ZelVideoSetDecodeSettings(b_.channel, 0, &settings), 0u);
    settings = {0, 0xF};
    ASSERT_EQ(ZelVideoGetDecodeSettings(b_.channel, participant, &settings), 0u);
    EXPECT_EQ(settings.flags & 4, 0u);
    settings = {0, 0xF};
    ASSERT_EQ(ZelVideoGetDecodeSettings(b_.channel, 0, &settings), 0u);
    EXPECT_EQ(settings.flags, 4u);
    settings = {4, 4};
    ASSERT_EQ(ZelVideoSetDecodeSettings(b_.channel, participant, &settings), 0u);
    ASSERT_EQ(ZelVideoGetDecodeSettings(b_.channel, participant, &settings), 0u);
    EXPECT_EQ(settings.flags & 4, 4u);
    EXPECT_EQ(ZelVideoGetDecodeSettings(b_.channel, 9999, &settings), 16u);
}

// With a voice that is held back, the pictures wait for it.
TEST_F(BuiltInCall, KeepsLipsAndVoiceTogether) {
    if (!kKeepsUp) GTEST_SKIP() << "the machine is too slow for sound";
    uint32_t a = 0, b = 0;
    ASSERT_EQ(ZelaudioCreateChannel(&a), 0u);
    ASSERT_EQ(ZelaudioCreateChannel(&b), 0u);
    uint16_t portA = 0, portB = 0;
    ASSERT_EQ(ZelaudioAllocUDPReceiver(a, "127.0.0.1", 0, 0, 0), 0u);
    ASSERT_EQ(ZelaudioAllocUDPReceiver(b, "127.0.0.1", 0, 0, 0), 0u);
    ZelaudioGetUDPReceiver(a, &portA, nullptr);
    ZelaudioGetUDPReceiver(b, &portB, nullptr);
    tZelDecoderOptions late{};
    ASSERT_EQ(ZelaudioGetDecoderOptions(b, &late), 0u);
    // Holds the voice back by at least 300 ms, far more than pictures need on one machine, so the
    // pictures have to wait visibly.
    late.minimum_delay = 300;
    ASSERT_EQ(ZelaudioSetDecoderOptions(b, &late), 0u);
    tZelAudioStart start{};
    start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    start.transport.to.udp.remote_host = "127.0.0.1";
    start.transport.to.udp.remote_port = portB;
    start.transport.to.udp.local_port = portA;
    ASSERT_EQ(ZelaudioStartChannel(a, &start), 0u);
    // The same record serves the other end, with the ports exchanged.
    start.transport.to.udp.remote_port = portA;
    start.transport.to.udp.local_port = portB;
    ASSERT_EQ(ZelaudioStartChannel(b, &start), 0u);
    ASSERT_EQ(ZelVideoSetAudioSync(b_.channel, b), 0u);

    uint32_t voiceDelay = 0;
    // One try: takes the delay of the voice from its playout position, then the middle delay of
    // the pictures shown in the next 300 ms, and compares the two.
    const auto together = [&] {
        Sleep(500);
        uint32_t speaker = 0, count = 1, rtp = 0, rate = 0, seconds = 0, fraction = 0;
        ZelaudioEnumParticipants(b, &count, &speaker, 0);
        // Until something has been played there is no position, and the try fails.
        if (ZelaudioGetPlayoutPosition(b, speaker, &rtp, &rate, &seconds, &fraction) != 0)
            return false;
        const uint64_t now = Clock::System().WallMicros() / 1000;
        // The position is an NTP time: seconds since 1900, of which 2208988800 lie before 1970,
        // and a fraction in units of 2^-32 s. A fraction of 2^31 gives 500 ms. It is widened to 64
        // bits first, as the product doesn't fit into 32.
        const uint64_t heard = (seconds - 2208988800ull) * 1000 + (uint64_t{fraction} * 1000 >> 32);
        voiceDelay = static_cast<uint32_t>(now - heard);
        screen_.Forget();
        Sleep(300);
        // A voice at 340 ms allows pictures from 281 to 399 ms. The lower limit of 250 makes sure
        // that the voice is really held back.
        return voiceDelay > 250 && std::abs(int(screen_.Get().middleDelay) - int(voiceDelay)) < 60;
    };
    EXPECT_TRUE(WaitFor(together, 200));

    // A camera that pauses while the pictures still approach the voice.
    ASSERT_EQ(ZelVideoSetAudioSync(b_.channel, 0), 0u);
    Sleep(1500);
    ASSERT_EQ(ZelVideoSetAudioSync(b_.channel, b), 0u);
    Sleep(300);
    ZelVideoSetMute(a_.channel, 1);
    Sleep(3000);
    screen_.Forget();
    ZelVideoSetMute(a_.channel, 0);
    EXPECT_TRUE(WaitFor([&] { return screen_.Get().pictures > 3; }));
    // The pause of three seconds may not be added to the delay of the pictures.
    EXPECT_LT(screen_.Get().middleDelay, voiceDelay + 200);

    uint32_t with = 0;
    EXPECT_EQ(ZelVideoGetAudioSync(b_.channel, &with), 0u);
    EXPECT_EQ(with, b);
    ZelaudioDeleteChannel(a);
    ZelaudioDeleteChannel(b);
    // Deleting the voice channel has to undo the tie, so that the video channel doesn't keep the
    // number of a channel that is gone.
    EXPECT_EQ(ZelVideoGetAudioSync(b_.channel, &with), 0u);
    EXPECT_EQ(with, 0u);
}

// The client is the network: it loses packets, and ciphers what it carries.
class Line {
public:
    // One direction of a call: what the channel started with this line sends is pushed into
    // channel `to`. A call needs two of them.
    Line(uint32_t to, uint32_t lostPerMille) : to_(to), lostPerMille_(lostPerMille) {}

    tZelVideoStart StartRecord() {
        tZelVideoStart start{};
        start.transport.kind = ZEL_TRANSPORT_APPLICATION;
        start.transport.to.application = {&Line::OnSend, nullptr, this};
        // XOR with a constant undoes itself, so one function serves both ways: 0x37 becomes 0x6D,
        // and 0x6D becomes 0x37 again.
        start.encrypt = start.decrypt = &Line::Cipher;
        start.cipher_context = this;
        start.secure_mode = ZEL_SECURE_CALLBACKS;
        return start;
    }
    uint32_t Lost() const { return lost_; }
    // What is sent arrives from so many sources: for each bit one, whose SSRC differs by its place.
    void SetSources(uint32_t bits) { sources_ = bits; }

private:
    static void OnSend(void* context, uint32_t kind, const void* data, uint32_t length, uint32_t) {
        auto& self = *static_cast<Line*>(context);
        self.random_ = self.random_ * 1664525 + 1013904223;
        // The low bits of such a generator repeat soon, so they are shifted out. With 50 per
        // mille, the results 0 to 49 of 1000 are lost. RTCP is never lost here.
        if (kind == ZEL_PACKET_RTP && (self.random_ >> 8) % 1000 < self.lostPerMille_) {
            ++self.lost_;
            return;
        }
        const auto* const bytes = static_cast<const uint8_t*>(data);
        std::vector<uint8_t> packet(bytes, bytes + length);
        for (uint32_t i = 0; i < 32; ++i) {
            if (!(self.sources_ >> i & 1)) continue;
            // Byte 11 is the last one of the SSRC in an RTP header. It is made from the original
            // byte each time, so the changes don't add up. Bit 0 leaves the SSRC as it is: 0b1001
            // gives the real source and one whose last byte is XORed with 3.
            if (kind == ZEL_PACKET_RTP) packet[11] = uint8_t(bytes[11] ^ i);
            ZelVideoPushMediaPacket(self.to_, kind, packet.data(), length);
        }
    }
    static uint32_t Cipher(void*, uint32_t, uint32_t, const void* input, uint32_t length,
                           void* output, uint32_t* outputLength) {
        for (uint32_t i = 0; i < length; ++i) {
            static_cast<uint8_t*>(output)[i] = static_cast<const uint8_t*>(input)[i] ^ 0x5A;
        }
        *outputLength = length;
        return 1;
    }

    const uint32_t to_;
    const uint32_t lostPerMille_;
    std::atomic<uint32_t> lost_{0};
    // Changed by the test while the engine sends.
    std::atomic<uint32_t> sources_{1};
    uint32_t random_ = 1;
};

struct Repair {
    // Becomes part of the test's name, where googletest takes letters, digits and underscores.
    const char* name;
    uint32_t resendDelay;
    uint8_t data, parity;
};

class LineCall : public VideoCall {
protected:
    void TearDown() override {
        // The channels go before ZelExit, and before the lines and the screen whose addresses they
        // hold; those are members and are destroyed after TearDown.
        ZelVideoDeleteChannel(a_);
        ZelVideoDeleteChannel(b_);
        VideoCall::TearDown();
    }
    // Builds the call from `a_` to `b_` with the given repair, loss and cipher, and returns once
    // pictures are flowing. hasRtcp_ and onlyWatches_ are read in here, so a test must set them
    // before.
    void Connect(const Repair& repair, uint32_t lostPerMille, uint32_t secureMode) {
        ASSERT_EQ(ZelVideoCreateChannel(&a_), 0u);
        ASSERT_EQ(ZelVideoCreateChannel(&b_), 0u);
        tZelVideoEncoder encoder{};
        ASSERT_EQ(ZelVideoGetEncoderParams(a_, &encoder), 0u);
        encoder.fec_data = repair.data;
        encoder.fec_parity = repair.parity;
        ASSERT_EQ(ZelVideoSetEncoderParams(a_, &encoder), 0u);
        const tVideoRenderParams target = screen_.Target();
        ASSERT_EQ(ZelVideoSetRenderParams(b_, 0, &target), 0u);

        if (onlyWatches_) ZelVideoSetMute(b_, 1);

        // Both lines exist before the first start, as a channel may send at once. The channel `a_`
        // gets the line that leads to `b_`, and the other way round.
        toB_ = std::make_unique<Line>(b_, lostPerMille);
        toA_ = std::make_unique<Line>(a_, lostPerMille);
        for (const auto& [channel, line] : {std::pair(a_, toB_.get()), {b_, toA_.get()}}) {
            tZelVideoStart start = line->StartRecord();
            start.secure_mode = secureMode;
            start.retransmit_window = 1000;
            start.retransmit_delay = repair.resendDelay;
            start.no_rtcp = !hasRtcp_;
            ASSERT_EQ(ZelVideoStartChannel(channel, &start), 0u);
        }
        ASSERT_TRUE(WaitFor([&] { return screen_.Get().pictures > 10; }));
    }
    static void Push(uint32_t channel, uint32_t kind, const std::vector<uint8_t>& packet) {
        ZelVideoPushMediaPacket(channel, kind, packet.data(), uint32_t(packet.size()));
    }

    struct Engine {
        Engine() { ZelInit(); }
    } engine_;
    NumberedPictures camera_;
    Screen screen_{camera_};
    std::unique_ptr<Line> toB_, toA_;
    uint32_t a_ = 0, b_ = 0;
    bool hasRtcp_ = true;
    bool onlyWatches_ = false;  // b
};

class HostileVideoCall : public LineCall {
protected:
    void SetUp() override {
        LineCall::SetUp();
        // Nothing is lost and nothing ciphered, so a packet that a test makes by hand is read just
        // as one from the other end.
        Connect({"", 500, 0, 0}, 0, ZEL_SECURE_NONE);
    }
};

uint32_t SsrcOf(uint32_t channel) {
    tZelSdesInfo info{};
    // Says which field is wanted. The function returns a value, so it can't use ASSERT.
    info.mask = ZEL_INFO_SSRC;
    EXPECT_EQ(zelRTP_GetChannelInfo(channel, &info), 0u);
    return info.ssrc;
}

// Anybody may send these, and nobody gets more than one key picture a second out of it.
TEST_F(HostileVideoCall, IsNotHeldAtKeyPicturesByAFloodOfRequests) {
    // Two packets of 8 bytes in one. The length field counts 32-bit words less one, so it is 1 in
    // each; the request begins at byte 8.
    std::vector<uint8_t> request(16);
    WriteBig32(&request[0], 0x80C90001);  // an empty receiver report
    WriteBig32(&request[8], 0x80C00001);
    // And a list that asks for every packet again.
    std::vector<uint8_t> nacks(12 + 4 * 300);
    // 1212 bytes are 303 words, so the length field says 302.
    WriteBig32(&nacks[0], 0x81CD0000 | uint32_t(nacks.size() / 4 - 1));
    WriteBig32(&nacks[8], SsrcOf(a_));
    // An entry names one sequence number and, with its 16 mask bits set, the 16 that follow. Steps
    // of 17 therefore leave no gap: 300 entries ask for 5100 packets.
    for (uint32_t i = 0; i < 300; ++i) WriteBig32(&nacks[12 + 4 * i], i * 17 << 16 | 0xFFFF);
    for (std::vector<uint8_t>* packet : {&request, &nacks}) {
        WriteBig32(packet->data() + 4, SsrcOf(b_));
    }
    WriteBig32(&request[12], SsrcOf(b_));

    const auto count = [&] {
        tZelVideoStatistics statistics{};
        ZelVideoGetIncomingStatistics(b_, screen_.Get().participant, &statistics);
        return statistics;
    };
    const uint32_t start = Clock::System().TickMs();
    const tZelVideoStatistics before = count();
    for (int ms = 0; ms < 3000; ++ms) {
        Push(a_, ZEL_PACKET_RTCP, request);
        if (ms % 100 == 0) Push(a_, ZEL_PACKET_RTCP, nacks);
        Sleep(1);
    }
    const tZelVideoStatistics after = count();
    // Measured by the clock, as 3000 sleeps of a millisecond can take well over three seconds.
    // After three, at most five new key pictures are allowed.
    const uint32_t seconds = (Clock::System().TickMs() - start) / 1000;
    EXPECT_LE(after.key_pictures - before.key_pictures, seconds + 2);
    // The limit on key pictures would also hold if the call had stood still, so pictures must have
    // come too.
    EXPECT_GT(after.pictures - before.pictures, kKeepsUp ? 50u : 1u);
}

TEST_F(HostileVideoCall, KeepsNoParityPacketsOfTimesThatNeverCome) {
    std::vector<uint8_t> wire(1000);
    RTP_Packet parity;
    parity.payloadType = 125;
    parity.ssrc = SsrcOf(a_);
    ASSERT_TRUE(tFecScheme::Build({4, 2, 0}, parity.fecCode, 0));
    const size_t before = MemoryInUse();
    for (uint32_t i = 0; i < 30000; ++i) {
        // 7919 is odd, so its multiples don't repeat modulo 65536 before i reaches 65536: the
        // 30000 packets have different numbers, far apart from one another.
        parity.sequence = parity.fecSnBase = uint16_t(i * 7919);
        // Only the header in front is written anew; the rest of the packet stays zero.
        RTP_WriteFecHeader(parity, std::span(wire).first<RTP_Packet::kFecHeaderSize>());
        Push(b_, ZEL_PACKET_RTP, wire);
    }
    tZelVideoStatistics statistics{};
    ZelVideoGetIncomingStatistics(b_, screen_.Get().participant, &statistics);
    // Shows that the packets got as far as being counted, so the memory below says something about
    // how they are kept.
    EXPECT_GT(statistics.received, 20000u);
    EXPECT_LT(MemoryInUse(), before + 50'000'000);
    screen_.Forget();
    EXPECT_TRUE(WaitFor([&] { return screen_.Get().pictures > 0; }));
}

TEST_F(HostileVideoCall, MakesNoRoomForParityThatHasNoPayloadType) {
    tZelVideoArs rates{};
    ASSERT_EQ(ZelVideoGetArsParams(a_, &rates), 0u);
    rates.enable = rates.automatic_fec = 1;
    ASSERT_EQ(ZelVideoSetArsParams(a_, &rates), 0u);
    std::vector<uint8_t> report(12 + kMaxArsReport);
    // An RTP header with payload type 124 (0x7C), which carries the report of `b_`. The vector
    // starts with room for the longest report and is cut to what was packed.
    WriteBig32(&report[0], 0x807C0001);
    WriteBig32(&report[8], SsrcOf(b_));
    tArsFeedbackRecord wish;
    wish.source = SsrcOf(a_);
    wish.payloadType = 35;
    wish.flags = tArsFeedbackRecord::kLossFlags | tArsFeedbackRecord::kFecRequest;
    wish.fecData = 4;
    wish.fecParity = 1;
    report.resize(12 + PackArsFeedbackRecord(wish, std::span(report).subspan(12), 0));
    // Sends the wish for parity again and tells whether the encoder of `a_` follows it now. As
    // each try repeats it, the wish never runs out while a test waits.
    const auto protects = [&] {
        Push(a_, ZEL_PACKET_RTP, report);
        tZelVideoEncoder encoder{};
        EXPECT_EQ(ZelVideoGetEncoderParams(a_, &encoder), 0u);
        return encoder.fec_parity != 0;
    };
    EXPECT_TRUE(WaitFor(protects));
    const tZelPayloadType none = {"parityfec", 255, 0};
    ASSERT_EQ(ZelVideoSetPayloadTypes(a_, nullptr, 0, &none, 1, ZEL_KEEP_RECEIVE | ZEL_KEEP_SEND),
              0u);
    EXPECT_TRUE(WaitFor([&] { return !protects(); }));
    // Parity is off by now; it must stay off for half a second in which the wish keeps coming.
    EXPECT_FALSE(WaitFor(protects, 500));
}

// As a PBX gives him one after a transfer or an announcement.
TEST_F(HostileVideoCall, ShowsThePartnerUnderANewSsrcButNobodyElseWhilePicturesPause) {
    const uint32_t partner = screen_.Get().participant;
    // Switches to the given sources and tells whether a picture arrives from them. What was under
    // way gets 400 ms to be shown and is then forgotten.
    const auto shows = [&](uint32_t sources, int ms = 3000) {
        toB_->SetSources(sources);
        Sleep(400);  // what came before is still shown
        screen_.Forget();
        return WaitFor([&] { return screen_.Get().pictures > 0; }, ms);
    };
    // Bit 0 is the partner himself and bit 1 a second source beside him. When the partner falls
    // silent, the second one may not take his place, as he was heard together with him.
    EXPECT_TRUE(shows(0b11));
    EXPECT_FALSE(shows(0b10, 1500)) << "who was there all along";
    EXPECT_TRUE(shows(0b11));
    EXPECT_EQ(screen_.Get().participant, partner);
    // Bit 2 was never heard before and appears as the partner stops, so this passes for the
    // partner under a new SSRC.
    EXPECT_TRUE(shows(0b100));
    EXPECT_TRUE(shows(0b1)) << "under the old one again";
    EXPECT_TRUE(shows(0b1000)) << "somebody new, while he pauses";
    toB_->SetSources(0b1001);
    EXPECT_TRUE(WaitFor([&] { return screen_.Get().participant == partner; })) << "who is back";
}

// Then only reports of his rate can ask for the next key picture.
TEST_F(LineCall, ShowsPicturesAfterALossAlsoToWhoOnlyWatchesWithoutRtcp) {
    hasRtcp_ = false;
    onlyWatches_ = true;
    // Neither resending nor parity, and 5 packets of 1000 lost: after a loss only a new key
    // picture helps.
    Connect({"", 0, 0, 0}, 5, ZEL_SECURE_NONE);
    EXPECT_TRUE(WaitFor([&] { return toB_->Lost() > 0; }));
    Sleep(500);
    screen_.Forget();
    EXPECT_TRUE(WaitFor([&] { return screen_.Get().pictures > 0; }));
}

TEST_F(LineCall, GivesAKeyPictureToWhoIsNewOrBackAsHeMayBeUnableToAsk) {
    hasRtcp_ = false;
    // Nothing is lost here, so the holds below are the only thing that interrupts the pictures.
    Connect({"", 0, 0, 0}, 0, ZEL_SECURE_CALLBACKS);
    const auto seesPicturesAfterHold = [&](int ms) {
        ZelVideoSetHold(b_, 1);
        Sleep(ms);
        screen_.Forget();
        ZelVideoSetHold(b_, 0);
        return WaitFor([&] { return screen_.Get().pictures > 3; }, 3000);
    };
    // First somebody who is back after a long hold; then, with another source on the line to `a_`,
    // somebody who is new after a short one.
    EXPECT_TRUE(seesPicturesAfterHold(4500));
    toA_->SetSources(0b10);
    EXPECT_TRUE(seesPicturesAfterHold(500));
}

class LossyVideoCall : public LineCall, public testing::WithParamInterface<Repair> {};

TEST_P(LossyVideoCall, ShowsNearlyAllPictures) {
    const Repair& repair = GetParam();
    Connect(repair, 50, ZEL_SECURE_CALLBACKS);
    screen_.Forget();
    const uint32_t before = camera_.Count();
    Sleep(5000);
    const Screen::Seen seen = screen_.Get();
    const uint32_t taken = camera_.Count() - before;
    tZelVideoStatistics statistics{};
    ASSERT_EQ(ZelVideoGetIncomingStatistics(b_, seen.participant, &statistics), 0u);
    RecordProperty("delay", int(seen.middleDelay));
    RecordProperty("freeze", int(seen.longestFreeze));
    EXPECT_GE(seen.pictures, kKeepsUp ? taken * 8 / 10 : 1u);
    // Each repair must have been at work: parity rebuilds packets, and without parity they are
    // sent again. Otherwise the pictures could have come through by luck.
    EXPECT_GT(repair.parity ? statistics.rebuilt : statistics.retransmitted, 0u);
}

INSTANTIATE_TEST_SUITE_P(Repairs, LossyVideoCall,
                         testing::Values(Repair{"Resending", 500, 0, 0}, Repair{"Parity", 0, 4, 2}),
                         [](const auto& tested) { return tested.param.name; });

// Cameras are files that come and go.
class Cameras : public testing::Test {
protected:
    void SetUp() override {
        // Both the folder and the first camera are there before the engine starts and looks for
        // cameras.
        setenv("ZEL_CAMERAS", (folder_ / "").c_str(), 1);
        PlugIn("Cam");
        ASSERT_EQ(ZelInit(), 0u);
    }
    void TearDown() override {
        EXPECT_EQ(ZelExit(), 0u);
        unsetenv("ZEL_CAMERAS");
    }
    void PlugIn(const std::string& name) {
        // A line gives a format, a size and its rates, the fastest first.
        std::ofstream(folder_ / (name + ".pattern")) << "YUY2 640x480 30 15\nI420 320x240 60 30\n";
    }
    void Unplug(const std::string& name) { std::filesystem::remove(folder_ / (name + ".pattern")); }

    const VirtualSound sound_;
    const TemporaryFolder folder_;
};

TEST_F(Cameras, TellOfTheirSizesAndRates) {
    uint32_t count = 0;
    EXPECT_EQ(ZelVideoGetDeviceCount(&count), 0u);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(ZelVideoGetFrameSizeCount(&count), 2u) << "none is open";
    ASSERT_EQ(ZelVideoSetCaptureDevice(nullptr), 0u);
    char name[16];
    uint32_t length = 0;
    EXPECT_EQ(ZelVideoGetCaptureDevice(name, sizeof name, &length), 0u);
    EXPECT_STREQ(name, "Cam");
    // The length doesn't count the terminating zero.
    EXPECT_EQ(length, 3u);

    ASSERT_EQ(ZelVideoGetFrameSizeCount(&count), 0u);
    ASSERT_GE(count, 2u);
    tZelSize size{};
    EXPECT_EQ(ZelVideoEnumFrameSize(0, &size), 0u);
    EXPECT_EQ(size.width, 640u);
    // Indexes run from 0, so `count` itself is the first one that is refused.
    EXPECT_EQ(ZelVideoEnumFrameSize(count, &size), 1u);
    size = {320, 240};
    float fastest = 0;
    EXPECT_EQ(ZelVideoEnumFrameRate(&size, 0, &fastest), 0u);
    EXPECT_NEAR(fastest, 60, 0.1);

    size = {100'000, 100'000};
    EXPECT_EQ(ZelVideoSetCaptureFrameSize(&size), 1u);
    // A refused size that was kept would be tried again when the camera is opened, and the opening
    // would fail.
    EXPECT_EQ(ZelVideoSetCaptureDevice("Cam"), 0u) << "what was refused is forgotten";
}

TEST_F(Cameras, KeepTheirShapeUntilSomebodyChoosesASize) {
    const Leg leg;
    // Pictures are fitted into 352x288 and never enlarged: 1280x720 is scaled by 0.275 to 352x198,
    // 480x640 by 0.45 to 216x288, and 320x240 stays.
    struct {
        const char* modes;
        uint32_t width, height;
    } const cases[] = {{"I420 1280x720 20\nI420 640x360 20\nI420 352x288 20\n", 352, 198},
                       {"I420 640x480 20\n", 352, 264},
                       {"I420 320x240 20\n", 320, 240},
                       {"I420 480x640 20\n", 216, 288},
                       // Without compression the bus has no room for large pictures.
                       {"YUY2 1280x720 10\nYUY2 640x480 30\n", 352, 264}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.modes);
        const std::string name = "Shape" + std::to_string(&c - cases);
        std::ofstream(folder_ / (name + ".pattern")) << c.modes;
        // It takes a moment until the new file is in the list of cameras, so choosing it is tried
        // until it works.
        ASSERT_TRUE(WaitFor([&] { return ZelVideoSetCaptureDevice(name.c_str()) == 0; }));
        tZelVideoEncoder encoder{};
        ASSERT_EQ(ZelVideoGetEncoderParams(leg.channel, &encoder), 0u);
        EXPECT_EQ(encoder.width, c.width);
        EXPECT_EQ(encoder.height, c.height);
        EXPECT_EQ(ZelVideoSetCaptureState(1), 0u);
        Watcher watcher;
        // Channel 0 watches the camera without a call; the leg never starts.
        ZelVideoVideoDataHook_Register(0, ZEL_VIDEO_HOOK_CAPTURED, Watcher::OnPicture, &watcher);
        EXPECT_TRUE(WaitFor([&] { return watcher.width == c.width; }));
        ZelVideoVideoDataHook_Unregister(0, ZEL_VIDEO_HOOK_CAPTURED, Watcher::OnPicture, &watcher);
        EXPECT_EQ(ZelVideoSetCaptureState(0), 0u);
    }
}

TEST_F(Cameras, ObeyOneChannelAtATime) {
    ASSERT_EQ(ZelVideoSetCaptureDevice("Cam"), 0u);
    EXPECT_EQ(ZelVideoSetCaptureFrameRate(15), 0u);
    const Leg a, b;
    tZelVideoStart start = a.StartRecord(b);
    start.exclusive = 1;
    ASSERT_EQ(ZelVideoStartChannel(a.channel, &start), 0u);
    float rate = 0;
    EXPECT_EQ(ZelVideoGetCaptureFrameRate(&rate), 0u);
    // The client's 15 a second give way to the channel that has the camera for itself. Until it
    // stops, changes by the client get 17 and a second exclusive start gets 1.
    EXPECT_GE(rate, 25) << "as fast as the encoder";
    const tZelSize size{320, 240};
    EXPECT_EQ(ZelVideoSetCaptureFrameSize(&size), 17u);
    EXPECT_EQ(ZelVideoSetCaptureFrameRate(15), 17u);
    start = b.StartRecord(a);
    start.exclusive = 1;
    EXPECT_EQ(ZelVideoStartChannel(b.channel, &start), 1u);
    ASSERT_EQ(ZelVideoStopChannel(a.channel), 0u);
    EXPECT_EQ(ZelVideoSetCaptureFrameSize(&size), 0u);
}

TEST_F(Cameras, AreAsFastWhenTheyAreOpenedDuringACall) {
    const auto rate = [] {
        float present = 0;
        EXPECT_EQ(ZelVideoGetCaptureFrameRate(&present), 0u);
        return present;
    };
    // Once with a channel that owns the camera and once with rate control instead. In both cases,
    // opening the camera again during the call must not bring it back to a slower rate.
    for (const bool exclusive : {true, false}) {
        ASSERT_EQ(ZelVideoSetCaptureDevice("Cam"), 0u);
        const Leg a, b;
        tZelVideoArs rates{};
        ASSERT_EQ(ZelVideoGetArsParams(a.channel, &rates), 0u);
        rates.enable = !exclusive;
        ASSERT_EQ(ZelVideoSetArsParams(a.channel, &rates), 0u);
        tZelVideoStart start = a.StartRecord(b);
        start.exclusive = exclusive;
        ASSERT_EQ(ZelVideoStartChannel(a.channel, &start), 0u);
        EXPECT_GE(rate(), 25);
        ASSERT_EQ(ZelVideoSetCaptureDevice("Cam"), 0u);
        EXPECT_GE(rate(), 25);
    }
}

TEST_F(Cameras, MayBeUnpluggedInACall) {
    Notifications notifications;
    std::atomic<int> changes{0};
    ZelVideoSetDeviceChangeNotification(CountCall, &changes);
    PlugIn("Cam2");
    ASSERT_NE(notifications.Wait(ZEL_EVENT_VIDEO_DEVICES, 0), -1);
    const Leg a, b;
    const auto mute = [&](uint32_t on) {
        for (const Leg* leg : {&a, &b}) EXPECT_EQ(ZelVideoSetMute(leg->channel, on), 0u);
    };
    // Both start muted, as no camera has been chosen yet and an unmuted start would be refused.
    mute(1);
    ASSERT_EQ(a.Start(b), 0u);
    ASSERT_EQ(b.Start(a), 0u);
    ASSERT_EQ(ZelVideoSetCaptureState(1), 0u) << "who joined without one can begin to show himself";
    mute(0);
    ASSERT_GT(notifications.Wait(ZEL_EVENT_FIRST_JOINED, b.channel), 0);

    Unplug("Cam");
    ASSERT_NE(notifications.Wait(ZEL_EVENT_VIDEO_LOST, 0), -1);
    EXPECT_TRUE(WaitFor([&] {
        // Cam2 arrives, Cam is lost, and then the list is read again. The client's own callback
        // hears of the two list changes but not of the loss.
        return notifications.CodesOf(0) == std::vector<uint32_t>{ZEL_EVENT_VIDEO_DEVICES,
                                                                 ZEL_EVENT_VIDEO_LOST,
                                                                 ZEL_EVENT_VIDEO_DEVICES};
    }));
    EXPECT_EQ(changes, 2);
    // `changes` is a local, so the engine may not keep its address beyond this test.
    ZelVideoSetDeviceChangeNotification(nullptr, nullptr);
    EXPECT_EQ(ZelVideoSetCaptureState(1), 18u) << "nobody has chosen the other one";
    mute(1);
    EXPECT_EQ(ZelVideoSetCaptureState(1), 18u) << "nor would it show him later";
    // The call goes on with another one.
    Watcher watcher;
    ZelVideoVideoDataHook_Register(b.channel, ZEL_VIDEO_HOOK_DECODED, Watcher::OnPicture, &watcher);
    ASSERT_EQ(ZelVideoSetCaptureDevice("Cam2"), 0u);
    mute(0);
    EXPECT_TRUE(WaitFor([&] { return watcher.pictures > 10; }));
    ZelVideoVideoDataHook_Unregister(b.channel, ZEL_VIDEO_HOOK_DECODED, Watcher::OnPicture,
                                     &watcher);
}

TEST_F(Cameras, MayComeBackAtOnce) {
    Notifications notifications;
    ASSERT_EQ(ZelVideoSetCaptureState(1), 0u) << "opens the first one";
    Unplug("Cam");
    // The camera notices, but the list isn't read before the folder is calm.
    for (int i = 0; i < 10; ++i, Sleep(30)) PlugIn("Other");
    PlugIn("Cam");
    ASSERT_NE(notifications.Wait(ZEL_EVENT_VIDEO_LOST, 0), -1);
    EXPECT_TRUE(WaitFor([] { return ZelVideoSetCaptureDevice("Cam") == 0; }, 1000));
}

// By another one of the same name, before the list is read.
TEST_F(Cameras, MayBeReplacedByATwin) {
    Notifications notifications;
    ASSERT_EQ(ZelVideoSetCaptureDevice("Cam"), 0u);
    ASSERT_EQ(ZelVideoSetCaptureState(1), 0u);
    // Both files give a camera called Cam, so the list of names looks the same. The loss has to be
    // noticed by the open camera itself.
    std::filesystem::rename(folder_ / "Cam.pattern", folder_ / "Cam.mjpeg");
    EXPECT_NE(notifications.Wait(ZEL_EVENT_VIDEO_LOST, 0), -1);
}

// What is heard doesn't suffer from what is seen.
TEST_F(BuiltInCall, LeavesTheVoiceAlone) {
    if (!kKeepsUp) GTEST_SKIP() << "the machine is too slow for sound";
    // Makes a voice call of 3.5 s and returns what `b` received. Run with pictures and again
    // without them, it gives two results from one machine to compare.
    const auto listen = [] {
        WireEnd a, b;
        a.Connect(b);
        EXPECT_EQ(a.Start(), 0u);
        EXPECT_EQ(b.Start(), 0u);
        Sleep(3500);
        uint32_t speaker = 0, count = 1;
        ZelaudioEnumParticipants(b.channel, &count, &speaker, 0);
        tZelAudioStatistics statistics{};
        EXPECT_EQ(ZelaudioGetIncomingStatistics(b.channel, speaker, &statistics), 0u);
        return statistics;
    };
    const tZelAudioStatistics with = listen();
    ZelVideoStopChannel(a_.channel);
    ZelVideoStopChannel(b_.channel);
    const tZelAudioStatistics without = listen();
    EXPECT_EQ(with.lost, 0u);
    // Some room for a machine that is busier in one half than in the other.
    EXPECT_NEAR(with.received, without.received, 20);
    EXPECT_LE(with.target_delay, without.target_delay + 60);
}

// With rate control, the pictures take the room that there is.
TEST_F(BuiltInCall, AdaptsItsRate) {
    tZelVideoEncoder encoder{};
    ASSERT_EQ(ZelVideoGetEncoderParams(a_.channel, &encoder), 0u);
    // A value to be recognised later: rate control must leave the client's interval for key
    // pictures as it was.
    encoder.key_interval = 1000;
    ASSERT_EQ(ZelVideoSetEncoderParams(a_.channel, &encoder), 0u);
    tZelVideoArs rates{};
    ASSERT_EQ(ZelVideoGetArsParams(a_.channel, &rates), 0u);
    rates.enable = 1;
    rates.profile = 2;
    // Profile 2 is refused with 5; with 3 the same record is taken.
    EXPECT_EQ(ZelVideoSetArsParams(a_.channel, &rates), 5u);
    rates.profile = 3;
    for (const Leg* leg : {&a_, &b_}) ASSERT_EQ(ZelVideoSetArsParams(leg->channel, &rates), 0u);
    const auto rate = [&] {
        // Hides the outer record, so that asking for the rate doesn't overwrite the settings that
        // are changed further down.
        tZelVideoEncoder encoder{};
        EXPECT_EQ(ZelVideoGetEncoderParams(a_.channel, &encoder), 0u);
        return encoder.bit_rate;
    };
    const uint32_t first = rate();
    EXPECT_NEAR(first, rates.start_rate, rates.start_rate / 2) << "it may have risen already";
    EXPECT_TRUE(WaitFor([&] { return rate() > first; }, 20000));
    EXPECT_TRUE(SeesPictures());
    ASSERT_EQ(ZelVideoGetEncoderParams(a_.channel, &encoder), 0u);
    EXPECT_EQ(encoder.key_interval, 1000u) << "somebody may come who can't ask";
    encoder.bit_rate = 1'500'000;
    // The call succeeds although its bit rate isn't taken over while rate control is on.
    EXPECT_EQ(ZelVideoSetEncoderParams(a_.channel, &encoder), 0u);
    EXPECT_LT(rate(), encoder.bit_rate) << "the rate isn't the client's";
    ASSERT_EQ(ZelVideoStopChannel(a_.channel), 0u);
    // After the stop the rate is back within a twentieth of the start rate, whatever the last call
    // had reached.
    EXPECT_NEAR(rate(), rates.start_rate, rates.start_rate / 20) << "for the next call";
}

}  // namespace
