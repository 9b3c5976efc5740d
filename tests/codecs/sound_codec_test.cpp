/*
 * Tests what the built-in codecs have in common: the handling of formats, the codec list, and
 * encoding and decoding through the general interfaces. Formats are tried on a small class with a
 * made-up description, which notes what it is told to apply. The parameterized tests then take
 * each entry of the built-in table, create encoders and decoders from its classes and feed them
 * speech, damaged packets or extreme input. Sizes are taken from the instances themselves, since
 * rate and frame length differ between codecs. PCM sizes are in bytes, so they are halved to get
 * samples.
 */
#include <gtest/gtest.h>

#include <random>

#include "base/codec_types.h"
#include "base/rate_codes.h"
#include "codecs/codec_list.h"
#include "codecs/sound_codec_base.h"
#include "codecs/speech_fixture.h"
#include "support/allocation_counter.h"

namespace {

constexpr uint32_t kRates[] = {8000, 12000};
// The default format is, in order, size 20, mask 3, mode 1, allowed options 0x5 and options 0x4.
// The expectations below start from these values.
const tSoundCodecDesc kDesc = {.name = "test",
                               .modes = kRates,
                               .defaultFormat = {20, 3, 1, 0x5, 0x4},
                               .concealsLoss = true,
                               .maxFramesPerPacket = 4};

// Stands in for a codec: it records which options were reported as changed and accepts or refuses
// as told. A changedOptions of 99 means that ApplyFormat wasn't called.
class tFormatUnderTest : public tSoundCodecFormat {
public:
    tFormatUnderTest() : tSoundCodecFormat(kDesc) {}
    bool ApplyFormat(uint32_t changed) override {
        changedOptions = changed;
        return accept;
    }
    bool accept = true;
    uint32_t changedOptions = 99;
};

// Speech at a codec's own rate; every second sample is good enough for tests.
std::vector<int16_t> SpeechFor(const tiSoundDecoder& decoder) {
    std::vector<int16_t> speech = SpeechFixture();
    if (decoder.GetRateCode() == ZEL_RATE_16000) return speech;
    // Works in place, which is fine because the write position i doesn't pass the read position 2
    // * i. A single sample left at the end is dropped.
    for (size_t i = 0; 2 * i + 1 < speech.size(); ++i)
        speech[i] = static_cast<int16_t>((speech[2 * i] + speech[2 * i + 1]) / 2);
    speech.resize(speech.size() / 2);
    return speech;
}

// Codes the start of the fixture as separate packets of the codec's usual length. The speech must
// hold packets times samples values, since the spans are built from a bare pointer that checks
// nothing.
std::vector<std::vector<uint8_t>> EncodeSpeech(const tBuiltinAudioCodec& codec, size_t packets,
                                               uint32_t options) {
    const auto encoder = codec.encoder->CreateInstance();
    // Offers each option bit; the format code keeps those that the codec allows.
    const tSoundFormat format{
        .mask = tSoundFormat::kOptions, .optionMask = ~0u, .options = options};
    encoder->SetFormat(&format);
    const auto decoder = codec.decoder->CreateInstance();
    const std::vector<int16_t> speech = SpeechFor(*decoder);
    const uint32_t frames = decoder->GetDefaultFrameCount();
    const size_t samples = encoder->GetPcmSize(frames) / 2;
    std::vector<std::vector<uint8_t>> result;
    for (size_t i = 0; i < packets; ++i) {
        std::vector<uint8_t> packet(encoder->GetMaxCodedSize(frames));
        // The last argument is true for 30 packets out of 50 and false for the other 20, so the
        // stream contains both kinds.
        packet.resize(
            encoder->Encode(packet, {speech.data() + i * samples, samples}, frames, i % 50 < 30));
        result.push_back(std::move(packet));
    }
    return result;
}

// A sum and not a mean, so compare only stretches of equal length. It is kept in double because a
// few loud samples would overflow an int.
double Energy(std::span<const int16_t> pcm) {
    double sum = 0;
    for (const int16_t x : pcm) sum += double{1} * x * x;
    return sum;
}

}  // namespace

