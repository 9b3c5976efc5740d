/*
 * Lays one set of codec settings over another: fields present in the source replace the target's,
 * absent ones change nothing.
 */
#include "video/video_codec.h"

void tVideoCodecParams::Take(const tVideoCodecParams& other) {
    const auto take = [](auto& to, const auto& from) {
        if (from) to = from;
    };
    take(speed, other.speed);
    take(sliceGroups, other.sliceGroups);
    take(motionDetection, other.motionDetection);
    take(frameRate, other.frameRate);
    take(keyIntervalMs, other.keyIntervalMs);
    take(bitRate, other.bitRate);
    take(extraRatePercent, other.extraRatePercent);
    take(codedSize, other.codedSize);
    take(payloadSize, other.payloadSize);
    take(sourceFormat, other.sourceFormat);
    take(bufferPercent, other.bufferPercent);
    take(qualityPercent, other.qualityPercent);
    // lowActivity is left out, as it is only read. A new optional field needs its own line here.
    take(alternateReferences, other.alternateReferences);
}
