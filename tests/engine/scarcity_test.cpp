// Calls in a process that lacks memory or file descriptors, and in one that has forked.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <new>
#include <vector>

#include "engine/channel_views.h"
#include "engine/client_kit.h"
#include "engine/video_kit.h"
#include "engine/wire.h"
#include "platform/thread.h"
#include "rtp/session_end.h"
#include "support/x11_client.h"
#include "video/receive/ql_decoder_impl.h"
#include "video/receive/trace_codec.h"

namespace {

std::atomic<uint32_t> failingShare{0};  // one in so many allocations; 0: none
// Counts only while failingShare is not 0. Tests set it to 0 first, so that they know which
// allocation fails: with a share of 7 these are the 7th, the 14th and so on.
std::atomic<uint32_t> allocations{0};

// Ports for a new channel; 0 when there are none.
uint16_t Reserve(uint32_t channel, bool video) {
    uint16_t port = 0;
    // Audio and video functions have the same signatures, so one expression picks the function and
    // the arguments are written once. The port stays 0 if the second call doesn't fill it in.
    if ((video ? ZelVideoAllocUDPReceiver : ZelaudioAllocUDPReceiver)(channel, "127.0.0.1", 0, 0,
                                                                      0) != 0) {
        return 0;
    }
    (video ? ZelVideoGetUDPReceiver : ZelaudioGetUDPReceiver)(channel, &port, nullptr);
    return port;
}

uint32_t Start(uint32_t channel, uint16_t to, bool video) {
    tZelTransport transport{};
    transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    transport.to.udp.remote_host = "127.0.0.1";
    transport.to.udp.remote_port = to;
    transport.to.udp.local_port = 1;
    if (video) {
        tZelVideoStart start{};
        start.transport = transport;
        return ZelVideoStartChannel(channel, &start);
    }
    tZelAudioStart start{};
    start.transport = transport;
    return ZelaudioStartChannel(channel, &start);
}

// The channels of as many video calls as the system has room for.
std::vector<uint32_t> OpenVideoCalls() {
    // Holds channels, not calls: each call adds one for sound and one for pictures. The loop ends
    // at the first failure, so a sound channel whose partner found no room stays in the list and
    // is counted and deleted with the others.
    std::vector<uint32_t> channels;
    const auto open = [&](bool video) {
        uint32_t channel = 0;
        if ((video ? ZelVideoCreateChannel : ZelaudioCreateChannel)(&channel) != 0) return false;
        const uint16_t port = Reserve(channel, video);
        if (port != 0 && Start(channel, port, video) == 0) {  // it sends to itself
            channels.push_back(channel);
            return true;
        }
        // Deletes channels of both kinds, here and in the tests below. Without it a channel that
        // got no port or didn't start would keep its resources, and the caller wouldn't know its
        // number.
        ZelaudioDeleteChannel(channel);
        return false;
    };
    while (channels.size() < 400 && open(false) && open(true)) {
    }
    return channels;
}

}  // namespace

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#pragma GCC diagnostic ignored "-Wmismatched-new-delete"
// Replaces the allocator of the whole program, the engine's threads and operator new[] included,
// but not direct calls of malloc. The share is read once into a local, since another thread may
// set it to 0 between the comparison and the division.
void* operator new(size_t size) {
    const uint32_t share = failingShare;
    void* const block = share != 0 && ++allocations % share == 0 ? nullptr : std::malloc(size);
    if (!block) throw std::bad_alloc();
    return block;
}
void operator delete(void* block) noexcept {
    std::free(block);
}
// The compiler may call this form where it knows the size. Both forms must use free, as the blocks
// come from malloc.
void operator delete(void* block, size_t) noexcept {
    std::free(block);
}

TEST(Scarcity, AThreadThatFoundNoMemoryCanStartLater) {
    tFunctionThread thread("test", LockRank::None, [](Event& stop) { stop.Wait(); });
    failingShare = 1;
    // The result is kept and checked after allocations work again, because Google Test needs
    // memory itself to report a failure.
    const bool started = thread.Start();
    failingShare = 0;
    EXPECT_FALSE(started);
    EXPECT_TRUE(thread.Start());
}

