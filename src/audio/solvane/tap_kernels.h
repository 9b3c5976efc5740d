#pragma once

#include <span>

#include "audio/solvane/fixed_point.h"

// The inner loops of the echo filter, over the taps of one frequency bin. The vector forms give the
// same values as the plain ones, bit by bit, and take a multiple of 4 taps.
namespace slv {

// Twice the sum of conj(history) * taps, modulo 2^32.
Complex32 TapDotPlain(std::span<const Complex16> history, std::span<const Complex16> taps);
Complex32 TapDot(std::span<const Complex16> history, std::span<const Complex16> taps);

// taps += history * factor, Q15, modulo 2^16.
void TapUpdatePlain(std::span<const Complex16> history, std::span<Complex16> taps,
                    Complex16 factor);
void TapUpdate(std::span<const Complex16> history, std::span<Complex16> taps, Complex16 factor);

}  // namespace slv
