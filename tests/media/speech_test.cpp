/*
 * Feeds synthetic signals to the speech detectors and to the FFT and checks the answers, mostly
 * against loose bounds. Speaker makes samples at 8 kHz, Classes cuts them into blocks for a
 * classifier, and Share turns the classes into a fraction. The detectors carry state from call to
 * call, so the order of the signals within a test matters. The random generators have fixed seeds,
 * which keeps runs repeatable.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "media/frame_classifier.h"
#include "media/level_activity_detector.h"
#include "media/real_fft.h"

namespace {

constexpr size_t kFrame = 160;

// Syllables of a voice with a wandering pitch: 300 ms of vowel, 100 ms of rest, over faint noise.
class Speaker {
public:
    explicit Speaker(double loudness) : loudness_(loudness) {}
    std::vector<int16_t> Say(size_t ms, bool voice, double noise = 20) {
        std::vector<int16_t> samples(ms * 8);
        std::normal_distribution<double> hiss(0, noise);
        for (int16_t& sample : samples) {
            // time_ and phase_ run on from call to call, with or without voice, so syllables keep
            // their rhythm across several Say calls.
            const double seconds = double(time_++) / 8000;
            // The phase is added up step by step because the pitch moves between 105 and 135 Hz;
            // computing it from the time alone would bend the tone.
            phase_ += 2 * M_PI * (120 + 15 * std::sin(seconds * 5)) / 8000;
            double sum = 0;
            for (int k = 1; k < 20; ++k) {
                const double hz = 120.0 * k;
                // Harmonics near 600 and 1500 Hz are strongest, like the formants of a vowel. The
                // weights add up to about 5.75, so a loudness of 3000 stays below 17300 and fits
                // into int16_t.
                sum +=
                    std::sin(k * phase_) * (std::exp(-std::pow((hz - 600) / 200, 2)) +
                                            0.5 * std::exp(-std::pow((hz - 1500) / 250, 2)) + 0.05);
            }
            const double syllable = std::fmod(seconds, 0.4);
            const double envelope = syllable < 0.3 ? std::sin(M_PI * syllable / 0.3) : 0;
            sample = int16_t((voice ? loudness_ * envelope * sum : 0) + hiss(random_));
        }
        return samples;
    }

private:
    double loudness_;
    double phase_ = 0;
    size_t time_ = 0;
    std::mt19937 random_{7};
};

// One class for each whole block; a shorter rest at the end is dropped. The classifier is not
// reset, so successive calls continue one signal.
std::vector<int> Classes(tFrameClassifier& classifier, std::span<const int16_t> samples,
                         size_t block = kFrame) {
    std::vector<int> classes;
    for (size_t at = 0; at + block <= samples.size(); at += block)
        classes.push_back(classifier.Process(samples.subspan(at, block)));
    return classes;
}

// The list must not be empty, or this divides zero by zero.
double Share(std::span<const int> classes, auto matches) {
    return double(std::ranges::count_if(classes, matches)) / double(classes.size());
}
const auto kSpeech = [](int c) { return c > 0; };

TEST(FrameClassifier, TellsSpeechFromSilenceAndSteadyNoise) {
    Speaker speaker(3000);
    tFrameClassifier classifier;
    EXPECT_EQ(Share(Classes(classifier, std::vector<int16_t>(8000)), kSpeech), 0);

    const auto noise = Classes(classifier, speaker.Say(6000, false, 100));
    // The first 100 frames, 2 seconds, are left out: the classifier may still be learning the
    // noise.
    EXPECT_LT(Share(std::span(noise).subspan(100), kSpeech), 0.05);
    const auto speech = Classes(classifier, speaker.Say(4000, true, 100));
    // A quarter of each syllable is rest, so a share above 0.9 also demands that the classifier
    // bridges the 100 ms gaps.
    EXPECT_GT(Share(speech, kSpeech), 0.9);
    EXPECT_GT(Share(speech, [](int c) { return c == 4; }), 0.5);
    const auto after = Classes(classifier, speaker.Say(3000, false, 100));
    // The voice ended with a rest of 100 ms, and the first frame after it must still count as
    // speech. After 30 frames, 600 ms, that must be over.
    EXPECT_GT(after.front(), 0);
    EXPECT_LT(Share(std::span(after).subspan(30), kSpeech), 0.05);
}

TEST(FrameClassifier, TheSplitIntoBlocksDoesNotMatter) {
    Speaker speaker(3000);
    const auto samples = speaker.Say(4000, true);
    tFrameClassifier whole, halves;
    const auto a = Classes(whole, samples, 160), b = Classes(halves, samples, 80);
    // Two halves of 80 samples make one frame, so the class after the second half, b[2 * i + 1],
    // is the one to compare with a[i].
    for (size_t i = 0; i < a.size(); ++i) ASSERT_EQ(a[i], b[2 * i + 1]) << i;
    whole.Reset();
    EXPECT_EQ(Classes(whole, samples), a);
}

TEST(SpectralDetector, StaysSaneAfterDigitalSilence) {
    tSpectralDetector detector;
    std::array<float, 160> samples{};
    for (int i = 0; i < 100; ++i) EXPECT_EQ(detector.Score(samples), 0);
    std::mt19937 random(3);
    std::normal_distribution<float> noise(0, 8000);
    float score = 0;
    for (int i = 0; i < 300; ++i) {
        for (float& sample : samples) sample = noise(random);
        score = detector.Score(samples);
        // A NaN fails both comparisons, so this also catches a division by the silent background.
        ASSERT_TRUE(score >= 0 && score <= 1) << i;
        if (i < 5) {
            EXPECT_GT(score, 0.5f);
        }
    }
    EXPECT_LT(score, 0.1f);  // it has become the background
}

TEST(PitchGainAnalyzer, HighForAPitchLowForNoise) {
    tPitchGainAnalyzer analyzer;
    std::array<float, 160> frame{};
    EXPECT_EQ(analyzer.Analyze(frame), 0);
    for (const double period : {31.0, 57.5, 100.0, 119.0}) {
        float gain = 0;
        // Three frames push the previous period's tone out of the analyzer's history. The angle
        // counts on over the frames, so the tone has no jump between them.
        for (size_t n = 0; n < 3; ++n) {
            for (size_t i = 0; i < 160; ++i) {
                const double angle = 2 * M_PI * double(n * 160 + i) / period;
                frame[i] = float(1000 * std::sin(angle) + 500 * std::sin(3 * angle));
            }
            gain = analyzer.Analyze(frame);
        }
        EXPECT_GT(gain, 0.9f) << period;
    }
    std::mt19937 random(3);
    std::normal_distribution<float> noise(0, 1000);
    float sum = 0;
    for (int n = 0; n < 50; ++n) {
        for (float& sample : frame) sample = noise(random);
        sum += analyzer.Analyze(frame);
    }
    EXPECT_LT(sum / 50, 0.2f);
}

TEST(LevelActivityDetector, RisesAtOnceAndFallsAfterItsHangover) {
    tLevelActivityDetector detector;
    std::vector<int16_t> quiet(160, 100), loud(160, 5000);
    EXPECT_FALSE(detector.IsActive(quiet));
    EXPECT_TRUE(detector.IsActive(loud));
    int blocks = 0;
    while (detector.IsActive(quiet)) ++blocks;
    // Only 6 or 7 blocks pass, 960 or 1120 samples: 5 give 800 and 8 give 1280, both more than 200
    // away from 1070.
    EXPECT_NEAR(blocks * 160, 640 + 430, 200);  // the envelope needs a while to fall, too
    // Loudness that stays is noise after a while.
    for (int i = 0; i < 6000; ++i) detector.IsActive(loud);
    EXPECT_FALSE(detector.IsActive(loud));
}

TEST(RealFft, MatchesTheDefinition) {
    std::array<float, 256> samples;
    std::mt19937 random(5);
    std::normal_distribution<float> noise(0, 1);
    for (float& sample : samples) sample = noise(random);
    std::array<std::complex<float>, 128> bins;
    RealFft256(samples, bins);
    for (size_t k = 0; k <= 128; ++k) {
        std::complex<double> sum;
        for (size_t j = 0; j < 256; ++j)
            sum += double(samples[j]) * std::polar(1.0, -2 * M_PI * double(k * j % 256) / 256);
        // For real input, bins 0 and 128 have no imaginary part, so both share bins[0]: the first
        // as its real part, the last as its imaginary part.
        if (k == 0)
            EXPECT_NEAR(bins[0].real(), sum.real(), 1e-3);
        else if (k == 128)
            EXPECT_NEAR(bins[0].imag(), sum.real(), 1e-3);
        else
            EXPECT_LT(std::abs(std::complex<double>(bins[k]) - sum), 1e-3) << k;
    }
}

}  // namespace
