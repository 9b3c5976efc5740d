#pragma once

#include <cstdint>

// The beginning of a WAVE file of 16-bit mono samples, as it stands in the file.
struct tWaveHeader {
    tWaveHeader(uint32_t hz, uint32_t size)
        : riffBytes(sizeof(tWaveHeader) - 8 + size),
          rate(hz),
          bytesPerSecond(hz * 2),
          dataBytes(size) {}

    char riff[4] = {'R', 'I', 'F', 'F'};
    uint32_t riffBytes;
    char wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    uint32_t formatBytes = 16;
    uint16_t pcm = 1;
    uint16_t channels = 1;
    uint32_t rate;
    uint32_t bytesPerSecond;
    uint16_t frameBytes = 2;
    uint16_t bits = 16;
    char data[4] = {'d', 'a', 't', 'a'};
    uint32_t dataBytes;
};
static_assert(sizeof(tWaveHeader) == 44);
