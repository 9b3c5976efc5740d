/*
 * Feeds a synthetic voice block by block to the concealer, which works in place: a received block
 * goes through AddGoodBlock, a lost one through ConcealBlock, and the output is left in the same
 * memory. The output runs kDelay samples behind the input, so the tests compare out[i] with
 * voice[i - kDelay]. The concealer keeps history between calls, so the blocks have to go in by
 * order of time. Play holds that loop for the parameterised tests, and the edge test drives a
 * concealer of its own.
 */
#include "dsp/pitch_concealer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

namespace {

// A voice of one pitch: some harmonics.
std::vector<int16_t> Voice(size_t period, size_t count) {
    std::vector<int16_t> samples(count);
    for (size_t i = 0; i < count; ++i) {
        const double angle = 2 * std::numbers::pi * double(i) / double(period);
        samples[i] = int16_t(6000 * std::sin(angle) + 3000 * std::sin(2 * angle + 1) +
                             2000 * std::cos(5 * angle));
    }
    return samples;
}

struct Case {
    bool wide;
    size_t blockLength, period;
};

class PitchConcealer : public testing::TestWithParam<Case> {
protected:
    // Plays `good` blocks of `voice`, loses `lost`, and plays the rest.
    std::vector<int16_t> Play(std::vector<int16_t> voice, size_t good, size_t lost) {
        tPitchConcealer concealer;
        concealer.Init(GetParam().blockLength, GetParam().wide);
        const size_t n = concealer.BlockLength();
        for (size_t block = 0; (block + 1) * n <= voice.size(); ++block) {
            const auto samples = std::span(voice).subspan(block * n, n);
            if (block >= good && block < good + lost)
                concealer.ConcealBlock(samples);
            else
                concealer.AddGoodBlock(samples);
        }
        return voice;
    }
    // Has to agree with BlockLength() of the concealer, since the voices are 40 of these long and
    // the tests find the lost blocks by it. Without wide the length is halved: {false, 160} gives
    // blocks of 80 samples.
    size_t Block() const {
        return GetParam().wide ? GetParam().blockLength : GetParam().blockLength / 2;
    }
};

TEST_P(PitchConcealer, DelaysGoodSpeechAndChangesNothingElse) {
    const auto voice = Voice(GetParam().period, 40 * Block());
    const auto out = Play(voice, 40, 0);
    for (size_t i = tPitchConcealer::kDelay; i < out.size(); ++i)
        ASSERT_EQ(out[i], voice[i - tPitchConcealer::kDelay]) << i;
}

TEST_P(PitchConcealer, OneLostBlockOfASteadyVoiceIsHardlyHeard) {
    const auto voice = Voice(GetParam().period, 40 * Block());
    const auto out = Play(voice, 20, 1);
    for (size_t i = tPitchConcealer::kDelay; i < out.size(); ++i)
        ASSERT_NEAR(out[i], voice[i - tPitchConcealer::kDelay], 400) << i;
}

TEST_P(PitchConcealer, FadesALongLossToSilenceAndTheVoiceBackIn) {
    const size_t n = Block();
    const auto out = Play(Voice(GetParam().period, 40 * n), 20, 10);
    const auto peak = [&](size_t block) {
        int value = 0;
        for (size_t i = 0; i < n; ++i) value = std::max(value, std::abs(int{out[block * n + i]}));
        return value;
    };
    EXPECT_GT(peak(21), peak(24));
    EXPECT_GT(peak(24), 0);
    EXPECT_EQ(peak(27), 0);
    EXPECT_EQ(peak(29), 0);
    EXPECT_GT(peak(33), 5000);
    // The first block is left out because the voice itself sets in with a jump, at 3000 * sin(1) +
    // 2000 = 4524.
    for (size_t i = n; i < out.size(); ++i)  // no clicks anywhere
        ASSERT_LT(std::abs(out[i] - out[i - 1]), 4000) << i;
}

// No period divides its block (160 by 150, 480 by 201, 80 by 57, 160 by 110), so a repeat out of
// step with the voice can't match by luck.
INSTANTIATE_TEST_SUITE_P(Rates, PitchConcealer,
                         testing::Values(Case{true, 160, 150}, Case{true, 480, 201},
                                         Case{false, 160, 57}, Case{false, 320, 110}));

TEST(PitchConcealerEdges, FindsAWholePeriodOfAPureToneAndSurvivesSilence) {
    tPitchConcealer concealer;
    concealer.Init(160, true);
    std::vector<int16_t> block(160);
    // Nothing has been heard yet, so there is no period to repeat.
    concealer.ConcealBlock(block);
    EXPECT_EQ(block, std::vector<int16_t>(160));

    // 100 Hz: half a period fits the search as well, upside down.
    std::vector<int16_t> tone(160 * 10);
    for (size_t i = 0; i < tone.size(); ++i)
        tone[i] = int16_t(8000 * std::sin(2 * std::numbers::pi * i / 160));
    // The calls overwrite tone, so the comparison needs a copy.
    const auto played = tone;
    for (size_t at = 0; at < 1440; at += 160)
        concealer.AddGoodBlock(std::span(tone).subspan(at, 160));
    concealer.ConcealBlock(std::span(tone).subspan(1440, 160));
    // The tone moves by up to 8000 * 2 * pi / 160 = 314 from one sample to the next, so within 100
    // the phase has to be right too. A repeat after 80 samples would have the opposite sign.
    for (size_t i = 1440; i < 1600; ++i) ASSERT_NEAR(tone[i], played[i - 60], 100) << i;
}

}  // namespace
