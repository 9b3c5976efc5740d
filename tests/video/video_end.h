/*
 * Sends numbered pictures through a video call, so that a test can tell which of them came out.
 * The camera stamps its counter into a picture of the scene and hands it to its listeners. An end
 * joins encoder, packet queue and decoder to one session and listens itself: packets go on to the
 * decoder, requests for a key picture to the encoder, and the number of a decoded picture into a
 * list.
 */
#pragma once

#include <gtest/gtest.h>

#include "base/codec_types.h"
#include "rtp/outgoing_queue.h"
#include "rtp/session_end.h"
#include "vcodec/scene.h"
#include "video/receive/ql_decoder_impl.h"
#include "video/send/ql_encoder.h"

// Pictures of a scene that carry their number as black and white blocks.
class NumberedCamera : public tFrameSourceImpl {
public:
    static constexpr int kWidth = 352, kHeight = 288, kBlock = 32, kBits = 8;
    static constexpr uint32_t kPeriodMs = 40;

    void Show(uint32_t timeMs) {
        constexpr int kFilm = 12;
        // The period is 22: number 11 takes picture 11, 12 takes 10, 21 takes 1 and 22 takes 0
        // again, so the scene doesn't jump.
        const int place = int(number) % (2 * kFilm - 2);  // forth and back
        tTestPicture& picture = Film(kFilm)[place < kFilm ? place : 2 * kFilm - 2 - place];
        // Film pictures come round again with their old stamp, so the dark blocks must be written
        // too. Number 5 lights blocks 0 and 2.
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

    // The lowest bits of the number that a picture carries.
    static uint32_t ReadNumber(const tPictureView& picture) {
        uint32_t bits = 0;
        for (int bit = 0; bit < kBits; ++bit) {
            // The middle of a block is farthest from its edges, which coding may blur; bit 2 is
            // read at x 80, y 16.
            const size_t centre = kBlock / 2 * picture.stride[0] + bit * kBlock + kBlock / 2;
            bits |= uint32_t{picture.plane[0][centre] > 128} << bit;
        }
        return bits;
    }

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
struct VideoEnd : tiSessionListener, tiFrameListener {
    VideoEnd(const Clock& clock, uint32_t number, tiVideoArrivalListener* arrivals = nullptr)
        : net(clock, number, number, true),
          queue(net.pool, 0, clock),
          encoder(queue, &net.session, clock),
          decoder({&net.session, &net.session, arrivals}, clock) {
        net.session.SetListener(this);
        EXPECT_TRUE(encoder.SetParams({.codecType = CT_VIDEO_H264}));
    }
    // The participants have this as their listener, and shown is destroyed before the decoder, so
    // they must go first.
    virtual ~VideoEnd() { decoder.RemoveAllParticipants(); }

    void OnPeer(uint32_t peer, bool added) override {
        if (!added) return;
        const auto participant = decoder.RegisterParticipant(peer);
        participant->AddListener(this);
        participant->SetParams(receiving);
    }
    void OnMediaPacket(RTP_Packet& packet) override { decoder.PushMediaPacket(packet); }
    void OnIntraRequest() override { encoder.RequestIntra(false); }
    void OnArsFeedback(uint32_t, std::span<const uint8_t>) override {}
    void OnRetransmit(uint32_t, uint32_t, uint16_t) override {}

    void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams&) override {}
    void OnFrameSourceClosed() override {}
    void OnFrameReady(const tSourceFrame& frame) override {
        shown.push_back(NumberedCamera::ReadNumber(frame.picture));
    }

    void RequestMissingKeyPictures() {
        for (const uint32_t peer : decoder.GetParticipantList()) {
            if (decoder.GetParticipant(peer)->GetInfo().needsIntra) net.session.SendIntraRequest();
        }
    }

    // The queue takes the pool of net and the encoder takes the queue, so the order of these
    // members matters.
    SessionEnd net;
    tOutgoingQueue queue;
    tQLEncoderImpl encoder;
    tQLDecoderImpl decoder;
    // Read when a peer is added, so a test sets it before that.
    tVideoParticipantParams receiving;
    std::vector<uint32_t> shown;
};
