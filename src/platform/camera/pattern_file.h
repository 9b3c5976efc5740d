#pragma once

#include "image/image_converter.h"
#include "platform/camera/picture_file.h"

// Draws a moving picture with its number in it. Each line of the file is a mode: pixel format, size
// and frame rates, as in `YUY2 640x480 30 15`; formats are I420, YUY2, RGB24 and RGB32.
//
// The number stands in the middle of the picture, in 4 rows of 8 blocks of 16 x 16 pixels, white
// for 1: its low 16 bits, highest first, then the same inverted. Below it stand the same 16 bits in
// digits. Pictures too small for them have none.
class PatternFile final : public PictureFile {
public:
    static constexpr uint32_t kBlock = 16;
    static constexpr uint32_t kColumns = 8;
    static constexpr uint32_t kRows = 4;

    explicit PatternFile(const std::string& path);

    void SetMode(size_t mode) override;
    std::optional<tPictureView> Next(uint64_t number) override;

private:
    void DrawScene(uint32_t number);
    void DrawNumber(uint32_t number);
    void DrawDigits(uint16_t number);

    tOwnedImage image_;
    std::vector<uint8_t> wave_;  // a row of the scene, with room to shift
    tImageConverter converter_;
};
