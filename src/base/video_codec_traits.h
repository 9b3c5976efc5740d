#pragma once

#include <cstdint>
#include <span>

// One step of a video codec's ladder of rates, for pictures of 352 x 288.
struct tVideoMode {
    uint32_t bitrate;
    float frameRate;
    float areaScale;  // of the picture, where it must run faster than this
};

// What a video codec can do. Whoever adapts a codec asks here, so a new one needs a row.
struct tVideoCodecTraits {
    uint32_t codecType = 0;
    bool isOurs = false;    // keeps to the rate that was set, and squeezes pictures into its size
    bool isScaled = false;  // its pictures may get smaller, to save processor time or bits
    bool canProbe = false;  // it can pad its stream, to try a higher rate
    std::span<const tVideoMode> ladder{};  // the lowest rate first; empty: its rate stays
    // The share of its processor time that its cheaper mode still takes, at least and at most.
    float economyLow = 0, economyHigh = 0;
};

// A client's codec can do nothing of this.
const tVideoCodecTraits& GetVideoCodecTraits(uint32_t codecType);

// The same shares by mode: 0 is the normal one (1.0), 1 the cheaper; 0.0 where nothing is known.
double GetVideoCodecFactorLow(uint32_t codecType, uint32_t mode);
double GetVideoCodecFactorHigh(uint32_t codecType, uint32_t mode);
