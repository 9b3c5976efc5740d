/*
 * Turns a picture of one pixel format into another of the same size. FindColorConverter picks a
 * function for the pair of formats, and that function checks both pictures before it writes. Work
 * goes by single rows, or by pairs where two rows share the chroma of I420, with most of the
 * arithmetic left to the row kernels. RGB formats without a path of their own are unpacked piece
 * by piece into B, G, R on the stack and packed again. YV12 is read as I420 with its chroma planes
 * exchanged. The functions keep no state between calls.
 */
#include "image/colour_converters.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "image/mjpg_converters.h"
#include "image/rgb_rows.h"
#include "image/row_kernels.h"

namespace {

// Other formats pass through rows of bytes B, G, R, this many pixels at a time.
constexpr uint32_t kPiece = 256;
using tBgrPiece = std::array<uint8_t, kPiece * 3>;

// Pixels 0 to 3 lie at these places, which leaves byte 0 for U and byte 3 for V.
constexpr uint32_t kUyyvyyLuma[] = {1, 2, 4, 5};  // in a group of six bytes

// Formats aren't compared, so a converter relies on having been chosen for the formats it gets.
bool CanConvert(const tPictureView& source, const tImage& destination) {
    return source.width == destination.width && source.height == destination.height &&
           IsWholePicture(source) && IsWholePicture(destination.View());
}

template <typename Picture>
auto* Row(const Picture& picture, uint32_t plane, uint32_t row) {
    // The row number is widened before it is multiplied, so on 64-bit builds the offset isn't
    // computed in 32 bits. The pointer is const for a view and writable for an image.
    return picture.plane[plane] + size_t{row} * picture.stride[plane];
}

// Calls step(first pixel, pixels) for all pieces of a row.
template <typename Step>
void ForPieces(uint32_t width, Step step) {
    // A width of 600 gives (0, 256), (256, 256) and (512, 88). Since kPiece is even, each piece
    // starts at an even pixel and x / 2 is exactly its first chroma sample. An odd kPiece would
    // split pixel pairs.
    for (uint32_t x = 0; x < width; x += kPiece) step(x, std::min(kPiece, width - x));
}

tYuvRows<const uint8_t> RowPair(const tPictureView& source, uint32_t y) {
    // At height 5 the last pair starts at y = 4 and has no lower row. Null says so, and
    // ConvertToPixels then gives the kernel no second output either.
    const bool last = y + 1 == source.height;
    return {{Row(source, 0, y), last ? nullptr : Row(source, 0, y + 1)},
            Row(source, 1, y / 2),
            Row(source, 2, y / 2)};
}

// An odd picture's last row is named twice.
tYuvRows<uint8_t> RowPair(const tImage& destination, uint32_t y) {
    // At height 5, y = 4 gives min(5, 4) = 4. The row is written twice with equal samples, because
    // the callers repeat the source row in the same way.
    return {{Row(destination, 0, y), Row(destination, 0, std::min(y + 1, destination.height - 1))},
            Row(destination, 1, y / 2),
            Row(destination, 2, y / 2)};
}

// Where a packed row holds a pixel's samples.
struct tPackedPixel {
    size_t y, u, v;
};

// For packed formats where every row carries its own chroma. The find function gives the byte
// places of pixel x within a row; luma is copied, and the chroma of two rows is averaged into the
// one row that I420 has for them.
template <class Find>
bool UnpackToI420(const tPictureView& source, const tImage& destination, Find find) {
    if (!CanConvert(source, destination)) return false;
    for (uint32_t y = 0; y < source.height; y += 2) {
        const uint8_t* upper = Row(source, 0, y);
        const uint8_t* lower = Row(source, 0, std::min(y + 1, source.height - 1));
        const auto out = RowPair(destination, y);
        for (uint32_t x = 0; x < source.width; ++x) {
            out.y[0][x] = upper[find(x).y];
            out.y[1][x] = lower[find(x).y];
        }
        const auto mean = [&](size_t at) {
            // The mean rounds up: 100 and 103 give 204 >> 1 = 102. Where an odd last row stands
            // beside itself the value is unchanged, as (2a + 1) >> 1 is a.
            return static_cast<uint8_t>((upper[at] + lower[at] + 1) >> 1);
        };
        // One chroma sample for two pixels. Width 5 visits 0, 2 and 4, so the odd last pixel gets
        // a sample of its own.
        for (uint32_t x = 0; x < source.width; x += 2) {
            out.u[x / 2] = mean(find(x).u);
            out.v[x / 2] = mean(find(x).v);
        }
    }
    return true;
}

bool ConvertToPixels(const tYuvToRgb& how, const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& kernels = RowKernels();
    for (uint32_t y = 0; y < source.height; y += 2) {
        const auto in = RowPair(source, y);
        // Row y + 1 would lie past the end of an odd picture, so the output is null whenever the
        // input is.
        uint8_t* second = in.y[1] ? Row(destination, 0, y + 1) : nullptr;
        kernels.yuvToRgb(how, in, {Row(destination, 0, y), second}, source.width);
    }
    return true;
}

bool ConvertFromPixels(const tRgbToYuv& how, const tPictureView& source,
                       const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& kernels = RowKernels();
    for (uint32_t y = 0; y < source.height; y += 2) {
        // The kernel wants two rows for the chroma, so an odd last row is paired with itself and
        // its chroma isn't mixed with anything else.
        const uint32_t second = std::min(y + 1, source.height - 1);
        kernels.rgbToYuv(how, {Row(source, 0, y), Row(source, 0, second)}, RowPair(destination, y),
                         source.width);
    }
    return true;
}

bool ConvertI420ToRGB(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    // The rows may be used untested because FindFromI420 chooses this function only for formats
    // that FindRgbRows knows.
    const auto& rows = *FindRgbRows(destination.format);
    const auto& kernels = RowKernels();
    // Goes row by row with no second row, so the piece buffer holds one row's pixels. Rows 2 and 3
    // both read chroma row 1.
    for (uint32_t y = 0; y < source.height; ++y) {
        ForPieces(source.width, [&](uint32_t x, uint32_t pixels) {
            tBgrPiece bgr;
            kernels.yuvToRgb(kStudioToBgr,
                             {{Row(source, 0, y) + x, nullptr},
                              Row(source, 1, y / 2) + x / 2,
                              Row(source, 2, y / 2) + x / 2},
                             {bgr.data(), nullptr}, pixels);
            rows.pack(bgr.data(), Row(destination, 0, y) + size_t{x} * rows.pixelBytes, pixels);
        });
    }
    return true;
}

bool ConvertRGBToI420(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& rows = *FindRgbRows(source.format);
    const auto& kernels = RowKernels();
    for (uint32_t y = 0; y < source.height; y += 2) {
        const uint32_t second = std::min(y + 1, source.height - 1);
        const auto out = RowPair(destination, y);
        // Both rows of a pair are unpacked for the same stretch of pixels, as the kernel takes the
        // chroma from the two together.
        ForPieces(source.width, [&](uint32_t x, uint32_t pixels) {
            tBgrPiece upper, lower;
            rows.unpack(Row(source, 0, y) + size_t{x} * rows.pixelBytes, upper.data(), pixels);
            rows.unpack(Row(source, 0, second) + size_t{x} * rows.pixelBytes, lower.data(), pixels);
            kernels.rgbToYuv(kBgrToStudio, {upper.data(), lower.data()},
                             {{out.y[0] + x, out.y[1] + x}, out.u + x / 2, out.v + x / 2}, pixels);
        });
    }
    return true;
}

// Only B, G and R pass through the piece, so anything else a source pixel holds, such as alpha,
// isn't carried over.
bool ConvertRGBToRGB(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& from = *FindRgbRows(source.format);
    const auto& to = *FindRgbRows(destination.format);
    for (uint32_t y = 0; y < source.height; ++y) {
        ForPieces(source.width, [&](uint32_t x, uint32_t pixels) {
            tBgrPiece bgr;
            from.unpack(Row(source, 0, y) + size_t{x} * from.pixelBytes, bgr.data(), pixels);
            to.pack(bgr.data(), Row(destination, 0, y) + size_t{x} * to.pixelBytes, pixels);
        });
    }
    return true;
}

// Grey has full range, unlike luma.
bool ConvertRGBToGrey(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& rows = *FindRgbRows(source.format);
    for (uint32_t y = 0; y < source.height; ++y) {
        ForPieces(source.width, [&](uint32_t x, uint32_t pixels) {
            tBgrPiece bgr;
            rows.unpack(Row(source, 0, y) + size_t{x} * rows.pixelBytes, bgr.data(), pixels);
            uint8_t* grey = Row(destination, 0, y) + x;
            for (uint32_t i = 0; i < pixels; ++i) {
                const uint8_t* p = &bgr[i * 3];
                // The weights add up to 1024, so the shift by 10 keeps the full range: 255 in all
                // three gives 261632 >> 10 = 255, and pure green gives 153767 >> 10 = 150. The 512
                // rounds to the nearest.
                grey[i] = static_cast<uint8_t>((117 * p[0] + 601 * p[1] + 306 * p[2] + 512) >> 10);
            }
        });
    }
    return true;
}

bool ConvertGreyToRGB(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& rows = *FindRgbRows(destination.format);
    for (uint32_t y = 0; y < source.height; ++y) {
        ForPieces(source.width, [&](uint32_t x, uint32_t pixels) {
            tBgrPiece bgr;
            for (uint32_t i = 0; i < pixels; ++i)
                std::memset(&bgr[i * 3], Row(source, 0, y)[x + i], 3);
            rows.pack(bgr.data(), Row(destination, 0, y) + size_t{x} * rows.pixelBytes, pixels);
        });
    }
    return true;
}

bool ConvertI420ToGrey(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    // Copied row by row because the two strides may differ. The chroma planes aren't read.
    for (uint32_t y = 0; y < source.height; ++y)
        std::memcpy(Row(destination, 0, y), Row(source, 0, y), source.width);
    return true;
}

bool ConvertI420ToYUY2(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& kernels = RowKernels();
    for (uint32_t y = 0; y < source.height; ++y) {
        // Every YUY2 row needs chroma of its own, so each I420 chroma row is used for two rows.
        kernels.packYuy2(Row(source, 0, y), Row(source, 1, y / 2), Row(source, 2, y / 2),
                         Row(destination, 0, y), source.width);
    }
    return true;
}

bool ConvertYUY2ToI420(const tPictureView& source, const tImage& destination) {
    return UnpackToI420(source, destination, [](size_t x) -> tPackedPixel {
        // Two pixels share four bytes: luma, U, luma, V. Pixel 5 has its luma at byte 10, and the
        // chroma of its pair at 2 * 4 + 1 = 9 and 11.
        return {x * 2, x / 2 * 4 + 1, x / 2 * 4 + 3};
    });
}

bool ConvertYUY2ToRGB24(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& kernels = RowKernels();
    // Single rows, because each YUY2 row has its own chroma. Going through I420 would average it
    // over two rows.
    for (uint32_t y = 0; y < source.height; ++y) {
        ForPieces(source.width, [&](uint32_t x, uint32_t pixels) {
            std::array<uint8_t, kPiece> luma;
            std::array<uint8_t, kPiece / 2> u, v;
            const uint8_t* in = Row(source, 0, y) + size_t{x} * 2;
            // Takes whole groups of four bytes. With an odd count the last group fills one luma
            // more than needed, which still fits as i is at most 254, and the kernel is told the
            // true count.
            for (uint32_t i = 0; i < pixels; i += 2, in += 4) {
                luma[i] = in[0];
                u[i / 2] = in[1];
                luma[i + 1] = in[2];
                v[i / 2] = in[3];
            }
            kernels.yuvToRgb(kStudioToBgr, {{luma.data(), nullptr}, u.data(), v.data()},
                             {Row(destination, 0, y) + size_t{x} * 3, nullptr}, pixels);
        });
    }
    return true;
}

bool ConvertRGB24ToYUY2(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const auto& kernels = RowKernels();
    for (uint32_t y = 0; y < source.height; ++y) {
        ForPieces(source.width, [&](uint32_t x, uint32_t pixels) {
            std::array<uint8_t, kPiece> luma;
            std::array<uint8_t, kPiece / 2> u, v;
            // A row beside itself has the chroma of its pixel pairs.
            const uint8_t* in = Row(source, 0, y) + size_t{x} * 3;
            // Both luma outputs may name one buffer, since equal input rows give equal luma.
            kernels.rgbToYuv(kBgrToStudio, {in, in},
                             {{luma.data(), luma.data()}, u.data(), v.data()}, pixels);
            kernels.packYuy2(luma.data(), u.data(), v.data(),
                             Row(destination, 0, y) + size_t{x} * 2, pixels);
        });
    }
    return true;
}

// The same picture with the chroma planes in the other order.
tPictureView AsI420(tPictureView source) {
    // Works on a copy of the view, so no pixels move and the caller's view stays as it was. The
    // format has to change too, because CopyImage compares it; the strides follow their planes.
    source.format = kI420;
    std::swap(source.plane[1], source.plane[2]);
    std::swap(source.stride[1], source.stride[2]);
    return source;
}

bool ConvertYV12ToI420(const tPictureView& source, const tImage& destination) {
    return CopyImage(AsI420(source), destination);
}

bool ConvertYV12ToRGB24(const tPictureView& source, const tImage& destination) {
    return ConvertI420ToRGB24(AsI420(source), destination);
}

tConvertStage FindFromI420(uint32_t format) {
    // The formats with a path of their own are tested first. Asked later, kRgb24 would end up in
    // the slower general conversion through pieces.
    if (format == kRgb24) return ConvertI420ToRGB24;
    if (format == kYuy2) return ConvertI420ToYUY2;
    if (format == kGrey8) return ConvertI420ToGrey;
    return FindRgbRows(format) ? ConvertI420ToRGB : nullptr;
}

// Reached only when FindRgbRows knows the source format, and the last line tests the destination.
// That is why the general converters can use both sets of rows without a test.
tConvertStage FindFromRgb(uint32_t from, uint32_t to) {
    if (from == kRgb24 && to == kYuy2) return ConvertRGB24ToYUY2;
    if (to == kI420) return from == kRgb24 ? ConvertRGB24ToI420 : ConvertRGBToI420;
    if (to == kGrey8) return ConvertRGBToGrey;
    return FindRgbRows(to) ? ConvertRGBToRGB : nullptr;
}

// For source formats that lead to I420 and RGB24 alone; any other destination gets null.
tConvertStage Choose(uint32_t format, tConvertStage toI420, tConvertStage toRgb24) {
    if (format == kI420) return toI420;
    return format == kRgb24 ? toRgb24 : nullptr;
}

}  // namespace

