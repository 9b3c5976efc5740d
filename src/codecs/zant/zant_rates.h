#pragma once

#include <cstdint>

#include "codecs/zant/zant_packet.h"

// Which mode and which copies serve best at a bit rate and a loss.

constexpr uint32_t kZantMinBitRate = 7700;
constexpr uint32_t kZantMaxLoss = 30;  // percent

struct tZantRateChoice {
    uint32_t mode;
    tZantCopies copies;
};
tZantRateChoice zant_select_rate(uint32_t bitRate, uint32_t lossPercent);

// The copies that clients may ask for by number, each with the bit rate it adds.
constexpr uint32_t kZantRedundancies = 14;
extern const tZantCopies kZantRedundancyCopies[kZantRedundancies];
extern const uint32_t kZantRedundancyBitRates[kZantRedundancies];
