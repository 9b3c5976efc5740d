#include "base/codec_types.h"

#include <algorithm>

namespace {

struct CodecName {
    uint32_t codecType;
    const char* name;
};

constexpr CodecName kNames[] = {
    {0x10001, "TAV_STAT"},       {0x20001, "TAV_FEC"},       {0x30001, "CT_G711_ALAW"},
    {0x30002, "CT_G711WB_ALAW"}, {0x30003, "CT_G711_ULAW"},  {0x30004, "CT_G711WB_ULAW"},
    {0x30005, "CT_G722_64"},     {0x30006, "CT_G722_56"},    {0x30007, "CT_G722_48"},
    {0x30008, "CT_G723_1"},      {0x30009, "CT_G726_40"},    {0x3000a, "CT_G726_32"},
    {0x3000b, "CT_G726_24"},     {0x3000c, "CT_G726_16"},    {0x3000d, "CT_G728"},
    {0x3000e, "CT_G729"},        {0x3000f, "CT_AMR_WB"},     {0x30010, "CT_GSM_FR"},
    {0x30014, "CT_AMR_NB"},      {0x30015, "CT_DTMF"},       {0x30016, "CT_REDUNDANT"},
    {0x30017, "CT_ZANT_V2_5"},   {0x30018, "CT_ILBC"},       {0x30019, "CT_SPEEX_NB"},
    {0x3001a, "CT_SPEEX_WB"},    {0x3001b, "CT_SILK_NB"},    {0x3001c, "CT_SILK_WB"},
    {0x30400, "CT_USER"},        {0x40001, "CT_VIDEO_H261"}, {0x40003, "CT_VIDEO_H263_RFC2190"},
    {0x40004, "CT_VIDEO_H263"},  {0x40005, "CT_VIDEO_H264"}, {0x40006, "CT_VIDEO_MPEG4"},
    {0x40007, "CT_VIDEO_VP7"},   {0x40008, "CT_VIDEO_VP6"},  {0x4000c, "CT_VIDEO_H264_SVC"},
};

constexpr uint32_t kNoStatistics = tPayloadMapEntry::kNoStatistics;
constexpr uint32_t kParityFec = tPayloadMapEntry::kParityFec;

struct BuiltinPayload {
    uint8_t payloadType;
    tPayloadMapEntry entry;
};

constexpr BuiltinPayload kBuiltin[] = {
    {18, {CT_G729, 8000, 8000, 0}},
    {120, {CT_ZANT_V2_5, 16000, 8000, 0}},
    {101, {CT_DTMF, 8000, 8000, kNoStatistics}},
    {103, {CT_REDUNDANT, 8000, 8000, kNoStatistics}},
    {35, {CT_VIDEO_H264, 90000, 90000, 0}},
    {125, {TAV_FEC, 8000, 8000, kNoStatistics | kParityFec}},
    {124, {TAV_STAT, 8000, 8000, kNoStatistics}},
};

// Of codecs that only a client can bring.
constexpr struct {
    uint8_t payloadType;
    uint32_t codecType;
} kStaticVideo[] = {
    {31, CT_VIDEO_H261},  {34, CT_VIDEO_H263_RFC2190}, {36, 0x40007},
    {39, CT_VIDEO_MPEG4}, {40, CT_VIDEO_H263},         {41, 0x40008},
    {42, 0x40009},        {43, CT_VIDEO_H264_SVC},
};

const BuiltinPayload* Find(uint32_t codecType) {
    const auto* const found = std::ranges::find(
        kBuiltin, codecType, [](const BuiltinPayload& p) { return p.entry.codecType; });
    return found == std::end(kBuiltin) ? nullptr : found;
}

}  // namespace

const char* GetCodecTypeName(uint32_t codecType, const char* fallback) {
    for (const CodecName& entry : kNames) {
        if (entry.codecType == codecType) return entry.name;
    }
    return fallback ? fallback : "CT_INVALID";
}

tPayloadMap BuildPayloadTypeMap(bool audio, bool video) {
    tPayloadMap map;
    for (const auto& [payloadType, entry] : kBuiltin) {
        const CodecKind kind = GetCodecKind(entry.codecType);
        if ((kind == CodecKind::Audio && !audio) || (kind == CodecKind::Video && !video)) continue;
        map[payloadType] = entry;
    }
    return map;
}

bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate,
                       uint32_t* flags) {
    tPayloadMapEntry entry{codecType, 8000, 8000, 0};
    if (const BuiltinPayload* const payload = Find(codecType)) {
        entry = payload->entry;
    } else if (GetCodecKind(codecType) == CodecKind::Application) {
        entry.flags = kNoStatistics;
    } else if (codecType != CT_COMFORT_NOISE) {
        return false;
    }
    if (rtpRate) *rtpRate = entry.rtpRate;
    if (mediaRate) *mediaRate = entry.mediaRate;
    if (flags) *flags = entry.flags;
    return true;
}

uint8_t GetDefaultPayloadType(uint32_t codecType) {
    const BuiltinPayload* const payload = Find(codecType);
    if (payload) return payload->payloadType;
    for (const auto& other : kStaticVideo) {
        if (other.codecType == codecType) return other.payloadType;
    }
    return 255;
}
