/*
 * Runs a sine through a frame decoder built on a plain PCM codec, with some packets held back, and
 * compares what comes out with the sine itself. As the input is a known function of the sample's
 * position, a test can tell sound that is delayed, missing or wrongly filled in.
 */
#include "media/frame_decoder.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numbers>
#include <vector>

#include "media/pcm_codec.h"

namespace {

struct tDecoding {
    explicit tDecoding(const PcmCodec& codec) {
        codecs.Register(PcmCodec::kType, codec.DecoderClass());
        decoder = tFrameDecoder::Create(codecs, PcmCodec::kType);
    }
    // Decodes a tone's packets of 20 ms, or conceals where one is lost.
    std::vector<int16_t> Run(std::initializer_list<bool> arrived, size_t packet) {
        std::vector<int16_t> all;
        for (const bool here : arrived) {
            std::vector<int16_t> samples(packet);
            // The position moves on for lost packets too, so the tone after a loss continues where
            // a real sender would be.
            for (int16_t& sample : samples) sample = Tone(position++);
            const std::span payload(reinterpret_cast<const uint8_t*>(samples.data()), packet * 2);
            const size_t count = here ? decoder->Decode(out, payload) : decoder->Conceal(out);
            all.insert(all.end(), out.begin(), out.begin() + count);
        }
        return all;
    }
    // A period that fits no packet a whole number of times.
    static int16_t Tone(size_t i) {
        return int16_t(8000 * std::sin(2 * std::numbers::pi * double(i) / 90));
    }

    // Declared before the decoder made from it, so it is destroyed after it.
    tDecoderCodecList codecs;
    std::unique_ptr<tFrameDecoder> decoder;
    std::array<int16_t, 4000> out;
    size_t position = 0;
};

}  // namespace

TEST(FrameDecoder, ConcealsForCodecsThatCannot) {
    for (const uint32_t rate : {ZEL_RATE_8000, ZEL_RATE_16000}) {
        SCOPED_TRACE(rate);
        const PcmCodec codec(rate);
        tDecoding decoding(codec);
        const size_t packet = 2 * codec.FrameSamples();
        const auto heard = decoding.Run({true, true, true, true, true, false, true, true}, packet);
        ASSERT_EQ(heard.size(), 8 * packet);
        // The first three packets are left out as a start-up time. From there, made-up and real
        // sound alike must follow the tone, late by the concealer's delay.
        for (size_t i = 3 * packet; i < heard.size(); ++i)  // the tone goes on through the loss
            ASSERT_NEAR(heard[i], decoding.Tone(i - tPitchConcealer::kDelay), 900) << i;
    }
}

TEST(FrameDecoder, TimeGoesOnWhereNobodyConceals) {
    const PcmCodec codec(ZEL_RATE_32000);
    tDecoding decoding(codec);
    const size_t packet = 2 * codec.FrameSamples();
    const auto heard = decoding.Run({true, false, true}, packet);
    // Asks for no more than the two packets that arrive; what the loss adds is left open.
    EXPECT_GE(heard.size(), 2 * packet);
    EXPECT_EQ(heard.front(), 0);
    // Tone(1) is 558, so a start delayed by silence would show here, while the zero in front would
    // not tell it.
    EXPECT_EQ(heard[1], decoding.Tone(1));  // and nothing is delayed
}

TEST(FrameDecoder, APacketNeverWritesMoreThanThereIsRoomFor) {
    const PcmCodec codec(ZEL_RATE_8000);
    tDecoding decoding(codec);
    const std::vector<uint8_t> huge(8000);
    std::array<int16_t, 200> small;
    // 8000 bytes hold 4000 samples, twenty times the room in small.
    EXPECT_LE(decoding.decoder->Decode(small, huge), small.size());
    EXPECT_GE(decoding.decoder->MaxPacket(), 24u * 80);
}
