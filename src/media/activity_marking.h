#pragma once

#include <cstdint>

// Voice packets may say how much speech they hold, in the profile word of a header extension
// without data: bits 0 to 2 the class (frame_classifier.h), bit 3 whether the level tells of
// activity. The upper byte marks the word as ours.
constexpr uint8_t kActivityMask = 0x5A;

constexpr uint16_t MakeActivityProfile(uint8_t flags) {
    return static_cast<uint16_t>((flags ^ kActivityMask) << 8 | flags);
}