// Whichever allocation fails when somebody new speaks, his next packets are heard.
TEST(Scarcity, ANewcomerIsHeardAsSoonAsThereIsMemory) {
    ManualClock clock;
    SessionEnd end(clock, 1, 1);
    const Bytes hello = FromHex("80 12 00 01 00 00 00 00");
    const RTP_Address from{RTP_Address::kIPv4, 5000, 2, {}};
    uint32_t failures = 0;
    for (uint32_t ssrc = 1; ssrc < 60; ++ssrc) {
        // Both copies are made before allocations start to fail, so that an exception can come
        // only from ReceiveRtp. Eight bytes of header, four of ssrc and a hundred of payload make
        // one packet.
        Bytes first = hello + Big32(ssrc) + Bytes(100), second = first;
        allocations = 0;
        failingShare = ssrc;
        try {
            end.session.ReceiveRtp(from, first);
        } catch (const std::bad_alloc&) {
            ++failures;
        }
        failingShare = 0;
        // The first packet may have got through, so its output is dropped before the second is
        // counted.
        end.media.clear();
        EXPECT_TRUE(end.session.ReceiveRtp(from, second)) << ssrc;
        EXPECT_EQ(end.media.size(), 1u) << ssrc;
        // One peer for each ssrc so far, whether or not the first attempt failed. A higher number
        // would mean that a failed attempt had left a peer behind that was then added again.
        EXPECT_EQ(end.peersAdded.size(), ssrc) << ssrc;
    }
    // Makes sure that allocations did fail. With a high share the call may need fewer allocations
    // than that and pass untouched.
    EXPECT_GT(failures, 5u);
}

// The same for pictures.
TEST(Scarcity, ANewcomerIsSeenAsSoonAsThereIsMemory) {
    uint32_t failures = 0;
    for (uint32_t failing = 1; failing < 40; ++failing) {
        ManualClock clock;
        tQLDecoderImpl decoder({}, clock);
        decoder.GetCodecManager().Register(tTraceDecoder::Descriptor());
        tTracePayload payload{.key = 1};
        RTP_Packet packet;
        packet.codecType = kTraceCodec;
        packet.source = 3;
        packet.marker = 1;
        // The packet points at the payload instead of holding a copy, so counting payload.picture
        // up in the loop changes what is sent next.
        packet.payload = reinterpret_cast<uint8_t*>(&payload);
        packet.payloadSize = sizeof payload;
        allocations = 0;
        // Ten pictures 40 ms apart. The timestamps advance by 3600 for each, which is 40 ms at the
        // 90 kHz clock of RTP video.
        for (; payload.picture < 10; ++payload.picture, ++packet.sequence, clock.Advance(40)) {
            packet.arrivalTime = clock.TickMs();
            packet.mediaTimestamp = packet.rtpTimestamp = payload.picture * 3600;
            // Fails about one allocation in the whole run. With failing at 5 the share stays on
            // until five allocations have been counted, and the fifth throws. From the next
            // picture on it is 0, so the decoder has to recover with what that failure left
            // behind.
            failingShare = allocations < failing ? failing : 0;
            try {
                // Repeated for each picture, since the failure may have hit the registration
                // itself.
                decoder.RegisterParticipant(3);
                decoder.PushMediaPacket(packet);
                decoder.ProcessDecode();
            } catch (const std::bad_alloc&) {
                ++failures;
            }
            failingShare = 0;
        }
        EXPECT_GT(decoder.GetParticipant(3)->GetStatistics().totals.pictures, 3u) << failing;
    }
    EXPECT_GT(failures, 5u);
}

TEST(Scarcity, ANewcomerIsShownAsSoonAsThereIsMemory) {
    tLog log("unused.log");
    tVideoFramePool pool;
    uint32_t failures = 0;
    for (uint32_t failing = 1; failing < 10; ++failing) {
        tQLDecoderImpl decoder({});
        const auto newcomer = decoder.RegisterParticipant(3);
        tChannelViews views(1, "V:1", log, pool, [](uint32_t) {}, [] {});
        views.NoteJoined(newcomer);
        allocations = 0;
        failingShare = failing;
        try {
            views.Update();
        } catch (const std::bad_alloc&) {
            ++failures;
        }
        failingShare = 0;
        views.Update();
        // Exactly one listener: 0 would mean that the failed update had forgotten the newcomer, 2
        // that the repeated one had added him again.
        EXPECT_EQ(newcomer->GetListenerCount(), 1u) << failing;
        views.Clear();
    }
    EXPECT_GT(failures, 2u);
}

