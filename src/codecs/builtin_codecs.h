#pragma once

#include <cstdint>
#include <span>

#include "codecs/sound_codec.h"

// The audio codecs that every channel knows without a client's help.
struct tBuiltinAudioCodec {
    uint32_t codecType;
    const tiSoundDecoderClass* decoder;
    const tiSoundEncoderClass* encoder;
    bool hidden;  // found by type, but not listed to clients
};

std::span<const tBuiltinAudioCodec> BuiltinAudioCodecTable();

uint32_t CountBuiltinAudioCodecs();

// Codec types of the listed codecs from position `index` on; returns how many were written, or how
// many are listed when `out` is null.
uint32_t EnumBuiltinAudioCodecs(uint32_t* out, uint32_t max, uint32_t index);

// Null when the type isn't built in.
const tiSoundEncoderClass* FindBuiltinAudioCodec(uint32_t codecType);
