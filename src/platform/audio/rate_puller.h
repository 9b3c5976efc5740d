#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/audio/sinc_table.h"

// Gives one sample after another at a new rate and pulls as many of the old rate as it needs.
// Sound comes out half a kernel later; equal rates change nothing.
class RatePuller {
public:
    // Only their ratio counts: rates may be in any unit.
    RatePuller(uint64_t from, uint64_t to);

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

    uint64_t from_;  // both without their common factor
    uint64_t to_;
    uint64_t phase_ = 0;
    uint64_t owed_ = 1;
    std::optional<SincTable> table_;
    std::vector<float> history_;  // twice over, so that the last ones lie in one piece
    uint32_t newest_ = 0;
};
