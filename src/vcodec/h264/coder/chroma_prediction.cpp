/*
 * Predicts chroma blocks from another picture or from their surroundings. For motion, Bilinear
 * mixes the four samples around a position given in eighths of a sample, and
 * h264e_chroma_pred_cost also measures how far the prediction is from the source. For intra
 * blocks, four functions of one signature are reached through a table and fill an 8x8 block from
 * its neighbours in the same buffer. The DC one alone heeds what is missing, so the others may be
 * chosen only where their neighbours exist.
 */
#include "vcodec/h264/coder/chroma_prediction.h"

#include <algorithm>
#include <cstring>

#include "vcodec/h264/coder/sse2.h"

namespace {

template <int Size>
void Bilinear(const h264e_plane& plane, h264e_mv position, uint8_t* out, int pitch) {
    // The low three bits are the fraction, also for negative positions: -3 is sample -1 and 5/8.
    // The clamp below leaves the fraction alone, and as a block reads up to Size + 1 samples each
    // way, the plane needs a border that wide all round.
    const int fx = position.x & 7, fy = position.y & 7;
    // Further outside, the picture looks the same.
    const uint8_t* in = plane.At(std::clamp(position.x >> 3, -Size - 1, plane.width),
                                 std::clamp(position.y >> 3, -Size - 1, plane.height));
    const int in_pitch = plane.pitch;
    if ((fx | fy) == 0) {
        for (int r = 0; r < Size; ++r, in += in_pitch, out += pitch) std::memcpy(out, in, Size);
        return;
    }
    const auto load = [](const uint8_t* p) { return Widen(Size == 8 ? Load8(p) : Load4(p)); };
    const auto weight = [](int value) { return _mm_set1_epi16(int16_t(value)); };
    // Each row's horizontal mean serves two rows of the prediction.
    const auto mix = [&, left = weight(8 - fx), right = weight(fx)](const uint8_t* p) {
        return _mm_add_epi16(_mm_mullo_epi16(load(p), left), _mm_mullo_epi16(load(p + 1), right));
    };
    // The weights add up to 64, so the largest sum is 255 * 64 + 32 = 16352, which fits 16 bits.
    // Halfway both ways, 10, 20, 30 and 40 give 1632 >> 6 = 25.
    const __m128i upper = weight(8 - fy), lower = weight(fy);
    __m128i row = mix(in);
    for (int r = 0; r < Size; ++r, out += pitch) {
        in += in_pitch;
        const __m128i next = mix(in);
        __m128i sum = _mm_add_epi16(_mm_mullo_epi16(row, upper), _mm_mullo_epi16(next, lower));
        sum = _mm_srli_epi16(_mm_add_epi16(sum, weight(32)), 6);
        sum = _mm_packus_epi16(sum, sum);
        if (Size == 8)
            Store8(out, sum);
        else
            Store4(out, sum);
        row = next;
    }
}

void h264e_chroma_intra_v(uint8_t* out, int pitch, uint8_t) {
    for (int y = 0; y < 8; ++y) std::memcpy(out + y * pitch, out - pitch, 8);
}

void h264e_chroma_intra_h(uint8_t* out, int pitch, uint8_t) {
    for (int y = 0; y < 8; ++y, out += pitch) std::memset(out, out[-1], 8);
}

void h264e_chroma_intra_dc(uint8_t* out, int pitch, uint8_t missing) {
    const bool has_left = !(missing & kMissingLeft), has_top = !(missing & kMissingTop);
    int top[2] = {}, left[2] = {};
    for (int i = 0; i < 8; ++i) {
        if (has_top) top[i / 4] += out[i - pitch];
        if (has_left) left[i / 4] += out[i * pitch - 1];
    }
    for (int block = 0; block < 4; ++block) {
        const int r = block / 2, c = block % 2;
        // The corner blocks of the main diagonal use both sides, the others the nearer one.
        const bool use_top = has_top && (r == c || c == 1 || !has_left);
        const bool use_left = has_left && (r == c || r == 1 || !has_top);
        // Stays when both sides are missing. With one side missing, blocks take the other: without
        // a top, the upper right one uses the upper half of the left column.
        int value = 128;
        if (use_top && use_left)
            value = (top[c] + left[r] + 4) >> 3;
        else if (use_top)
            value = (top[c] + 2) >> 2;
        else if (use_left)
            value = (left[r] + 2) >> 2;
        for (int y = 0; y < 4; ++y) std::memset(out + (4 * r + y) * pitch + 4 * c, value, 4);
    }
}

void h264e_chroma_intra_plane(uint8_t* out, int pitch, uint8_t) {
    const uint8_t* top = out - pitch;
    const uint8_t* left = out - 1;
    int h = 0, v = 0;
    for (int i = 1; i <= 4; ++i) {
        // At i = 4 both differences reach the corner sample above and to the left, so that has to
        // exist too. A top row that rises by 1 gives h = 60 and b = 32, which is 1 for each column
        // after the shift by 5.
        h += i * (top[3 + i] - top[3 - i]);
        v += i * (left[(3 + i) * pitch] - left[(3 - i) * pitch]);
    }
    const int b = (17 * h + 16) >> 5, c = (17 * v + 16) >> 5;
    const int a = 16 * (left[7 * pitch] + top[7]) + 16;
    for (int y = 0; y < 8; ++y) {
        for (int x = 0; x < 8; ++x)
            out[y * pitch + x] = Clip1((a + b * (x - 3) + c * (y - 3)) >> 5);
    }
}

}  // namespace

void h264e_chroma_bilinear8x8(const h264e_plane& plane, h264e_mv position, uint8_t* out,
                              int pitch) {
    Bilinear<8>(plane, position, out, pitch);
}

void h264e_chroma_bilinear4x4(const h264e_plane& plane, h264e_mv position, uint8_t* out,
                              int pitch) {
    Bilinear<4>(plane, position, out, pitch);
}

uint32_t h264e_chroma_pred_cost(const h264e_plane& plane, const uint8_t* source, h264e_mv position,
                                uint8_t* out, int pitch) {
    Bilinear<8>(plane, position, out, pitch);
    __m128i sum = _mm_setzero_si128();
    for (int y = 0; y < 8; ++y, out += pitch, source += 8) {
        sum = _mm_add_epi32(sum, _mm_sad_epu8(Load8(source), Load8(out)));
    }
    return LowSum(sum);
}

// The order is that of the standard's 16x16 luma modes; its chroma modes have DC at 0 and vertical
// at 2.
const h264e_chroma_intra_function h264e_chroma_intra_table[4] = {
    h264e_chroma_intra_v, h264e_chroma_intra_h, h264e_chroma_intra_dc, h264e_chroma_intra_plane};
