/*
 * Measures how far strips of a picture have moved by comparing one-dimensional profiles instead of
 * the samples. h264e_take_profile reduces each strip to scaled means of its rows or columns, and
 * h264e_find_shift slides the newer profile along the older one until they fit best. Both profiles
 * must have the same sizes.
 */
#include "vcodec/h264/search/picture_shift.h"

#include <algorithm>
#include <cstdlib>

#include "vcodec/h264/coder/sse2.h"

namespace {

constexpr int kStrips = h264e_profile::kStrips;
constexpr int kScale = 64;  // of a mean, so that small differences count

// Where a strip begins.
int Edge(int strip, int size) {
    return strip * size / kStrips;
}

// On the mean, in 1/1024.
uint32_t Difference(std::span<const int16_t> now, std::span<const int16_t> before, int shift) {
    // Compares now[i] with before[i + shift] where both exist. With 100 entries and a shift of 3,
    // now 0 to 96 meets before 3 to 99.
    const int overlap = int(now.size()) - std::abs(shift);
    const int16_t* a = now.data() + std::max(-shift, 0);
    const int16_t* b = before.data() + std::max(shift, 0);
    __m128i sums = _mm_setzero_si128();
    int i = 0;
    for (; i + 8 <= overlap; i += 8) {
        const __m128i difference = Abs16(_mm_sub_epi16(Load16(a + i), Load16(b + i)));
        // Multiplying by one adds neighbouring lanes into 32 bits, where 16 would soon overflow.
        sums = _mm_add_epi32(sums, _mm_madd_epi16(difference, _mm_set1_epi16(1)));
    }
    uint32_t sum = WholeSum(_mm_add_epi32(sums, _mm_srli_epi64(sums, 32)));
    for (; i < overlap; ++i) sum += uint32_t(std::abs(a[i] - b[i]));
    // From a sum of 4194304 on, the product no longer fits 32 bits.
    return uint32_t(uint64_t(sum) * 1024 / uint32_t(overlap));
}

int FindShift(std::span<const int16_t> now, std::span<const int16_t> before) {
    constexpr int kFarthest = 256;
    const uint32_t unmoved = Difference(now, before, 0);
    if (unmoved < 1024 * kScale) return 0;  // noise
    // A shift counts only if it gets below half the unmoved difference: 200000 has to fall under
    // 100000, or the result stays 0.
    uint32_t least = unmoved / 2;           // another scene fits nowhere
    int best = 0;
    // At least half of the entries overlap even at the farthest shift, so a few that match by
    // chance can't decide.
    const int farthest = std::min(kFarthest, int(now.size()) / 2);
    for (int shift = -farthest; shift <= farthest; ++shift) {
        const uint32_t difference = Difference(now, before, shift);
        if (difference >= least) continue;
        least = difference;
        best = shift;
    }
    return best;
}

void TakeRows(const h264e_frame& frame, int left, int right, std::span<int16_t> rows) {
    for (size_t y = 0; y < rows.size(); ++y) {
        const uint8_t* row = frame.At(0, 0, int(y));
        uint32_t sum = 0;
        for (int x = left; x < right; ++x) sum += row[x];
        // At most 255 * 64 = 16320, so means and their differences fit 16 bits.
        rows[y] = int16_t(sum * kScale / uint32_t(right - left));
    }
}

void TakeColumns(const h264e_frame& frame, int top, int bottom, std::span<int16_t> columns) {
    constexpr int kAtOnce = 16;
    // Whole groups of 16 are read and written, so the number of columns must be a multiple of 16.
    for (size_t first = 0; first < columns.size(); first += kAtOnce) {
        uint32_t sums[kAtOnce] = {};
        for (int y = top; y < bottom; ++y) {
            const uint8_t* row = frame.At(0, int(first), y);
            for (int x = 0; x < kAtOnce; ++x) sums[x] += row[x];
        }
        for (int x = 0; x < kAtOnce; ++x) {
            columns[first + size_t(x)] = int16_t(sums[x] * kScale / uint32_t(bottom - top));
        }
    }
}

}  // namespace

void h264e_take_profile(const h264e_frame& frame, h264e_profile& profile) {
    const int width = int(profile.columns[0].size()), height = int(profile.rows[0].size());
    for (int strip = 0; strip < kStrips; ++strip) {
        // Upright strips give row means, which show movement up or down; strips across give column
        // means, which show movement to the side. The profile's vectors must already have the
        // picture's size, as it is taken from them.
        TakeRows(frame, Edge(strip, width), Edge(strip + 1, width), profile.rows[strip]);
        TakeColumns(frame, Edge(strip, height), Edge(strip + 1, height), profile.columns[strip]);
    }
}

h264e_picture_shift h264e_find_shift(const h264e_profile& now, const h264e_profile& before) {
    h264e_picture_shift shift;
    for (size_t strip = 0; strip < kStrips; ++strip) {
        shift.x[strip] = FindShift(now.columns[strip], before.columns[strip]);
        shift.y[strip] = FindShift(now.rows[strip], before.rows[strip]);
    }
    return shift;
}
