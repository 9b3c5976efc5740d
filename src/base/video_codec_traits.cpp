/*
 * Keeps what is known of each video codec in one table and answers from it. GetVideoCodecTraits
 * finds the row, and the two factor functions read their share from that row through Factor. A
 * codec without a row gets default traits, so callers needn't check for null.
 */
#include "base/video_codec_traits.h"

#include "base/codec_types.h"

namespace {

// Bit rates must ascend. Frame rate and area never fall on the way up: the picture reaches full
// area at 600000 and 30 frames at 825000. The scale is of the area, so 0.25 halves each side, 352
// x 288 to 176 x 144.
constexpr tVideoMode kH264Modes[] = {
    {15000, 0.7f, 0.25f},   {18750, 0.8f, 0.25f},   {22500, 0.9f, 0.25f},   {26250, 1.0f, 0.25f},
    {30000, 1.1f, 0.25f},   {33750, 1.2f, 0.25f},   {37500, 1.3f, 0.25f},   {41250, 1.4f, 0.25f},
    {45000, 1.5f, 0.25f},   {48750, 1.6f, 0.25f},   {52500, 1.8f, 0.25f},   {56250, 2.0f, 0.25f},
    {60000, 2.2f, 0.25f},   {63750, 2.4f, 0.25f},   {67500, 2.6f, 0.25f},   {71250, 2.8f, 0.25f},
    {75000, 3.0f, 0.25f},   {82500, 3.2f, 0.25f},   {90000, 3.4f, 0.25f},   {97500, 3.6f, 0.25f},
    {105000, 3.8f, 0.25f},  {112500, 4.0f, 0.25f},  {120000, 4.4f, 0.25f},  {127500, 4.8f, 0.25f},
    {135000, 5.2f, 0.25f},  {142500, 5.6f, 0.25f},  {150000, 6.0f, 0.25f},  {157500, 6.4f, 0.25f},
    {165000, 6.8f, 0.25f},  {172500, 7.2f, 0.36f},  {180000, 7.6f, 0.36f},  {187500, 8.0f, 0.36f},
    {195000, 8.4f, 0.36f},  {202500, 8.8f, 0.36f},  {210000, 9.2f, 0.36f},  {217500, 9.6f, 0.36f},
    {225000, 10.0f, 0.36f}, {240000, 10.4f, 0.36f}, {255000, 10.8f, 0.36f}, {270000, 11.2f, 0.36f},
    {285000, 11.6f, 0.36f}, {300000, 12.0f, 0.49f}, {315000, 12.8f, 0.49f}, {330000, 13.6f, 0.49f},
    {345000, 14.4f, 0.49f}, {360000, 15.2f, 0.49f}, {375000, 16.0f, 0.49f}, {390000, 16.8f, 0.49f},
    {405000, 17.6f, 0.64f}, {420000, 18.4f, 0.64f}, {435000, 19.2f, 0.64f}, {450000, 20.0f, 0.64f},
    {487500, 21.0f, 0.64f}, {525000, 22.0f, 0.81f}, {562500, 23.0f, 0.81f}, {600000, 24.0f, 1.0f},
    {637500, 25.0f, 1.0f},  {675000, 26.0f, 1.0f},  {712500, 27.0f, 1.0f},  {750000, 28.0f, 1.0f},
    {787500, 29.0f, 1.0f},  {825000, 30.0f, 1.0f},  {862500, 30.0f, 1.0f},  {900000, 30.0f, 1.0f},
    {937500, 30.0f, 1.0f},  {975000, 30.0f, 1.0f},  {1012500, 30.0f, 1.0f}, {1050000, 30.0f, 1.0f},
    {1095000, 30.0f, 1.0f}, {1140000, 30.0f, 1.0f}, {1185000, 30.0f, 1.0f}, {1230000, 30.0f, 1.0f},
    {1275000, 30.0f, 1.0f}, {1320000, 30.0f, 1.0f},
};

// Values go by position, in the order of the struct's fields, so a new field in the middle shifts
// them. An empty ladder means that the codec's rate isn't stepped.
constexpr tVideoCodecTraits kTraits[] = {
    {CT_VIDEO_H261, false, false, true, {}, 0.87f, 0.93f},
    {CT_VIDEO_H263_RFC2190, false, false, true, {}, 0.83f, 0.91f},
    {CT_VIDEO_H263, false, false, true, {}, 0.83f, 0.91f},
    {CT_VIDEO_MPEG4, false, false, true, {}, 0.83f, 0.91f},
    {CT_VIDEO_H264, true, true, true, kH264Modes, 0.75f, 0.80f},
    {CT_VIDEO_H264_SVC, false, true, true, {}, 0.75f, 0.82f},
};

double Factor(uint32_t codecType, uint32_t mode, float tVideoCodecTraits::* economy) {
    if (mode == 0) return 1.0;
    // An unknown codec gives 0.0 here through the zeros of its default traits, though mode 0 gave
    // it 1.0 above.
    return mode == 1 ? double{GetVideoCodecTraits(codecType).*economy} : 0.0;
}

}  // namespace

const tVideoCodecTraits& GetVideoCodecTraits(uint32_t codecType) {
    // Static, because the caller gets a reference that must stay valid after the return.
    static constexpr tVideoCodecTraits kUnknown;
    for (const tVideoCodecTraits& traits : kTraits) {
        if (traits.codecType == codecType) return traits;
    }
    return kUnknown;
}

double GetVideoCodecFactorLow(uint32_t codecType, uint32_t mode) {
    return Factor(codecType, mode, &tVideoCodecTraits::economyLow);
}

double GetVideoCodecFactorHigh(uint32_t codecType, uint32_t mode) {
    return Factor(codecType, mode, &tVideoCodecTraits::economyHigh);
}
