// What the wizard measures, without a device.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <numbers>

#include "audio/wizard/wizard_analyzer.h"

namespace {

using Samples = std::vector<int16_t>;
constexpr size_t kStep = 160;

// A speaker that distorts when it is loud, a microphone that clips, and the way between them.
struct Room {
    size_t playedDelay = 0;  // until the far end is known as a reference
    size_t echoDelay = 0;    // from there to the microphone

    // One round of 160 samples: the tuner's sound goes through the delays and comes back as
    // reference and recording. The microphone gain is never applied, so raising it costs nothing
    // here and the tuner is expected to end at 65535.
    void Step(tGainTuner& tuner) {
        Samples played(kStep), reference(kStep), heard(kStep);
        tuner.Generate(played);
        // The gain acts by its cube: 45874 of 65535 is 0.7, which gives a volume of 0.343, and
        // samples up to about 29150 then stay below the limit of 10000.
        const double volume = std::pow(tuner.GetSpeakerGain() / 65535.0, 3);
        for (size_t i = 0; i < kStep; ++i) {
            reference[i] = Delay(known_, played[i], playedDelay);
            heard[i] = Delay(echo_, int16_t(std::clamp(reference[i] * volume, -10000.0, 10000.0)),
                             echoDelay);
        }
        tuner.Listen(reference, heard);
        samples += kStep;
    }
    // A queue that holds back `length` samples. With 1600, the first 1600 calls return silence and
    // the next one returns the first sample; with 0, each sample comes straight back.
    static int16_t Delay(std::deque<int16_t>& line, int16_t in, size_t length) {
        line.push_back(in);
        if (line.size() <= length) return 0;
        const int16_t out = line.front();
        line.pop_front();
        return out;
    }

    size_t samples = 0;
    std::deque<int16_t> known_{}, echo_{};
};

}  // namespace

TEST(Wizard, PlaysSilenceThenOneToneThenTwo) {
    tGainTuner tuner;
    Samples played(38400);
    tuner.Generate(played);
    // Counter 1 is the first sample after the silence, at index 3200, and 35200 is the last of the
    // buffer, at 38399.
    const auto at = [&](int counter) { return played[size_t(counter + 3199)]; };
    EXPECT_TRUE(std::all_of(played.begin(), played.begin() + 3200, [](int x) { return x == 0; }));
    EXPECT_EQ(at(1), 2714);
    EXPECT_EQ(at(2), 5224);
    EXPECT_EQ(at(3201), 12113);
    EXPECT_NE(at(35200), 0);
}

TEST(Wizard, MeasuresDistortionInDecibels) {
    tThdMeter meter(700, 1111, 16000, 6);
    Samples block(meter.BlockLength());
    // A whole number of periods in 800 samples. At 16000 Hz a bin is 20 Hz wide, so 700 Hz is bin
    // 35, 1111 Hz falls to bin 55, and bin 70 is the second harmonic of the first tone.
    const auto tone = [](size_t i, int bin, double level) {
        return level * std::sin(2 * std::numbers::pi * bin * double(i) / 800);
    };
    for (size_t i = 0; i < block.size(); ++i) {
        block[i] =
            int16_t(std::lround(tone(i, 35, 10000) + tone(i, 55, 10000) + tone(i, 70, 1000)));
    }
    meter.AddBlock(block);
    // 1000² / (2 · 10000²) is 0.005 of the power, or -23.010 dB.
    EXPECT_NEAR(meter.GetDistortion(), -23.010, 0.01);
}

TEST(Wizard, FindsTheLoudestGainsThatDontClip) {
    const Room rooms[] = {{}, {1600, 0}, {6400, 0}, {4800, 1600}};
    for (Room room : rooms) {
        tGainTuner tuner;
        while (!tuner.IsDone() && room.samples < 400'000) room.Step(tuner);
        EXPECT_EQ(tuner.GetMicGain(), 65535) << room.playedDelay;
        EXPECT_EQ(tuner.GetSpeakerGain(), 45874) << room.playedDelay;
        if (room.playedDelay) continue;
        EXPECT_EQ(room.samples, 192000u);
        EXPECT_NEAR(tuner.GetBestFigure(), 17.07, 0.01);
    }
}

TEST(Wizard, MeasuresTheWayFromSpeakerToMicrophone) {
    // The expected band follows level times scale: 0.5 · 1.0 gives 508, and 2 · 0.35 = 0.7 gives
    // 1.4 times that, 711. A silent microphone falls outside this and yields 1023.
    const struct {
        double level;  // of the microphone against the reference
        double scale;
        int band;
    } cases[] = {{0.5, 1.0, 508}, {2, 0.35, 711}, {0, 1.0, 1023}};
    for (const auto& c : cases) {
        tRecordAnalyzer analyzer;
        Samples played(kStep), heard(kStep);
        uint32_t progress = 0;
        while (!analyzer.IsDone()) {
            analyzer.Generate(played);
            // Leaves an even value of at most 16384 either way, so that half of it is exact and
            // twice it still fits 16 bits.
            for (int16_t& sample : played) sample = int16_t(sample / 4 * 2);
            std::ranges::transform(played, heard.begin(),
                                   [&](int16_t x) { return int16_t(x * c.level); });
            analyzer.Listen(played, heard);
            EXPECT_GE(analyzer.GetProgress(), progress);
            progress = analyzer.GetProgress();
        }
        EXPECT_EQ(progress, 100u);
        EXPECT_NEAR(analyzer.GetNearScale(), c.scale, 0.001) << c.level;
        for (const int16_t band : analyzer.GetBands()) EXPECT_NEAR(band, c.band, 1) << c.level;
        EXPECT_EQ(analyzer.GetBandwidthIndex(), 0u);
    }
}

TEST(Wizard, TestSignalHasSomethingInEveryBand) {
    tRecordAnalyzer analyzer;
    Samples signal(160'000);
    analyzer.Generate(signal);
    double power = 0;
    int peak = 0;
    for (const int16_t x : signal) power += double(x) * x, peak = std::max<int>(peak, std::abs(x));
    EXPECT_NEAR(std::sqrt(power / double(signal.size())), 4300, 100);
    EXPECT_NEAR(peak, 25000, 1500);
    const tSingleBins transform(128);
    std::array<double, 65> levels{};
    // Sums 1250 blocks for each of the 65 bins from zero to half the sample rate.
    for (size_t at = 0; at + 128 <= signal.size(); at += 128) {
        const std::vector<double> block(signal.begin() + long(at), signal.begin() + long(at) + 128);
        for (size_t k = 0; k < levels.size(); ++k) levels[k] += std::abs(transform.Get(block, k));
    }
    EXPECT_GT(*std::ranges::min_element(levels), *std::ranges::max_element(levels) / 30);
}
