/*
 * Tests the G.729 encoder and decoder against each other, against a second decoder and against
 * fixed expectations. The fixture's speech is brought down to 8 kHz and cut into frames of 80
 * samples, which become 10 octets when coded as speech or 2 as a SID frame that describes a pause.
 * Most tests run such frames through the helpers Encode and Decode and then compare levels, sizes
 * or signal-to-noise ratios. Encoders and decoders keep their history between calls, so the order
 * of the packets matters and a fresh start needs a new object.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <string>

#include "codecs/codec_reference.h"
#include "codecs/g729/g729_decoder.h"
#include "codecs/g729/g729_encoder.h"
#include "codecs/g729/g729_packet_writer.h"
#include "codecs/g729_ffmpeg.h"
#include "codecs/speech_fixture.h"
#include "codecs/speech_quality.h"

using namespace g729;

namespace {

// Halves the rate by taking the mean of each pair, and keeps whole frames only: 1000 wide samples
// hold 6 times 160, which gives 480. The sum is made in int, so two loud samples can't overflow.
std::vector<int16_t> Speech8k() {
    const auto& wide = SpeechFixture();
    std::vector<int16_t> speech(wide.size() / (2 * kFrame) * kFrame);
    for (size_t i = 0; i < speech.size(); ++i)
        speech[i] = static_cast<int16_t>((wide[2 * i] + wide[2 * i + 1]) / 2);
    return speech;
}

// Makes room for the longest result and then cuts the packet to what was written, which is less in
// a pause or when the speech holds fewer frames.
std::vector<uint8_t> Encode(tG729Encoder& encoder, std::span<const int16_t> speech,
                            uint32_t frames) {
    std::vector<uint8_t> packet(encoder.GetMaxCodedSize(frames));
    packet.resize(encoder.Encode(packet, speech, frames, 1));
    return packet;
}

// Goes frame by frame and takes 10 octets for each, so it is meant for streams without SID frames.
std::vector<int16_t> Decode(tG729Decoder& decoder, std::span<const uint8_t> coded) {
    std::vector<int16_t> pcm(coded.size() / kSpeechBytes * kFrame);
    for (size_t i = 0; i < pcm.size() / kFrame; ++i)
        decoder.Decode(std::span(pcm).subspan(i * kFrame, kFrame),
                       coded.subspan(i * kSpeechBytes, kSpeechBytes), false);
    return pcm;
}

// Returns void because ASSERT_TRUE leaves the function with a bare return. The option mask keeps
// the other options as they are.
void SetVad(tG729Encoder& encoder, uint32_t options) {
    const tSoundFormat format{
        .mask = tSoundFormat::kOptions, .optionMask = kG729OptionVad, .options = options};
    ASSERT_TRUE(encoder.SetFormat(&format));
}

// The mean power in dB, where a steady 1000 gives 60. The tiny start value keeps the logarithm
// finite: silence, or an empty span, gives -90.
double Level(std::span<const int16_t> pcm) {
    double energy = 1e-9;
    for (const int16_t x : pcm) energy += double{1} * x * x / static_cast<double>(pcm.size());
    return 10 * std::log10(energy);
}

}  // namespace

TEST(G729, SpeechComesBackHereAndInAnotherDecoder) {
    const std::vector<int16_t> speech = Speech8k(), reference = G729Reference(speech);
    tG729Encoder encoder;
    const std::vector<uint8_t> coded =
        Encode(encoder, speech, static_cast<uint32_t>(speech.size() / kFrame));
    ASSERT_EQ(coded.size(), speech.size() / kFrame * kSpeechBytes);

    tG729Decoder decoder;
    const std::vector<int16_t> ours = Decode(decoder, coded), theirs = FfmpegG729().Decode(coded);
    for (const auto& decoded : {ours, theirs}) {
        const tSpeechQuality quality = MeasureSpeech(reference, decoded, 8000);
        // 40 samples are 5 ms at 8 kHz, the encoder's look-ahead.
        EXPECT_EQ(quality.delay, 40);
        EXPECT_GT(quality.segmentalSnr, 8);
    }
    // What remains is the post-filter, which each decoder has its own of.
    EXPECT_GT(MeasureSpeech(theirs, ours, 8000, 0).segmentalSnr, 20);
}

// A displaced entry that encoder and decoder share would go unheard between the two.
TEST(G729, EveryCodebookEntryMeansTheSameToAnotherDecoder) {
    // One parameter to step through: its name for messages, the number of its entries, and how to
    // put an entry into a frame.
    struct tWalk {
        const char* name;
        int count;
        void (*set)(tSpeechParams&, int16_t);
    };
    // Gains alternate between the subframes, so entry 5 is tried in the second one. Pulse
    // positions have 13 bits; steps of 17 spread 481 entries over them, up to 8160 in the first
    // subframe and from 8191 down to 31 in the second.
    const tWalk walks[] = {
        {"first LSF index", 256, [](tSpeechParams& p, int16_t i) { p.lsp.first = i; }},
        {"second LSF index", 1024, [](tSpeechParams& p, int16_t i) { p.lsp.second = i; }},
        {"gains", 128, [](tSpeechParams& p, int16_t i) { p.subframes[i % 2].gains = i; }},
        {"first pitch", 256, [](tSpeechParams& p, int16_t i) { p.subframes[0].pitch = i; }},
        {"second pitch", 32, [](tSpeechParams& p, int16_t i) { p.subframes[1].pitch = i; }},
        {"pulses", 481,
         [](tSpeechParams& p, int16_t i) {
             p.subframes[0].positions = 17 * i;
             p.subframes[1].positions = 8191 - 17 * i;
         }},
    };
    for (const tWalk& walk : walks) {
        // Both decoders live through a whole walk and get the same octets, so their histories stay
        // comparable from entry to entry.
        tG729Decoder decoder;
        FfmpegG729 other;
        double sum = 0;
        for (int entry = 0; entry < walk.count; ++entry) {
            // The entry comes in the fourth frame of an ordinary sound.
            std::vector<uint8_t> coded;
            for (int frame = 0; frame < 6; ++frame) {
                tFrameParams params{.type = kSpeech};
                const auto pulses = [&](int step) {
                    // Varies the sound around the tested entry but stays within 13 bits: entry 300
                    // with step 37 gives 11100, which wraps to 2908.
                    return static_cast<int16_t>(entry * step % 8192);
                };
                params.speech = {{37, 300},
                                 false,
                                 {{{100, pulses(37), static_cast<int16_t>(entry % 16), 70},
                                   {12, pulses(91), static_cast<int16_t>(entry % 13), 70}}}};
                if (frame == 3) walk.set(params.speech, static_cast<int16_t>(entry));
                // Has to come after the entry is set, since a walk may have changed the pitch.
                // With a parity that doesn't match, a decoder takes the pitch for damaged and uses
                // another.
                params.speech.parity = Parity_Pitch(params.speech.subframes[0].pitch);
                std::array<uint8_t, kSpeechBytes> octets;
                prm2bits_ld8k(params, octets);
                coded.insert(coded.end(), octets.begin(), octets.end());
            }
            const std::vector<int16_t> ours = Decode(decoder, coded), theirs = other.Decode(coded);
            // Starting from 1 keeps the ratio finite when the two outputs are equal.
            double signal = 1, error = 1;
            // Measures the frame with the entry and the one after it, samples 240 to 399, as an
            // entry also acts on through the decoder's memory.
            for (int i = 3 * kFrame; i < 5 * kFrame; ++i) {
                signal += double{1} * theirs[i] * theirs[i];
                error += std::pow(double{1} * theirs[i] - ours[i], 2);
            }
            const double snr = 10 * std::log10(signal / error);
            // The low limit catches a single wrong entry, which the mean over the whole walk would
            // hide.
            EXPECT_GT(snr, 5) << walk.name << " " << entry;
            sum += snr;
        }
        EXPECT_GT(sum / walk.count, 19) << walk.name;
    }
}

TEST(G729, PausesKeepTheirNoiseAndCostLittle) {
    // Two seconds of noise, then speech over it, then noise again.
    std::vector<int16_t> sound(2 * 8000);
    const std::vector<int16_t> speech = Speech8k();
    sound.insert(sound.end(), speech.begin(), speech.begin() + 2 * 8000);
    sound.resize(sound.size() + 3 * 8000);
    std::mt19937 random(1);
    double noise = 0;
    for (int16_t& sample : sound) {
        // Smoothed noise: steps of at most 200 with a feedback of 0.7 stay below 200 / 0.3, about
        // 667.
        noise = 0.7 * noise + static_cast<int>(random() % 401) - 200;
        sample = Sat16(sample + static_cast<int>(noise));
    }

    tG729Encoder encoder;
    SetVad(encoder, kG729OptionVad);
    tG729Decoder decoder;
    std::vector<int16_t> decoded;
    size_t pauseBytes = 0, speechFrames = 0;
    for (size_t i = 0; i < sound.size(); i += kFrame) {
        const auto packet = Encode(encoder, std::span(sound).subspan(i, kFrame), 1);
        // Counting starts a second after the speech ends, so that the encoder has had time to
        // notice the pause.
        if (i >= 5 * 8000) pauseBytes += packet.size();
        if (i >= 2 * 8000 && i < 4 * 8000) speechFrames += packet.size() == kSpeechBytes;
        std::vector<int16_t> pcm(2 * kFrame);
        // The result is in bytes, 160 for one frame of 80 samples.
        ASSERT_EQ(decoder.Decode(std::span(pcm).first(kFrame), packet, false), 2u * kFrame);
        decoded.insert(decoded.end(), pcm.begin(), pcm.begin() + kFrame);
    }
    // Two seconds are 200 frames, so 400 octets, where speech would take 2000.
    EXPECT_EQ(pauseBytes, 200 * kSidBytes);
    EXPECT_GT(speechFrames, 150u);
    const auto second = [](const std::vector<int16_t>& x, int i) {
        return std::span(x).subspan(i * 8000, 8000);
    };
    // Second 4 is left out, because there the encoder is still changing over from speech to pause.
    for (const int i : {3, 5, 6})
        EXPECT_NEAR(Level(second(decoded, i)), Level(second(sound, i)), 5) << i;

    SetVad(encoder, 0);
    // With the option off, plain noise is coded as full speech frames again.
    EXPECT_EQ(Encode(encoder, second(sound, 6), 10).size(), 10 * kSpeechBytes);
}

TEST(G729, SilenceStartsWithOneDescription) {
    g729::tG729EncoderState state;
    const std::array<int16_t, kFrame> silence{};
    std::string types;
    // The frame type picks the letter: 0 is '-', 1 is '#' and 2 is 's'.
    for (int frame = 1; frame <= 40; ++frame)
        types += "-#s"[state.Coder_ld8a(silence, frame, true).type];
    EXPECT_EQ(types, "s" + std::string(39, '-'));
}

TEST(G729, PacketsKeepTheirLengthInTime) {
    struct tCase {
        const char* frames;  // a letter is speech, a digit a SID frame, '-' isn't sent
        const char* packet;
    };
    // A SID frame can only end a packet, so a pause before speech is filled with copies of the
    // speech frame that follows: a1-b becomes abbb and still lasts four frames. Unsent frames at
    // the end are dropped, and of two SID frames the later one counts.
    const tCase cases[] = {
        {"ab", "ab"}, {"a-b", "abb"},   {"a1", "a1"}, {"1-", "1"},    {"1a", "aa"},     {"--", ""},
        {"12", "2"},  {"1-2a", "aaaa"}, {"a--", "a"}, {"-a1", "aa1"}, {"a1-b", "abbb"},
    };
    for (const tCase& c : cases) {
        std::vector<uint8_t> out(std::string(c.frames).size() * kSpeechBytes);
        tG729PacketWriter writer(out);
        // Each frame is filled with its own letter, so the comparison also shows which frame was
        // copied where. The test for '-' comes first because that character sorts below 'a' too.
        const auto octets = [](char frame) {
            const size_t size = frame == '-' ? 0 : frame < 'a' ? kSidBytes : kSpeechBytes;
            return std::vector<uint8_t>(size, static_cast<uint8_t>(frame));
        };
        std::vector<uint8_t> wanted;
        for (const char* f = c.frames; *f; ++f) writer.Add(octets(*f));
        for (const char* f = c.packet; *f; ++f)
            for (const uint8_t octet : octets(*f)) wanted.push_back(octet);
        out.resize(writer.Size());
        EXPECT_EQ(out, wanted) << c.frames;
    }
}

TEST(G729, EncodesWholeFramesThatFit) {
    const std::vector<int16_t> speech = Speech8k();
    tG729Encoder encoder;
    std::vector<uint8_t> out(100);
    // Four frames are asked for, but 85 samples hold only one. Below, 79 hold none, and 25 octets
    // have room for just two.
    EXPECT_EQ(encoder.Encode(out, std::span(speech).first(85), 4, 1), 10u);
    EXPECT_EQ(encoder.Encode(out, std::span(speech).first(79), 4, 1), 0u);
    EXPECT_EQ(encoder.Encode(std::span(out).first(25), speech, 4, 1), 20u);

    tG729Encoder silent;
    SetVad(silent, kG729OptionVad);
    const std::vector<int16_t> silence(8 * kFrame);
    const auto sid = Encode(silent, silence, 4);
    EXPECT_EQ(sid.size(), 2u);
    EXPECT_EQ(Encode(silent, silence, 8), sid);  // again, since nothing is new
}

TEST(G729, APacketStandsForTheFramesOfTheLastOne) {
    struct tPacket {
        size_t size;  // 0 is a lost one
        uint32_t frames;
    };
    // The size tells the frames: 22 octets are two of speech and a SID frame. A SID frame alone,
    // or a loss, lasts as long as the packet before, and a loss at the very start lasts two
    // frames. The single octet in the fifth case is no frame, gives no sound, and leaves the
    // remembered three as they were.
    const std::vector<tPacket> cases[] = {
        {{0, 2}},
        {{20, 2}, {2, 2}, {0, 2}},
        {{22, 3}, {2, 3}, {0, 3}},
        {{40, 4}, {10, 1}, {0, 1}},
        {{30, 3}, {1, 0}, {0, 3}},
        {{15, 2}, {0, 2}},
        {{1400, 24}, {0, 24}},  // more than any packet may hold
    };
    std::mt19937 random(3);
    for (const auto& packets : cases) {
        tG729Decoder decoder;
        // Room for 30 frames, so the 24 in the last case are the decoder's own limit and not the
        // buffer's.
        std::vector<int16_t> pcm(30 * kFrame);
        for (const tPacket& packet : packets) {
            std::vector<uint8_t> payload(packet.size);
            for (uint8_t& octet : payload) octet = static_cast<uint8_t>(random());
            EXPECT_EQ(decoder.Decode(pcm, payload, packet.size == 0),
                      decoder.GetPcmSize(packet.frames))
                << packet.size;
        }
    }
}

TEST(G729, LostSpeechGoesOnAndFades) {
    const std::vector<int16_t> speech = Speech8k();
    tG729Encoder encoder;
    tG729Decoder decoder;
    std::vector<int16_t> before(2 * kFrame), filled(2 * kFrame);
    // Stops within a vowel.
    size_t start = 0;
    while (Level(std::span(speech).subspan(start, kFrame)) < 65) start += kFrame;
    // Runs on past the loud frame, and `before` keeps the last two frames decoded ahead of the
    // loss.
    for (size_t i = 0; i <= start + 4 * kFrame; i += 2 * kFrame)
        decoder.Decode(before, Encode(encoder, std::span(speech).subspan(i), 2), false);
    decoder.Decode(filled, {}, true);
    EXPECT_NEAR(Level(filled), Level(before), 6);
    // Another 25 losses of 20 ms, half a second, after which the sound must be at least 20 dB
    // down.
    for (int i = 0; i < 25; ++i) decoder.Decode(filled, {}, true);
    EXPECT_LT(Level(filled), Level(before) - 20);
}

TEST(G729, ACopiedEncoderGoesOnLikeItsSource) {
    const std::vector<int16_t> speech = Speech8k();
    tG729Encoder source, copy;
    SetVad(source, kG729OptionVad);
    // Builds up a history of 1.5 seconds, so that a part left out of the copy shows in the packets
    // to come.
    Encode(source, speech, 150);
    ASSERT_TRUE(copy.CopyStateFrom(&source));
    // A refused copy must leave the state alone; the comparison below would show any change.
    EXPECT_FALSE(copy.CopyStateFrom(nullptr));
    for (size_t i = 150 * kFrame; i < speech.size(); i += 2 * kFrame) {
        const auto next = std::span(speech).subspan(i);
        ASSERT_EQ(Encode(copy, next, 2), Encode(source, next, 2)) << i;
    }
}
