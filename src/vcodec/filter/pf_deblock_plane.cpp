#include <array>
#include <cstdlib>
#include <cstring>

#include "vcodec/filter/plane_filters.h"

namespace {

// Four samples at once, the leftmost in the lowest byte.
using tRow = uint32_t;

tRow Load(const uint8_t* from) {
    tRow row;
    std::memcpy(&row, from, sizeof row);
    return row;
}

void Store(uint8_t* to, tRow row) {
    std::memcpy(to, &row, sizeof row);
}

// Each byte rounded up.
constexpr tRow Mean(tRow a, tRow b) {
    return (a & b) + ((a ^ b) & 0x01010101) + (((a ^ b) & 0xFEFEFEFE) >> 1);
}

// What a quarter, a half, three quarters and the whole of a difference add to four equal samples.
constexpr auto kRamps = [] {
    std::array<tRow, 512> ramps{};
    for (int d = -256; d < 256; ++d) {
        for (int k = 0; k < 4; ++k) {
            ramps[size_t(d + 256)] |= tRow(uint8_t((d * (k + 1) + 2) / 4)) << 8 * k;
        }
    }
    return ramps;
}();

// From a towards b. Downwards the bytes carry into each other: a level or two, which nobody sees.
tRow Ramp(int a, int b) {
    return uint32_t(a) * 0x01010101 + kRamps[size_t(b - a + 256)];
}

bool RepeatsDownwards(const tRow (&r)[4]) {
    return r[1] == r[2] ? r[0] == r[1] || r[2] == r[3] : r[0] == r[1] && r[2] == r[3];
}

bool RepeatsSideways(const tRow (&r)[4]) {
    const tRow changes = (r[0] ^ r[0] >> 8) | (r[3] ^ r[3] >> 8);
    return !(changes & 0xFFFF) || !(changes & 0xFF00FF) || !(changes & 0xFFFF00);
}

// Both ways flat: a plane through the samples around the block.
void RampBothWays(const tFilterPlane& plane, int x, int y, tRow (&r)[4]) {
    const auto at = [&](int dx, int dy) { return int(*plane.At(x + dx, y + dy)); };
    const tRow top = Ramp((at(0, -1) + at(-1, 0)) >> 1, (2 * at(3, -1) + at(4, 0) + at(3, 0)) >> 2);
    r[3] =
        Ramp((at(0, 4) + 2 * at(-1, 3) + at(0, 3)) >> 2, (at(4, 3) + at(3, 4) + 2 * at(3, 3)) >> 2);
    r[1] = Mean(top, r[3]);
    r[0] = Mean(top, r[1]);
    r[2] = Mean(r[1], r[3]);
}

void SmoothFlatBlock(const tFilterPlane& plane, int x, int y, int most) {
    const auto at = [&](int dx, int dy) { return int(*plane.At(x + dx, y + dy)); };
    if (std::abs(at(-1, -1) - at(4, 4)) > most || std::abs(at(4, -1) - at(-1, 4)) > most) return;

    tRow r[4];
    for (int i = 0; i < 4; ++i) r[i] = Load(plane.At(x, y + i));
    const bool repeats_sideways = RepeatsSideways(r);
    if (RepeatsDownwards(r)) {
        if (repeats_sideways) {
            RampBothWays(plane, x, y, r);
        } else {
            const tRow above = Load(plane.At(x, y - 1)), below = Load(plane.At(x, y + 4));
            r[3] = Mean(r[3], below);
            r[1] = Mean(above, r[3]);
            r[0] = Mean(above, r[1]);
            r[2] = Mean(r[3], r[1]);
        }
    } else if (repeats_sideways) {
        for (int i = 0; i < 4; ++i) r[i] = Ramp(at(-1, i), (at(3, i) + at(4, i)) >> 1);
    } else {
        return;
    }
    for (int i = 0; i < 4; ++i) Store(plane.At(x, y + i), r[i]);
}

// Brings the samples at both sides of an edge nearer, unless the picture has an edge there.
void Soften(uint8_t& before, uint8_t& behind, int quantiser) {
    const int step = before - behind;
    if (std::abs(step) >= 2 * quantiser) return;
    before = uint8_t(before - (step >> 2));
    behind = uint8_t(behind + (step >> 2));
}

}  // namespace

void pf_deblock_plane(const tFilterPlane& plane, const tQuantiserTable& quantisers) {
    const int bottom = (plane.height + 3) / 4 * 4 - 4, right = (plane.width + 3) / 4 * 4 - 4;
    if (plane.width <= 4 || bottom <= 4) return;
    for (int y = 4; y < bottom; y += 4) {
        for (int x = 4; x < right; x += 4) {
            SmoothFlatBlock(plane, x, y, 2 * quantisers.At(plane, x, y));
        }
        if (y % 8 == 0) {
            for (int x = 0; x < plane.width; ++x) {
                Soften(*plane.At(x, y - 1), *plane.At(x, y), quantisers.At(plane, x, y - 4));
            }
        }
        for (int x = 8; x < plane.width; x += 8) {
            const int quantiser = quantisers.At(plane, x, y - 4);
            for (int row = y - 4; row < y; ++row) {
                Soften(*plane.At(x - 1, row), *plane.At(x, row), quantiser);
            }
        }
    }
}
