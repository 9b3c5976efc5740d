/*
 * Compresses pictures made in memory to JPEG and converts them back into I420 and RGB24 images,
 * then compares the samples with known values. Flat colours survive the compression, so the
 * results can be worked out by hand; a patterned picture serves where the compressed data has to
 * be long enough to be cut. The converters get the JPEG bytes together with the expected width and
 * height, and report failure through their result.
 */
#include "image/mjpg_converters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "image/jpeg.h"
#include "image/pictures.h"

namespace {

// Flat, so that compression keeps it.
std::vector<uint8_t> FlatJpeg(uint32_t format, uint32_t width, int y, int u, int v,
                              uint32_t height = 16) {
    const auto image = AllocImage(format, width, height);
    const int samples[] = {y, u, v};
    for (uint32_t plane = 0; plane < 3; ++plane) {
        // Fills whole strides, so what lies beside the picture has the same colour and can't tint
        // the blocks at its edge.
        std::fill_n(image.plane[plane],
                    image.stride[plane] * GetPlaneRows(format, plane, image.height),
                    uint8_t(samples[plane]));
    }
    return Jpeg(image);
}

}  // namespace

TEST(MjpgConverters, BringFullRangeIntoStudioRange) {
    for (const uint32_t format : {kI420, kYuv422P, kYuv444P}) {
        const auto yuv = AllocImage(kI420, 16, 16), rgb = AllocImage(kRgb24, 16, 16);
        // Full-range white has a luma of 255. In studio range that is 16 + 255 * 219 / 255 = 235,
        // while neutral chroma stays 128.
        const auto white = FlatJpeg(format, 16, 255, 128, 128);
        ASSERT_TRUE(ConvertMJPGToI420(JpegView(white, 16, 16), yuv));
        EXPECT_EQ(Plane(yuv), tBytes(256, 235));
        EXPECT_EQ(Plane(yuv, 1), tBytes(64, 128));
        ASSERT_TRUE(ConvertMJPGToRGB24(JpegView(white, 16, 16), rgb));
        EXPECT_EQ(Plane(rgb), tBytes(768, 255));

        // Pure red in full range. Luma becomes 16 + 76 * 219 / 255 = 81, the last plane 128 + 127
        // * 224 / 255 = 240. Bytes 30 to 32 of the RGB picture are pixel 10, in the order blue,
        // green, red.
        const auto red = FlatJpeg(format, 16, 76, 84, 255);
        ASSERT_TRUE(ConvertMJPGToI420(JpegView(red, 16, 16), yuv));
        EXPECT_NEAR(Plane(yuv)[40], 81, 1);
        EXPECT_NEAR(Plane(yuv, 1)[40], 90, 1);
        EXPECT_NEAR(Plane(yuv, 2)[40], 240, 1);
        ASSERT_TRUE(ConvertMJPGToRGB24(JpegView(red, 16, 16), rgb));
        EXPECT_NEAR(Plane(rgb)[30], 0, 2);
        EXPECT_NEAR(Plane(rgb)[31], 0, 2);
        EXPECT_NEAR(Plane(rgb)[32], 254, 2);
    }
}

TEST(MjpgConverters, TakeAnySize) {
    for (const uint32_t format : {kI420, kYuv422P, kYuv444P}) {
        // Neither size is a multiple of the 16 or 8 samples of a JPEG block: 1366 is 85 * 16 + 6.
        // With 35 x 17 the chroma planes round up, so their last sample is column 17 of row 8.
        for (const auto& [width, height] : {std::pair(1366, 18), std::pair(35, 17)}) {
            const auto jpeg = FlatJpeg(format, width, 255, 128, 128, height);
            const auto yuv = AllocImage(kI420, width, height);
            const auto rgb = AllocImage(kRgb24, width, height);
            ASSERT_TRUE(ConvertMJPGToI420(JpegView(jpeg, width, height), yuv));
            ASSERT_TRUE(ConvertMJPGToRGB24(JpegView(jpeg, width, height), rgb));
            for (const uint32_t row : {0, height - 1}) {
                EXPECT_EQ(yuv.plane[0][row * yuv.stride[0] + width - 1], 235);
                EXPECT_EQ(yuv.plane[2][row / 2 * yuv.stride[2] + (width - 1) / 2], 128);
                EXPECT_EQ(rgb.plane[0][row * rgb.stride[0] + width * 3 - 1], 255);
            }
        }
    }
}

// Many cameras leave the usual Huffman tables out, and fill their buffers up.
TEST(MjpgConverters, ReadWhatCamerasSend) {
    auto jpeg = FlatJpeg(kYuv422P, 16, 255, 128, 128);
    const uint8_t marker[] = {0xFF, 0xC4};
    const auto findTable = [&] {
        return std::search(jpeg.begin(), jpeg.end(), marker, marker + 2);
    };
    ASSERT_NE(findTable(), jpeg.end());
    // The two bytes behind the marker are the segment's length, high byte first, which counts
    // itself but not the marker. Erasing invalidates the iterators, so the search starts again
    // each time.
    for (auto table = findTable(); table != jpeg.end(); table = findTable())
        jpeg.erase(table, table + 2 + table[2] * 256 + table[3]);
    jpeg.insert(jpeg.end(), 500, 0);
    const auto yuv = AllocImage(kI420, 16, 16);
    ASSERT_TRUE(ConvertMJPGToI420(JpegView(jpeg, 16, 16), yuv));
    EXPECT_EQ(Plane(yuv), tBytes(256, 235));
}

TEST(MjpgConverters, RefuseWhatIsDamagedOrOfAnotherKind) {
    auto image = AllocImage(kI420, 64, 64);
    // Writes through all planes as one run of bytes.
    for (uint32_t i = 0; i < GetImageBufferSize(kI420, 64, 64); ++i)
        image.plane[0][i] = uint8_t(i * i / 7);
    const auto whole = Jpeg(image);
    const auto out = AllocImage(kI420, 64, 64);
    ASSERT_TRUE(ConvertMJPGToI420(JpegView(whole, 64, 64), out));

    // The cuts range from a stream that lacks its last tenth to a single byte.
    for (const size_t size : {whole.size() / 2, whole.size() * 9 / 10, size_t{300}, size_t{1}}) {
        const std::vector<uint8_t> cut(whole.begin(), whole.begin() + ptrdiff_t(size));
        EXPECT_FALSE(ConvertMJPGToI420(JpegView(cut, 64, 64), out)) << size;
    }
    const std::vector<uint8_t> noise(5000, 0x5A);
    EXPECT_FALSE(ConvertMJPGToI420(JpegView(noise, 64, 64), out));
    // The JPEG is whole here; only the target's height differs from it.
    EXPECT_FALSE(ConvertMJPGToI420(JpegView(whole, 64, 64), AllocImage(kI420, 64, 48)));

    // None of them leaves a trace.
    EXPECT_TRUE(ConvertMJPGToI420(JpegView(whole, 64, 64), out));
}
