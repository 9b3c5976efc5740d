// film_match CAMERA.pattern FILM.y4m: how many of a numbered camera's pictures are in a film that
// the example call kept of them on the same machine, and how late they were shown.
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

#include "support/frame_number.h"

namespace {

struct Shown {
    uint32_t number;
    uint32_t age;  // ms
};

// Each picture once: it stays in the film until the next one comes.
std::vector<Shown> ReadFilm(std::istream& film, const CameraMode& camera) {
    std::string header;
    std::getline(film, header);
    uint32_t width = 0, height = 0, rate = 0, begin = 0;
    if (std::sscanf(header.c_str(), "YUV4MPEG2 W%u H%u F%u:1 Ip A1:1 C420jpeg XBEGIN=%u", &width,
                    &height, &rate, &begin) != 4)
        return {};
    tPictureView picture;
    static_cast<tImageFormat&>(picture) = MakeImageFormat(kI420, width, height, 1);
    std::vector<uint8_t> pixels(GetImageBufferSize(kI420, width, height, 1));
    picture.plane[0] = pixels.data();

    std::vector<Shown> shown;
    const double cameraRate = 1e7 / camera.intervals.front();
    for (uint32_t index = 0;
         std::getline(film, header) &&
         film.read(reinterpret_cast<char*>(pixels.data()), std::streamsize(pixels.size()));
         ++index) {
        const auto number = ReadFrameNumber(picture, camera.width, camera.height);
        if (!number || (!shown.empty() && shown.back().number == *number)) continue;
        const uint32_t time = begin + index * 1000 / rate;
        shown.push_back({*number, FrameAgeMs(*number, cameraRate, time)});
    }
    return shown;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        std::fprintf(stderr, "usage: film_match CAMERA.pattern FILM.y4m\n");
        return 2;
    }
    const PatternFile camera(arguments[1]);
    std::ifstream film(arguments[2], std::ios::binary);
    if (camera.Modes().empty() || !film) {
        std::fprintf(stderr, "film_match: can't read the files\n");
        return 2;
    }
    std::vector<Shown> shown = ReadFilm(film, camera.Modes().front());
    if (shown.empty()) {
        std::printf("None of the camera's pictures is in the film\n");
        return 1;
    }
    // Numbers have 16 bits.
    const uint32_t taken = ((shown.back().number - shown.front().number) & 0xFFFF) + 1;
    std::ranges::sort(shown, {}, &Shown::age);
    std::printf(
        "%.1f %% of the camera's pictures are in the film (%zu of %u), "
        "%u ms after they were taken, the latest %u ms\n",
        100.0 * double(shown.size()) / taken, shown.size(), taken, shown[shown.size() / 2].age,
        shown.back().age);
    return 0;
}
