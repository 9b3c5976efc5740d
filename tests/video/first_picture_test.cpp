#include <gtest/gtest.h>

#include <memory>

#include "support/line.h"
#include "video/video_end.h"

namespace {

constexpr uint32_t kStepMs = 5;

// Somebody who watches from a certain time on, behind a line with 40 ms there and back.
struct Viewer : VideoEnd {
    Viewer(const Clock& clock, uint32_t number, uint32_t joinMs)
        : VideoEnd(clock, number), clock(clock), joinedAt(clock.TickMs() + joinMs) {}

    void OnFrameReady(const tSourceFrame& frame) override {
        if (shown.empty()) waited = clock.TickMs() - joinedAt;
        VideoEnd::OnFrameReady(frame);
    }

    void Step(VideoEnd& sender, const std::vector<Bytes>& sent) {
        const uint32_t now = clock.TickMs();
        if (static_cast<int32_t>(now - joinedAt) < 0) return;
        for (const Bytes& packet : sent) in.Send(packet, packet.size(), now);
        in.Deliver(now, [&](Bytes& packet) { net.session.ReceiveRtp(sender.net.address, packet); });
        if ((now - joinedAt) % 20 == 0) decoder.ProcessDecode();
        if ((now - joinedAt) % 300 == 0) RequestMissingKeyPictures();
        for (Bytes& packet : std::exchange(net.rtcp, {})) out.Send(packet, packet.size(), now);
        out.Deliver(now,
                    [&](Bytes& packet) { sender.net.session.ReceiveRtcp(net.address, packet); });
    }

    const Clock& clock;
    const uint32_t joinedAt;
    uint32_t waited = UINT32_MAX;
    Line<Bytes> in, out;
};

struct Case {
    const char* name;
    std::vector<uint32_t> joinMs;
    uint32_t firstLost;  // packets
    uint32_t resendDelay;
    uint32_t mostMs;
};

class FirstPicture : public testing::TestWithParam<Case> {};

}  // namespace

TEST_P(FirstPicture, ComesSoon) {
    const Case& tested = GetParam();
    ManualClock clock;
    NumberedCamera camera;
    VideoEnd sender(clock, 1);
    sender.encoder.SetFrameSource(&camera);
    std::vector<std::unique_ptr<Viewer>> viewers;
    for (const uint32_t joinMs : tested.joinMs) {
        const auto number = static_cast<uint32_t>(viewers.size()) + 2;
        Viewer& viewer = *viewers.emplace_back(std::make_unique<Viewer>(clock, number, joinMs));
        viewer.receiving.rtxJBDelay = tested.resendDelay;
        viewer.in.loseNext = tested.firstLost;
    }
    tPacketSinkFor line([&](RTP_Packet& packet) { return sender.net.session.SendPacket(packet); });
    const uint32_t end = tested.joinMs.back() + tested.mostMs;
    for (uint32_t ms = 0; ms <= end; ms += kStepMs, clock.Advance(kStepMs)) {
        if (ms % NumberedCamera::kPeriodMs == 0) {
            camera.Show(clock.TickMs());
            sender.encoder.EncodeStep();
            while (sender.queue.PopMediaPacket(line) == tOutgoingQueue::kSent) {
            }
        }
        const std::vector<Bytes> sent = std::exchange(sender.net.rtp, {});
        for (const auto& viewer : viewers) viewer->Step(sender, sent);
    }
    for (const auto& viewer : viewers) EXPECT_LE(viewer->waited, tested.mostMs);
    sender.encoder.SetFrameSource(nullptr);
}

INSTANTIATE_TEST_SUITE_P(
    Calls, FirstPicture,
    testing::Values(Case{"FromTheStart", {0}, 0, 500, 200},
                    Case{"WithItsFirstPacketLost", {0}, 1, 500, 300},
                    Case{"WithItsFirstPacketLostForGood", {0}, 1, 0, 1400},
                    Case{"ForSomebodyLate", {3000}, 0, 500, 500},
                    Case{"ForMany", {3010, 3100, 3250, 3400, 3550, 3700, 3850}, 0, 500, 1200}),
    [](const auto& tested) { return tested.param.name; });
