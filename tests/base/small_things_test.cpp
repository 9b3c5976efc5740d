/*
 * Checks small conversions and lookups at their edges, such as a rate of zero, a buffer that is
 * too short and a codec type that doesn't exist. The tests share no state.
 */
#include <gtest/gtest.h>

#include "base/codec_types.h"
#include "base/ntp_time.h"
#include "base/rate_codes.h"
#include "base/text.h"

TEST(RateCodes, MapBothWaysAndSurviveARateOfZero) {
    for (uint32_t code = 1; code <= 9; ++code)
        EXPECT_EQ(GetSampleRateCode(GetSampleRateHz(code)), code);
    EXPECT_EQ(GetSampleRateCode(5513), 0u);
    EXPECT_EQ(PcmBytesToTicks8k(960, 480000), 80u);
    EXPECT_EQ(PcmBytesToTicks8k(960, 0), 0u);
}

TEST(NtpTime, CountsFrom1900) {
    // The upper 32 bits count seconds and the lower 32 a fraction of 2^32, so half a second is
    // 2147483648.
    EXPECT_EQ(MicrosecondsToNtp(500'000), (uint64_t{2208988800} << 32) + 2147483648u);
}

TEST(Text, IsCutAndAlwaysTerminated) {
    char text[4] = "zzz";
    EXPECT_STREQ(SafeStrCpy(text, "0123456789", sizeof text), "012");
    EXPECT_STREQ(SafeStrCpy(text, "0123", 1), "");
    EXPECT_STREQ(SafeStrCpy(text, nullptr, sizeof text), "");
    // The result is the length that was kept, 3, and not the 6 digits that snprintf would report.
    EXPECT_EQ(SafeSprintfLen(text, sizeof text, "%d", 123456), 3u);
    EXPECT_EQ(SafeSprintf(nullptr, 4, "%d", 1), nullptr);
}

TEST(CodecTypes, DefaultMapHoldsOnlyTheKindsAskedFor) {
    const tPayloadMap video = BuildPayloadTypeMap(false, true);
    EXPECT_EQ(video[18], tPayloadMapEntry{});
    EXPECT_EQ(video[35].codecType, CT_VIDEO_H264);
    EXPECT_EQ(video[125].flags, tPayloadMapEntry::kNoStatistics | tPayloadMapEntry::kParityFec);
    EXPECT_EQ(GetDefaultPayloadType(CT_DTMF), 101);
    EXPECT_EQ(GetDefaultPayloadType(CT_VIDEO_H264), 35);
    EXPECT_EQ(GetDefaultPayloadType(CT_VIDEO_H264_SVC), 43);
    // 255 lies outside the 7 bits of an RTP payload type, so it can't be taken for a real one.
    EXPECT_EQ(GetDefaultPayloadType(0x30011), 255);
    EXPECT_STREQ(GetCodecTypeName(0x30011), "CT_INVALID");
}
