#pragma once

#include "ars/ars_interface.h"
#include "video/send/ql_encoder.h"

// A video encoder's settings as rate control knows them, and back.
tArsVideoMode ToArsVideoMode(const tQLEncoderParams& params);
tQLEncoderParams ToEncoderParams(const tArsVideoMode& mode);

// Bit/s at which its packets leave: all that it makes, with padding and parity.
uint32_t GetPacedRate(const tArsVideoMode& mode);
