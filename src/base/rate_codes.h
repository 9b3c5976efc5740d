#pragma once

#include <cstdint>

// Sample rates travel as codes 1 to 9; 0 is none or unknown.
enum SampleRateCode : uint32_t {
    kRateNone = 0,
    kRate5512 = 1,
    kRate8000 = 2,
    kRate11025 = 3,
    kRate16000 = 4,
    kRate22050 = 5,
    kRate24000 = 6,
    kRate32000 = 7,
    kRate44100 = 8,
    kRate48000 = 9,
};

uint32_t GetSampleRateCode(uint32_t hz);   // 0 for any other rate
uint32_t GetSampleRateHz(uint32_t code);   // 5512 for code 1; 0 for a bad code
uint32_t GetSampleRateX10(uint32_t code);  // 55125 for code 1; 0 for a bad code
bool IsValidSampleRateCode(uint32_t code, uint32_t* out);

// Media time is counted in ticks of 1/8000 s. The rate in tenths of Hz; 0 gives 0.
uint32_t PcmBytesToTicks8k(uint32_t bytes, uint32_t rateX10);
