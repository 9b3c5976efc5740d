#pragma once

#include <memory>

#include "vcodec/lib/conversion.h"
#include "vcodec/lib/encoder_context.h"

struct tVcEncoderHandle {
    std::unique_ptr<tVcEncoderContext> encoder;
    std::unique_ptr<tVcConversion> conversion;  // once it was asked for
};
