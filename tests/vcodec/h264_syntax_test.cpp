/*
 * Checks what the syntax layer writes: sequence sets, Exp-Golomb codes, escaped units and slice
 * group maps. A bitstream is opened on a buffer, filled and flushed before its bytes are read.
 * Output that doesn't fit has to be reported and must not run past the buffer.
 */
#include <gtest/gtest.h>

#include "vcodec/h264/search/mv_prediction.h"
#include "vcodec/h264/syntax/nal.h"
#include "vcodec/h264/syntax/parameter_sets.h"

namespace {

using tBytes = std::vector<uint8_t>;

tBytes SequenceSet(int width, int height, int fps, int kbps, int buffer) {
    h264e_params params;
    params.width = width;
    params.height = height;
    params.fps_num = fps;
    params.bitrate_kbps = kbps;
    params.rc_buffer_size = buffer;
    h264e_sps sps = h264e_init_sps(params);
    // Set by hand, as the expected second byte carries this flag's bit, 0x40.
    sps.constraint_set1_flag = true;
    uint8_t out[64];
    h264e_bitstream bs;
    bs.Open(out);
    h264e_write_sps(bs, sps);
    bs.Flush();
    return {out, out + bs.BytePosition()};
}

}  // namespace

TEST(H264Syntax, ChoosesTheLowestLevelThatFits) {
    // start holds the profile, the constraint flags and ten times the level. 352x288 at 25
    // pictures is 396 * 25 = 9900 macroblocks a second, too many for level 1.2 but not for 1.3; a
    // buffer of 3000000 bits pushes it on to 2.1. A rate beyond the levels ends at 5.1.
    const struct {
        int width, height, fps, kbps, buffer;
        tBytes start;
    } cases[] = {
        {176, 144, 15, 64, 100000, {0x42, 0xE0, 10}},
        {176, 144, 15, 128, 256000, {0x42, 0xF0, 11}},  // 1b
        {176, 144, 15, 150, 256000, {0x42, 0xE0, 11}},
        {352, 288, 25, 300, 614000, {0x42, 0xE0, 13}},
        {352, 288, 25, 300, 3000000, {0x42, 0xE0, 21}},
        {352, 288, 25, 2000000, 2000000000, {0x42, 0xE0, 51}},
    };
    for (const auto& c : cases) {
        tBytes sps = SequenceSet(c.width, c.height, c.fps, c.kbps, c.buffer);
        sps.resize(3);
        EXPECT_EQ(sps, c.start) << c.width << " " << c.kbps;
    }
}

TEST(H264Syntax, WritesExpGolombCodesOfAnyLength) {
    const struct {
        uint32_t value, bits;
    } cases[] = {{0, 1}, {3, 5}, {254, 15}, {255, 17}, {65534, 31}, {65535, 33}, {0xFFFFFFFF, 65}};
    for (const auto& [value, bits] : cases) {
        uint8_t out[16];
        h264e_bitstream bs;
        bs.Open(out);
        h264e_put_ue(bs, value);
        // Read before the padding below. The length is 2 * floor(log2(value + 1)) + 1, so 254
        // takes 15 bits and 255 takes 17.
        EXPECT_EQ(bs.BitsWritten(), bits);
        // Seven zeros fill up the last byte of the code, as in 65 + 7 = 72 bits.
        bs.Put(7, 0);
        bs.Flush();
        const uint32_t zeros = bits / 2;
        // The first 1 comes after bits / 2 zeros. For 3, coded as 00100, out[0] >> 5 is 1, which
        // also proves the zeros before it in that byte.
        EXPECT_EQ(out[zeros / 8] >> (7 - zeros % 8), 1) << value;
    }
}

TEST(H264Syntax, AWriterStopsAtTheEndOfItsShare) {
    uint8_t out[9] = {};
    h264e_bitstream bs;
    // The writer gets 8 of the 9 bytes; the ninth shows whether 3100 bits stay within 64.
    bs.Open({out, 8});
    for (int i = 0; i < 100; ++i) bs.Put(31, 0x7FFFFFFF);
    bs.Flush();
    EXPECT_TRUE(bs.Overflowed());
    EXPECT_EQ(out[8], 0);
}

TEST(H264Syntax, EscapesWhatLooksLikeAStartCode) {
    // A 3 goes in between two zeros and a byte of 3 or less, and the zeros are counted anew after
    // it. The last case therefore gets three of them, while a 4 or the end of the payload needs
    // none.
    const struct {
        tBytes payload, written;
    } cases[] = {
        {{0, 0, 0}, {0x65, 0, 0, 3, 0}},
        {{0, 0, 4}, {0x65, 0, 0, 4}},
        {{1, 0, 0}, {0x65, 1, 0, 0}},
        {{0, 0, 1, 0, 0, 0, 0, 3}, {0x65, 0, 0, 3, 1, 0, 0, 3, 0, 0, 3, 3}},
    };
    for (const auto& [payload, written] : cases) {
        const h264e_nal nal{3, h264e_nal_type::IdrSlice, payload};
        // Tries sizes from nothing to more than enough: a unit that doesn't fit in full gives 0.
        for (size_t room = 0; room <= 20; ++room) {
            tBytes out(room);
            const size_t size = h264e_write_nal(out, false, nal);
            ASSERT_EQ(size, room < written.size() ? 0 : written.size());
            if (size == 0) continue;
            out.resize(size);
            EXPECT_EQ(out, written);
        }
    }
}

// The order of the slice groups within a picture, for the maps that no stream of ours uses yet.
TEST(H264Syntax, BuildsTheMapsOfTheStandard) {
    const auto map = [](int width, int height, int groups, h264e_map_type type) {
        h264e_params params;
        params.width = 16 * width;
        params.height = 16 * height;
        params.slice_groups = groups;
        params.slice_group_map_type = type;
        // The interleaved map deals out runs of 2, 1 and 3 macroblocks and then starts again with
        // group 0: 00 1 222 00.
        params.run_length = {2, 1, 3};
        EXPECT_TRUE(params.IsValid());
        std::vector<uint16_t> groups_of(size_t(width) * size_t(height));
        h264e_init_pps(params, h264e_init_sps(params), groups_of);
        std::string text;
        for (const uint16_t group : groups_of) text += char('0' + group);
        return text;
    };
    EXPECT_EQ(map(4, 2, 2, h264e_map_type::Dispersed), "01011010");
    EXPECT_EQ(map(4, 2, 3, h264e_map_type::Interleaved), "00122200");
    // Where the rectangles overlap the lower group wins, and what lies outside them goes to the
    // last group, 2.
    EXPECT_EQ(map(7, 5, 3, h264e_map_type::Foreground),
              "2222222"
              "2111112"
              "2100012"
              "2111112"
              "2222222");
}
