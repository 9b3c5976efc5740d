#pragma once

#include <array>
#include <cstdint>

// What kind of payload a packet carries, and which codec made it. The upper half is the kind.
enum CodecType : uint32_t {
    CT_NONE = 0,
    TAV_STAT = 0x10001,
    TAV_FEC = 0x20001,
    CT_G711_ALAW = 0x30001,
    CT_G711_ULAW = 0x30003,
    CT_G729 = 0x3000e,
    CT_DTMF = 0x30015,
    CT_REDUNDANT = 0x30016,
    CT_ZANT_V2_5 = 0x30017,
    CT_COMFORT_NOISE = 0x3001d,
    CT_USER = 0x30400,  // the first of the client's own codecs
    CT_VIDEO_H261 = 0x40001,
    CT_VIDEO_H263_RFC2190 = 0x40003,
    CT_VIDEO_H263 = 0x40004,
    CT_VIDEO_H264 = 0x40005,
    CT_VIDEO_MPEG4 = 0x40006,
    CT_VIDEO_H264_SVC = 0x4000c,
    CT_APPLICATION = 0x50000,  // plus the application's payload type
};

enum class CodecKind : uint32_t { Ars = 1, Fec = 2, Audio = 3, Video = 4, Application = 5 };
constexpr CodecKind GetCodecKind(uint32_t codecType) {
    return CodecKind{codecType >> 16};
}
// Numbered together. Reports, parity packets and the client's own are numbered apart.
constexpr bool IsMedia(uint32_t codecType) {
    const CodecKind kind = GetCodecKind(codecType);
    return kind == CodecKind::Audio || kind == CodecKind::Video;
}

// For logs: `fallback` for an id without a name, "CT_INVALID" when that is null.
const char* GetCodecTypeName(uint32_t codecType, const char* fallback = nullptr);

// How a payload type is read and written. RTP timestamps are media timestamps x rtpRate /
// mediaRate.
struct tPayloadMapEntry {
    static constexpr uint32_t kUnused = 1;
    static constexpr uint32_t kNoStatistics = 2;
    static constexpr uint32_t kParityFec = 4;

    uint32_t codecType = 0;
    uint32_t rtpRate = 0;
    uint32_t mediaRate = 0;
    uint32_t flags = kUnused;

    bool operator==(const tPayloadMapEntry&) const = default;
};
using tPayloadMap = std::array<tPayloadMapEntry, 128>;

// The default map of a channel: audio and video payloads only when asked for, the others always.
tPayloadMap BuildPayloadTypeMap(bool audio, bool video);
// False for an unknown codec type. Each pointer may be null.
bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate, uint32_t* flags);
uint8_t GetDefaultPayloadType(uint32_t codecType);  // 255 when it has none
