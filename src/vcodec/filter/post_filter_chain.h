#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "vcodec/lib/decoder_interface.h"
#include "vcodec/lib/picture_layout.h"

// How strongly each macroblock was quantised: half the quantiser step, in raster order.
struct tQuantiserTable {
    std::span<const uint8_t> strengths;
    int stride = 0;

    int At(int x, int y, int shift) const {
        return strengths[size_t(y >> shift) * size_t(stride) + size_t(x >> shift)];
    }
};

// Cleans and adjusts decoded Yuv420p pictures. The pictures given are references of the decoder and
// are never written.
class tPostFilterChain {
public:
    void Set(const tVcPostfilterSettings& settings);
    const tVcPostfilterSettings& Settings() const { return settings_; }
    bool IsOn() const;
    bool NeedsQuantisers() const;

    // The result stays until the next call. `quantisers` may be empty: filters that need them then
    // do nothing.
    tVcPicture Run(const tVcPicture& picture, int width, int height,
                   std::span<const uint8_t> quantisers, int quantiser_stride);

private:
    tVcPostfilterSettings settings_;
};
