#pragma once

#include "codecs/g729/basic_op.h"

// From a window of speech to its prediction filter.
namespace g729 {

constexpr int kWindow = 240;
constexpr int kLags = 12;  // voice detection looks at two more than the filter

struct tAutocorrelation {
    std::array<tDouble, kLags + 1> r;  // r[0] at full scale
    int exponent;                      // r x 2^exponent is four times the sum of products
};

tAutocorrelation Autocorr(const int16_t* window);
void Lag_window(tAutocorrelation& autocorrelation);

// The last filter that came out stable, with its first two reflection coefficients (Q15).
struct tStableFilter {
    tLpc a = {4096};
    std::array<int16_t, 2> rc{};
};

// Solves for the filter and the energy that it leaves. What would be unstable leaves both alone.
void Levinson(const tDouble* r, tStableFilter& filter, int16_t& energy);

// `lspOld` where the roots aren't found.
tLsp Az_lsp(const tLpc& a, const tLsp& lspOld);

}  // namespace g729
