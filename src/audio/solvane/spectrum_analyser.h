#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "audio/solvane/fft.h"

// Both ends' spectra by overlapping frames of 128 samples, moving by 32, in one transform.
class tSpectrumAnalyser {
public:
    static constexpr size_t kFrame = 128;
    static constexpr size_t kBlock = 32;
    static constexpr size_t kBins = kFrame / 2 + 1;
    static constexpr int16_t kEmphasis = 16383;  // Q15

    struct tSpectra {
        std::array<slv::Complex16, kBins>
            farEnd;  // conjugated, as are all spectra of the canceller
        std::array<slv::Complex16, kBins> nearEnd;  // half as large
    };

    void PushFarEnd(std::span<const int16_t> samples) { far_.Push(samples); }
    void PushNearEnd(std::span<const int16_t> samples) { near_.Push(samples); }
    void Analyse(tSpectra& spectra) const;
    void ClearFarEnd();

    static const std::array<int16_t, kFrame>& Window();

private:
    struct tEnd {
        std::array<int16_t, kFrame> frame{};
        int16_t last = 0;

        void Push(std::span<const int16_t> samples);
    };

    tEnd far_;
    tEnd near_;
};

// The way back: one transform gives the sounds of two spectra.
class tSpectrumSynthesis {
public:
    static constexpr size_t kFrame = tSpectrumAnalyser::kFrame;
    static constexpr size_t kBlock = tSpectrumAnalyser::kBlock;

    // `spectrum`: the first sound's plus i times the second one's, 2^7 times as large as the
    // analyser's.
    void Process(std::array<slv::Complex32, kFrame>& spectrum, std::span<int16_t, kBlock> first,
                 std::span<int16_t, kBlock> second);
    void ClearSecond() { second_ = {}; }

private:
    struct tOutput {
        std::array<int16_t, kFrame> overlap{};
        int16_t last = 0;

        void Add(size_t i, int32_t value);
        void Take(std::span<int16_t> out);
    };

    tOutput first_;
    tOutput second_;
};
