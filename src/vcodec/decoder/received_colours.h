#pragma once

#include <cstdint>
#include <vector>

#include "vcodec/lib/picture_layout.h"

// All that shows pictures takes them for BT.601 in studio range, as ours are. Other senders say
// that theirs are not.
class tReceivedColours {
public:
    struct tKind {
        bool has_full_range = false;  // 0 to 255 in place of 16 to 235
        bool is_bt709 = false;
    };

    // The same colours as everybody takes them; in memory of its own where something changes, until
    // the next call.
    tPictureView Bring(const tPictureView& picture, tKind kind);

private:
    std::vector<uint8_t> samples_;
};
