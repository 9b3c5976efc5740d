#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "audio/solvane/tap_kernels.h"

// Predicts the echo in every frequency bin from the far end's past spectra. The main filter makes
// the estimate that counts; the second one adapts in its place while the near end may mislead it.
class tEchoFilter {
public:
    static constexpr size_t kBins = 65;
    // The last two are main filters of before.
    enum Which { Main, Second, Kept, KeptBefore };

    // Allocates; `taps`: blocks of the past, a multiple of 32.
    void Resize(size_t taps);
    size_t GetTaps() const { return taps_; }

    void ClearHistory();
    void ClearFilters();

    void CopyMainToSecond() { filters_[Second] = filters_[Main]; }
    void CopySecondToMain() { filters_[Main] = filters_[Second]; }

    void Keep();
    void TakeBack();  // what was kept before the last time

    void Push(size_t bin, slv::Complex16 farEnd);
    void Advance() { position_ = position_ == 0 ? taps_ : position_ - 1; }  // after the whole block

    // In 16.16. `age`: 0 for the newest block, 1 for the one before.
    slv::Complex32 Estimate(Which which, size_t bin, size_t age = 0) const;

    // Neighbouring blocks share most of their sound, and a filter learns little from hearing it
    // again. So it learns from what is left when half of the last block is taken out, of the far
    // end and of the error alike.
    static slv::Complex32 GetNews(slv::Complex32 now, slv::Complex32 last, size_t bin);
    slv::Complex16 GetNews(size_t bin) const { return news_[Start(bin)]; }
    void Learn(Which which, size_t bin, slv::Complex16 factor);

    // The far end comes `blocks` earlier than before, or later if negative: what was learned moves
    // along. The history stays as it is.
    void Move(int blocks);

    // Lets those parts of the filters learn fastest that hold most of the echo. The others would
    // add more noise than they take away.
    void WeighParts();

    static constexpr size_t kParts = 8;
    // The summed squares of the main filter's coefficients, where 1 takes all the sound.
    std::array<float, kParts> GetPartPowers(size_t bin) const;
    // The far end's sound that the filter has just forgotten.
    slv::Complex16 GetOldest(size_t bin) const { return history_[Start(bin) + taps_]; }

    // Turns the phase of the echo that is expected, by `angle` in radians for each bin's number. To
    // be called for every block; a block turns only some of the bins, by as much more.
    void Turn(double angle);
    void TurnAtOnce(double angle) {
        for (size_t i = 0; i < kTurns; ++i) Turn(angle / kTurns);
    }

    // The main filter's largest coefficient, |re| + |im| in Q15.
    int FindPeakTap() const;

private:
    // Every value is kept twice, so that the last ones are always contiguous, newest first.
    size_t Start(size_t bin) const { return bin * 2 * (taps_ + 1) + position_; }
    void Store(std::vector<slv::Complex16>& history, size_t bin, slv::Complex16 value) {
        history[Start(bin)] = history[Start(bin) + taps_ + 1] = value;
    }

    static constexpr size_t kTurns = 8;  // blocks until every bin had its turn

    size_t taps_ = 0;
    size_t position_ = 0;
    std::vector<slv::Complex16> history_;
    std::vector<slv::Complex16> news_;
    std::array<std::vector<slv::Complex16>, 4> filters_;
    std::array<float, kParts> weights_;  // 1 for the strongest
    size_t turning_ = 0;
};
