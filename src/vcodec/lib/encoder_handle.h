#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "vcodec/filter/prefilter.h"
#include "vcodec/h264/encoder.h"
#include "vcodec/h264/packets/rtp_packetizer.h"
#include "vcodec/lib/conversion.h"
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
struct tVcEncoderHandle {
    tH264Encoder codec;
    std::unique_ptr<tVcConversion> conversion;  // once it was asked for

    tImageFormat wanted_source =
        kVcAnySize;          // as the caller gave it; a size of 0 follows the coded one
    tImageFormat source;     // as it is in use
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

// Gives the coder a new duration for each picture, of at least 1 ms and at most 1 s.
void vc_enc_set_time_base(tVcEncoderHandle& encoder, tVcRational seconds);
// Pictures that come so rarely that only pauses lie between them. Those aren't counted, so that the
// coder plans with the rate that is asked for.
bool vc_enc_are_slides(const tVcEncParams& asked);
// Puts a unit of the coded picture into packets.
void vc_enc_packet_callback(void* encoder, std::span<const uint8_t> unit, bool is_last);

// The largest pictures that the H.264 levels allow.
bool vc_check_size(int32_t width, int32_t height);
