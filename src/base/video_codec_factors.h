#pragma once

#include <cstdint>

// The share of an encoder's processor time that its cheaper mode still takes, at least and at most.
// Mode 0 is the normal one (1.0), mode 1 the cheaper; 0.0 where nothing is known.
double GetVideoCodecFactorLow(uint32_t codecType, uint32_t mode);
double GetVideoCodecFactorHigh(uint32_t codecType, uint32_t mode);
