/*
 * Describes the codec once and hands out one decoder class and one encoder class built on that
 * description.
 */
#include "codecs/g729/g729_classes.h"

#include "codecs/g729/g729_decoder.h"
#include "codecs/g729/g729_encoder.h"

namespace {

constexpr uint32_t kBitRates[] = {8000};

}  // namespace

// Constant initialisation makes this ready before any static object's constructor runs.
constinit const tSoundCodecDesc kG729Desc = {
    .name = "G.729",
    .modes = kBitRates,
    .defaultFormat = {tSoundFormat::kSize, tSoundFormat::kMode | tSoundFormat::kOptions, 0,
                      kG729OptionVad, 0},
    .concealsLoss = true,
    .maxFramesPerPacket = kG729MaxFrames,
};

const tiSoundDecoderClass* GetG729DecoderClass() {
    // Built on the first call and shared by later ones.
    static const tSoundDecoderClass<tG729Decoder> decoderClass(kG729Desc);
    return &decoderClass;
}

const tiSoundEncoderClass* GetG729EncoderClass() {
    static const tSoundEncoderClass<tG729Encoder> encoderClass(kG729Desc);
    return &encoderClass;
}
