#pragma once

#include <cstdint>
#include <optional>

// Keys by number: 0 to 9 the digits, then the ones below. Packets carry the low byte.
constexpr uint32_t kDtmfStar = 10;
constexpr uint32_t kDtmfPound = 11;
constexpr uint32_t kDtmfA = 12;  // to D, 15
constexpr uint32_t kDtmfFlash = 16;
constexpr uint32_t kDtmfPause = 256;  // never sent: a gap between keys

// Tones have no flash key. Nothing for a character that names no key.
std::optional<uint32_t> DtmfEventFromCharacter(uint32_t character, bool asTone);

// 0xFFFF for an unknown event.
uint32_t DtmfCharacterFromEvent(uint32_t event);
