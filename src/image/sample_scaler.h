#pragma once

#include <cstddef>
#include <cstdint>

#include "image/rgb_rows.h"

// One kind of sample of a picture: a plane, all pixels of an RGB picture, the luma of YUY2.
template <typename Byte>
struct tSamples {
    Byte* first;
    size_t stride;
    uint32_t width, height;
    uint32_t bytes = 1;              // that belong together
    uint32_t step = bytes;           // from one sample to the next
    const tRgbRows* rows = nullptr;  // for pixels that aren't whole bytes
};

enum class tLastSample {
    JustBefore,  // the last sample lies 1/256 before the source's last
    Exact,
};

// How often a picture should be halved before it is scaled, so that no sample is skipped.
uint32_t CountHalvings(uint32_t width, uint32_t height, uint32_t newWidth, uint32_t newHeight);

// Bilinear. The corners of both pictures lie on each other.
void ScaleSamples(const tSamples<const uint8_t>& source, const tSamples<uint8_t>& destination,
                  uint32_t halvings, tLastSample last);