TEST(Scarcity, AWindowShowsItsPicturesAsSoonAsThereIsMemory) {
    if (!X11Client::IsWanted()) GTEST_SKIP() << "no X server";
    const VirtualSound sound;
    ASSERT_EQ(ZelInit(), 0u);
    {
        const NumberedPictures camera;
        ASSERT_EQ(ZelVideoSetCaptureState(1), 0u);
        X11Client client;
        for (uint32_t failing = 1; failing < 40; ++failing) {
            const xcb_window_t window = client.Open(320, 240);
            tVideoRenderCreateParams params{};
            params.window = window;
            params.frame_rate = 50;
            tVideoRenderEntry entry{};
            entry.right = 320;
            entry.bottom = 240;
            uint32_t id = 0;
            allocations = 0;
            failingShare = failing;
            const bool isOpen = ZelRenderCreate(&params, &id) == 0;
            const bool isAdded = isOpen && ZelRenderAddParticipant(id, &entry) == 0;
            // The engine's own threads meet the shortage too. At 50 pictures a second this leaves
            // time for about two drawings.
            Sleep(50);
            failingShare = 0;
            // Only what failed is repeated, as a second successful creation would leave a renderer
            // whose id is lost.
            EXPECT_TRUE(isOpen || ZelRenderCreate(&params, &id) == 0) << failing;
            EXPECT_TRUE(isAdded || ZelRenderAddParticipant(id, &entry) == 0) << failing;
            EXPECT_TRUE(client.Await([&] { return client.GetPixel(window, 160, 120) != 0; }))
                << failing;
            EXPECT_EQ(ZelRenderDelete(id), 0u);
            client.Destroy(window);
        }
    }
    EXPECT_EQ(ZelExit(), 0u);
}
#endif

