#pragma once

#include <cstdint>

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

enum class tVcPixelFormat : uint32_t {
    Yuv420p = 0,
    Yuv422p = 1,
    Yuv444p = 2,
    Yuv410p = 3,
    Yuv411p = 4,
    Bgr24 = 5,  // the order of the bytes
    Rgb24 = 6,
    Rgb32 = 7,  // 0xAARRGGBB in a word of this machine
    Rgb565 = 8,
    Rgb555 = 9,
    Gray = 10,
    Yuyv422 = 11,
    Uyvy422 = 12,
    Uyyvyy411 = 13,  // has a layout, but nothing converts it
};
constexpr uint32_t kVcPixelFormats = 14;

// Where the samples of a caller's picture lie, from its base address on.
struct tVcImageFormat {
    tVcPixelFormat format = tVcPixelFormat::Yuv420p;
    int32_t width = 0, height = 0;
    int32_t linesize[3] = {};  // bytes; all 0 = rows without gaps
    uint32_t offset[3] = {};   // of each plane; 0 = behind the one before

    bool operator==(const tVcImageFormat&) const = default;
};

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
