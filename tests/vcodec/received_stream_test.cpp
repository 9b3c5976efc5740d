/*
 * Feeds parameter sets and slices built bit by bit to the receiving side and checks that excessive
 * ones are refused or dropped. Unit packs fields into a NAL unit; tReceivedParameterSets gets
 * units on their own, while tPictureAssembler gets a sequence, a picture parameter set and then a
 * flood of slices for one picture.
 */
#include <gtest/gtest.h>

#include "vcodec/decoder/picture_assembler.h"
#include "vcodec/h264/syntax/bitstream.h"
#include "vcodec/h264/syntax/nal.h"

namespace {

// A unit of fields, each with its bits; without any it is a number of variable length.
struct tField {
    uint32_t value, bits = 0;
};

std::vector<uint8_t> Unit(uint8_t header, std::initializer_list<tField> fields) {
    // The fields of one unit have to fit into these 64 bytes.
    std::array<uint8_t, 64> buffer;
    h264e_bitstream bits;
    bits.Open(buffer);
    for (const auto& [value, count] : fields) {
        if (count > 0) {
            bits.Put(count, value);
        } else {
            h264e_put_ue(bits, value);
        }
    }
    h264e_put_trailing_bits(bits);
    // Must come before BytePosition is read, so that the last bits are in the buffer and counted.
    bits.Flush();
    std::vector<uint8_t> unit(200);
    const h264e_nal nal{
        uint8_t(header >> 5), h264e_nal_type(header & 0x1F), {bits.Data(), bits.BytePosition()}};
    unit.resize(h264e_write_nal(unit, true, nal));
    return unit;
}

}  // namespace

TEST(ReceivedStream, HostileSendersTakeLittleMemoryAndTime) {
    tReceivedParameterSets sets;
    std::vector<uint8_t> large(100'000, 0x55);
    large[0] = 0x68;
    // The two leading 1 bits are Exp-Golomb zeros, so both ids read as 0.
    large[1] = 0xC8;
    EXPECT_TRUE(sets.Take(large).empty());
    EXPECT_TRUE(sets.All().empty());

    tPictureAssembler assembler;
    const auto sequence = [](uint32_t side) {
        const tField last{side - 1};
        return Unit(
            0x67, {{66, 8}, {0, 16}, {0}, {0}, {0}, {0}, {1}, {0, 1}, last, last, {1, 1}, {0, 3}});
    };
    // FFmpeg would tell of such a size on the client's terminal.
    const auto too_large = sequence(193);
    EXPECT_TRUE(sets.Take(std::span(too_large).subspan(4)).empty());
    const auto sps = sequence(192);
    const auto pps = Unit(0x68, {{0}, {0}, {0, 2}, {0}, {0}, {0}, {0, 8}});
    assembler.Append(sps, false);
    assembler.Append(pps, false);
    // Each slice belongs before all others.
    for (uint32_t first = 36'000; first > 0; --first) {
        // The numbers stay below 192 * 192 = 36,864, the macroblocks of the picture. The four-bit
        // fields have the width that the zeros in sequence announce.
        assembler.Append(Unit(0x65, {{first}, {7}, {0}, {0, 4}, {0}, {0, 4}, {1, 8}}), false);
    }
    assembler.Append({}, true);
    EXPECT_TRUE(assembler.HasSlices());
    // A slice takes at least 5 bytes, so 36,000 of them would need 180,000 if all were kept.
    EXPECT_LT(assembler.Picture().size(), 100'000u);
}
