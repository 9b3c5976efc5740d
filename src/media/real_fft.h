#pragma once

#include <complex>
#include <span>

// The spectrum of 256 samples, unscaled: bins 0 to 127. The real part of bin 0 is the sum; its
// imaginary part holds bin 128.
void RealFft256(std::span<const float, 256> samples, std::span<std::complex<float>, 128> bins);
