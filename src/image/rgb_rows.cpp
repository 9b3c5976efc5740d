/*
 * Translates rows of packed RGB formats through one common form, the bytes B, G, R. Each format is
 * a type with its pixel size, Read and Write; kRows builds the two loops of a tRgbRows from it,
 * and FindRgbRows picks one by format. A new format needs such a type and a case in the switch.
 */
#include "image/rgb_rows.h"

#include <cstring>

#include "image/image_format.h"

namespace {

// The members stand in the order of the bytes in memory, which lets Write copy all three at once.
struct tBgr {
    uint8_t b, g, r;
};

struct tRgb24 {
    static constexpr uint32_t kBytes = 3;
    static tBgr Read(const uint8_t* p) { return {p[0], p[1], p[2]}; }
    static void Write(uint8_t* p, tBgr colour) { std::memcpy(p, &colour, 3); }
};

struct tRgb32 {
    static constexpr uint32_t kBytes = 4;
    static tBgr Read(const uint8_t* p) { return {p[0], p[1], p[2]}; }
    static void Write(uint8_t* p, tBgr colour) {
        std::memcpy(p, &colour, 3);
        p[3] = 255;
    }
};

template <int kGreenBits>
struct tRgb16 {
    static constexpr uint32_t kBytes = 2;
    static constexpr int kRedShift = 5 + kGreenBits;
    static constexpr int kGreenLoss = 8 - kGreenBits;

    static tBgr Read(const uint8_t* p) {
        const uint32_t word = p[0] | p[1] << 8;
        // The casts cut off what belongs to higher fields. The word 65535 in kRgb565 gives B 248,
        // G 252, R 248.
        return {static_cast<uint8_t>(word << 3), static_cast<uint8_t>(word >> 5 << kGreenLoss),
                static_cast<uint8_t>(word >> kRedShift << 3)};
    }
    static void Write(uint8_t* p, tBgr colour) {
        // In kRgb565, B 255, G 128, R 8 become 1 << 11 | 32 << 5 | 31 = 3103, stored as bytes 31
        // and 12.
        const uint32_t word =
            colour.r >> 3 << kRedShift | colour.g >> kGreenLoss << 5 | colour.b >> 3;
        p[0] = static_cast<uint8_t>(word);
        p[1] = static_cast<uint8_t>(word >> 8);
    }
};

template <typename Pixel>
constexpr tRgbRows kRows{Pixel::kBytes,
                         [](const uint8_t* in, uint8_t* bgr, uint32_t pixels) {
                             for (uint32_t i = 0; i < pixels; ++i)
                                 tRgb24::Write(bgr + i * 3, Pixel::Read(in + i * Pixel::kBytes));
                         },
                         [](const uint8_t* bgr, uint8_t* out, uint32_t pixels) {
                             for (uint32_t i = 0; i < pixels; ++i)
                                 Pixel::Write(out + i * Pixel::kBytes, tRgb24::Read(bgr + i * 3));
                         }};

}  // namespace

// Test the result, not the kind: kRgb24X gives null although GetImageFormatKind counts it as RGB.
const tRgbRows* FindRgbRows(uint32_t format) {
    switch (format) {
        case kRgb24:
            return &kRows<tRgb24>;
        case kRgb32:
            return &kRows<tRgb32>;
        case kRgb565:
            return &kRows<tRgb16<6>>;
        case kRgb555:
            return &kRows<tRgb16<5>>;
        default:
            return nullptr;
    }
}
