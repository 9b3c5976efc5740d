/*
 * Converts an encoder's settings to rate control's mode and back, and works out the rate its
 * packets need. An absent bit rate becomes 0, an absent area percentage 100. The way back sets no
 * picture size.
 */
#include "video/send/encoder_rate_mode.h"

#include <cmath>

tArsVideoMode ToArsVideoMode(const tQLEncoderParams& params) {
    const tVideoCodecParams& codec = params.codec;
    const auto rate = codec.frameRate.value_or(tVideoCodecParams::Rate{});
    const auto size = codec.codedSize.value_or(tVideoCodecParams::Size{});
    const tFecScheme fec = params.fec.value_or(tFecScheme{});
    tArsVideoMode mode;
    mode.codecType = params.codecType.value_or(0);
    mode.bitrate = codec.bitRate.value_or(0);
    if (rate.denominator != 0) {
        mode.frameRate = static_cast<float>(rate.numerator) / static_cast<float>(rate.denominator);
    }
    mode.probe = codec.extraRatePercent.value_or(0);
    mode.fecData = fec.dataCount;
    mode.fecParity = fec.parityCount;
    mode.areaScale = static_cast<float>(params.pixelPercent.value_or(100)) / 100;
    if (codec.keyIntervalMs.value_or(0) == 0) mode.lastKeyPicture = params.lastKeyTickMs;
    mode.lowActivity = codec.lowActivity;
    mode.width = size.width;
    mode.height = size.height;
    return mode;
}

tQLEncoderParams ToEncoderParams(const tArsVideoMode& mode) {
    tQLEncoderParams params;
    params.codecType = mode.codecType;
    params.codec.bitRate = mode.bitrate;
    // Rounded to tenths and written over 1000: 12.5 gives 125, then 12500/1000, while 29.97
    // becomes 30000/1000.
    params.codec.frameRate = {static_cast<uint32_t>(std::lround(mode.frameRate * 10)) * 100, 1000};
    params.codec.extraRatePercent = mode.probe;
    params.fec = {mode.fecData, mode.fecParity, 0};
    params.pixelPercent = static_cast<uint32_t>(std::lround(mode.areaScale * 100));
    return params;
}

uint32_t GetPacedRate(const tArsVideoMode& mode) {
    // 64 bits, as the bit rate times a percentage can pass 32. With 1000000 bit/s, probe 10 and 2
    // parity packets for 10 of data: 1100000 padded, 220000 parity, 1320000 in all.
    const uint64_t padded = uint64_t{mode.bitrate} * (100 + mode.probe) / 100;
    const uint64_t parity = mode.fecData ? padded * mode.fecParity / mode.fecData : 0;
    return static_cast<uint32_t>(padded + parity);
}
