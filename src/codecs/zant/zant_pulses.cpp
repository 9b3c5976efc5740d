/*
 * Converts the pulses of a subframe to numbers and back. Each layer's positions are renumbered
 * among those that lower layers left free, and the set of them becomes a single number by sums of
 * binomials. Encoder and decoder therefore have to go through the layers in the same order and
 * keep the same set of used positions.
 */
#include "codecs/zant/zant_pulses.h"

#include <bitset>

#include "codecs/zant/zant_kernels.h"

namespace {

// Binomials C(n, k) for k up to 6.
constexpr auto kChoose = [] {
    std::array<std::array<uint32_t, kZantMaxPulses + 1>, kZantSubframe> table{};
    for (int n = 0; n < kZantSubframe; ++n) {
        table[n][0] = 1;
        for (int k = 1; k <= kZantMaxPulses && n > 0; ++k)
            table[n][k] = table[n - 1][k - 1] + table[n - 1][k];
    }
    return table;
}();

using tPositions = std::bitset<kZantSubframe>;

// The n-th position that isn't used; kZantSubframe when there are fewer.
int FreePosition(const tPositions& used, uint32_t n) {
    // The count goes down at free positions only: with 2 and 5 used, number 2 is position 3.
    for (int position = 0; position < kZantSubframe; ++position)
        if (!used[position] && n-- == 0) return position;
    return kZantSubframe;
}

void DecodePositions(const tZantLayerCode& code, std::array<uint32_t, kZantMaxPulses>& numbers) {
    if (code.desc.pulses == 1) {
        numbers[0] = code.position;
        return;
    }
    uint32_t rest = code.position;
    int k = code.desc.pulses;
    // Takes the largest n whose binomial still fits, from the last pulse to the first. For 7 and
    // two pulses, C(4, 2) = 6 gives 4 and the remaining 1 gives 1. C(n, k) is 0 below k, so every
    // pulse gets a number and they ascend.
    for (int n = kZantSubframe - 1; n >= 0 && k > 0; --n) {
        if (rest < kChoose[n][k]) continue;
        rest -= kChoose[n][k];
        numbers[--k] = static_cast<uint32_t>(n);
    }
}

}  // namespace

void zant_sum_pulses(std::span<const tZantPulses> layers, tZantVector& out) {
    for (const tZantPulses& layer : layers)
        for (int i = 0; i < layer.count; ++i) out[layer.positions[i]] += layer.amplitudes[i];
}

float zant_relative_gain(uint32_t index, int gainBits) {
    // Runs from 0.4 for index 0 to 1.4 for the highest. gainBits must be at least 1, or the
    // divisor is 0.
    return 0.4f + static_cast<float>(index) / static_cast<float>((1 << gainBits) - 1);
}

void zant_decode_pulses(std::span<const tZantLayerCode> codes, std::span<tZantPulses> layers) {
    tPositions used;
    float gain = 0;
    for (size_t layer = 0; layer < codes.size(); ++layer) {
        const tZantLayerCode& code = codes[layer];
        tZantPulses& pulses = layers[layer];
        pulses.count = code.desc.pulses;
        // A layer without pulses leaves the gain alone, so the next one is relative to the last
        // that had some.
        if (pulses.count == 0) continue;
        gain = layer == 0 ? zant_log_level(code.gainIndex)
                          : gain * zant_relative_gain(code.gainIndex, code.desc.gainBits);
        pulses.gain = gain;

        std::array<uint32_t, kZantMaxPulses> numbers{};
        DecodePositions(code, numbers);
        // Kept apart until the layer is done, because all its numbers refer to the positions that
        // were free before it.
        tPositions own;
        for (int i = 0; i < pulses.count; ++i) {
            const int position = FreePosition(used, numbers[i]);
            if (position >= kZantSubframe) {
                // Layers that are already decoded are emptied as well, so no half of a subframe is
                // left.
                for (tZantPulses& any : layers) any.count = 0;
                return;
            }
            pulses.positions[i] = static_cast<uint8_t>(position);
            pulses.amplitudes[i] = code.signs >> i & 1 ? -gain : gain;
            own.set(position);
        }
        used |= own;
    }
}

void zant_encode_pulses(std::span<const tZantPulses> layers, std::span<tZantLayerCode> codes) {
    tPositions used;
    for (size_t layer = 0; layer < layers.size(); ++layer) {
        const tZantPulses& pulses = layers[layer];
        tZantLayerCode& code = codes[layer];
        code.position = code.signs = 0;
        tPositions own;
        for (int i = 0; i < pulses.count; ++i) {
            int number = pulses.positions[i];
            // The number is the position less the used ones below it: 3 becomes 2 when 2 is used.
            for (int below = 0; below < pulses.positions[i]; ++below) number -= used[below];
            // Relies on ascending positions, as pulse i always counts with k = i + 1. Numbers 1
            // and 4 give C(1, 1) + C(4, 2) = 7.
            code.position += kChoose[number][i + 1];
            code.signs |= (pulses.amplitudes[i] < 0 ? 1u : 0u) << i;
            own.set(pulses.positions[i]);
        }
        used |= own;
    }
}
