#pragma once

#include <cstdint>

#include "zelaudiolib.h"

// Sample rates travel as the client's codes, ZEL_RATE_...
constexpr uint32_t kRateNone = 0;  // or unknown

uint32_t GetSampleRateCode(uint32_t hz);   // 0 for any other rate
uint32_t GetSampleRateHz(uint32_t code);   // 5512 for code 1; 0 for a bad code
uint32_t GetSampleRateX10(uint32_t code);  // 55125 for code 1; 0 for a bad code
bool IsValidSampleRateCode(uint32_t code, uint32_t* out);

// Media time is counted in ticks of 1/8000 s. The rate in tenths of Hz; 0 gives 0.
uint32_t PcmBytesToTicks8k(uint32_t bytes, uint32_t rateX10);
