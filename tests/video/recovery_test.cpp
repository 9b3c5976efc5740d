/*
 * Sends small pictures through a real encoder, a line that spoils packets, and a real decoder, and
 * checks that pictures flow again once the line is good. In each Pass the encoder hands its
 * packets to PushMediaPacket, which collects them in sent_; Pass then spoils some, feeds the
 * decoder and lets 40 ms go by. OnFrameReady counts what comes out. The seed decides every random
 * choice, so a failing run can be repeated by its number.
 */
#include <gtest/gtest.h>

#include <random>

#include "base/codec_types.h"
#include "video/receive/ql_decoder_impl.h"
#include "video/send/ql_encoder.h"

namespace {

// A sender and a receiver of small pictures. The line between them does what no line should.
class BadLine : tiFrameListener, tiPacketSink {
public:
    // random_ is declared before clock_, because Pick already draws from it to choose where the
    // clock starts.
    explicit BadLine(uint32_t seed) : random_(seed), clock_(Pick(UINT32_MAX)) {
        encoder_.SetParams(
            {.codecType = CT_VIDEO_H264, .codec = {.codedSize = tVideoCodecParams::Size{64, 48}}});
        encoder_.SetFrameSource(&camera_);
        participant_->AddListener(this);
    }
    ~BadLine() { participant_->RemoveListener(this); }

    void Pass(bool isBad) {
        // Each picture differs from the last in up to 200 bytes. Pick includes its limit, so index
        // 3072 can come up; it is past the 64 by 48 luma samples but still inside the image, where
        // chroma follows.
        for (int i = 0; i < 200; ++i)
            image_.pixels[Pick(64 * 48)] = static_cast<uint8_t>(Pick(255));
        camera_.NotifyFrameReady({image_.View(), clock_.TickMs()});
        encoder_.EncodeStep();
        for (auto& [packet, payload] : sent_) {
            packet.payload = payload.data();
            packet.arrivalTime = clock_.TickMs();
            if (!isBad || !Spoil(packet)) decoder_.PushMediaPacket(packet);
        }
        sent_.clear();
        for (int i = 0; i < 2; ++i, clock_.Advance(20)) decoder_.ProcessDecode();
        // A key picture is asked for at most every eighth pass, which is every 320 ms.
        if (++passed_ % 8 == 0 && participant_->GetInfo().needsIntra) encoder_.RequestIntra(false);
    }

    // What clients do meanwhile.
    void Disturb() {
        // Pick(3) gives 0 to 3, so the default case has two chances in four.
        switch (Pick(3)) {
            case 0:
                clock_.Advance(Pick(20'000));
                break;
            case 1:
                participant_->Reset();
                break;
            default:
                // The encoder is reset while set to one picture a second at 400 Mbit/s, and only
                // then goes back to ordinary rates.
                SetRates(1, 400'000'000);
                encoder_.Reset();
                SetRates(25, 300'000);
        }
    }

    uint32_t shown = 0;

private:
    struct Camera : tFrameSourceImpl {
        using tFrameSourceImpl::NotifyFrameReady;
    };

    uint32_t Pick(uint32_t most) {
        return std::uniform_int_distribution<uint32_t>(0, most)(random_);
    }

    void SetRates(uint32_t pictures, uint32_t bits) {
        tVideoCodecParams params;
        params.frameRate = {pictures, 1};
        params.bitRate = bits;
        encoder_.SetParams({.codec = params});
    }

    bool PushMediaPacket(RTP_Packet& packet) override {
        // The payload is copied, so that it can be spoiled and sent after the encoder is done.
        // Pass points the packet to the copy.
        sent_.push_back({packet, {packet.payload, packet.payload + packet.payloadSize}});
        sent_.back().first.source = 7;
        return true;
    }

    // True: it is lost.
    bool Spoil(RTP_Packet& packet) {
        // One draw from 61 values for each packet, so faults don't combine: 2 in 61 are lost, 7 in
        // 61 are repeated or changed, and 52 in 61 go through as they are.
        switch (Pick(60)) {
            case 0:
            case 1:
                return true;
            case 2:
                // Pass pushes it once more after this, which makes it a duplicate.
                decoder_.PushMediaPacket(packet);
                return false;
            case 3:
                packet.payloadSize = 0;
                return false;
            case 4:
                packet.payloadSize = Pick(packet.payloadSize);
                return false;
            case 5:
                packet.marker ^= 1;
                return false;
            case 6:
                // Needs at least one byte of payload, as the limit would wrap at 0.
                packet.payload[Pick(packet.payloadSize - 1)] = static_cast<uint8_t>(Pick(255));
                return false;
            case 7:
                packet.codecType = 0x48001;
                return false;
            case 8:
                // Up to 10 s ahead, at 90 ticks per ms.
                packet.mediaTimestamp += Pick(900'000);
                return false;
            default:
                return false;
        }
    }

    void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams&) override {}
    void OnFrameReady(const tSourceFrame&) override { ++shown; }
    void OnFrameSourceClosed() override {}

    std::mt19937 random_;
    ManualClock clock_;
    Camera camera_;
    tOwnedImage image_ = AllocImage(kI420, 64, 48);
    std::vector<std::pair<RTP_Packet, std::vector<uint8_t>>> sent_;
    uint32_t passed_ = 0;
    tQLEncoderImpl encoder_{*this, nullptr, clock_};
    tQLDecoderImpl decoder_{{}, clock_};
    const std::shared_ptr<tParticipantSink> participant_ = decoder_.RegisterParticipant(7);
};

}  // namespace

TEST(VideoRecovery, PicturesComeBackWhateverHappened) {
    for (uint32_t seed = 1; seed <= 40; ++seed) {
        BadLine line(seed);
        for (int i = 0; i < 150; ++i) {
            line.Pass(true);
            if (i % 40 == 39) line.Disturb();
        }
        // 100 good passes give 4 seconds to recover, and their pictures don't count. In the second
        // after that, at most two of 25 may be missing.
        for (int i = 0; i < 100; ++i) line.Pass(false);
        line.shown = 0;
        for (int i = 0; i < 25; ++i) line.Pass(false);
        EXPECT_GE(line.shown, 23u) << seed;
    }
}
