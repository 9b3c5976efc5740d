/*
 * Draws numbered test pictures in the modes that a text file lists, one a line. Choosing a mode
 * prepares the I420 image, its converter and a table of brightness; this must come before the
 * first picture. Each picture is drawn anew from its number alone: first the scene, then the
 * number over it as blocks and as digits, and at last the conversion to the mode's format.
 */
#include "platform/camera/pattern_file.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>

namespace {

constexpr uint32_t kLargest = 8192;  // width and height
constexpr size_t kLongestLine = 1024;
constexpr uint32_t kWaveLength = 256;
constexpr uint8_t kBlack = 16, kWhite = 235;

// 0 to 9, in five rows of three.
constexpr uint32_t kDigits[] = {075557, 026227, 071747, 071717, 055711,
                                074717, 074757, 071111, 075757, 075717};

uint32_t ParseFormat(const std::string& name) {
    if (name == "I420") return kI420;
    if (name == "YUY2") return kYuy2;
    if (name == "RGB24") return kRgb24;
    if (name == "RGB32") return kRgb32;
    return kInvalidImageFormat;
}

std::optional<CameraMode> ParseMode(const std::string& line) {
    std::istringstream words(line);
    std::string format, size;
    words >> format >> size;
    CameraMode mode{ParseFormat(format), 0, 0, {}};
    if (mode.format == kInvalidImageFormat ||
        std::sscanf(size.c_str(), "%ux%u", &mode.width, &mode.height) != 2 || mode.width < 2 ||
        mode.height < 2 || mode.width > kLargest || mode.height > kLargest)
        return std::nullopt;
    // Reads rates up to the first word that isn't one: "I420 640x480 25 50" gives the intervals
    // 400000 and 200000. Rates out of range are passed over, and a line with none left is no mode,
    // as intervals may not be empty.
    for (double rate; words >> rate;) {
        if (rate >= 0.1 && rate <= 1000)
            mode.intervals.push_back(static_cast<uint32_t>(10'000'000 / rate));
    }
    if (mode.intervals.empty()) return std::nullopt;
    return mode;
}

}  // namespace

PatternFile::PatternFile(const std::string& path) {
    std::ifstream file(path);
    // A line that doesn't fit the buffer fails and ends the reading; the modes before it stay.
    for (char line[kLongestLine]; file.getline(line, sizeof line);) {
        if (const auto mode = ParseMode(line)) modes_.push_back(*mode);
    }
}

void PatternFile::SetMode(size_t index) {
    const CameraMode& mode = modes_[index];
    image_ = AllocImage(kI420, mode.width, mode.height);
    converter_.Init(image_, {mode.width, mode.height, mode.format, {}}, {});

    // One wave longer than a row, so that a row can be copied from any offset below kWaveLength
    // without a wrap.
    wave_.resize(mode.width + kWaveLength);
    for (uint32_t x = 0; x < wave_.size(); ++x) {
        const int slope = static_cast<int>(x % kWaveLength) - int{kWaveLength / 2};
        // Falls from 188 to 60 at the middle of the wave and climbs to 187, so the next wave joins
        // without a jump.
        wave_[x] = static_cast<uint8_t>(60 + std::abs(slope));
    }
}

std::optional<tPictureView> PatternFile::Next(uint64_t number) {
    if (!image_) return std::nullopt;
    DrawScene(static_cast<uint32_t>(number));
    DrawNumber(static_cast<uint32_t>(number));
    // 16 bits make at most 65535, which fits the five digits.
    DrawDigits(static_cast<uint16_t>(number));
    return converter_.Convert(image_.View());
}

// Slanting waves that drift through still colours.
void PatternFile::DrawScene(uint32_t number) {
    for (uint32_t plane = 0; plane < 3; ++plane) {
        const uint32_t rows = GetPlaneRows(kI420, plane, image_.height);
        const uint32_t bytes = GetPlaneRowBytes(kI420, plane, image_.width);
        for (uint32_t y = 0; y < rows; ++y) {
            uint8_t* const row = image_.plane[plane] + size_t{y} * image_.stride[plane];
            if (plane == 0) {
                // Each row starts one sample later than the one above, which slants the waves, and
                // each picture two later, which moves them: row 5 of picture 10 starts at 25.
                std::memcpy(row, &wave_[(y + 2 * number) % kWaveLength], bytes);
            } else {
                // Runs from 0 to at most 63 down the plane, so one colour plane rises from 96
                // while the other falls from 160.
                const uint32_t shade = y * 64 / rows;
                std::memset(row, static_cast<int>(plane == 1 ? 96 + shade : 160 - shade), bytes);
            }
        }
    }
}

void PatternFile::DrawNumber(uint32_t number) {
    constexpr uint32_t kWidth = kColumns * kBlock, kHeight = kRows * kBlock;
    if (image_.width < kWidth || image_.height < kHeight) return;
    const uint32_t left = (image_.width - kWidth) / 2, top = (image_.height - kHeight) / 2;
    // The low half is the inverse of the high one, so a reader can tell a damaged number: 1
    // becomes 0x0001FFFE. Only the number's lower 16 bits are shown.
    const uint32_t bits = number << 16 | (~number & 0xFFFF);
    for (uint32_t y = 0; y < kHeight; ++y) {
        uint8_t* row = image_.plane[0] + size_t{top + y} * image_.stride[0] + left;
        for (uint32_t column = 0; column < kColumns; ++column, row += kBlock) {
            // The highest bit is at the top left, then row by row.
            const uint32_t bit = 31 - (y / kBlock * kColumns + column);
            std::memset(row, bits >> bit & 1 ? kWhite : kBlack, kBlock);
        }
    }
}

// The same for people.
void PatternFile::DrawDigits(uint16_t number) {
    constexpr uint32_t kCount = 5, kDot = kBlock / 2, kDigit = 4 * kDot;
    constexpr uint32_t kWidth = kCount * kDigit, kHeight = 7 * kDot;
    // Wraps when the picture is too narrow, but the check below returns before it is used.
    const uint32_t left = (image_.width - kWidth) / 2;
    const uint32_t top = (image_.height + kRows * kBlock) / 2 + kBlock;
    if (image_.width < kWidth || image_.height < top + kHeight) return;
    for (uint32_t y = 0; y < kHeight; ++y) {
        uint8_t* const row = image_.plane[0] + size_t{top + y} * image_.stride[0] + left;
        std::memset(row, kBlack, kWidth);
        // The first and last row of dots stay black as a border.
        if (y < kDot || y >= kHeight - kDot) continue;
        uint32_t rest = number;
        // From the last digit to the first, with leading zeros: 42 appears as 00042.
        for (uint32_t digit = kCount; digit-- > 0; rest /= 10) {
            // Each octal digit is a row, the top one highest: for 1 (026227) the first row is 2,
            // binary 010, the middle dot. Higher rows remain above the three bits tested.
            const uint32_t dots = kDigits[rest % 10] >> 3 * (5 - y / kDot);
            for (uint32_t x = 0; x < 3; ++x) {
                if (dots >> (2 - x) & 1)
                    std::memset(row + digit * kDigit + kDot / 2 + x * kDot, kWhite, kDot);
            }
        }
    }
}
