#include "base/codec_types.h"

#include <algorithm>

namespace {

struct CodecName {
    uint32_t codecType;
    const char* name;
};

constexpr CodecName kNames[] = {
    {0x10001, "TAV_STAT"},
    {0x20001, "TAV_FEC"},
    {0x30001, "CT_G711_ALAW"},
    {0x30002, "CT_G711WB_ALAW"},
    {0x30003, "CT_G711_ULAW"},
    {0x30004, "CT_G711WB_ULAW"},
    {0x30005, "CT_G722_64"},
    {0x30006, "CT_G722_56"},
    {0x30007, "CT_G722_48"},
    {0x30008, "CT_G723_1"},
    {0x30009, "CT_G726_40"},
    {0x3000a, "CT_G726_32"},
    {0x3000b, "CT_G726_24"},
    {0x3000c, "CT_G726_16"},
    {0x3000d, "CT_G728"},
    {0x3000e, "CT_G729"},
    {0x3000f, "CT_AMR_WB"},
    {0x30010, "CT_GSM_FR"},
    {0x30014, "CT_AMR_NB"},
    {0x30015, "CT_DTMF"},
    {0x30016, "CT_REDUNDANT"},
    {0x30017, "CT_ZANT_V2_5"},
    {0x30018, "CT_ILBC"},
    {0x30019, "CT_SPEEX_NB"},
    {0x3001a, "CT_SPEEX_WB"},
    {0x3001b, "CT_SILK_NB"},
    {0x3001c, "CT_SILK_WB"},
    {0x30400, "CT_USER"},
    {0x40001, "CT_VIDEO_H261"},
    {0x40003, "CT_VIDEO_H263_RFC2190"},
    {0x40004, "CT_VIDEO_H263"},
    {0x40005, "CT_VIDEO_H264"},
    {0x40006, "CT_VIDEO_MPEG4"},
    {0x40007, "CT_VIDEO_VP7"},
    {0x40008, "CT_VIDEO_VP6"},
    {0x4000c, "CT_VIDEO_H264_SVC"},
};

constexpr uint32_t kNoStatistics = tPayloadMapEntry::kNoStatistics;
constexpr uint32_t kParityFec = tPayloadMapEntry::kParityFec;

constexpr tCodecDescriptor kDescriptors[] = {
    {CT_G729, 18, "G729", {2, 160, 2, 24}, 8000, 8000, 0},
    {CT_ZANT_V2_5, 120, "zant_v2.5", {4, 640, 1, 4}, 16000, 8000, 0},
    {CT_DTMF, 101, "telephone-event", {2, 0, 0, 0}, 8000, 8000, kNoStatistics},
    {CT_REDUNDANT, 103, "red", {2, 0, 0, 0}, 8000, 8000, kNoStatistics},
    {CT_VIDEO_H264, 35, "H264", {0, 0, 0, 0}, 90000, 90000, 0},
    {TAV_FEC, 125, "parityfec", {0, 0, 0, 0}, 8000, 8000, kNoStatistics | kParityFec},
    {TAV_STAT, 124, "tavrel-ars", {0, 0, 0, 0}, 8000, 8000, kNoStatistics},
};

const tCodecDescriptor* Find(uint32_t codecType) {
    const auto* found = std::find_if(std::begin(kDescriptors), std::end(kDescriptors),
                                     [&](const auto& d) { return d.codecType == codecType; });
    return found == std::end(kDescriptors) ? nullptr : found;
}

}  // namespace

const char* GetCodecTypeName(uint32_t codecType, const char* fallback) {
    for (const CodecName& entry : kNames) {
        if (entry.codecType == codecType) return entry.name;
    }
    return fallback ? fallback : "CT_INVALID";
}

std::span<const tCodecDescriptor> BuiltinCodecDescriptors() { return kDescriptors; }

tPayloadMap BuildPayloadTypeMap(bool audio, bool video) {
    tPayloadMap map;
    for (const tCodecDescriptor& d : kDescriptors) {
        const CodecKind kind = GetCodecKind(d.codecType);
        if ((kind == CodecKind::Audio && !audio) || (kind == CodecKind::Video && !video)) continue;
        map[d.payloadType] = {d.codecType, d.rtpRate, d.mediaRate, d.flags};
    }
    return map;
}

bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate, uint32_t* flags) {
    const tCodecDescriptor* d = Find(codecType);
    if (!d) return false;
    if (rtpRate) *rtpRate = d->rtpRate;
    if (mediaRate) *mediaRate = d->mediaRate;
    if (flags) *flags = d->flags;
    return true;
}

uint8_t GetDefaultPayloadType(uint32_t codecType) {
    const tCodecDescriptor* d = Find(codecType);
    return d ? d->payloadType : 255;
}
