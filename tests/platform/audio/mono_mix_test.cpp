/*
 * Checks that mixing down to one channel keeps a tone's level, whichever channels carry it, and
 * leaves equal channels exact. Gain passes 1000 blocks through one MonoMix, so what the mixer has
 * adapted to must last through the pauses.
 */
#include "platform/audio/mono_mix.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

// What becomes of a tone's amplitude from its beginning on, also after pauses in which all channels
// hear only noise.
double Gain(const std::vector<double>& gains) {
    constexpr uint32_t kBlock = 441;
    MonoMix mix{uint32_t(gains.size())};
    double first = 0;
    std::vector<int16_t> in(kBlock * gains.size()), out(kBlock);
    uint32_t at = 0, random = 1;
    for (int block = 0; block < 1000; ++block) {
        const bool speaks = block / 100 % 2 == 0;
        double sum = 0;
        for (uint32_t i = 0; i < kBlock; ++i, ++at) {
            // A period is 44.1 samples, so a block holds exactly 10 and its energy doesn't depend
            // on where it starts.
            const double tone = speaks ? 8000 * std::sin(2 * std::numbers::pi * at / 44.1) : 0;
            for (size_t c = 0; c < gains.size(); ++c) {
                random = random * 1664525 + 1013904223;
                // The top four bits are 0 to 15, which makes noise from -8 to 7.
                in[i * gains.size() + c] = int16_t(tone * gains[c] + int32_t(random >> 28) - 8);
            }
        }
        mix.Mix(in.data(), out);
        for (const int16_t sample : out) sum += double(sample) * sample;
        // A sine's mean square is half its amplitude squared, hence the factor 2.
        const double level = std::sqrt(2 * sum / kBlock) / 8000;
        if (block == 5) first = level;
        if (speaks && block > 5) {
            EXPECT_NEAR(level, first, 0.01) << "at " << block;
        }
    }
    return first;
}

TEST(MonoMix, KeepsTheLevelWhateverTheChannelsHear) {
    EXPECT_NEAR(Gain({1}), 1, 0.01);
    EXPECT_NEAR(Gain({1, 1}), 1, 0.01);
    EXPECT_NEAR(Gain({1, 0.5}), 0.75, 0.01) << "the mean";
    EXPECT_NEAR(Gain({0, 1}), 1, 0.01) << "one is deaf";
    EXPECT_NEAR(Gain({1, -1}), 1, 0.01) << "one is inverted";
    EXPECT_NEAR(Gain({0, 0, 1, 0, 0, 1, 0, 0}), 1, 0.01);
}

TEST(MonoMix, LeavesEqualChannelsExactAndNeverClips) {
    MonoMix mix(2);
    std::vector<int16_t> in, out(65536);
    // Every 16-bit value once, in both channels, including both ends of the range.
    for (int i = -32768; i < 32768; ++i) in.insert(in.end(), 2, int16_t(i));
    mix.Mix(in.data(), out);
    for (size_t i = 0; i < out.size(); ++i) ASSERT_EQ(out[i], in[2 * i]);
}

}  // namespace
