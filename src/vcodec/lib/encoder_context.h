#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "vcodec/codec.h"
#include "vcodec/filter/prefilter.h"
#include "vcodec/h264/packets/rtp_packetizer.h"
#include "vcodec/lib/converter.h"
#include "vcodec/moving_average.h"

constexpr uint32_t kVcRateCheckInterval = 10;  // pictures

// What an encoder's pictures have been like.
struct tVcEncoderAverages {
    std::unique_ptr<tVcMovingAverage> rate = vc_avg_create(10);      // 30 times the bits a second
    std::unique_ptr<tVcMovingAverage> size = vc_avg_create(15);      // bytes
    std::unique_ptr<tVcMovingAverage> duration = vc_avg_create(10);  // microseconds
    std::unique_ptr<tVcMovingAverage> key_interval = vc_avg_create(3);  // pictures
};

// One encoder of the codec library, with all that stands between a caller's picture and the coder.
// Times are in microseconds.
struct tVcEncoderContext {
    tVcCodecContext codec;
    bool is_open = false;

    tVcImageFormat wanted_source;  // as the caller gave it; a size of 0 follows the coded one
    tVcImageFormat source;         // as it is in use
    tVcLayout source_layout;
    tVcConverter converter;  // from the source to the coder's pictures
    tVcPrefilter prefilter;

    int64_t last_time = kVcNoTime;
    uint32_t pictures_since_rate_check = 0;
    uint32_t pictures_since_key = 0;
    std::optional<uint32_t> last_key_time_ms;
    tVcEncoderAverages averages;

    std::unique_ptr<h264_rtp_packer> packer;  // only with a packet callback
    std::vector<uint8_t> packet;
    uint32_t packet_number = 0;
};

// Null when there is no memory.
std::unique_ptr<tVcEncoderContext> vc_enc_create();

tVcResult vc_enc_set_settings(tVcEncoderContext& encoder, const tVcEncSettings& settings);
tVcResult vc_enc_set_params(tVcEncoderContext& encoder, const tVcEncParams& params);
// A size of 0 means the coded one.
tVcResult vc_enc_set_source_format(tVcEncoderContext& encoder, const tVcImageFormat& format);

tVcResult vc_enc_open(tVcEncoderContext& encoder);
void vc_enc_close(tVcEncoderContext& encoder);

tVcResult vc_enc_encode(tVcEncoderContext& encoder, std::span<uint8_t> out, size_t& written,
                        const tVcEncInput& input);
tVcEncStatistics vc_enc_get_statistics(const tVcEncoderContext& encoder);

// What the pictures' packets are made of; installed in the codec context.
void vc_enc_packet_callback(tVcCodecContext& codec, std::span<const uint8_t> unit, bool is_last);
// Gives the coder a new duration for each picture, of at least 1 ms and at most 1 s.
void vc_enc_set_time_base(tVcEncoderContext& encoder, tVcRational seconds);

// The largest pictures that the H.264 levels allow.
bool vc_check_size(int32_t width, int32_t height);
