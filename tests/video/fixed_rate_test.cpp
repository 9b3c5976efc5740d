// Whole video calls at a fixed rate, in simulated time.
#include <gtest/gtest.h>

#include "support/line.h"
#include "video/video_end.h"

namespace {

// Two events go past the queue and have to be reported to it: a request for a key picture, before
// the base class acts on it, and the bytes of packets that are sent again.
struct Sender : VideoEnd {
    using VideoEnd::VideoEnd;
    void OnIntraRequest() override {
        queue.OnKeyRequest();
        VideoEnd::OnIntraRequest();
    }
    void OnRetransmit(uint32_t, uint32_t length, uint16_t) override { queue.AddSentBytes(length); }
};

struct Viewer : VideoEnd {
    using VideoEnd::VideoEnd;
    // Call() uses now as its loop variable, so it is the current millisecond here.
    void OnFrameReady(const tSourceFrame& frame) override {
        // With last set to now, the wait for the first picture counts in first but not in longest.
        if (shown.empty()) first = last = now;
        longest = std::max(longest, now - std::exchange(last, now));
        // Has to come before the age is worked out: the number of this picture is read from the
        // end of shown.
        VideoEnd::OnFrameReady(frame);
        constexpr uint32_t kLowest = (1u << NumberedCamera::kBits) - 1;
        // Picture numbers have kBits bits and start over, so the difference is masked. In period
        // 50 with picture 48 on show the age is two periods, and the milliseconds already spent in
        // period 50 are added.
        const uint32_t age = (now / NumberedCamera::kPeriodMs - shown.back()) & kLowest;
        delays.push_back(age * NumberedCamera::kPeriodMs + now % NumberedCamera::kPeriodMs);
    }
    uint32_t now = 0, first = 0, last = 0, longest = 0;
    std::vector<uint32_t> delays;
};

constexpr uint32_t kRate = 300'000;

// A call over this line, as its viewer sees it.
void Call(uint32_t seconds, uint32_t keyInterval, Line<Bytes>& there, Viewer& viewer,
          ManualClock& clock) {
    NumberedCamera camera;
    Sender sender(clock, 1);
    sender.encoder.SetParams({.codec = {.keyIntervalMs = keyInterval, .bitRate = kRate}});
    sender.encoder.SetFrameSource(&camera);
    sender.queue.SetFixedRate(kRate);
    Line<Bytes> back;
    tPacketSinkFor socket(
        [&](RTP_Packet& packet) { return sender.net.session.SendPacket(packet); });
    uint32_t nextStep = 0;
    // The viewer's time and the clock advance together, one millisecond a pass.
    for (uint32_t& now = viewer.now; now < seconds * 1000; ++now, clock.Advance(1)) {
        if (now % NumberedCamera::kPeriodMs == 0) {
            camera.Show(clock.TickMs());
            sender.encoder.EncodeStep();
        }
        while (sender.queue.PopMediaPacket(socket) == tOutgoingQueue::kSent) {
        }
        // The exchange leaves an empty list behind, so each packet goes onto the line once.
        for (Bytes& packet : std::exchange(sender.net.rtp, {})) {
            // Read before the call, as the move in the arguments may empty the packet first.
            const size_t size = packet.size();
            there.Send(std::move(packet), size, now);
        }
        there.Deliver(
            now, [&](Bytes& packet) { viewer.net.session.ReceiveRtp(sender.net.address, packet); });
        if (now >= nextStep || viewer.decoder.GetPacketEvent().IsSet()) {
            // Cleared before decoding, so that a packet announced meanwhile isn't forgotten.
            viewer.decoder.GetPacketEvent().Clear();
            nextStep = now + viewer.decoder.ProcessDecode();
        }
        if (now % 300 == 0) viewer.RequestMissingKeyPictures();
        // Reports count as 0 bytes on the way back.
        for (Bytes& packet : std::exchange(viewer.net.rtcp, {})) back.Send(packet, 0, now);
        back.Deliver(now, [&](Bytes& packet) {
            sender.net.session.ReceiveRtcp(viewer.net.address, packet);
        });
    }
    sender.encoder.SetFrameSource(nullptr);
    EXPECT_GT(viewer.shown.size(), seconds * 1000 / NumberedCamera::kPeriodMs * 95 / 100);
}

}  // namespace

// The line has a fifth to spare, but a key picture is far larger than what may wait in front of it.
TEST(FixedRate, AKeyPictureGetsThroughALineWithAShortQueue) {
    for (const uint32_t keyInterval : {0, 2000}) {
        ManualClock clock;
        Viewer viewer(clock, 2);
        Line<Bytes> line;
        // 360,000 bit/s; the 100 ms that may queue are then 4500 bytes.
        line.capacity = kRate * 6 / 5;
        line.queueMs = 100;
        Call(20, keyInterval, line, viewer, clock);
        EXPECT_LT(viewer.first, 1000u);
        EXPECT_LT(viewer.longest, 500u);
    }
}

// Packets that overtake each other look lost for a moment, and are sent again.
TEST(FixedRate, PicturesDontWaitBehindWhatIsSentAgain) {
    ManualClock clock;
    Viewer viewer(clock, 2);
    viewer.receiving.rtxJBDelay = 500;
    Line<Bytes> line;
    line.jitterMs = 80;
    Call(8, 0, line, viewer, clock);
    // Sorted for the median, so a few late pictures don't decide.
    std::ranges::sort(viewer.delays);
    EXPECT_LT(viewer.delays[viewer.delays.size() / 2], 130u);
}
