#include <gtest/gtest.h>

#include <random>

#include "base/codec_types.h"
#include "rtp/outgoing_queue.h"
#include "rtp/session_end.h"
#include "vcodec/scene.h"
#include "video/receive/ql_decoder_impl.h"
#include "video/send/ql_encoder.h"

namespace {

constexpr int kWidth = 352, kHeight = 288, kBlock = 32, kBits = 8;
constexpr uint32_t kPicturePeriod = 40;

// Pictures of a scene that carry their number as black and white blocks.
class NumberedCamera : public tFrameSourceImpl {
public:
    void Show(uint32_t timeMs) {
        constexpr int kFilm = 12;
        const int place = int(number) % (2 * kFilm - 2);  // forth and back
        tTestPicture& picture = Film(kFilm)[place < kFilm ? place : 2 * kFilm - 2 - place];
        for (int bit = 0; bit < kBits; ++bit) {
            for (int y = 0; y < kBlock; ++y) {
                std::fill_n(picture.Plane(0) + y * kWidth + bit * kBlock, kBlock,
                            number >> bit & 1 ? 230 : 20);
            }
        }
        ++number;
        NotifyFrameReady({{{kWidth, kHeight, kI420, {kWidth, kWidth / 2, kWidth / 2}},
                           {picture.Plane(0), picture.Plane(1), picture.Plane(2)},
                           0},
                          timeMs});
    }
    uint32_t number = 0;

private:
    static std::vector<tTestPicture>& Film(int pictures) {
        static std::vector<tTestPicture> film;
        for (int i = int(film.size()); i < pictures; ++i) {
            DrawScene(film.emplace_back(kWidth, kHeight), 0, i);
        }
        return film;
    }
};

// One end of a video call, without its threads.
struct VideoEnd final : tiSessionListener, tiFrameListener {
    VideoEnd(const Clock& clock, uint32_t number)
        : net(clock, number, number, true),
          queue(net.pool, clock),
          encoder(queue, &net.session, clock),
          decoder({&net.session, &net.session, nullptr}, clock) {
        net.session.SetListener(this);
        EXPECT_TRUE(encoder.SetParams({.codecType = CT_VIDEO_H264}));
    }
    ~VideoEnd() { decoder.RemoveAllParticipants(); }

    void OnPeer(uint32_t peer, bool added) override {
        if (added) decoder.RegisterParticipant(peer)->AddListener(this);
    }
    void OnMediaPacket(RTP_Packet& packet) override { decoder.PushMediaPacket(packet); }
    void OnIntraRequest() override { encoder.RequestIntra(false); }
    void OnSSRCChanged(uint32_t) override {}
    void OnArsFeedback(uint32_t, std::span<const uint8_t>) override {}
    void OnPayloadMap(const tPayloadMap&, bool) override {}
    void OnRetransmit(uint32_t, uint32_t, uint16_t) override {}

    void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams&) override {}
    void OnFrameSourceClosed() override {}
    void OnFrameReady(const tSourceFrame& frame) override {
        uint32_t number = 0;
        for (int bit = 0; bit < kBits; ++bit) {
            const size_t centre = kBlock / 2 * frame.picture.stride[0] + bit * kBlock + kBlock / 2;
            number |= uint32_t{frame.picture.plane[0][centre] > 128} << bit;
        }
        shown.push_back(number);
    }

    void Send() {
        encoder.EncodeStep();
        tPacketSinkFor sink(
            [this](RTP_Packet& packet) { return net.session.SendPacket(packet, true); });
        while (queue.PopMediaPacket(sink) == tOutgoingQueue::kSent) {
        }
    }
    void Step() {
        net.session.Process();
        decoder.ProcessDecode();
    }

    SessionEnd net;
    tOutgoingQueue queue;
    tQLEncoderImpl encoder;
    tQLDecoderImpl decoder;
    std::vector<uint32_t> shown;
};

struct Way {
    const char* name;
    double loss;
    tFecScheme parity;
    bool resending;
    double undamaged;  // percent, at least
};

class TwoEnds : public testing::TestWithParam<Way> {};

}  // namespace

TEST_P(TwoEnds, SeeThePictures) {
    const Way& way = GetParam();
    ManualClock clock;
    NumberedCamera camera;
    VideoEnd near(clock, 1), far(clock, 2);
    near.encoder.SetParams({.fec = way.parity});
    near.encoder.SetFrameSource(&camera);

    std::mt19937 random(7);
    const auto deliver = [&](VideoEnd& from, VideoEnd& to) {
        std::erase_if(from.net.rtp, [&](const Bytes&) {
            return std::uniform_real_distribution<>()(random) < way.loss;
        });
        from.net.DeliverTo(to.net);
    };
    constexpr uint32_t kPictures = 250;
    for (uint32_t now = 0; now < kPictures * kPicturePeriod + 1000; now += 20, clock.Advance(20)) {
        if (now % kPicturePeriod == 0 && camera.number < kPictures) {
            camera.Show(clock.TickMs());
            near.Send();
        }
        deliver(near, far);
        far.Step();
        if (now % 300 == 0) {
            for (const uint32_t peer : far.decoder.GetParticipantList()) {
                tVideoParticipantParams params;
                params.rtxJBDelay = way.resending ? 500 : 0;
                far.decoder.GetParticipant(peer)->SetParams(params);
                if (far.decoder.GetParticipant(peer)->GetInfo().needsIntra) {
                    far.net.session.SendIntraRequest();
                }
            }
        }
        deliver(far, near);
        near.Step();
    }
    EXPECT_TRUE(std::ranges::is_sorted(far.shown));
    EXPECT_GE(100.0 * double(far.shown.size()) / kPictures, way.undamaged);
    near.encoder.SetFrameSource(nullptr);
}

INSTANTIATE_TEST_SUITE_P(Ways, TwoEnds,
                         testing::Values(Way{"Clean", 0, {}, false, 100},
                                         Way{"KeyPicturesOnRequest", 0.02, {}, false, 50},
                                         Way{"Resending", 0.05, {}, true, 98},
                                         Way{"Parity", 0.02, {4, 2, 0}, false, 95}),
                         [](const auto& tested) { return tested.param.name; });
