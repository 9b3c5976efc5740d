/*
 * Builds intra predictions from the samples next to a block. For 4x4 blocks the edges object lays
 * the neighbours out in one line with two smoothed versions of it, and the directional modes copy
 * runs of four from these, shifted from row to row. A table indexed by mode number leads to them.
 * The 16x16 functions read the reconstruction directly and write rows 16 bytes apart.
 */
#include "vcodec/h264/coder/intra_prediction.h"

#include <cstring>

#include "vcodec/h264/coder/sse2.h"

// Entries 0 to 3 go up the left side, 4 is the corner, 5 to 8 lie above and 9 to 12 above on the
// right. Missing ones become 0, except that a missing upper right repeats entry 8.
h264e_edges4x4::h264e_edges4x4(const uint8_t* block, int pitch, bool has_left, bool has_top,
                               bool has_corner, bool has_top_right)
    : has_left_(has_left), has_top_(has_top) {
    // A repeated sample at each end makes the last means those of the standard.
    uint8_t* s = samples_ + 1;
    const uint8_t* above = block - pitch;
    if (has_left) {
        for (int i = 0; i < 4; ++i) s[3 - i] = block[i * pitch - 1];
    } else {
        std::memset(s, 0, 4);
    }
    s[4] = has_corner ? above[-1] : 0;
    if (has_top) {
        std::memcpy(s + 5, above, 4);
    } else {
        std::memset(s + 5, 0, 4);
    }
    if (has_top && has_top_right) {
        std::memcpy(s + 9, above + 4, 4);
    } else {
        std::memset(s + 9, s[8], 4);
    }
    s[-1] = s[0];
    // Fills the array to its end, so the 16-byte loads below read nothing uninitialised.
    std::memset(s + 13, s[12], 18);

    const __m128i here = Load16(samples_), next = Load16(samples_ + 1);
    Store16(halves_, _mm_avg_epu8(here, next));

    // (a + 2 b + c + 2) / 4, from the mean of a and c rounded down.
    const __m128i before = _mm_slli_si128(here, 1);
    // _mm_avg_epu8 rounds up, so the lowest bit of a ^ c is taken off again. For 1, 2, 4 the outer
    // mean becomes 2 and the result 2, as 11 / 4 gives; with a mean of 3 it would be 3.
    const __m128i odd = _mm_and_si128(_mm_xor_si128(before, next), _mm_set1_epi8(1));
    Store16(thirds_, _mm_avg_epu8(here, _mm_sub_epi8(_mm_avg_epu8(before, next), odd)));
}

uint8_t h264e_edges4x4::Dc() const {
    const uint8_t* s = Samples();
    const int left = s[0] + s[1] + s[2] + s[3], top = s[5] + s[6] + s[7] + s[8];
    if (has_left_ && has_top_) return uint8_t((left + top + 4) >> 3);
    if (has_left_) return uint8_t((left + 2) >> 2);
    return has_top_ ? uint8_t((top + 2) >> 2) : 128;
}

