/*
 * Checks the conversion between 16-bit and float samples at lengths around the groups of eight
 * that share one rounding, with a sentinel of 77 behind each output to catch a write too far.
 */
#include "dsp/sample_convert.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

namespace {

TEST(SampleConvert, ConvertsEverySampleAndNoMore) {
    for (const size_t count : {0, 1, 3, 7, 8, 9, 441}) {
        SCOPED_TRACE(count);
        std::vector<int16_t> samples(count), back(count + 1, 77);
        // Wraps, to cover both signs: i = 5 gives 39595 - 65536 = -25941.
        for (size_t i = 0; i < count; ++i) samples[i] = int16_t(i * 7919);
        std::vector<float> floats(count + 1, 77.0f);
        SampleConvertInt16ToFloat(samples, floats);
        EXPECT_EQ(floats[count], 77.0f);
        SampleConvertFloatToInt16(std::span(floats).first(count), back);
        EXPECT_EQ(back[count], 77);
        for (size_t i = 0; i < count; ++i) ASSERT_NEAR(back[i], samples[i], 1) << i;
    }
}

TEST(SampleConvert, ClipsTheSameInGroupsAndTail) {
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // Nine equal samples make one group of eight and a tail of one. 0.5 * 32767 is 16383.5, which
    // the group rounds to 16384 and the tail cuts to 16383.
    struct {
        float in;
        int16_t group, tail;
    } const cases[] = {{1.0f, 32767, 32767},     {1e30f, 32767, 32767}, {-1.0f, -32767, -32767},
                       {-1e30f, -32767, -32767}, {0.5f, 16384, 16383},  {-0.5f, -16384, -16383},
                       {nan, 32767, 32767}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.in);
        const std::vector<float> in(9, c.in);
        std::vector<int16_t> out(9);
        SampleConvertFloatToInt16(in, out);
        EXPECT_EQ(out[0], c.group);
        EXPECT_EQ(out[7], c.group);
        EXPECT_EQ(out[8], c.tail);
    }
}

}  // namespace