TEST(SoundCodecFormat, SetChangesWhatIsMeantAndAllowed) {
    struct tCase {
        tSoundFormat request;
        bool ok;
        uint32_t mode, options, changed;
    };
    // Mask bit 1 stands for the mode and bit 2 for the options. In the first case the options go
    // from 0x4 to 0x1, so both bits, 0x5, have changed. In the second, mode 0 is ignored for lack
    // of its mask bit. A mask of 0 is still applied, with no change, while a wrong mode or size is
    // turned down before ApplyFormat.
    const tCase cases[] = {
        {{20, 3, 0, 0xFFFFFFFF, 0x1}, true, 0, 0x1, 0x5},
        {{20, 2, 0, 0x1, 0x1}, true, 1, 0x5, 0x1},          // option 4 isn't meant
        {{20, 2, 0, 0xFFFFFFFF, 0xFF}, true, 1, 0x5, 0x1},  // only 5 is allowed
        {{20, 0, 0, 0xFFFFFFFF, 0x1}, true, 1, 0x4, 0},
        {{20, 3, 2, 0xFFFFFFFF, 0x1}, false, 1, 0x4, 99},  // no such mode
        {{19, 3, 0, 0xFFFFFFFF, 0x1}, false, 1, 0x4, 99},
    };
    for (const tCase& c : cases) {
        tFormatUnderTest codec;
        EXPECT_EQ(codec.SetCurrentFormat(&c.request), c.ok);
        tSoundFormat now{.mask = 7};
        EXPECT_EQ(codec.GetCurrentFormat(&now), 20u);
        EXPECT_EQ(now.mode, c.mode);
        EXPECT_EQ(now.options, c.options);
        EXPECT_EQ(now.optionMask, 5u);
        EXPECT_EQ(now.mask, 7u);
        EXPECT_EQ(codec.changedOptions, c.changed);
    }
}

TEST(SoundCodecFormat, RefusedFormatLeavesTheOldOne) {
    tFormatUnderTest codec;
    codec.accept = false;
    // Valid in itself, so the refusal comes from ApplyFormat, and mode and options must go back to
    // 1 and 4.
    const tSoundFormat request{20, 3, 0, 0xF, 0};
    EXPECT_FALSE(codec.SetCurrentFormat(&request));
    tSoundFormat now;
    codec.GetCurrentFormat(&now);
    EXPECT_EQ(now.mode, 1u);
    EXPECT_EQ(now.options, 4u);
}

TEST(CodecList, KeepsTheFirstClassOfATypeAndListsThemInOrder) {
    tDecoderCodecList list;
    const auto* zant = list.Find(CT_ZANT_V2_5);
    ASSERT_NE(zant, nullptr);
    // Without room for types the call only returns how many there are from the given start.
    const uint32_t builtin = list.Enumerate(nullptr, 0, 0);
    EXPECT_FALSE(list.Register(CT_ZANT_V2_5, zant));
    // A null class asks for the built-in one, and CT_USER has none.
    EXPECT_FALSE(list.Register(CT_USER, nullptr));
    EXPECT_TRUE(list.Register(CT_USER, zant));
    uint32_t types[2] = {};
    // Starting at the last built-in entry, the two places take that one and the newly registered
    // type behind it.
    EXPECT_EQ(list.Enumerate(types, 2, builtin - 1), 2u);
    EXPECT_EQ(types[0], uint32_t{CT_ZANT_V2_5});
    EXPECT_EQ(types[1], uint32_t{CT_USER});

    EXPECT_TRUE(list.Unregister(CT_ZANT_V2_5));
    EXPECT_EQ(list.CreateInstance(CT_ZANT_V2_5), nullptr);
    EXPECT_TRUE(list.Register(CT_ZANT_V2_5, nullptr));  // the built-in one comes back
    EXPECT_EQ(list.Find(CT_ZANT_V2_5), zant);
}

// Runs with every codec in the table.
class BuiltinCodec : public testing::TestWithParam<tBuiltinAudioCodec> {};

// The codec's name becomes part of the test's name, so it must be unique and made of letters,
// digits and underscores.
INSTANTIATE_TEST_SUITE_P(All, BuiltinCodec,
                         testing::ValuesIn(BuiltinAudioCodecTable().begin(),
                                           BuiltinAudioCodecTable().end()),
                         [](const auto& test) {
                             return std::string(GetCodecTypeName(test.param.codecType));
                         });

