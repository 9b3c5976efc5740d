/*
 * Serves a file of joined JPEG pictures as an endless film: it cuts them apart by their markers
 * and starts again after the last.
 */
#pragma once

#include <fstream>
#include <vector>

#include "platform/camera/picture_file.h"

// JPEG pictures one after the other, at 25 a second.
class MjpegFile final : public PictureFile {
public:
    explicit MjpegFile(const std::string& path);

    std::optional<tPictureView> Next(uint64_t number) override;

private:
    bool ReadPicture();
    int ReadByte();
    int ReadMarker();
    bool ReadSegment(int marker);

    std::ifstream file_;
    std::vector<uint8_t> jpeg_;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
};
