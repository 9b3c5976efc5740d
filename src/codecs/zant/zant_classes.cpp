/*
 * Describes the ZANT codec in one constant and hands out two class objects that refer to it. Each
 * is made on the first call and shared by all later ones, so callers must not delete it.
 */
#include "codecs/zant/zant_classes.h"

#include "codecs/zant/zant_decoder.h"
#include "codecs/zant/zant_encoder.h"
#include "codecs/zant/zant_rates.h"

namespace {

constexpr uint32_t kBitRates[kZantModes] = {7700, 9800, 14300, 20800, 27900, 34200};

// DTX, redundancy, and how much of the last two packets is copied.
constexpr uint32_t kOptions = 0xFF000A;

}  // namespace

// The default mode is the last one, 34200 bit/s, with every option off.
constinit const tSoundCodecDesc kZantDesc = {
    .name = "TAVREL ZANT Ver2.5",
    .modes = kBitRates,
    .defaultFormat = {tSoundFormat::kSize, tSoundFormat::kMode | tSoundFormat::kOptions,
                      kZantModes - 1, kOptions, 0},
    .concealsLoss = true,
    .maxFramesPerPacket = kZantMaxFrames,
    .auxFlag = true,
    .auxValue = kZantMaxLoss,
    .auxList = kZantRedundancyBitRates,
};

const tiSoundDecoderClass* GetZantDecoderClass() {
    static const tSoundDecoderClass<tZantDecoder> decoderClass(kZantDesc);
    return &decoderClass;
}

const tiSoundEncoderClass* GetZantEncoderClass() {
    static const tSoundEncoderClass<tZantEncoder> encoderClass(kZantDesc);
    return &encoderClass;
}
