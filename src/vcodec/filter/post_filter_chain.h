#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "vcodec/filter/plane_filters.h"
#include "vcodec/lib/decoder_interface.h"
#include "vcodec/lib/picture_layout.h"

// Cleans and adjusts decoded I420 pictures. The pictures it gets are references of the decoder
// and are never written.
class tPostFilterChain {
public:
    void Set(const tVcPostfilterSettings& settings);
    const tVcPostfilterSettings& Settings() const { return settings_; }
    bool IsOn() const { return WorkPictures() > 0; }
    // Some filters do nothing without them.
    bool NeedsQuantisers() const;

    // The result stays until the next call. `quantisers` holds one for each macroblock, 0 to 51.
    // Without memory the picture comes back as it is.
    tPictureView Run(const tPictureView& picture, std::span<const uint8_t> quantisers,
                     int32_t stride);

private:
    int WorkPictures() const;
    bool Resize(int32_t width, int32_t height);
    void TakeQuantisers(std::span<const uint8_t> quantisers, int32_t stride);
    template <class Function>
    void ForEachPlane(Function&& function) const;

    void SmoothOverTime(const tPictureView& from);
    void Adjust(const tPictureView& from);
    void Flip(const tPictureView& from, tVcOwnedPicture& to) const;

    tVcPostfilterSettings settings_;
    std::array<uint8_t, 256> luma_{}, chroma_{};  // what the adjustment makes of each sample

    int32_t width_ = 0, height_ = 0;
    std::array<tVcOwnedPicture, 2> work_;
    tVcOwnedPicture last_;  // the picture before, unfiltered
    bool has_last_ = false;

    std::vector<uint8_t> strengths_;
    tQuantiserTable quantisers_;
};
