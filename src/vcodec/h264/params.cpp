/*
 * Tells whether the picture size, reference count and slice group settings can be used.
 */
#include "vcodec/h264/params.h"

#include <algorithm>

bool h264e_params::IsValid() const {
    if (width < 1 || height < 1) return false;
    if (reference_frames < 1 || reference_frames > kMaxReferenceFrames) return false;
    if (slice_groups < 1 || slice_groups > kMaxSliceGroups) return false;
    // With the callback, AskForQpOffsets puts an explicit map in place of this one, so type and
    // runs don't matter.
    if (slice_groups == 1 || mb_qp_offset_cb) return true;

    switch (slice_group_map_type) {
        case h264e_map_type::Interleaved:
            // An empty run would never finish the map.
            for (int g = 0; g < slice_groups; ++g) {
                if (run_length[g] == 0) return false;
            }
            return true;
        case h264e_map_type::Dispersed:
            return true;
        // Eight groups need more than 14 macroblocks, so a shorter side of at least 225 samples.
        case h264e_map_type::Foreground:
            // The boxes must fit into each other.
            return 2 * (slice_groups - 1) < (std::min(width, height) + 15) / 16;
        default:
            return false;
    }
}
