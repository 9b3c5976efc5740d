#pragma once

#include <array>
#include <cstddef>
#include <span>

#include "audio/solvane/fixed_point.h"

// Hears that the echo comes earlier or later all at once, as after a moment in which a sound device
// lost something: what the filter expects is then found at another time.
class tEchoJump {
public:
    static constexpr size_t kFirstBin = 2;
    static constexpr size_t kEndBin = 30;

    // One block's spectra; `echoes`, in 16.16: what the filter expects. Whether the echo has
    // jumped.
    bool Process(std::span<const slv::Complex16> nearEnd, std::span<const slv::Complex32> echoes);

    double GetSamples() const { return samples_; }  // later than before; or earlier, if negative

private:
    static constexpr size_t kBins = kEndBin - kFirstBin;
    static constexpr size_t kMostBlocks = 12;  // either way
    static constexpr size_t kOffsets = 2 * kMostBlocks + 1;

    struct tSpectrum {
        std::array<float, kBins> re{};
        std::array<float, kBins> im{};
    };
    struct tEnd {
        std::array<tSpectrum, kMostBlocks + 1> past{};  // a ring
        std::array<float, kBins> power{};

        void Push(size_t at, const tSpectrum& spectrum);
    };

    bool Find();
    // How much both ends have in common, from 0 to 1, when one is moved by whole blocks and some
    // samples.
    float Match(size_t offset, int samples) const;

    tEnd near_;
    tEnd echo_;
    std::array<tSpectrum, kOffsets> common_{};  // the first ones: the echo comes earlier
    std::array<float, kBins> scale_{};
    size_t blocks_ = 0;
    double samples_ = 0;
};
