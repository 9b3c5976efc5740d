#pragma once

#include <cstdint>

#include "vcodec/h264/coder/residual.h"
#include "vcodec/h264/search/refwin.h"

struct h264e_context;

// What a kernel of the search found: a cost, and an offset in its own unit.
struct h264e_match {
    uint16_t cost;
    int8_t dx, dy;

    bool operator==(const h264e_match&) const = default;
};

// The kernels that take most of the time, in one form for each kind of processor. All forms give
// the same results. The current block has a pitch of 16.
struct h264e_mbfunc_table {
    // Sum of absolute differences; also that of each quarter.
    uint32_t (*sad16x16)(uint16_t* quarters, const uint8_t* current, const uint8_t* window,
                         int pitch);

    // Walk to the best full sample nearby; see search/fullpel_refine.h.
    h264e_match (*fullpel_refine)(h264e_refwin& window, const uint8_t* current, uint16_t bound,
                                  int32_t qp, h264e_mv predicted, int32_t reloads);
    // Try the half and quarter samples around; see search/subpel_refine.h.
    h264e_match (*subpel_refine16x16)(const uint8_t* current, const uint8_t* window, int pitch,
                                      uint16_t bound);
    h264e_match (*fullpel_refine_mv)(int32_t width, int32_t height, h264e_refwin& window,
                                     const uint8_t* current, uint16_t bound, h264e_mv predicted);
    h264e_match (*subpel_refine_part)(int32_t width, int32_t height, const uint8_t* current,
                                      const uint8_t* window, int pitch, uint16_t bound);

    // Filter the whole reconstruction.
    void (*deblock_luma)(h264e_context& context);
    void (*deblock_chroma)(h264e_context& context);

    h264e_residual_dct residual_dct4x4;
};

// Bits of the processor feature word.
constexpr uint64_t kCpuMmxExt = 2, kCpuSse2 = 8;
const h264e_mbfunc_table& h264e_select_mbfunc_table(uint64_t cpu_features);
