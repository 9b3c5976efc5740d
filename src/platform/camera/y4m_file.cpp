/*
 * Plays a YUV4MPEG2 film as a loop of pictures. The constructor checks the header and fills modes_
 * with the film's one mode only once every check has passed. Next then reads picture after picture
 * into one buffer and goes back to first_ when the file ends.
 */
#include "platform/camera/y4m_file.h"

#include <cstdio>
#include <sstream>

namespace {

constexpr uint32_t kLargest = 16384;  // width and height
constexpr size_t kLongestHeader = 1024;

}  // namespace

Y4mFile::Y4mFile(const std::string& path) : file_(path, std::ios::binary) {
    char header[kLongestHeader];
    file_.getline(header, sizeof header);
    std::istringstream words(header);
    std::string word;
    words >> word;
    if (word != "YUV4MPEG2") return;

    uint32_t width = 0, height = 0, numerator = 25, denominator = 1;
    while (words >> word) {
        // The letter is the tag and the rest its value: F30000:1001 gives 30000 and 1001, so the
        // interval below is 10'000'000 * 1001 / 30000 = 333666.
        const char* const value = word.c_str() + 1;
        if (word[0] == 'W') std::sscanf(value, "%u", &width);
        if (word[0] == 'H') std::sscanf(value, "%u", &height);
        if (word[0] == 'F') std::sscanf(value, "%u:%u", &numerator, &denominator);
        // More than 8 bits are written "420p10".
        const bool isDeep = word.starts_with("C420p") && word != "C420paldv";
        if (word[0] == 'C' && (!word.starts_with("C420") || isDeep)) return;
    }
    if (width == 0 || height == 0 || width > kLargest || height > kLargest || numerator == 0 ||
        denominator == 0)
        return;

    image_ = AllocImage(kI420, width, height, 1);
    if (!image_) return;
    first_ = file_.tellg();
    const auto interval = static_cast<uint32_t>(10'000'000 * uint64_t{denominator} / numerator);
    if (interval > 0) modes_ = {{kI420, width, height, {interval}}};
}

std::optional<tPictureView> Y4mFile::Next(uint64_t) {
    if (ReadPicture()) return image_.View();
    // The failed read has set the stream's error bits, and seekg does nothing while failbit
    // stands.
    file_.clear();
    file_.seekg(first_);
    return ReadPicture() ? std::optional(image_.View()) : std::nullopt;
}

bool Y4mFile::ReadPicture() {
    char header[kLongestHeader];
    return file_.getline(header, sizeof header) && std::string_view(header).starts_with("FRAME") &&
           file_.read(reinterpret_cast<char*>(image_.pixels.get()),
                      GetImageBufferSize(kI420, image_.width, image_.height, 1));
}
