#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/zant/zant_frame.h"
#include "codecs/zant/zant_lsf.h"

// From the parameters of a frame to sound: excitation, synthesis, post-filter; concealment of what
// was lost, and comfort noise where nothing was sent.

constexpr int kZantMaxLag = 286;
constexpr int kZantMinLag = 40;
constexpr int kZantExcitationPast = 297;  // the longest lag and half an interpolation filter

// The last five values, one for each subframe.
struct tZantHistory {
    std::array<float, 5> values{};

    void Add(float value);
    float Median() const;
};

struct tZantPostFilterState {
    float past[kZantOrder] = {};  // of the unfiltered speech
    float memory[kZantOrder] = {};
    float tilt = 0;
    float gain = 0;
};

struct tZantVoicingState {
    tZantHistory gains;
    float level = 0;
    int voicing = 0;  // 0 noisy to 2 voiced: pulses are spread less
    int onset = 0;
};

struct tZantCngState {
    tZantLsf lsf{}, targetLsf = kZantInitialLsf, lsfStep{};
    float energy = 0, targetEnergy = 0, energyStep = 0;
    int rampLeft = 0;  // frames until the target is reached
    int counter = 0;   // frames since the last SID; 0 during speech
    uint32_t seed = 4660;
};

struct tZantConcealState {
    tZantHistory gains{{0.1f, 0.1f, 0.1f, 0.1f, 0.1f}};
    tZantHistory levels{{0.5f, 0.5f, 0.5f, 0.5f, 0.5f}};
    float lastLevel = 0.5f;
    int lag = 80;
    bool smoothing = false;
    int losses = 0;  // 0 to 6
    bool previousIncomplete = false;
    uint32_t seed = 4660;
};

struct tZantDecState {
    // The past, the subframe in work, and one sample more for the smoothing of pitch pulses.
    float excitation[kZantExcitationPast + kZantSubframe + 1] = {};
    tZantLsf previousLsf = kZantInitialLsf;
    float synthesis[kZantOrder] = {};
    float tilt = 0;
    int gainLimitCounter = 0;
    tZantPostFilterState postFilter;
    tZantVoicingState voicing;
    tZantCngState cng;
    tZantConcealState conceal;
};

// How much of a frame has arrived.
constexpr int kZantComplete = 0;
constexpr int kZantLost = 1;
constexpr int ZantFirstClasses(int count) {
    return count + 1;
}

// Decodes the frame at the reader and advances it; a lost one reads nothing. False for a bad mode
// or when the data ends early; the state is unchanged then.
bool zant_decode(tZantDecState& state, std::span<int16_t, kZantFrame> out,
                 const tZantModeRecord& mode, int completeness, tZantBitReader& in);
