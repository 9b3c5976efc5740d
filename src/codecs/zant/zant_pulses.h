#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/zant/zant_frame.h"

// Pulses of one layer in one subframe. They share a gain and differ by sign; no two layers of a
// subframe have a pulse at the same position, so a position is coded as its number among the free.
struct tZantPulses {
    int count = 0;
    std::array<uint8_t, kZantMaxPulses> positions{};  // ascending
    std::array<float, kZantMaxPulses> amplitudes{};
    float gain = 0;
};

using tZantLayerPulses = std::array<tZantPulses, kZantModes>;

// Adds the pulses of some layers to `out`.
void zant_sum_pulses(std::span<const tZantPulses> layers, tZantVector& out);

// Gain of an enhancement layer, relative to the one below.
float zant_relative_gain(uint32_t index, int gainBits);

// Positions outside the subframe, which only a broken packet has, leave it without pulses.
void zant_decode_pulses(std::span<const tZantLayerCode> codes, std::span<tZantPulses> layers);

// Fills in position and sign codes of `codes` from sorted pulses.
void zant_encode_pulses(std::span<const tZantPulses> layers, std::span<tZantLayerCode> codes);
