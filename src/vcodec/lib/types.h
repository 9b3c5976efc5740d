#pragma once

#include <cstdint>

#include "image/image_format.h"

// What the encoder side and the decoder side of the codec library have in common.

enum class tVcResult : uint32_t {
    Ok = 0,
    Failed = 1,
    OutOfMemory = 2,  // or a converter that can't be built
    NoHandle = 3,
    InvalidArgument = 4,
    InvalidOptions = 5,
    BadPicture = 6,  // its format, its layout or its conversion
    NoPicture = 8,   // none this time: the decoder needs more data, or waits for a key picture
    WrongState = 9,  // settings changed while open, or pictures while closed
    TimeNotLater = 10,
};

enum class tVcCodecType : uint32_t { H264 = 2 };

struct tVcRational {
    int32_t num = 0, den = 0;
    bool operator==(const tVcRational&) const = default;
};

// A size of 0 follows the coded picture, as rows of 0 follow the size.
constexpr tImageFormat kVcAnySize{.format = kI420};

// Options of an encoder or decoder. Each side takes those of the other and ignores them.
constexpr uint32_t kVcOptionWholePictures = 0x1;  // decoder: every input ends with a picture
constexpr uint32_t kVcOptionRtpPayloads = 0x2;    // decoder: every input is an RTP payload
constexpr uint32_t kVcOptionLumaOnly = 0x4;
constexpr uint32_t kVcOptionLowDelay = 0x8;
constexpr uint32_t kVcOptionHalfSize = 0x20;  // decoder
constexpr uint32_t kVcOptionDeblocking = 0x400;
constexpr uint32_t kVcOptionIntra4x4 = 0x800;
constexpr uint32_t kVcOptionPartitions = 0x6000;  // either bit means both
constexpr uint32_t kVcOptionSubpel = 0x30000;     // likewise
constexpr uint32_t kVcOptionAggregate = 0x40000;  // encoder: small units share a packet
constexpr uint32_t kVcOptionOversize = 0x80000;   // encoder: large units are not cut
// The library keeps a small copy of each picture in a band above it. The encoder makes the band,
// the decoder delivers the small copy while the large picture is damaged.
constexpr uint32_t kVcOptionConversion = 0x10000000;
// The encoder's careful choice.
constexpr uint32_t kVcOptionsCareful = 0x37E00;
// Every bit that is taken. Those without a name are only kept for whoever asks.
constexpr uint32_t kVcOptionsAllowed = 0x380F7E3F;