namespace {

using tEdges = h264e_edges4x4;

void Rows(uint8_t* out, const uint8_t* a, const uint8_t* b, const uint8_t* c, const uint8_t* d) {
    std::memcpy(out, a, 4);
    std::memcpy(out + 4, b, 4);
    std::memcpy(out + 8, c, 4);
    std::memcpy(out + 12, d, 4);
}

void h264e_pred4x4_v(uint8_t* out, const tEdges& e) {
    const uint8_t* top = e.Samples() + 5;
    Rows(out, top, top, top, top);
}

void h264e_pred4x4_h(uint8_t* out, const tEdges& e) {
    for (int y = 0; y < 4; ++y) std::memset(out + 4 * y, e.Samples()[3 - y], 4);
}

void h264e_pred4x4_dc(uint8_t* out, const tEdges& e) {
    std::memset(out, e.Dc(), 16);
}

void h264e_pred4x4_ddl(uint8_t* out, const tEdges& e) {
    const uint8_t* t = e.Thirds() + 6;
    Rows(out, t, t + 1, t + 2, t + 3);
}

void h264e_pred4x4_ddr(uint8_t* out, const tEdges& e) {
    // Sample (x, y) is entry 4 + x - y, so each row starts one entry nearer the lower left.
    const uint8_t* t = e.Thirds() + 4;
    Rows(out, t, t - 1, t - 2, t - 3);
}

void h264e_pred4x4_vr(uint8_t* out, const tEdges& e) {
    const uint8_t *h = e.Halves(), *t = e.Thirds();
    // Rows 2 and 3 are rows 0 and 1 moved right by one, with a sample from the left side moved in.
    const uint8_t third[4] = {t[3], h[4], h[5], h[6]}, fourth[4] = {t[2], t[4], t[5], t[6]};
    Rows(out, h + 4, t + 4, third, fourth);
}

void h264e_pred4x4_hd(uint8_t* out, const tEdges& e) {
    const uint8_t *h = e.Halves(), *t = e.Thirds();
    const uint8_t line[10] = {h[0], t[1], h[1], t[2], h[2], t[3], h[3], t[4], t[5], t[6]};
    Rows(out, line + 6, line + 4, line + 2, line);
}

void h264e_pred4x4_vl(uint8_t* out, const tEdges& e) {
    const uint8_t *h = e.Halves(), *t = e.Thirds();
    Rows(out, h + 5, t + 6, h + 6, t + 7);
}

void h264e_pred4x4_hu(uint8_t* out, const tEdges& e) {
    const uint8_t *h = e.Halves(), *t = e.Thirds(), last = e.Samples()[0];
    // Nothing lies below the lowest left sample, so the rest of the line repeats it. Each row
    // starts two entries further on.
    const uint8_t line[10] = {h[2], t[2], h[1], t[1], h[0], t[0], last, last, last, last};
    Rows(out, line, line + 2, line + 4, line + 6);
}

}  // namespace

// The order must match the mode numbers, which AllowedModes uses as bit positions.
const h264e_intra4x4_function h264e_intra4x4_pred_table[9] = {
    h264e_pred4x4_v,  h264e_pred4x4_h,  h264e_pred4x4_dc, h264e_pred4x4_ddl, h264e_pred4x4_ddr,
    h264e_pred4x4_vr, h264e_pred4x4_hd, h264e_pred4x4_vl, h264e_pred4x4_hu,
};

void h264e_pred16x16_v(uint8_t* out, const uint8_t* recon, int pitch) {
    for (int y = 0; y < 16; ++y) std::memcpy(out + 16 * y, recon - pitch, 16);
}

void h264e_pred16x16_h(uint8_t* out, const uint8_t* recon, int pitch) {
    for (int y = 0; y < 16; ++y) std::memset(out + 16 * y, recon[y * pitch - 1], 16);
}

void h264e_pred16x16_dc(uint8_t* out, const uint8_t* recon, int pitch, uint8_t missing) {
    const bool has_left = !(missing & kMissingLeft), has_top = !(missing & kMissingTop);
    int sum = 0;
    for (int i = 0; i < 16; ++i) {
        if (has_left) sum += recon[i * pitch - 1];
        if (has_top) sum += recon[i - pitch];
    }
    int value = 128;
    if (has_left && has_top)
        value = (sum + 16) >> 5;
    else if (has_left || has_top)
        value = (sum + 8) >> 4;
    std::memset(out, value, 256);
}

void h264e_pred16x16_plane(uint8_t* out, const uint8_t* recon, int pitch) {
    const uint8_t* top = recon - pitch;
    const uint8_t* left = recon - 1;
    int h = 0, v = 0;
    for (int i = 1; i <= 8; ++i) {
        // At i = 8 both differences read the corner sample, so this mode needs it along with left
        // and top.
        h += i * (top[7 + i] - top[7 - i]);
        v += i * (left[(7 + i) * pitch] - left[(7 - i) * pitch]);
    }
    // A slope of one sample per column gives h = 408 and b = 32, which the shift by 5 below turns
    // back into 1.
    const int b = (5 * h + 32) >> 6, c = (5 * v + 32) >> 6;
    const int a = 16 * (left[15 * pitch] + top[15]) + 16;
    for (int y = 0; y < 16; ++y) {
        for (int x = 0; x < 16; ++x) {
            out[16 * y + x] = Clip1((a + b * (x - 7) + c * (y - 7)) >> 5);
        }
    }
}
