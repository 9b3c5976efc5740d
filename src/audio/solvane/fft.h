#pragma once

#include <array>

#include "audio/solvane/fixed_point.h"

// Complex transforms in 32-bit fixed point, in place, without scaling between the stages. They take
// and give natural order.
namespace slv {

void Fft128(std::array<Complex32, 128>& x);
void Fft16(std::array<Complex32, 16>& x);  // saturates

}  // namespace slv
