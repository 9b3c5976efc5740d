#pragma once

#include <cstddef>
#include <cstdint>

// The engine's own container for speech. A stream is a header, then chunks: a length in one byte
// below 0x80, or in two with the highest bit of the first one set, and as many bytes of data. A
// further header may stand before any chunk, since no length begins with its first byte.
//
//     FF AC  version (2, little-endian)  length of the extra bytes  content  extra bytes
//
// Coded speech has two extra bytes, which name the codec and its mode, and one packet in each
// chunk. Plain content is 16-bit little-endian words: samples for a player, and for the sound
// player pairs of a frequency in Hz and a duration in ms.
namespace SoundStream {

constexpr uint8_t kHeaderMark = 0xFF;
constexpr uint8_t kHeaderMark2 = 0xAC;
constexpr uint16_t kVersion = 1;
constexpr uint8_t kPlain = 0;
constexpr uint8_t kCoded = 16;
constexpr uint8_t kZant = 'x';

constexpr size_t kMaxChunk = 0x7EFF;

}  // namespace SoundStream

// Whether a stream of this kind (ZEL_STREAM_...) is in the engine's own coded form.
constexpr bool IsCodedStream(uint32_t kind) {
    return kind >> 16 == 1;
}
