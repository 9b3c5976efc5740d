#pragma once

#include "ars/ars_interface.h"
#include "video/send/ql_encoder.h"

// A video encoder's settings as rate control knows them, and back.
tArsVideoMode ToArsVideoMode(const tQLEncoderParams& params);
tQLEncoderParams ToEncoderParams(const tArsVideoMode& mode);

// Bit/s of all that it makes, with padding and parity.
uint32_t GetMadeRate(const tArsVideoMode& mode);
