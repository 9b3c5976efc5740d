/*
 * Drives the receiving side mostly with tiny pictures of a trace codec, one packet each, and
 * checks what is shown, how late, and when a key picture is wanted. Channel joins a decoder, a
 * manual clock and the listeners that the decoder calls back, so a test can push pictures, let
 * time pass and read the counts. What Push hands in comes out in OnFrameReady during a
 * ProcessDecode. Only the last test uses real threads and the system clock, to bring the locks
 * into contact.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <malloc.h>

#include <atomic>
#include <cstring>
#include <thread>

#include "base/codec_types.h"
#include "support/allocation_counter.h"
#include "video/receive/ql_decoder_impl.h"
#include "video/receive/trace_codec.h"

using testing::ElementsAre;

namespace {

struct Channel : tiFrameListener, tiVideoArrivalListener, tiRtcpFeedbackSender {
    Channel() { decoder.GetCodecManager().Register(tTraceDecoder::Descriptor()); }

    bool Push(uint32_t peer, uint32_t picture, bool key, uint32_t codec = kTraceCodec) {
        // The payload's number and the sequence number leave out hidden pictures, while the
        // timestamp includes them. With hidden at 125, picture 145 carries number 20 but the time
        // 145 * 3600, so a pause shows in the time alone.
        tTracePayload payload{.picture = picture - hidden, .key = key};
        std::array<uint8_t, 100> bytes{};
        std::memcpy(bytes.data(), &payload, sizeof payload);
        RTP_Packet packet;
        packet.codecType = codec;
        packet.payloadType = 100;
        packet.source = peer;
        packet.arrivalTime = clock.TickMs();
        packet.streamKey = 5;
        packet.participantKey = 6;
        packet.sequence = uint16_t(picture - hidden);
        packet.mediaTimestamp = packet.rtpTimestamp = picture * 3600;
        packet.marker = 1;
        packet.payload = bytes.data();
        packet.payloadSize = bytes.size();
        return decoder.PushMediaPacket(packet);
    }

    // A picture every 40 ms, a decode step every 20.
    void Play(uint32_t from, uint32_t to) {
        for (uint32_t picture = from; picture < to; ++picture) {
            // Multiples of 10 are key pictures, so the number a test starts from also decides
            // whether a key picture comes first.
            Push(3, picture, picture % 10 == 0);
            for (int i = 0; i < 2; ++i, clock.Advance(20)) decoder.ProcessDecode();
        }
    }

    void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams& params) override {
        width = params.format.width;
    }
    void OnFrameSourceClosed() override { closed = true; }
    void OnFrameReady(const tSourceFrame& frame) override {
        ++count;
        // Showing can take time on the manual clock, which lets a test see how long one
        // ProcessDecode goes on.
        clock.Advance(showMs);
        std::memcpy(&last, frame.picture.plane[0], sizeof last);
    }
    void OnPacketsTaken(std::span<const RTP_Packet> packets) override { taken += packets.size(); }
    void OnStreamRestarted(uint32_t stream, uint32_t participant) override {
        EXPECT_EQ(std::pair(stream, participant), std::pair(5u, 6u));
        ++restarts;
    }
    bool SendRtcpFeedback(uint32_t, const RTCP_Packet&) override { return true; }

    ManualClock clock;
    tQLDecoderImpl decoder{{nullptr, this, this}, clock};
    uint32_t width = 0;
    bool closed = false;
    uint32_t count = 0;
    uint32_t showMs = 0;  // what a picture costs
    uint32_t hidden = 0;  // pictures that didn't come, and have no number
    tTracePayload last;
    size_t taken = 0;
    uint32_t restarts = 0;
};

}  // namespace

TEST(VideoParticipant, LivesFromRegistrationToTheLastReference) {
    Channel channel;
    EXPECT_FALSE(channel.Push(3, 0, true)) << "unknown";
    const auto participant = channel.decoder.RegisterParticipant(3);
    channel.decoder.RegisterParticipant(9);
    EXPECT_EQ(channel.decoder.RegisterParticipant(3), participant);
    EXPECT_THAT(channel.decoder.GetParticipantList(), ElementsAre(3, 9));
    EXPECT_FALSE(channel.Push(3, 0, true, CT_G729)) << "sound";

    std::pair<uint32_t, uint32_t> size;
    participant->SetFirstPictureCallback([&](uint32_t w, uint32_t h) { size = {w, h}; });
    participant->AddListener(&channel);
    EXPECT_FALSE(participant->GetInfo().needsIntra);
    channel.Play(0, 10);
    EXPECT_EQ(size, std::pair(8u, 8u));
    EXPECT_EQ(channel.width, 8u);
    // With one packet a picture, the packets reported as taken and the pictures shown must agree.
    EXPECT_EQ(channel.taken, channel.count);
    EXPECT_EQ(channel.restarts, 1u) << "the new codec";
    EXPECT_EQ(participant->GetInfo().codecType, kTraceCodec);
    EXPECT_EQ(participant->GetInfo().timestamp, channel.last.picture * 3600);
    EXPECT_FALSE(participant->GetInfo().needsIntra);

    channel.decoder.RemoveParticipant(3);
    EXPECT_TRUE(channel.closed);
    EXPECT_FALSE(channel.Push(3, 11, true));
    // This reference keeps the participant alive after its removal. The ten packets are those of
    // Play(0, 10); the refused ones, from before registration, of sound and from after removal,
    // aren't counted.
    EXPECT_EQ(participant->GetStatistics().totals.packets, 10u);
}

TEST(VideoParticipant, IsSeenAlsoWhenThereWasNoDecoderAtFirst) {
    // Static, so the lambda needs no capture. It is set to false each time because it keeps its
    // value when the test is repeated in one process.
    static bool hasDecoder;
    hasDecoder = false;
    Channel channel;
    tVideoCodecDescriptor codec = tTraceDecoder::Descriptor();
    codec.codecType = kTraceCodec + 1;
    codec.createDecoder = [](const tVideoCodecDescriptor& own,
                             tLog*) -> std::unique_ptr<tiVideoDecoder> {
        // exchange gives the old value: false on the first call, which yields no decoder, and true
        // from then on.
        if (!std::exchange(hasDecoder, true)) return nullptr;
        return std::make_unique<tTraceDecoder>(own);
    };
    channel.decoder.GetCodecManager().Register(codec);
    const auto participant = channel.decoder.RegisterParticipant(3);
    for (uint32_t picture = 0; picture < 10; ++picture, channel.clock.Advance(40)) {
        channel.Push(3, picture, true, codec.codecType);
        channel.decoder.ProcessDecode();
    }
    EXPECT_GT(participant->GetStatistics().totals.pictures, 3u);
}

TEST(VideoParticipant, ShowsPicturesLaterWhenTheSoundIsLate) {
    Channel channel;
    const auto participant = channel.decoder.RegisterParticipant(3);
    participant->AddListener(&channel);
    channel.Play(0, 20);
    const uint32_t behind = 19 - channel.last.picture;
    tVideoParticipantParams params;
    params.renderDelay = 240;
    params.hideKeyPictures = true;
    participant->SetParams(params);
    channel.Play(20, 26);
    // Six pictures are twelve steps, and 12 * 4 is 48: the delay grows bit by bit instead of
    // jumping.
    EXPECT_EQ(participant->GetRenderDelay(), 48u);  // 4 ms a step
    channel.Play(26, 100);
    EXPECT_EQ(participant->GetRenderDelay(), 200u);
    // At 40 ms a picture, 200 ms of delay are five pictures more.
    EXPECT_EQ(99 - channel.last.picture, behind + 5);
    // Pictures 0 to 94 - behind make 95 - behind, less the eight key pictures 20, 30 and so on up
    // to 90.
    EXPECT_EQ(channel.count, 95 - behind - 8) << "without the key pictures from 20 on";

    participant->Reset();
    // Reset by itself asks for nothing. The wish comes once packets arrive again, and it still
    // stands after two steps although picture 100 is a key picture.
    EXPECT_FALSE(participant->GetInfo().needsIntra);
    channel.Play(100, 101);
    EXPECT_TRUE(participant->GetInfo().needsIntra);
    participant->RemoveListener(&channel);
}

TEST(VideoParticipant, PicturesThatWaitForLateSoundAreNotTakenForALag) {
    Channel channel;
    const auto participant = channel.decoder.RegisterParticipant(3);
    participant->AddListener(&channel);
    tVideoParticipantParams params;
    params.renderDelay = 1800;
    participant->SetParams(params);
    channel.Play(0, 400);
    EXPECT_EQ(channel.restarts, 1u) << "the new codec";
    // A delay of 1800 ms is 45 pictures, which leaves about 355 of the 400 to be shown. The bound
    // of 340 makes room for the buffer's own delay.
    EXPECT_GT(channel.count, 340u);
    participant->RemoveListener(&channel);
}

// In a conference the request makes all others code key pictures.
TEST(VideoParticipant, WantsNoKeyPictureOfSomebodySilent) {
    Channel channel;
    const auto participant = channel.decoder.RegisterParticipant(3);
    channel.Play(0, 20);
    channel.clock.Advance(70'000);  // the buffer begins anew
    channel.decoder.ProcessDecode();
    channel.decoder.ProcessDecode();
    EXPECT_FALSE(participant->GetInfo().needsIntra);
    // The 20 pictures played and 70 seconds, the time of 1750 more, would make 1770 the next. That
    // would be a key picture; 1771 isn't, so decoding has nothing to begin with.
    channel.Play(1771, 1772);
    EXPECT_TRUE(participant->GetInfo().needsIntra);
}

TEST(VideoParticipant, WantsAKeyPictureAfterAPauseThatHidesALoss) {
    Channel channel;
    const auto participant = channel.decoder.RegisterParticipant(3);
    channel.Play(0, 20);
    for (; channel.hidden < 125; ++channel.hidden, channel.clock.Advance(40))
        channel.decoder.ProcessDecode();
    EXPECT_FALSE(participant->GetInfo().needsIntra);
    // Pictures 145 and 146, neither a key picture, carry the sequence numbers 20 and 21, right
    // after 19. The numbers show no gap, so the jump of five seconds in time has to raise the
    // wish.
    channel.Play(20 + channel.hidden, 22 + channel.hidden);
    EXPECT_TRUE(participant->GetInfo().needsIntra);
}

// Else the others, the client's questions and the end of the call would wait for somebody who sends
// more than can be decoded.
TEST(VideoParticipant, TakesTurnsWhenThereIsTooMuchToDecode) {
    Channel channel;
    tVideoParticipantParams patient;
    patient.rtxJBDelay = 500;
    for (const uint32_t peer : {3, 4})
        channel.decoder.RegisterParticipant(peer)->SetParams(patient);
    const auto first = channel.decoder.GetParticipant(3);
    first->AddListener(&channel);
    for (uint32_t picture = 0; picture < 30; ++picture, channel.clock.Advance(40)) {
        for (const uint32_t peer : {3, 4}) channel.Push(peer, picture, picture == 0);
    }
    // Only peer 3 has a listener, so only its pictures cost time. At 30 ms each, two fit into the
    // 60 ms allowed below.
    channel.showMs = 30;
    const uint32_t start = channel.clock.TickMs();
    EXPECT_EQ(channel.decoder.ProcessDecode(), 0u) << "there is more";
    EXPECT_LE(channel.clock.TickMs() - start, 60u);
    EXPECT_GT(channel.decoder.GetParticipant(4)->GetStatistics().totals.pictures, 0u);
    // 0 means that more is waiting, so the loop goes on until another value comes. By then even
    // the newest picture, 29, must have been shown.
    while (channel.decoder.ProcessDecode() == 0) {
    }
    EXPECT_EQ(channel.last.picture, 29u);
    first->RemoveListener(&channel);
}

TEST(VideoParticipant, AFloodOfStrangersLeavesMemoryToTheOthersAndNothingBehind) {
    Channel channel;
    const auto partner = channel.decoder.RegisterParticipant(3);
    channel.Play(0, 20);
    const uint32_t pictures = partner->GetStatistics().totals.pictures;
    const size_t before = mallinfo2().uordblks;  // the sanitizers' heaps tell nothing
    std::vector<uint8_t> bytes(8000);
    RTP_Packet packet;
    packet.codecType = CT_VIDEO_H264;
    packet.payload = bytes.data();
    packet.payloadSize = uint32_t(bytes.size());
    packet.source = 100;
    for (uint32_t start = 20; start < 140; start += 20) {
        for (int stranger = 0; stranger < 500; ++stranger) {
            // Each stranger has a new number and sends 24 packets of 8000 bytes, 192,000 in all.
            // That makes 96 MB a round and 576 MB in six rounds, so the limit of 150 MB can't hold
            // if all of them are kept.
            channel.decoder.RegisterParticipant(++packet.source);
            for (packet.sequence = 0; packet.sequence < 24; ++packet.sequence) {
                packet.mediaTimestamp = packet.sequence * 3600;
                packet.arrivalTime = channel.clock.TickMs();
                channel.decoder.PushMediaPacket(packet);
            }
        }
        EXPECT_LT(mallinfo2().uordblks, before + 150'000'000);
        channel.Play(start, start + 20);
    }
    EXPECT_EQ(partner->GetStatistics().totals.pictures, pictures + 120);
    channel.decoder.RegisterParticipant(4);
    EXPECT_TRUE(channel.Push(4, 0, true)) << "who comes now is seen too";

    channel.decoder.RemoveAllParticipants();
    EXPECT_LT(mallinfo2().uordblks, before + 1'000'000);
}

TEST(VideoParticipant, AllocatesNothingForEachPicture) {
    Channel channel;
    const auto participant = channel.decoder.RegisterParticipant(3);
    participant->AddListener(&channel);
    channel.Play(0, 100);
    // Counting starts after 100 pictures, so what is allocated once at the beginning doesn't
    // matter.
    const AllocationCounter counter;
    channel.Play(100, 200);
    EXPECT_EQ(counter.Count(), 0u);
    participant->RemoveListener(&channel);
}

// The session's lock is held while packets come, and taken to send requests. Lock ranks are checked
// in sanitizer builds.
TEST(VideoParticipant, ThreadsMeetWithoutHarm) {
    struct Session : tiRtcpFeedbackSender, tiAfterFecProcessor {
        // The test's threads take this lock and then enter the decoder, while both callbacks take
        // it from inside the decoder. If the decoder called them while holding a lock that those
        // entries need, the two orders could deadlock.
        tLock lock{LockRank::Session, "session"};
        uint32_t requests = 0;

        bool SendRtcpFeedback(uint32_t, const RTCP_Packet&) override {
            const tLockGuard guard(lock);
            ++requests;
            return true;
        }
        bool ProcessAfterFEC(RTP_Packet&) override {
            const tLockGuard guard(lock);
            return true;
        }
    } session;
    tQLDecoderImpl decoder({&session, &session, nullptr});
    decoder.GetCodecManager().Register(tTraceDecoder::Descriptor());

    std::atomic<bool> stop = false;
    std::jthread transport([&] {
        tTracePayload payload{.key = 1};
        RTP_Packet packet;
        packet.codecType = kTraceCodec;
        packet.payload = reinterpret_cast<uint8_t*>(&payload);
        packet.payloadSize = sizeof payload;
        for (; !stop; std::this_thread::sleep_for(std::chrono::microseconds(200))) {
            // From a multiple of 7 it steps by 2, so 0 leads to 2 and 7 to 9. Odd and even numbers
            // go to different sources, so each source also sees gaps all the time, which gives
            // reasons for requests.
            packet.sequence += packet.sequence % 7 ? 1 : 2;
            packet.mediaTimestamp += 20;
            packet.source = 1 + packet.sequence % 2;
            packet.arrivalTime = Clock::System().TickMs();
            const tLockGuard guard(session.lock);
            decoder.PushMediaPacket(packet);
        }
    });
    std::jthread decoding([&] {
        for (; !stop; std::this_thread::sleep_for(std::chrono::milliseconds(1)))
            decoder.ProcessDecode();
    });
    for (int i = 0; i < 100; ++i) {
        // Held through the sleep below as well, so a request from the decoding thread has to wait
        // for it.
        const tLockGuard guard(session.lock);
        const auto participant = decoder.RegisterParticipant(1 + i % 2);
        // Serves only as a listener; its own decoder stays idle. It ends with each turn, so
        // RemoveListener has to come before that, while the decoding thread may still be showing
        // pictures.
        Channel listener;
        participant->AddListener(&listener);
        tVideoParticipantParams params;
        params.deblock = true;
        params.renderDelay = i;
        params.rtxJBDelay = 500;
        participant->SetParams(params);
        participant->GetStatistics();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // In these turns i is odd and the turn holds participant 2, so 1 is removed while its
        // packets go on coming. The next turn registers it again.
        if (i % 10 == 9) decoder.RemoveParticipant(1);
        participant->RemoveListener(&listener);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    // Both loops look only at this flag, so it must be set before the joins. After them no other
    // thread is left, and requests can be read without the lock.
    stop = true;
    transport.join();
    decoding.join();
    EXPECT_GT(session.requests, 0u);
}
