/*
 * The constructor reads the header; each Next reads one picture into image_, which the following
 * one overwrites.
 */
#pragma once

#include <fstream>

#include "image/image.h"
#include "platform/camera/picture_file.h"

// An uncompressed film in 4:2:0.
class Y4mFile final : public PictureFile {
public:
    explicit Y4mFile(const std::string& path);

    std::optional<tPictureView> Next(uint64_t number) override;

private:
    bool ReadPicture();

    std::ifstream file_;
    std::streampos first_;
    tOwnedImage image_;
};
