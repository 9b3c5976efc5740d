#include "vcodec/h264/search/subpel_refine.h"

#include <array>
#include <cstdlib>

#include "vcodec/h264/coder/sse2.h"

namespace {

// Each direction has a neighbour on its axis and one a quarter turn further. Their mean stands for
// the half sample on the diagonal between them.
struct tDirection {
    int8_t dx, dy;  // to the neighbour on the axis

    int Axis(int pitch) const { return dy * pitch + dx; }
    int Partner(int pitch) const { return dx * pitch - dy; }
    int DiagonalX() const { return dx - dy; }
    int DiagonalY() const { return dy + dx; }
};
constexpr tDirection kDirections[4] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};

// Half and quarter sample on the axis, then on the diagonal.
using tSads = std::array<uint32_t, 4>;

template <class Measure>
h264e_match Choose(uint16_t bound, Measure measure) {
    h264e_match best{bound, 0, 0};
    const auto consider = [&](uint32_t sad, int dx, int dy) {
        if (sad < best.cost) best = {uint16_t(sad), int8_t(dx), int8_t(dy)};
    };
    for (const tDirection& d : kDirections) {
        const tSads sads = measure(d);
        consider(sads[0], 2 * d.dx, 2 * d.dy);
        consider(sads[1], d.dx, d.dy);
        consider(sads[2], 2 * d.DiagonalX(), 2 * d.DiagonalY());
        consider(sads[3], d.DiagonalX(), d.DiagonalY());
    }
    return best;
}

tSads MeasurePlain(const uint8_t* current, const uint8_t* window, int pitch, int width, int height,
                   const tDirection& d) {
    const int to_axis = d.Axis(pitch), to_partner = d.Partner(pitch);
    const auto mean = [](int a, int b) { return (a + b + 1) >> 1; };
    tSads sads{};
    for (int y = 0; y < height; ++y, current += 16, window += pitch) {
        for (int x = 0; x < width; ++x) {
            const int centre = window[x], axis = window[x + to_axis];
            const int half = mean(centre, axis);
            const int diagonal = mean(axis, window[x + to_partner]);
            const int samples[4] = {half, mean(centre, half), diagonal, mean(centre, diagonal)};
            for (size_t i = 0; i < 4; ++i) sads[i] += uint32_t(std::abs(samples[i] - current[x]));
        }
    }
    return sads;
}

template <int Width>
tSads MeasureSse2(const uint8_t* current, const uint8_t* window, int pitch, int height,
                  const tDirection& d) {
    const int to_axis = d.Axis(pitch), to_partner = d.Partner(pitch);
    const auto load = [](const uint8_t* p) { return Width == 16 ? Load16(p) : Load8(p); };
    __m128i sums[4] = {};
    for (int y = 0; y < height; ++y, current += 16, window += pitch) {
        const __m128i wanted = load(current), centre = load(window), axis = load(window + to_axis);
        const __m128i half = _mm_avg_epu8(centre, axis);
        const __m128i diagonal = _mm_avg_epu8(axis, load(window + to_partner));
        sums[0] = _mm_add_epi32(sums[0], _mm_sad_epu8(wanted, half));
        sums[1] = _mm_add_epi32(sums[1], _mm_sad_epu8(wanted, _mm_avg_epu8(centre, half)));
        sums[2] = _mm_add_epi32(sums[2], _mm_sad_epu8(wanted, diagonal));
        sums[3] = _mm_add_epi32(sums[3], _mm_sad_epu8(wanted, _mm_avg_epu8(centre, diagonal)));
    }
    tSads sads;
    for (size_t i = 0; i < 4; ++i) sads[i] = LowSum(sums[i]) + HighSum(sums[i]);
    return sads;
}

}  // namespace

h264e_match h264e_subpel_refine16x16_plain(const uint8_t* current, const uint8_t* window, int pitch,
                                           uint16_t bound) {
    return Choose(bound, [=](const tDirection& d) {
        return MeasurePlain(current, window, pitch, 16, 16, d);
    });
}

h264e_match h264e_subpel_refine16x16_sse2(const uint8_t* current, const uint8_t* window, int pitch,
                                          uint16_t bound) {
    return Choose(
        bound, [=](const tDirection& d) { return MeasureSse2<16>(current, window, pitch, 16, d); });
}

h264e_match h264e_subpel_refine_part(int32_t width, int32_t height, const uint8_t* current,
                                     const uint8_t* window, int pitch, uint16_t bound) {
    return Choose(bound, [=](const tDirection& d) {
        return width == 16 ? MeasureSse2<16>(current, window, pitch, height, d)
                           : MeasureSse2<8>(current, window, pitch, height, d);
    });
}
