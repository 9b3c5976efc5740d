/*
 * Runs speech, tones and noise through the encoder and decoder to check loudness, quality, packet
 * layout and loss handling, then tests the bit packing, pulse codes, tables and kernels on their
 * own. The helpers form a chain: EncodeFixture or EncodeChord turns samples into a list of
 * packets, Decode turns the list back into samples with optional losses, and Quality or Rms puts a
 * number on the result. Encoders and decoders carry state from frame to frame, so packets have to
 * be handled in order. Random input comes from fixed seeds, so a failure can be repeated.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "codecs/codec_reference.h"
#include "codecs/speech_fixture.h"
#include "codecs/speech_quality.h"
#include "codecs/zant/zant_decoder.h"
#include "codecs/zant/zant_encoder.h"
#include "codecs/zant/zant_kernels.h"
#include "codecs/zant/zant_lsf_quantiser.h"
#include "codecs/zant/zant_pulses.h"

namespace {

using tPacket = std::vector<uint8_t>;

// Packs the strengths of the copies of the previous packet and of the one before it into the
// option word, from bits 16 and 20: Letters(6, 3) is 0x360000. A first value above 15 would spill
// into the second.
constexpr uint32_t Letters(uint32_t first, uint32_t second) {
    return first << 16 | second << 20;
}

// A failed ASSERT leaves only this helper, so the caller carries on with the old format while the
// test is already marked as failed.
void SetFormat(tZantEncoder& encoder, uint32_t mode, uint32_t options) {
    const tSoundFormat format{.mask = 3, .mode = mode, .optionMask = ~0u, .options = options};
    ASSERT_TRUE(encoder.SetFormat(&format));
}

// The buffer starts at the largest possible size and is cut to the bytes written. An encoder that
// refuses returns 0, which the tests see as an empty packet.
tPacket Encode(tZantEncoder& encoder, std::span<const int16_t> speech, uint32_t frames,
               uint16_t active = 1) {
    tPacket packet(encoder.GetMaxCodedSize(frames));
    packet.resize(encoder.Encode(packet, speech, frames, active));
    return packet;
}

// One encoder codes the whole run, so each packet depends on those before it. Samples at the end
// that do not fill a packet are dropped.
std::vector<tPacket> EncodeFixture(uint32_t mode, uint32_t options, uint32_t frames = 1,
                                   size_t count = SIZE_MAX) {
    tZantEncoder encoder;
    SetFormat(encoder, mode, options);
    std::vector<tPacket> packets;
    const auto& speech = SpeechFixture();
    for (size_t start = 0; start + frames * kZantFrame <= speech.size() && packets.size() < count;
         start += frames * kZantFrame)
        packets.push_back(Encode(encoder, std::span(speech).subspan(start), frames));
    return packets;
}

// Two seconds, after some frames of silence.
std::vector<tPacket> EncodeChord(const std::vector<double>& chord, size_t silence) {
    tZantEncoder encoder;
    std::vector<tPacket> packets;
    std::vector<int16_t> pcm(kZantFrame);
    for (size_t frame = 0; frame < 100; ++frame) {
        // The buffer keeps its zeros until `silence` frames have passed. The phase comes from the
        // absolute sample number, so a tone runs on across frame borders without a click.
        for (size_t i = 0; frame >= silence && i < kZantFrame; ++i) {
            double sum = 0;
            for (const double hz : chord)
                sum += std::sin(2 * M_PI * hz * double(frame * kZantFrame + i) / 16000);
            // Dividing by the number of tones keeps the peak within 8000 for any chord.
            pcm[i] = static_cast<int16_t>(8000 * sum / double(chord.size()));
        }
        packets.push_back(Encode(encoder, pcm, 1));
    }
    return packets;
}

// Each `period`-th packet is lost, and rebuilt from the next two if `recover` says so.
std::vector<int16_t> Decode(const std::vector<tPacket>& packets, uint32_t frames, size_t period,
                            bool recover) {
    tZantDecoder decoder;
    std::vector<int16_t> decoded, pcm(frames * kZantFrame);
    for (size_t i = 0; i < packets.size(); ++i) {
        // A period of 0 loses nothing; a period of 10 loses packets 9, 19, 29 and so on.
        const bool lost = period && i % period == period - 1;
        uint32_t size = 0;
        // The last two packets have no two successors, so if lost they are concealed even when
        // `recover` is set.
        if (lost && recover && i + 2 < packets.size()) {
            const std::span<const uint8_t> next[] = {{}, packets[i + 1], packets[i + 2]};
            size = decoder.RecoverFrames(pcm, next);
            EXPECT_EQ(size, pcm.size() * 2);
        }
        // An arrived packet must give all its frames in one call, while a lost one may take up to
        // `frames` calls. After a full recovery size has reached the end and the loop does not
        // run.
        for (uint32_t f = 0; size < pcm.size() * 2 && f < (lost ? frames : 1); ++f)
            size += decoder.Decode(std::span(pcm).subspan(size / 2), packets[i], lost);
        EXPECT_EQ(size, pcm.size() * 2);
        decoded.insert(decoded.end(), pcm.begin(), pcm.end());
    }
    return decoded;
}

// Compares with the output of ZantReference instead of the raw fixture, and builds it once for all
// tests. The delay is known to be kZantLookAhead, so no search is made that could hide a shift.
tSpeechQuality Quality(const std::vector<int16_t>& decoded) {
    static const std::vector<int16_t> reference = ZantReference(SpeechFixture());
    return MeasureSpeech(reference, decoded, 16000, kZantLookAhead);
}

class tRandom {
public:
    explicit tRandom(uint32_t seed) : engine_(seed) {}
    // The limit must not be 0. It is 64 bits wide so that 2^32 can be passed as well.
    uint32_t Below(uint64_t limit) { return static_cast<uint32_t>(engine_() % limit); }

private:
    std::mt19937 engine_;
};

// An empty span gives NaN, which fails the comparisons.
double Rms(std::span<const int16_t> pcm) {
    double sum = 0;
    for (const int16_t x : pcm) sum += double{1} * x * x;
    return std::sqrt(sum / static_cast<double>(pcm.size()));
}

}  // namespace

TEST(ZantQuality, EachModeSoundsBetterThanTheOneBelowAndKeepsItsSize) {
    constexpr size_t kLargest[] = {30, 35, 47, 63, 81, 97};
    // These are the bounds for mode 0; each later mode has to beat the measured values of the one
    // before it, in both numbers.
    tSpeechQuality below{.segmentalSnr = 5.5, .spectralDistance = 11};
    for (uint32_t mode = 0; mode < kZantModes; ++mode) {
        const auto packets = EncodeFixture(mode, 0);
        for (const tPacket& packet : packets) ASSERT_LE(packet.size(), kLargest[mode] + 2);
        const tSpeechQuality quality = Quality(Decode(packets, 1, 0, false));
        EXPECT_GT(quality.segmentalSnr, below.segmentalSnr) << mode;
        EXPECT_LT(quality.spectralDistance, below.spectralDistance) << mode;
        below = quality;
    }
    // The loop compares neighbours only, so the best mode also gets a fixed bound.
    EXPECT_GT(below.segmentalSnr, 13);
}

TEST(ZantQuality, BeepsAndAlarmsAreAsLoudAsTheyWere) {
    for (const double hz : {400, 1000, 1400, 2000, 3100, 3375}) {
        const auto decoded = Decode(EncodeChord({hz}, 0), 1, 0, false);
        // A sine with a peak of 8000 has an RMS of 8000 / sqrt(2), about 5657. Only the second
        // half is measured, when the codec has settled on the tone.
        EXPECT_NEAR(Rms(std::span(decoded).last(50 * kZantFrame)), 5657, 300) << hz;
    }
}

TEST(ZantQuality, SteadySoundsStayAsLoudAfterALoss) {
    // The second repeats itself for seconds; the last does so in two chains, one louder.
    for (const std::vector<double>& chord : {std::vector<double>{300}, {350}, {500, 625}}) {
        const auto packets = EncodeChord(chord, 12);
        // With a period of 54 and 100 packets just packet 53 is lost. The last 20 frames begin at
        // frame 80, so they show what is left of the loss 26 frames later.
        const auto whole = Decode(packets, 1, 0, false), holed = Decode(packets, 1, 54, false);
        const size_t end = 20 * kZantFrame;
        EXPECT_NEAR(Rms(std::span(holed).last(end)) / Rms(std::span(whole).last(end)), 1, 0.2)
            << chord[0];
    }
}

TEST(ZantQuality, CopiesInLaterPacketsMakeUpForLosses) {
    for (const uint32_t frames : {1u, 2u}) {
        // The same packets are decoded twice with the same losses, so the difference in quality
        // comes from the copies alone.
        const auto packets = EncodeFixture(3, kZantOptionRedundancy | Letters(6, 0), frames);
        const double concealed = Quality(Decode(packets, frames, 10, false)).segmentalSnr;
        const double rebuilt = Quality(Decode(packets, frames, 10, true)).segmentalSnr;
        EXPECT_GT(rebuilt, concealed + 1.5) << frames;
    }
}

TEST(ZantPacket, HeaderBitsLieWhereOthersLookForThem) {
    tZantEncoder encoder;
    const std::span<const int16_t> speech(SpeechFixture());
    tPacket packet = Encode(encoder, speech.first(kZantFrame), 4);  // sound for one frame only
    // The mode lies in bits 1 to 3 of the first byte: mode 5 gives 5 << 1, which is 0x0A.
    EXPECT_EQ(packet[0], 0x0A);
    // The header takes 13 bits, so the upper three bits of this byte already belong to the frame
    // and are masked out.
    EXPECT_EQ(packet[1] & 0x1F, 0x10);
    SetFormat(encoder, 0, 0);
    packet = Encode(encoder, speech, 9);  // a packet holds four
    EXPECT_EQ(packet[0], 0x00);
    EXPECT_EQ(packet[1], 0xF6);
    EXPECT_TRUE(Encode(encoder, speech, 0).empty());
}

TEST(ZantPacket, RefusesWhatIsCutOffOrUnknown) {
    tZantEncoder encoder;
    const tPacket packet = Encode(encoder, std::span(SpeechFixture()).subspan(16000), 1);
    tZantDecoder decoder;
    std::vector<int16_t> pcm(kZantFrame);
    // Each shorter length is tried, from nothing up to one byte less than the packet. The same
    // decoder must still accept the whole packet afterwards.
    for (size_t size = 0; size < packet.size(); ++size)
        EXPECT_EQ(decoder.Decode(pcm, std::span(packet).first(size), false), 0u) << size;
    EXPECT_EQ(decoder.Decode(pcm, packet, false), 640u);
    // One sample short of a frame: the decoder refuses rather than fill part of the buffer.
    EXPECT_EQ(decoder.Decode(std::span(pcm).first(319), packet, false), 0u);

    tPacket changed = packet;
    // Modes and bases end at 5. The mode starts at bit 1 and the base at bit 4, so a 6 is 0x0C in
    // one and 0x60 in the other.
    changed[0] = 0x0C;  // mode 6
    EXPECT_EQ(decoder.Decode(pcm, changed, false), 0u);
    changed[0] = 0x60 | 0x0A;  // base 6
    EXPECT_EQ(decoder.Decode(pcm, changed, false), 0u);
}

TEST(ZantPacket, SkipsExtensions) {
    tPacket packet = EncodeFixture(0, 0, 1, 41)[40];
    tZantBitReader frame(packet);
    // Leaves the reader at the first bit after the header, so that the frame can be copied behind
    // an extension.
    frame.Skip(13);
    // An extension of 3 bytes: its length, then what only later versions know.
    const auto extended = [&](std::initializer_list<uint8_t> extension) {
        // The 8 spare bytes hold the extension and the shift of the frame by three bits. What
        // remains of them stays zero behind the frame, and the decoder has to put up with it.
        tPacket result(packet.size() + 8);
        tZantBitWriter writer(result);
        // The lowest bit of the first byte announces an extension.
        writer.Write(packet[0] | 1, 8);
        writer.Write(packet[1] & 0x1F, 5);
        // Three zero bits after the 13 of the header bring the extension to a byte border.
        writer.Write(0, 3);
        for (const uint8_t byte : extension) writer.Write(byte, 8);
        writer.Copy(frame, frame.Left());
        return result;
    };
    std::vector<int16_t> plain(kZantFrame), pcm(kZantFrame);
    // Both decoders start fresh, so the same frame must give exactly the same samples with and
    // without the extension.
    tZantDecoder first, second;
    first.Decode(plain, packet, false);
    EXPECT_EQ(second.Decode(pcm, extended({3, 0xAB, 0xCD}), false), 640u);
    EXPECT_EQ(pcm, plain);
    EXPECT_EQ(second.Decode(pcm, extended({0xFF, 0xFF}), false), 0u);  // a length without an end
    EXPECT_EQ(second.Decode(pcm, extended({0}), false), 0u);  // shorter than its own length
}

TEST(ZantCopies, ReachTwoPacketsBackAndNotAcrossAChangeOfMode) {
    const std::span<const int16_t> speech = std::span(SpeechFixture()).subspan(16000);
    tZantEncoder encoder;
    SetFormat(encoder, 2, kZantOptionRedundancy | Letters(6, 3));
    std::vector<tPacket> packets;
    for (int i = 0; i < 4; ++i)
        packets.push_back(Encode(encoder, speech.subspan(i * kZantFrame), 1));

    // A new decoder each time means that the result depends on the packets passed in and not on
    // earlier calls.
    const auto rebuilds = [](std::span<const uint8_t> next, std::span<const uint8_t> afterNext) {
        tZantDecoder decoder;
        std::vector<int16_t> pcm(kZantFrame);
        const std::span<const uint8_t> later[] = {{}, next, afterNext};
        return decoder.RecoverFrames(pcm, later) == 640;
    };
    // Packet 3 carries copies of packets 2 and 1. As the next packet it rebuilds the first of
    // these, as the one after next the second.
    EXPECT_TRUE(rebuilds(packets[3], {}));
    EXPECT_TRUE(rebuilds({}, packets[3]));
    EXPECT_FALSE(rebuilds({}, {}));
    // The copies are useless unless the packet is complete, so each shorter length must fail.
    for (size_t size = 0; size < packets[3].size(); ++size)
        EXPECT_FALSE(rebuilds(std::span(packets[3]).first(size), {}));

    SetFormat(encoder, 3, kZantOptionRedundancy | Letters(6, 0));
    // The first packet after the change has only frames of the old mode behind it, and so no copy
    // that can be used. The second call follows a packet of the new mode and succeeds.
    EXPECT_FALSE(rebuilds(Encode(encoder, speech, 1), {}));
    EXPECT_TRUE(rebuilds(Encode(encoder, speech, 1), {}));
    // SetFormat accepts the value 8; it is Encode that refuses, with an empty packet.
    SetFormat(encoder, 3, kZantOptionRedundancy | Letters(8, 0));
    EXPECT_TRUE(Encode(encoder, speech, 1).empty());  // nobody could read it
}

TEST(ZantCopies, SurviveAnyPayload) {
    const auto packets = EncodeFixture(1, kZantOptionRedundancy | Letters(6, 6), 3, 50);
    tZantDecoder decoder;
    std::mt19937 random(3);
    for (int round = 0; round < 5000; ++round) {
        tPacket payload = packets[random() % packets.size()];
        // Flips one to six bits. About half of them are aimed at the first three bytes, where a
        // change upsets the layout of the packet and not just the sound.
        for (int flips = 1 + random() % 6; flips > 0; --flips)
            payload[random() % (random() % 2 ? payload.size() : 3)] ^=
                static_cast<uint8_t>(1 << random() % 8);
        // The new length is anything from 0 to the full size. Giving back the spare capacity
        // afterwards lets a memory checker notice reads past the end.
        payload.resize(random() % (payload.size() + 1));
        payload.shrink_to_fit();
        // Room for one to four frames, while the packets hold three, so the output is at times too
        // small and at times too large.
        std::vector<int16_t> pcm(kZantFrame * (1 + random() % 4));
        const std::span<const uint8_t> later[] = {
            {}, std::span(payload).first(random() % 2 ? payload.size() : 0), payload};
        // A damaged payload may still be readable, so the test asks only that the result fits the
        // buffer.
        ASSERT_LE(decoder.RecoverFrames(pcm, later), pcm.size() * 2);
    }
}

TEST(ZantDtx, SendsADescriptionOfTheNoiseEveryEighthFrame) {
    tZantEncoder encoder;
    SetFormat(encoder, 4, kZantOptionDtx);
    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 60);
    std::vector<int16_t> pcm(kZantFrame);
    std::string sent;
    tZantDecoder decoder;
    double heard = 0;
    for (int i = 0; i < 40; ++i) {
        for (int16_t& x : pcm) x = static_cast<int16_t>(noise(random));
        // Only the first three frames are flagged as active. Encoding comes before decoding
        // because both use pcm, which the decoder overwrites.
        const tPacket packet = Encode(encoder, pcm, 1, i < 3);
        // S is a full frame, d a short description and a dot a packet of at most two bytes.
        sent += packet.size() > 20 ? 'S' : packet.size() > 2 ? 'd' : '.';
        ASSERT_EQ(decoder.Decode(pcm, packet, false), 640u);
        // By frame 30 only descriptions have been sent for a long while, so the average over the
        // last ten frames measures generated noise.
        if (i >= 30) heard += Rms(pcm) / 10;
    }
    // After the active frames seven more are still sent in full. Descriptions then follow at
    // frames 10, 18, 26 and 34, eight apart.
    EXPECT_EQ(sent,
              "SSS"
              "SSSSSSSd"
              ".......d"
              ".......d"
              ".......d"
              ".....");
    // The input has a deviation of 60 around zero, which is also its RMS.
    EXPECT_NEAR(heard, 60, 20);
}

TEST(ZantDtx, NoiseEndsAtItsLevelHoweverLongTheSilence) {
    // Two descriptions in a row with falling energy, then nothing for seconds.
    tZantDecoder decoder;
    std::vector<int16_t> pcm(kZantFrame);
    tZantFrameParams sid;
    sid.type = tZantFrameType::Sid;
    sid.lsf = zant_lsf_quantise(
        kZantInitialLsf, zant_lsf_weights(zant_lsf_to_lpc(kZantInitialLsf), kZantInitialLsf));
    // The level falls from 20 to 8. A decoder that went on along this slope would fade out or
    // drift during the silence that follows.
    for (const uint32_t energy : {20u, 8u}) {
        tPacket packet(40);
        tZantBitWriter writer(packet);
        tZantPacketHeader header{.mode = {.dtx = true}};
        writer.SetBit(zant_write_packet_header(header, writer));
        sid.sidEnergy = energy;
        zant_write_frame(sid, writer);
        ASSERT_EQ(decoder.Decode(pcm, packet, false), 640u);
    }
    // After 14 empty frames the noise must be near the level of the second description, between
    // half and four times of it.
    for (int i = 0; i < 14; ++i) decoder.Decode(pcm, {}, true);
    EXPECT_GT(Rms(pcm), zant_log_level(8) / 2);
    EXPECT_LT(Rms(pcm), zant_log_level(8) * 4);
    // Two more seconds without packets, after which real speech must still come out loud.
    for (int i = 0; i < 100; ++i) decoder.Decode(pcm, {}, true);

    const auto packets = EncodeFixture(5, 0, 1, 50);
    double loudest = 0;
    for (const tPacket& packet : packets) {
        decoder.Decode(pcm, packet, false);
        loudest = std::max(loudest, Rms(pcm));
    }
    EXPECT_GT(loudest, 1000);
}

TEST(ZantDecoder, RecoversFromAnExcitationThatWasMadeToExplode) {
    tZantDecState state;
    std::array<int16_t, kZantFrame> pcm;
    const tZantModeRecord mode{.mode = 5};
    tRandom random(5);
    tPacket packet(100);
    // One state lives through all rounds, so whatever builds up in a frame is carried into the
    // next.
    for (int round = 0; round < 2000; ++round) {
        tZantFrameParams frame(mode);
        frame.pitch.fill(1);
        frame.onset.fill(round % 2);
        // Must come before the pulse codes are filled in, since they keep the desc that is set
        // here.
        zant_set_layer_descs(frame);
        // Highest pitch gain, but below the limiter now and then.
        for (int s = 0; s < kZantSubframes; ++s) {
            frame.pitchCode[s] = {random.Below(64), round % 12 ? 15u : 10u, 0};
            // Puts each layer at position code 0 with gain 31 and equal signs.
            for (auto& code : frame.pulses[s]) code = {code.desc, 0, 31, 0};
        }
        // The low four bits of the index are the class. A multiple of 16 means class 0, so the
        // length must be kZantLsfBits[0].
        frame.lsf = {16ull * random.Below(1u << 31), kZantLsfBits[0]};
        tZantBitWriter writer(packet);
        zant_write_frame(frame, writer);
        tZantBitReader reader(packet);
        ASSERT_TRUE(zant_decode(state, pcm, mode, kZantComplete, reader));
        ASSERT_TRUE(std::isfinite(state.synthesis[0]) && std::isfinite(state.postFilter.gain));
    }
}

TEST(ZantRateControl, ChoosesModeAndCopies) {
    struct tCase {
        tZantRateParams request;
        uint32_t mode, first, second;
    };
    // In the mask 1 stands for bitRate, 2 for loss and 4 for redundancy. A rate out of reach gets
    // the nearest mode: 5000 gives mode 0 and 100000 gives mode 5.
    const tCase cases[] = {
        {{.mask = 3, .bitRate = 15000, .loss = 4}, 0, 4, 0},
        {{.mask = 1, .bitRate = 5000}, 0, 0, 0},
        {{.mask = 1, .bitRate = 100000}, 5, 0, 0},
        {{.mask = 3, .bitRate = 100000, .loss = 90}, 5, 6, 6},
        {{.mask = 3, .bitRate = 28000, .loss = 10}, 2, 6, 3},
        {{.mask = 4, .redundancy = 20}, 5, 6, 6},
        {{.mask = 4, .redundancy = 7}, 5, 4, 2},
    };
    for (const tCase& c : cases) {
        tZantEncoder encoder;
        ASSERT_TRUE(encoder.GetExtension()->SetRateParams(&c.request));
        tSoundFormat format;
        encoder.GetFormat(&format);
        EXPECT_EQ(format.mode, c.mode);
        // Compares the whole word, so rate control must not switch on other options.
        EXPECT_EQ(format.options, Letters(c.first, c.second));
    }

    tZantEncoder encoder;
    const tZantRateParams redundancy{.mask = 4, .redundancy = 20}, rate{.mask = 1, .bitRate = 5000};
    encoder.SetRateParams(&redundancy);
    encoder.SetRateParams(&rate);
    // Starts with all mask bits and a loss of 99, so that values which GetRateParams fails to
    // overwrite would show up below.
    tZantRateParams now{.mask = 7, .loss = 99};
    EXPECT_TRUE(encoder.GetRateParams(&now));
    EXPECT_EQ(now.mask, 1u);  // only what was set last
    // The request of 5000 reads back as 7700, the rate that was really chosen.
    EXPECT_EQ(now.bitRate, 7700u);
    EXPECT_EQ(now.loss, 0u);
}

TEST(ZantEncoder, CopyGoesOnLikeTheOriginal) {
    const std::span<const int16_t> speech(SpeechFixture());
    tZantEncoder original, copy;
    // Gives the encoder 60 frames of history, without which a copy that missed part of the state
    // could go unnoticed.
    for (int i = 0; i < 60; ++i) Encode(original, speech.subspan(i * kZantFrame), 1);
    ASSERT_TRUE(copy.CopyStateFrom(&original));
    EXPECT_EQ(Encode(original, speech.subspan(60 * kZantFrame), 4),
              Encode(copy, speech.subspan(60 * kZantFrame), 4));
    EXPECT_FALSE(copy.CopyStateFrom(nullptr));
    SetFormat(copy, 0, 0);
    // The bound allows for far more than mode 0 writes. Copies raise it by 120 bytes for two
    // frames.
    EXPECT_EQ(copy.GetMaxCodedSize(2), 198u);
    SetFormat(copy, 0, kZantOptionRedundancy);
    EXPECT_EQ(copy.GetMaxCodedSize(2), 318u);
}

TEST(ZantEncoder, KnowsWhatTheDecoderPlays) {
    tZantEncState encoder;
    tZantDecState decoder;
    const tZantModeRecord mode{.mode = 5};
    const std::span<const int16_t> speech(SpeechFixture());
    // Both states start empty and go through 200 frames in step. Each frame builds on the last, so
    // a small disagreement would grow and be seen.
    for (size_t start = 0; start < 200 * kZantFrame; start += kZantFrame) {
        std::array<uint8_t, kZantMaxFrameBytes> bytes;
        tZantBitWriter writer(bytes);
        tZantFrameInfo info;
        ASSERT_TRUE(zant_encode(encoder, speech.subspan(start).first<kZantFrame>(), mode, true,
                                writer, info));
        tZantBitReader reader(writer.Written());
        std::array<int16_t, kZantFrame> pcm;
        ASSERT_TRUE(zant_decode(decoder, pcm, mode, kZantComplete, reader));
        // The layers are filtered one by one here, and together there.
        for (int i = 0; i < kZantOrder; ++i) {
            float sum = 0;
            for (const tZantLayerMemory& layer : encoder.layers) sum += layer.synthesis[i];
            // Rounding differs between a sum of filters and a single one, so the values are
            // compared with a margin.
            ASSERT_NEAR(sum, decoder.synthesis[i], 2) << start;
        }
    }
}

TEST(ZantFrame, ReadsBackWhatItWroteAtAnyBit) {
    tRandom random(2);
    for (int round = 0; round < 500; ++round) {
        const tZantModeRecord mode{.mode = static_cast<int>(random.Below(6)),
                                   .base = static_cast<int>(random.Below(6)),
                                   .dtx = random.Below(2) == 0};
        tZantFrameParams frame(mode);
        for (int s = 0; s < kZantSubframes; ++s) {
            frame.pitch[s] = random.Below(2);
            frame.onset[s] = random.Below(4) == 0;
        }
        frame.pattern = random.Below(4);
        const uint32_t lsfClass = random.Below(16);
        // The class fills the low four bits and the random part the 31 above them, so the index
        // stays below 2^35. Its length depends on the class.
        frame.lsf = {lsfClass + 16ull * random.Below(1u << 31), kZantLsfBits[lsfClass]};
        zant_set_layer_descs(frame);
        for (int s = 0; s < kZantSubframes; ++s) {
            frame.pitchCode[s] = {random.Below(64), random.Below(16), random.Below(2)};
            // Each value is drawn within the width given by its desc; a larger one could not be
            // read back as written.
            for (auto& code : frame.pulses[s])
                code = {code.desc, random.Below(1u << code.desc.positionBits),
                        random.Below(1u << code.desc.gainBits),
                        random.Below(1u << code.desc.pulses)};
        }

        std::array<uint8_t, 100> bytes;
        tZantBitWriter writer(bytes);
        // Shifts the frame by 0 to 8 bits, so that it starts at each place within a byte. The
        // alternating bits of 0x155 show whether the frame damages what lies before it: an offset
        // of 3 must read back as 5.
        const uint32_t offset = random.Below(9);
        writer.Write(0x155, offset);
        const tZantFrameInfo written = zant_write_frame(frame, writer);
        ASSERT_EQ(written.total, writer.Position() - offset);
        tZantBitReader reader(writer.Written());
        ASSERT_EQ(reader.Read(offset), 0x155u & ((1u << offset) - 1));
        tZantFrameInfo info;
        // Must leave the reader where it was, as the frame is read from the same bit just after.
        ASSERT_TRUE(zant_frame_info(mode, reader, info));
        ASSERT_EQ(info.total, written.total);
        // The base layers count as one, and each layer above them as one more.
        ASSERT_EQ(info.layerCount, static_cast<uint32_t>(frame.layers - frame.baseLayers + 1));

        tZantFrameParams read(mode);
        ASSERT_TRUE(zant_read_frame(read, kZantWholeFrame, reader));
        ASSERT_EQ(reader.Position(), writer.Position());
        ASSERT_EQ(read.lsf.index, frame.lsf.index);
        for (int s = 0; s < kZantSubframes; ++s) {
            // Without pitch the lag code is only random filler, so it is not compared.
            if (frame.pitch[s]) {
                ASSERT_EQ(read.pitchCode[s].lagCode, frame.pitchCode[s].lagCode);
            }
            for (int layer = 0; layer < frame.layers; ++layer) {
                ASSERT_EQ(read.pulses[s][layer].position, frame.pulses[s][layer].position);
                ASSERT_EQ(read.pulses[s][layer].signs, frame.pulses[s][layer].signs);
            }
        }
    }
}

TEST(ZantPulses, EveryPlaceHasItsCode) {
    std::mt19937 random(4);
    for (int round = 0; round < 300; ++round) {
        tZantFrameParams frame({.mode = 5, .base = round % 3});
        frame.onset[0] = round % 2;
        zant_set_layer_descs(frame);
        std::array<uint8_t, kZantSubframe> places;
        std::iota(places.begin(), places.end(), 0);
        // The last places are the largest codes.
        if (round > 2)
            std::ranges::shuffle(places, random);
        else
            std::ranges::reverse(places);
        tZantLayerPulses pulses, decoded;
        // Runs on through all layers, so no two pulses of a subframe share a place.
        const uint8_t* next = places.data();
        for (int layer = 0; layer < kZantModes; ++layer) {
            pulses[layer].count = frame.pulses[0][layer].desc.pulses;
            for (int i = 0; i < pulses[layer].count; ++i) {
                pulses[layer].positions[i] = *next++;
                pulses[layer].amplitudes[i] = random() % 2 ? 1.f : -1.f;
            }
            // Decoded places come in rising order, so the input is sorted to match. The amplitudes
            // stay where they are: sign i belongs to the i-th place after sorting.
            std::sort(pulses[layer].positions.begin(),
                      pulses[layer].positions.begin() + pulses[layer].count);
        }
        zant_encode_pulses(pulses, frame.pulses[0]);
        zant_decode_pulses(frame.pulses[0], decoded);
        for (int layer = 0; layer < kZantModes; ++layer) {
            // A code must fit the bits reserved for it, or the packet writer would lose its top.
            ASSERT_LT(frame.pulses[0][layer].position,
                      1u << frame.pulses[0][layer].desc.positionBits);
            ASSERT_EQ(decoded[layer].count, pulses[layer].count);
            ASSERT_EQ(decoded[layer].positions, pulses[layer].positions);
            for (int i = 0; i < pulses[layer].count; ++i)
                ASSERT_EQ(decoded[layer].amplitudes[i] < 0, pulses[layer].amplitudes[i] < 0);
        }
    }
    tZantFrameParams frame;
    zant_set_layer_descs(frame);
    // A code beyond the last valid one can arrive in a damaged packet. It must give no pulses
    // rather than a place outside the subframe.
    frame.pulses[0][0].position = 80;
    tZantPulses outside;
    zant_decode_pulses({frame.pulses[0].data(), 1}, {&outside, 1});
    EXPECT_EQ(outside.count, 0);
}

TEST(ZantTables, FitTheirIndexLengths) {
    for (int c = 0; c < kZantLsfClasses; ++c) {
        // The index is a mixed-radix number behind a class of 4 bits. Radices of 3 and 5 would
        // give 15 values, or 3.9 bits, and round up to 8 with the class.
        double bits = 4;
        for (const uint8_t radix : kZantLsfTables.radix[c]) {
            EXPECT_GE(radix, 1);
            EXPECT_LE(radix, 26);
            bits += std::log2(radix);
        }
        EXPECT_EQ(std::ceil(bits), kZantLsfBits[c]) << c;
        for (int i = 0; i < kZantOrder; ++i) {
            for (int j = 0; j <= i; ++j) {
                // The rows must be orthonormal: a row times itself gives 1 and times another row
                // 0. Both factors are scaled by 32768, hence the two divisions.
                double dot = 0;
                for (int k = 0; k < kZantOrder; ++k)
                    dot += double{1} * kZantLsfTables.transform[c][i][k] *
                           kZantLsfTables.transform[c][j][k];
                EXPECT_NEAR(dot / 32768 / 32768, i == j, 1e-3);
            }
        }
    }
    // Unit energy means that spreading a pulse does not change how loud it is.
    for (const auto& response : kZantDispersion)
        EXPECT_NEAR(zant_energy(response, kZantSubframe), 1, 0.01);
}

TEST(ZantTables, OddOnesLeadTheQuantiserNowhereElse) {
    // All three lie outside the range of 1 to 26 that the real tables keep to; 0 could also cause
    // a division by zero.
    for (const uint8_t radix : {0, 33, 255}) {
        tZantLsfTables tables = kZantLsfTables;
        for (auto& row : tables.radix) std::ranges::fill(row, radix);
        const tZantLsfQuantiser quantiser(tables);
        tZantLsf weights;
        weights.fill(1);
        // The result does not matter here; the call just has to come back.
        quantiser.Quantise(kZantInitialLsf, weights);
        // An index with all bits set asks for the largest digits. A NaN would fail the comparison
        // below too.
        for (const float frequency : quantiser.Dequantise(~0ull))
            EXPECT_LT(std::fabs(frequency), 10) << int{radix};
    }
}

TEST(ZantLsf, ConvertsBothWaysAndRepairsCrowdedSpectra) {
    tZantLsf back;
    ASSERT_TRUE(zant_lpc_to_lsf(zant_lsf_to_lpc(kZantInitialLsf), back));
    for (int i = 0; i < kZantOrder; ++i) EXPECT_NEAR(back[i], kZantInitialLsf[i], 1e-3);

    tZantLsf lsf = kZantInitialLsf;
    // Makes one pair equal and puts another in the wrong order. The repair must leave all of them
    // rising, with a minimum gap.
    lsf[7] = lsf[8];
    std::swap(lsf[2], lsf[3]);
    EXPECT_TRUE(zant_lsf_stabilise(lsf));
    for (int i = 1; i < kZantOrder; ++i) EXPECT_GT(lsf[i] - lsf[i - 1], 0.0092f);
    // With all values at the same place the repair gives up and says so.
    lsf.fill(0.5f);
    EXPECT_FALSE(zant_lsf_stabilise(lsf));
}

TEST(ZantKernels, GiveWhatTheirPlainFormsGive) {
    float x[100], y[100];
    for (int i = 0; i < 100; ++i) {
        // Small whole numbers keep each sum exact in float, so the order of additions cannot
        // matter and the test can ask for equality.
        x[i] = static_cast<float>(i % 7 - 3);
        y[i] = static_cast<float>(i % 5 - 2);
    }
    // The lengths include 0 and all remainders that a loop over blocks may leave. The uneven
    // offsets into x and y rule out relying on aligned data.
    for (int n = 0; n < 90; ++n) {
        float sum = 0;
        for (int i = 0; i < n; ++i) sum += x[i + 1] * y[i + 3];
        EXPECT_EQ(zant_dot(x + 1, y + 3, n), sum) << n;
    }
    // The first two values are clamped to the 16-bit range. Halves go to the even neighbour, so
    // 2.5 becomes 2 and 3.5 becomes 4.
    const float in[] = {32767.5f, -40000, 2.5f, 3.5f, -0.4f};
    int16_t out[5];
    zant_float_to_pcm(in, out);
    EXPECT_THAT(out, testing::ElementsAre(32767, -32768, 2, 4, 0));
}
