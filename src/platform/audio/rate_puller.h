#pragma once

#include <cstdint>
#include <vector>

// Gives one sample after another at a new rate and pulls as many of the old rate as it needs.
// Sound comes out half a kernel later; equal rates change nothing.
class RatePuller {
public:
    RatePuller(uint32_t fromHz, uint32_t toHz);

    template <class Next>
    int16_t Pull(Next&& next) {
        if (from_ == to_) return next();
        while (owed_ > 0) {
            Push(next());
            --owed_;
        }
        const int16_t sample = Filter();
        phase_ += from_;
        owed_ = phase_ / to_;
        phase_ %= to_;
        return sample;
    }

private:
    void Push(int16_t sample);
    int16_t Filter() const;

    uint32_t from_;  // both without their common factor
    uint32_t to_;
    uint32_t phase_ = 0;
    uint32_t owed_ = 1;
    uint32_t taps_ = 0;
    std::vector<float> kernels_;  // one for each phase
    std::vector<float> history_;  // twice over, so that the last `taps_` lie in one piece
    uint32_t newest_ = 0;
};
