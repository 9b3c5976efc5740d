#include "platform/camera/mjpeg_file.h"

namespace {

constexpr uint32_t kInterval = 400'000;  // the film doesn't say
constexpr size_t kLargestPicture = 64 << 20;

enum Marker { kBegin = 0xD8, kEnd = 0xD9, kFirstRestart = 0xD0, kLastRestart = 0xD7 };

bool HasSize(int marker) {
    return marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}

}  // namespace

MjpegFile::MjpegFile(const std::string& path) : file_(path, std::ios::binary) {
    if (ReadPicture() && width_ > 0 && height_ > 0)
        modes_ = {{kMjpg, width_, height_, {kInterval}}};
    file_.clear();
    file_.seekg(0);
}

std::optional<tPictureView> MjpegFile::Next(uint64_t) {
    if (!ReadPicture()) {
        file_.clear();
        file_.seekg(0);
        if (!ReadPicture()) return std::nullopt;
    }
    return tPictureView{{width_, height_, kMjpg, {}},
                        {jpeg_.data(), nullptr, nullptr},
                        static_cast<uint32_t>(jpeg_.size())};
}

// From one begin marker to the end marker; segments may hold small pictures of their own.
bool MjpegFile::ReadPicture() {
    jpeg_.clear();
    if (ReadMarker() != kBegin) return false;
    for (;;) {
        const int marker = ReadMarker();
        if (marker < 0) return false;
        if (marker == kEnd) return true;
        if (!ReadSegment(marker)) return false;
    }
}

// -1 at the end, and when this can't be a picture any more.
int MjpegFile::ReadByte() {
    if (jpeg_.size() == kLargestPicture) return -1;
    const int byte = file_.rdbuf()->sbumpc();
    if (byte >= 0) jpeg_.push_back(static_cast<uint8_t>(byte));
    return byte;
}

// Passes over coded pixels, in which FF stands before 0 or a restart marker.
int MjpegFile::ReadMarker() {
    int last = 0;
    for (int byte; (byte = ReadByte()) >= 0; last = byte) {
        const bool isPixels =
            byte == 0 || byte == 0xFF || (byte >= kFirstRestart && byte <= kLastRestart);
        if (last == 0xFF && !isPixels) return byte;
    }
    return -1;
}

bool MjpegFile::ReadSegment(int marker) {
    const size_t begin = jpeg_.size();
    const int high = ReadByte(), low = ReadByte();
    if (high < 0 || low < 0) return false;
    const size_t end = begin + (size_t(high) << 8 | size_t(low));
    while (jpeg_.size() < end) {
        if (ReadByte() < 0) return false;
    }
    if (HasSize(marker) && end >= begin + 7) {
        height_ = uint32_t{jpeg_[begin + 3]} << 8 | jpeg_[begin + 4];
        width_ = uint32_t{jpeg_[begin + 5]} << 8 | jpeg_[begin + 6];
    }
    return true;
}