TEST_P(BuiltinCodec, AnyPayloadDecodesToWholeFramesAndTheNextGoodPacketsPlay) {
    const auto packets = EncodeSpeech(GetParam(), 300, 0xF);
    const auto decoder = GetParam().decoder->CreateInstance();
    // Gets only the good packets and so shows what the other decoder should sound like.
    const auto clean = GetParam().decoder->CreateInstance();
    const uint32_t maxFrames = GetParam().decoder->GetMaxFramesPerPacket();
    std::mt19937 random(7);
    // On the heap and no larger than needed, so that a sanitizer sees any step beyond.
    for (int round = 0; round < 60; ++round) {
        for (int n = 0; n < 60; ++n) {
            std::vector<uint8_t> payload;
            // Half of the payloads are pure noise; the rest are real packets with up to 7 flipped
            // bits, which get further into the decoder before something is off.
            if (random() % 2) {
                payload.resize(random() % 120);
                for (uint8_t& byte : payload) byte = static_cast<uint8_t>(random());
            } else {
                payload = packets[random() % packets.size()];
                for (int flips = random() % 8; flips > 0 && !payload.empty(); --flips)
                    payload[random() % payload.size()] ^= static_cast<uint8_t>(1 << random() % 8);
                // The added 1 also allows the full length, and avoids a division by zero when the
                // packet is empty.
                if (random() % 4 == 0) payload.resize(random() % (payload.size() + 1));
            }
            payload.shrink_to_fit();
            std::vector<int16_t> pcm(decoder->GetPcmSize(1 + random() % maxFrames) / 2);
            const uint32_t size = decoder->Decode(pcm, payload, random() % 8 == 0);
            // The buffer may be too small for what the payload claims, so the result must keep
            // within it and still be whole frames.
            ASSERT_LE(size, pcm.size() * 2);
            ASSERT_EQ(size % decoder->GetPcmSize(1), 0u);
        }
        std::vector<int16_t> pcm(decoder->GetPcmSize(maxFrames) / 2), wanted(pcm.size());
        double heard = 0, spoken = 0;
        for (size_t i = 0; i < 25; ++i) {
            const uint32_t size = decoder->Decode(pcm, packets[i], false);
            const uint32_t cleanSize = clean->Decode(wanted, packets[i], false);
            ASSERT_EQ(size, cleanSize);
            // The first 10 packets let the decoder recover from the damaged ones; the loudness of
            // the other 15 must then be within a factor of 4 of the undisturbed one.
            if (i < 10) continue;
            heard += Energy({pcm.data(), size / 2});
            spoken += Energy({wanted.data(), cleanSize / 2});
        }
        EXPECT_GT(heard, spoken / 4);
        EXPECT_LT(heard, spoken * 4);
    }
}

TEST_P(BuiltinCodec, LoudAndStrangeInputStaysACodableSound) {
    // The number of samples between two jumps of a square wave. With 1 the sign changes at each
    // sample, with 20 a cycle takes 40 samples, 200 Hz at a rate of 8 kHz, and 1000000 is never
    // reached, which leaves a constant -32768.
    for (const int period : {1, 3, 20, 37, 143, 1000000}) {
        for (const uint32_t options : {0u, 0x3u}) {
            const auto encoder = GetParam().encoder->CreateInstance();
            const auto decoder = GetParam().decoder->CreateInstance();
            const tSoundFormat format{
                .mask = tSoundFormat::kOptions, .optionMask = ~0u, .options = options};
            encoder->SetFormat(&format);
            std::vector<int16_t> square(encoder->GetPcmSize(1) / 2), pcm(square.size());
            std::vector<uint8_t> coded(encoder->GetMaxCodedSize(1));
            for (int packet = 0, t = 0; packet < 40; ++packet) {
                // t runs on from packet to packet, so the wave has no break at the frame borders.
                for (int16_t& x : square) x = t++ / period % 2 ? 32767 : -32768;
                const uint32_t size = encoder->Encode(coded, square, 1, 1);
                ASSERT_GT(size, 0u);
                ASSERT_EQ(decoder->Decode(pcm, std::span(coded).first(size), false),
                          encoder->GetPcmSize(1));
            }
            // A tone within the band comes back.
            if (period == 20 || period == 37) {
                // Compares the last packet only, when the codec has long settled.
                EXPECT_GT(Energy(pcm), Energy(square) / 10) << period;
            }
        }
    }
}

TEST_P(BuiltinCodec, AllocatesNothingPerPacket) {
    const auto packets = EncodeSpeech(GetParam(), 20, 0);
    const auto encoder = GetParam().encoder->CreateInstance();
    const auto decoder = GetParam().decoder->CreateInstance();
    const uint32_t frames = decoder->GetDefaultFrameCount();
    std::vector<int16_t> pcm(decoder->GetPcmSize(frames) / 2);
    std::vector<uint8_t> coded(encoder->GetMaxCodedSize(frames));
    // Counts from here on, so instances, packets and buffers have to be made before it.
    const AllocationCounter allocations;
    for (const auto& packet : packets) {
        decoder->Decode(pcm, packet, false);
        // A loss after each good packet, so that the path which fills gaps is held to the same
        // rule.
        decoder->Decode(pcm, {}, true);
        encoder->Encode(coded, pcm, frames, 1);
    }
    EXPECT_EQ(allocations.Count(), 0u);
}
