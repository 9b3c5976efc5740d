/*
 * Reads a headerless file of 16-bit samples once, on the first call, and gives each caller the
 * same vector by reference; if the file cannot be opened, the vector is empty.
 */
#pragma once

#include <cstdint>
#include <cstring>
#include <fstream>
#include <iterator>
#include <vector>

// Ten seconds of two voices at 16 kHz.
inline const std::vector<int16_t>& SpeechFixture() {
    static const std::vector<int16_t> speech = [] {
        std::ifstream file(ZEL_TEST_DATA "/speech_16k.raw", std::ios::binary);
        std::vector<char> bytes((std::istreambuf_iterator<char>(file)),
                                std::istreambuf_iterator<char>());
        std::vector<int16_t> samples(bytes.size() / 2);
        std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
        return samples;
    }();
    return speech;
}
