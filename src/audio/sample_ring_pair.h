/*
 * Keeps two ring buffers in step, so that the samples at one position in each belong together.
 * This holds as long as every Write and Read passes spans of equal length, since nothing here
 * checks it.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "base/ring_buffer.h"

// What the microphone heard, and what the speaker played at that moment, side by side.
class tSampleRingPair {
public:
    void Init(uint32_t samples) {
        // Sizes are in samples outside and bytes inside: 10240 samples make 20480 bytes per ring.
        reference_.Init(samples * sizeof(int16_t));
        microphone_.Init(samples * sizeof(int16_t));
    }
    void Free() { Init(0); }

    // Both have the same length.
    void Write(std::span<const int16_t> reference, std::span<const int16_t> microphone) {
        reference_.Write(reference.data(), static_cast<uint32_t>(reference.size_bytes()));
        microphone_.Write(microphone.data(), static_cast<uint32_t>(microphone.size_bytes()));
    }
    void Read(std::span<int16_t> reference, std::span<int16_t> microphone) {
        reference_.Read(reference.data(), static_cast<uint32_t>(reference.size_bytes()));
        microphone_.Read(microphone.data(), static_cast<uint32_t>(microphone.size_bytes()));
    }
    uint32_t GetFill() const {
        // The smaller fill counts, so a reader is promised only whole pairs.
        return std::min(reference_.GetFill(), microphone_.GetFill()) / sizeof(int16_t);
    }
    // One ring is enough to ask, as both are filled alike.
    bool IsFull() const { return microphone_.GetRoom() == 0; }

private:
    tRingBuffer reference_;
    tRingBuffer microphone_;
};