// ZEL_SCARCITY_SECONDS makes it longer.
TEST(Scarcity, CallsGoOnWhereNoMoreCanBeOpened) {
    if (!kKeepsUp || !kIsPlainMemory) GTEST_SKIP() << "not with a sanitizer";
    const char* const wanted = getenv("ZEL_SCARCITY_SECONDS");
    const VirtualSound sound(Hum(400, 16000, 60));
    rlimit before{};
    getrlimit(RLIMIT_NOFILE, &before);
    const rlim_t limit = wanted ? 256 : 128;
    // Lowers only the soft limit. The hard one stays as it was, so the process may raise the soft
    // limit again at the end without privileges.
    const rlimit few{limit, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    ASSERT_EQ(ZelInit(), 0u);
    {
        const NumberedPictures camera;
        ASSERT_EQ(ZelVideoSetCaptureFrameRate(1), 0u);
        WireEnd speaker, listener;
        Notifications notifications;
        // This call is set up and heard before the others use up the descriptors, since it is the
        // one that must go on.
        speaker.Connect(listener);
        ASSERT_EQ(listener.Start(), 0u);
        ASSERT_EQ(speaker.Start(), 0u);
        const int64_t heard = notifications.Wait(ZEL_EVENT_JOINED, listener.channel);
        ASSERT_GT(heard, 0);
        size_t calls = 0;
        for (int i = 0; i < 2; ++i) {
            const std::vector<uint32_t> channels = OpenVideoCalls();
            EXPECT_GT(channels.size(), limit / 8);
            if (i == 0) calls = channels.size();
            // The second round must open as many channels as the first. Fewer would mean that
            // deleted channels had kept descriptors.
            EXPECT_EQ(channels.size(), calls);
            Sleep(wanted ? atoi(wanted) * 1000 : 500);
            // Starts the count again while the other channels are still open, so the packets that
            // follow prove that sound arrives during the shortage.
            ZelaudioResetIncomingStatistics(listener.channel, uint32_t(heard));
            EXPECT_TRUE(WaitFor([&] {
                tZelAudioStatistics statistics{};
                ZelaudioGetIncomingStatistics(listener.channel, uint32_t(heard), &statistics);
                return statistics.received > 10;
            }));
            for (const uint32_t channel : channels) EXPECT_EQ(ZelaudioDeleteChannel(channel), 0u);
        }
    }
    EXPECT_EQ(ZelExit(), 0u);
    setrlimit(RLIMIT_NOFILE, &before);
}

TEST(Scarcity, ACallOutlivesALackOfMemory) {
    const VirtualSound sound(Hum(400, 16000, 60));
    const TemporaryFolder cameras;
    cameras.Write("camera.pattern", "I420 176x144 10\n");
    setenv("ZEL_CAMERAS", cameras.Path().c_str(), 1);
    ASSERT_EQ(ZelInit(), 0u);
    unsetenv("ZEL_CAMERAS");
    ASSERT_EQ(ZelVideoSetCaptureDevice(nullptr), 0u);
    std::array<uint32_t, 4> channels{};
    std::array<uint16_t, 4> ports{};
    for (uint16_t i = 0; i < 4; ++i) {  // both ends of the sound, and of the pictures
        const bool video = i >= 2;
        ASSERT_EQ((video ? ZelVideoCreateChannel : ZelaudioCreateChannel)(&channels[i]), 0u);
        ports[i] = Reserve(channels[i], video);
    }
    // Places 0 and 1 are the sound, 2 and 3 the pictures. The lowest bit flipped gives the
    // partner: 0 sends to port 1, 3 sends to port 2.
    for (const size_t i : {0, 1, 2, 3}) ASSERT_EQ(Start(channels[i], ports[i ^ 1], i >= 2), 0u);
    const auto goesOn = [&] {
        const auto isSeenAndHeard = [&] {
            uint32_t count = 1, speaker = 0, shown = 0;
            tZelAudioStatistics voice{};
            tZelVideoStatistics pictures{};
            ZelaudioEnumParticipants(channels[1], &count, &speaker, 0);
            ZelaudioGetIncomingStatistics(channels[1], speaker, &voice);
            // The count is the room going in and the number found coming out, so it is set to 1
            // again for the second call.
            ZelVideoEnumParticipants(channels[3], &(count = 1), &shown, 0);
            ZelVideoGetIncomingStatistics(channels[3], shown, &pictures);
            return voice.received > 20 && pictures.pictures > 5;
        };
        return WaitFor(isSeenAndHeard, 40'000);
    };
    ASSERT_TRUE(goesOn());
    failingShare = 20;
    Sleep(2000);
    failingShare = 0;
    for (const uint32_t channel : {channels[1], channels[3]}) {
        uint32_t count = 1, other = 0;
        ZelaudioEnumParticipants(channel, &count, &other, 0);
        // Clears the counters of the receiving ends, or the packets from before the shortage would
        // satisfy goesOn() at once. The audio functions are used for the picture channel as well.
        ZelaudioResetIncomingStatistics(channel, other);
    }
    EXPECT_TRUE(goesOn());
    EXPECT_EQ(ZelExit(), 0u);
}

TEST(Scarcity, AForkedChildHasNoEngineUntilItStartsOne) {
    if (!kIsPlainMemory) GTEST_SKIP() << "not with the address sanitizer";
    const VirtualSound sound;
    ASSERT_EQ(ZelInit(), 0u);
    WireEnd parent;
    ASSERT_EQ(parent.Start(), 0u);
    for (int i = 0; i < 20; ++i) {  // whatever the threads are doing
        const pid_t child = fork();
        if (child == 0) {
            // Only the forking thread lives on in the child, so a lock that another one held would
            // stay locked. The alarm kills a child that hangs, and waitpid then reports a status
            // other than 0.
            alarm(20);
            uint32_t channel = 0;
            bool right = ZelaudioCreateChannel(&channel) == ZEL_NO_ENGINE &&
                         ZelaudioDeleteChannel(parent.channel) == ZEL_NO_ENGINE && ZelExit() == 0;
            if (i == 0 && kKeepsUp) {  // the thread sanitizer allows no thread there
                right &= ZelInit() == 0;
                WireEnd own;
                right &= own.Start() == 0 && WaitFor([&] { return !own.TakeSent().empty(); });
                right &= ZelExit() == 0;
            }
            // Leaves without the exit handlers and static destructors inherited from the parent.
            // The exit status is the only way the result gets back, hence no EXPECT in the child.
            _exit(right ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    EXPECT_TRUE(WaitFor([&] { return !parent.TakeSent().empty(); })) << "the parent's call goes on";
    ZelaudioDeleteChannel(parent.channel);
    EXPECT_EQ(ZelExit(), 0u);
}
