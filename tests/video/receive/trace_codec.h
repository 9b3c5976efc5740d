/*
 * Carries a small record through the interface of a video decoder. DecodeRTP reads it from the
 * start of a packet's payload, and RetrieveFrame writes it into the samples of a grey picture of 8
 * by 8, where whoever gets the picture can read it back. Between the two, intact_ says whether the
 * chain of packets still holds, and ready_ that a picture waits to be fetched.
 */
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>

#include "video/video_codec.h"

// A codec whose pictures are only a number: enough to see which pictures come through, and when. As
// with a real one, a picture needs all its packets and the picture before it, unless it is a key
// picture.
struct tTracePayload {
    uint32_t picture = 0;
    uint32_t capturedAt = 0;  // tick
    uint16_t index = 0;       // of the packet in its picture
    uint16_t count = 1;
    uint8_t key = 0;
};

constexpr uint32_t kTraceCodec = 0x48001;

class tTraceDecoder final : public tiVideoDecoder {
public:
    explicit tTraceDecoder(const tVideoCodecDescriptor& descriptor) : descriptor_(descriptor) {}

    static tVideoCodecDescriptor Descriptor() {
        tVideoCodecDescriptor descriptor;
        descriptor.codecType = kTraceCodec;
        descriptor.payloadType = 100;
        descriptor.name = "trace";
        descriptor.createDecoder = [](const tVideoCodecDescriptor& own,
                                      tLog*) -> std::unique_ptr<tiVideoDecoder> {
            return std::make_unique<tTraceDecoder>(own);
        };
        return descriptor;
    }

    void Reset() override { intact_ = false; }
    const tVideoCodecDescriptor& GetInfo() const override { return descriptor_; }
    bool GetParams(tVideoDecoderParams&) override { return true; }
    bool SetParams(const tVideoDecoderParams&) override { return true; }

    bool DecodeRTP(const RTP_Packet& packet) override {
        tTracePayload payload;
        if (packet.payloadSize < sizeof payload) return false;
        std::memcpy(&payload, packet.payload, sizeof payload);
        const bool follows =
            payload.index == 0
                ? payload.key || payload.picture == last_.picture + 1
                : payload.index == last_.index + 1 && payload.picture == last_.picture;
        // Once false, this stays false until the first packet of a key picture. If index 3 of a
        // picture comes right after index 1, follows is false, and later pictures don't count
        // either, even where each follows the one before.
        intact_ = follows && (intact_ || (payload.key && payload.index == 0));
        last_ = payload;
        time_ = static_cast<uint32_t>(packet.mediaTimestamp);
        // Each packet sets this anew, so a finished picture has to be fetched before the next
        // packet goes in.
        ready_ = intact_ && payload.index + 1 == payload.count;
        return true;
    }

    bool RetrieveFrame(Picture& picture) override {
        if (!std::exchange(ready_, false)) return false;
        std::memcpy(samples_.data(), &last_, sizeof last_);
        tPictureView view;
        view.width = view.height = 8;
        view.format = kGrey8;
        view.stride = {8};
        view.plane = {samples_.data()};
        picture = {view, time_, last_.key != 0};
        return true;
    }
    std::optional<bool> HasKeyPicture() override { return intact_; }

private:
    const tVideoCodecDescriptor descriptor_;
    tTracePayload last_;
    uint32_t time_ = 0;
    bool intact_ = false;
    bool ready_ = false;
    // RetrieveFrame hands out a view of these bytes, so they change with the next picture.
    // tTracePayload has to fit into them.
    std::array<uint8_t, 64> samples_{};
};
