/*
 * Holds the table of built-in audio codecs and answers counting, listing and searching from it.
 * Counting and listing pass over hidden rows; the search by type doesn't.
 */
#include "codecs/builtin_codecs.h"

#include "base/codec_types.h"
#include "codecs/g729/g729_classes.h"
#include "codecs/zant/zant_classes.h"

// The table is built on the first call and lives on, so the span stays valid.
std::span<const tBuiltinAudioCodec> BuiltinAudioCodecTable() {
    // Clients see this order.
    static const tBuiltinAudioCodec table[] = {
        {CT_G729, GetG729DecoderClass(), GetG729EncoderClass(), false},
        {CT_ZANT_V2_5, GetZantDecoderClass(), GetZantEncoderClass(), false},
    };
    return table;
}

uint32_t CountBuiltinAudioCodecs() {
    uint32_t count = 0;
    for (const tBuiltinAudioCodec& codec : BuiltinAudioCodecTable()) count += !codec.hidden;
    return count;
}

uint32_t EnumBuiltinAudioCodecs(uint32_t* out, uint32_t max, uint32_t index) {
    if (!out) return CountBuiltinAudioCodecs();
    uint32_t position = 0, written = 0;
    for (const tBuiltinAudioCodec& codec : BuiltinAudioCodecTable()) {
        // Hidden rows don't advance the position, so `index` counts listed codecs only: 1 skips
        // CT_G729 and starts at CT_ZANT_V2_5.
        if (codec.hidden || position++ < index) continue;
        if (written == max) break;
        out[written++] = codec.codecType;
    }
    return written;
}

const tiSoundEncoderClass* FindBuiltinAudioCodec(uint32_t codecType) {
    for (const tBuiltinAudioCodec& codec : BuiltinAudioCodecTable())
        if (codec.codecType == codecType) return codec.encoder;
    return nullptr;
}
