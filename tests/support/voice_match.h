#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// How much of a voice is found again in a recording of it, whatever delays, gains and codecs did to
// it.
struct VoiceMatch {
    size_t frames = 0;  // of 20 ms, silence left out
    size_t found = 0;

    double Share() const { return frames ? double(found) / double(frames) : 0; }
};

// Both at 16 kHz. The recording may begin up to 15 s before the voice.
VoiceMatch MatchVoice(std::span<const int16_t> voice, std::span<const int16_t> recording);