bool ConvertI420ToRGB24(const tPictureView& source, const tImage& destination) {
    return ConvertToPixels(kStudioToBgr, source, destination);
}

bool ConvertI420ToRGB24Swap(const tPictureView& source, const tImage& destination) {
    // Only the coefficient table differs from ConvertI420ToRGB24, so the byte order costs no extra
    // pass.
    return ConvertToPixels(kStudioToRgb, source, destination);
}

bool ConvertRGB24ToI420(const tPictureView& source, const tImage& destination) {
    return ConvertFromPixels(kBgrToStudio, source, destination);
}

bool ConvertRGB24SwapToI420(const tPictureView& source, const tImage& destination) {
    return ConvertFromPixels(kRgbToStudio, source, destination);
}

bool ConvertUyyvyyToI420(const tPictureView& source, const tImage& destination) {
    return UnpackToI420(source, destination, [](size_t x) -> tPackedPixel {
        // Four pixels fill six bytes. Pixel 6 is in the group at byte 6, has its luma at 6 + 4 =
        // 10, and shares U at 6 and V at 9. Each chroma value thus serves two neighbouring samples
        // of I420.
        const size_t group = x / 4 * 6;
        return {group + kUyyvyyLuma[x % 4], group, group + 3};
    });
}

// Odd last pixels are repeated to fill their group.
bool ConvertI420ToUyyvyy(const tPictureView& source, const tImage& destination) {
    if (!CanConvert(source, destination)) return false;
    const uint32_t last = source.width - 1;
    for (uint32_t y = 0; y < source.height; ++y) {
        const uint8_t *luma = Row(source, 0, y), *u = Row(source, 1, y / 2),
                      *v = Row(source, 2, y / 2);
        uint8_t* group = Row(destination, 0, y);
        for (uint32_t x = 0; x <= last; x += 4, group += 6) {
            // A group spans two chroma samples of I420, which are averaged. At width 6 the group
            // at x = 4 has left = 2 and right = min(3, 2) = 2, so the last sample stands for both,
            // and its luma comes from pixels 4, 5, 5, 5.
            const uint32_t left = x / 2, right = std::min(left + 1, last / 2);
            group[0] = static_cast<uint8_t>((u[left] + u[right] + 1) >> 1);
            group[3] = static_cast<uint8_t>((v[left] + v[right] + 1) >> 1);
            for (uint32_t i = 0; i < 4; ++i) group[kUyyvyyLuma[i]] = luma[std::min(x + i, last)];
        }
    }
    return true;
}

tConvertStage FindColorConverter(uint32_t from, uint32_t to) {
    // Equal formats get null too: a plain copy is the work of CopyImage.
    if (from == to) return nullptr;
    switch (from) {
        case kI420:
            return FindFromI420(to);
        case kGrey8:
            return FindRgbRows(to) ? ConvertGreyToRGB : nullptr;
        case kYuy2:
            return Choose(to, ConvertYUY2ToI420, ConvertYUY2ToRGB24);
        case kYv12:
            return Choose(to, ConvertYV12ToI420, ConvertYV12ToRGB24);
        case kMjpg:
            return Choose(to, ConvertMJPGToI420, ConvertMJPGToRGB24);
        default:
            // The source must be a known RGB format before FindFromRgb is asked, as that function
            // looks only at the destination.
            return FindRgbRows(from) ? FindFromRgb(from, to) : nullptr;
    }
}
