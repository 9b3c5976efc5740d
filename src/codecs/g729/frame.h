#pragma once

#include <cstdint>
#include <span>

#include "codecs/g729/lsp.h"

// What a coded frame says.
namespace g729 {

enum tFrameType : uint8_t { kUntransmitted, kSpeech, kSid };

struct tSubframeParams {
    int16_t pitch;
    int16_t positions;
    int16_t signs;
    int16_t gains;
};

struct tSpeechParams {
    tLspIndexes lsp;
    bool parity;  // of the first pitch
    std::array<tSubframeParams, 2> subframes;
};

struct tSidParams {
    tSidLsfIndexes lsf;
    int16_t energy;
};

struct tFrameParams {
    tFrameType type = kUntransmitted;
    tSpeechParams speech{};
    tSidParams sid{};
};

constexpr uint32_t kSpeechBytes = 10;
constexpr uint32_t kSidBytes = 2;

// Over the six upper bits of a pitch.
bool Parity_Pitch(int16_t pitch);

// Returns the octets written: 10, 2 or 0.
uint32_t prm2bits_ld8k(const tFrameParams& params, std::span<uint8_t, kSpeechBytes> out);

// False for a size that is no frame's.
bool bits2prm_ld8k(std::span<const uint8_t> in, tFrameParams& params);

}  // namespace g729
