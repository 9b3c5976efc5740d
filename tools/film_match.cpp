// film_match CAMERA.pattern FILM.y4m: how many of a numbered camera's pictures are in a film that
// the example call kept of them on the same machine, from the first one to the film's end, and how
// late they were shown. Answers 1 when less than half of them are.
#include <algorithm>
#include <cmath>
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

struct Film {
    std::vector<Shown> shown;  // each picture once: it stays until the next one comes
    uint32_t end = 0;          // ms
};

Film ReadFilm(std::istream& file, const CameraMode& camera, double cameraRate) {
    std::string header;
    std::getline(file, header);
    uint32_t width = 0, height = 0, rate = 0, begin = 0;
    if (std::sscanf(header.c_str(), "YUV4MPEG2 W%u H%u F%u:1 Ip A1:1 C420jpeg XBEGIN=%u", &width,
                    &height, &rate, &begin) != 4)
        return {};
    tPictureView picture;
    static_cast<tImageFormat&>(picture) = MakeImageFormat(kI420, width, height, 1);
    std::vector<uint8_t> pixels(GetImageBufferSize(kI420, width, height, 1));
    picture.plane[0] = pixels.data();

    Film film;
    for (uint32_t index = 0;
         std::getline(file, header) &&
         file.read(reinterpret_cast<char*>(pixels.data()), std::streamsize(pixels.size()));
         ++index) {
        film.end = begin + index * 1000 / rate;
        const auto number = ReadFrameNumber(picture, camera.width, camera.height);
        if (!number || (!film.shown.empty() && film.shown.back().number == *number)) continue;
        film.shown.push_back({*number, FrameAgeMs(*number, cameraRate, film.end)});
    }
    return film;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        std::fprintf(stderr, "usage: film_match CAMERA.pattern FILM.y4m\n");
        return 2;
    }
    const PatternFile camera(arguments[1]);
    std::ifstream file(arguments[2], std::ios::binary);
    if (camera.Modes().empty() || !file) {
        std::fprintf(stderr, "film_match: can't read the files\n");
        return 2;
    }
    const double cameraRate = 1e7 / camera.Modes().front().intervals.front();
    auto [shown, end] = ReadFilm(file, camera.Modes().front(), cameraRate);
    if (shown.empty()) {
        std::printf("None of the camera's pictures is in the film\n");
        return 1;
    }
    const double taken =
        std::floor(FrameAgeMs(shown.front().number, cameraRate, end) * cameraRate / 1000) + 1;
    const double share = double(shown.size()) / taken;
    std::ranges::sort(shown, {}, &Shown::age);
    std::printf(
        "%.1f %% of the camera's pictures are in the film (%zu of %.0f), "
        "%u ms after they were taken, the latest %u ms\n",
        100 * share, shown.size(), taken, shown[shown.size() / 2].age, shown.back().age);
    return share < 0.5;
}
