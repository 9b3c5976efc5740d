#pragma once

#include <memory>

#include "vcodec/codec.h"
#include "vcodec/h264/context.h"

// The codec library's own H.264 encoder: Baseline profile, key and predicted pictures.
extern const tVcCodecDescriptor h264_encoder_descriptor;

class tH264Encoder final : public tVcCodecState {
public:
    h264e_params params;
    std::unique_ptr<h264e_context> context;
    tVcFrame coded_picture;
    std::vector<size_t> unit_sizes;  // of the picture just written
};

// The open encoder's inner state, null when there is none. Statistics read it.
const h264e_context* h264_get_context(const tVcCodecContext& context);

// Each hands a part of the codec context's settings to the encoder. An open one follows with its
// next picture. 0, or -1 when it refuses them; they then have no effect. A closed encoder takes
// everything when it is opened.
int h264_set_slice_groups(tVcCodecContext& context);
int h264_set_coder_flags_and_speed(tVcCodecContext& context);
// These answer -1 for a closed encoder.
int h264_set_ratecontrol(tVcCodecContext& context);
int h264_set_framerate(tVcCodecContext& context);
int h264_set_gop(tVcCodecContext& context);
int h264_set_mb_callback(tVcCodecContext& context);
int h264_set_rc_options(tVcCodecContext& context);
