/*
 * Checks the arithmetic under the mixer: the vector kernels against their plain forms, the bounds
 * of the soft limit, and the gain ramp sample by sample. Samples are floats with full scale at 1,
 * and the kernels work on whole blocks, while the ramp also carries its gain from one block to the
 * next.
 */
#include "audio/extio/mix_kernels.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "audio/extio/gain_ramp.h"

// The vector forms at every length and alignment, against the plain ones.
TEST(MixKernels, BothFormsAgree) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> sample(-1.5f, 1.5f);
    for (size_t length = 1; length < 70; ++length) {
        std::vector<float> buffer(length + 1);
        for (float& x : buffer) x = sample(random);
        // An odd length starts one float into the buffer, hence its extra element, so that aligned
        // and unaligned input both occur.
        const auto in = std::span<const float>(buffer).subspan(length % 2, length);
        std::vector<float> fast(length, 0.25f);
        std::vector<float> plain(length, 0.25f);
        // The comparison is exact, without a tolerance. Both forms go on from their own last
        // result, so comparing after each kernel shows which one departs first.
        const auto expectEqual = [&](const char* what) {
            EXPECT_EQ(fast, plain) << what << " of " << length;
        };

        AddKernel(in, fast);
        AddPlain(in, plain);
        expectEqual("sum");
        SoftLimitKernel(fast);
        SoftLimitPlain(plain);
        expectEqual("limit");
        ScaleKernel(0.3f, in, fast);
        ScalePlain(0.3f, in, plain);
        expectEqual("scale");
        GainRampKernel(0.2f, 0.9f, in, fast);
        GainRampPlain(0.2f, 0.9f, in, plain);
        expectEqual("ramp");
    }
}

TEST(MixKernels, TheLimitSparesWhatIsSmallAndStopsWhatIsLarge) {
    std::vector<float> x = {0.01f, -0.01f, 2.0f, -2.0f, 1000.0f};
    SoftLimitKernel(x);
    EXPECT_NEAR(x[0], 0.01f, 1e-6);
    EXPECT_NEAR(x[1], -0.01f, 1e-6);
    // The ceiling is 32000 of 32767, about 0.977. The 2.0 has to stay below it, but 1000 may land
    // right on it once rounded.
    EXPECT_LT(x[2], 32000.0f / 32767);
    EXPECT_EQ(x[3], -x[2]);
    EXPECT_LE(x[4], 32000.0f / 32767);
}

// With four samples a block, each moves the gain by a quarter of the change: from 1 to 0.5 it runs
// 1, 0.875, 0.75, 0.625. The first sample still has the old gain, and the new one is reached at
// the start of the next block.
TEST(GainRamp, MuteAndGainFadeOverOneBlock) {
    tGainRamp ramp(true);
    const auto process = [&] {
        std::vector<float> block(4, 1.0f);
        ramp.Process(block);
        return block;
    };
    using Block = std::vector<float>;
    EXPECT_EQ(process(), (Block{0, 0.25f, 0.5f, 0.75f}));
    EXPECT_EQ(process(), (Block{1, 1, 1, 1}));
    ramp.SetGain(0.5f);
    EXPECT_EQ(process(), (Block{1, 0.875f, 0.75f, 0.625f}));
    EXPECT_EQ(process(), (Block{0.5f, 0.5f, 0.5f, 0.5f}));
    ramp.SetMute(true);
    EXPECT_EQ(process(), (Block{0.5f, 0.375f, 0.25f, 0.125f}));
    // A gain set while muted isn't heard, but it is kept: unmuting then rises to 1 and not to the
    // 0.5 from before.
    ramp.SetGain(1.0f);
    EXPECT_EQ(process(), (Block{0, 0, 0, 0}));
    ramp.SetMute(false);
    EXPECT_EQ(process(), (Block{0, 0.25f, 0.5f, 0.75f}));
    EXPECT_EQ(process(), (Block{1, 1, 1, 1}));

    // Built with false, the ramp has no fade on its first block, so a mute set beforehand holds
    // from the first sample.
    ramp = tGainRamp(false);
    ramp.SetMute(true);
    EXPECT_EQ(process(), (Block{0, 0, 0, 0}));
}
