#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "image/image_format.h"
#include "rtp/rtp_packet.h"

class tLog;
class tPictureBudget;
struct tVideoCodecDescriptor;

// The longest RTP payload that fits everywhere: any way of IPv6 carries 1280 bytes, 60 of them are
// headers, and a cipher may add 64.
inline constexpr uint32_t kSafePayload = 1156;

// Of an encoder. SetParams takes the fields that are there and leaves the rest alone, or refuses
// them all; GetParams fills all that the codec knows.
struct tVideoCodecParams {
    // Which of two faster, coarser ways of coding is used.
    enum class Speed : uint8_t { Normal, ProfileA, ProfileB };

    struct Rate {
        uint32_t numerator = 0;  // pictures per second = numerator / denominator
        uint32_t denominator = 1;
        bool operator==(const Rate&) const = default;
    };
    struct Size {
        uint32_t width = 0;
        uint32_t height = 0;
        bool operator==(const Size&) const = default;
    };

    std::optional<Speed> speed{};
    std::optional<uint32_t> sliceGroups{};  // 0: as many as suit the size
    std::optional<bool> motionDetection{};  // save bits in scenes where little moves
    std::optional<Rate> frameRate{};
    std::optional<uint32_t> keyIntervalMs{};     // 0: key pictures only on request
    std::optional<uint32_t> bitRate{};           // bit/s, without the extra share
    std::optional<uint32_t> extraRatePercent{};  // on top, 0 to 500
    std::optional<Size> codedSize{};
    std::optional<uint32_t> payloadSize{};       // bytes of an RTP payload at most
    std::optional<tImageFormat> sourceFormat{};  // of the pictures that come
    std::optional<uint32_t> bufferPercent{};     // of the rate control's buffer, 0 to 100
    std::optional<uint32_t> qualityPercent{};    // the worst that is allowed, 0 to 100
    std::optional<bool> alternateReferences{};   // every second picture is none

    // Only read: the scene needs less than the rate.
    bool lowActivity = false;

    bool operator==(const tVideoCodecParams&) const = default;
    void Take(const tVideoCodecParams& other);  // the fields that are there
};

// Where an encoder's payloads go, in order, on the thread of EncodeRTP. The encoder fills payload
// and marker. Null stands for a payload that was too large: it costs a sequence number, so that
// receivers notice.
class tiVideoPacketSink {
public:
    virtual bool PushPacket(RTP_Packet* packet) = 0;

protected:
    ~tiVideoPacketSink() = default;
};

// Pictures in, RTP payloads out. Not locked: one thread at a time.
class tiVideoEncoder {
public:
    // Clients' codecs don't tell which of their pictures are key pictures, and aren't asked for
    // any.
    enum class Coded { Failed, Picture, KeyPicture };

    virtual ~tiVideoEncoder() = default;

    virtual void Reset() = 0;
    virtual const tVideoCodecDescriptor& GetInfo() const = 0;
    virtual bool GetParams(tVideoCodecParams& params) = 0;
    virtual bool SetParams(const tVideoCodecParams& params) = 0;
    // The picture's planes stand back to back.
    virtual Coded EncodeRTP(const tPictureView& picture, uint32_t timeMs, tiVideoPacketSink& sink,
                            bool forceKey) = 0;
};

// Of a decoder; as for the encoder, what isn't there is left alone.
struct tVideoDecoderParams {
    std::optional<tImageFormat> format{};  // of the pictures that come out; size 0: as coded
    std::optional<bool> deblock{};         // the two smoothing filters
    std::optional<bool> dering{};
    std::optional<bool> keepState{};  // across losses and pictures that stay incomplete
};

// RTP payloads in, pictures out. Not locked: one thread at a time.
class tiVideoDecoder {
public:
    // One decoded picture, valid until the next call.
    struct Picture {
        tPictureView view;
        uint32_t timestamp = 0;  // media time of its packets
        bool key = false;
    };

    virtual ~tiVideoDecoder() = default;

    virtual void Reset() = 0;
    virtual const tVideoCodecDescriptor& GetInfo() const = 0;
    virtual bool GetParams(tVideoDecoderParams& params) = 0;
    virtual bool SetParams(const tVideoDecoderParams& params) = 0;
    // Of all decoders of a channel. For those that make large pictures of few bytes.
    virtual void UseBudget(const std::shared_ptr<tPictureBudget>&) {}
    // The packet must stay until RetrieveFrame has nothing more to give.
    virtual bool DecodeRTP(const RTP_Packet& packet) = 0;
    virtual bool RetrieveFrame(Picture& picture) = 0;
    // False: it shows nothing before the next key picture. None: the codec knows no such pictures.
    virtual std::optional<bool> HasKeyPicture() = 0;
};

// How a codec is known. Registries copy it; `name` and `client` must outlive them.
struct tVideoCodecDescriptor {
    uint32_t codecType = 0;
    uint8_t payloadType = 0;
    const char* name = "";
    // Null: it can't do that half. They answer null when they fail.
    std::unique_ptr<tiVideoEncoder> (*createEncoder)(const tVideoCodecDescriptor&, tLog*) = nullptr;
    std::unique_ptr<tiVideoDecoder> (*createDecoder)(const tVideoCodecDescriptor&, tLog*) = nullptr;
    const void* client = nullptr;  // a client's record, for the functions above
};
