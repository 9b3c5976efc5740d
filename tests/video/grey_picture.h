/*
 * Codes one evenly grey picture with the built-in H.264 encoder and returns copies of the packet
 * payloads, for tests that need a real key picture of a given size.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "base/codec_types.h"
#include "image/image.h"
#include "video/video_codec_manager.h"

// The payloads of a key picture that takes a few bytes on the wire, however large it is.
inline std::vector<std::vector<uint8_t>> GreyPicture(uint32_t width, uint32_t height) {
    struct Sink : tiVideoPacketSink {
        bool PushPacket(RTP_Packet* packet) override {
            // Copied, as the encoder is gone when the caller reads them.
            payloads.emplace_back(packet->payload, packet->payload + packet->payloadSize);
            return true;
        }
        std::vector<std::vector<uint8_t>> payloads;
    } sink;
    const auto encoder = tVideoCodecManagerImpl().CreateEncoder(CT_VIDEO_H264, nullptr);
    const tOwnedImage grey = AllocImage(kI420, width, height, 1);
    // I420 takes one and a half bytes a pixel, 152,064 for 352 x 288; 128 everywhere is mid-grey.
    std::fill_n(grey.pixels.get(), width * height * 3 / 2, uint8_t{128});
    tVideoCodecParams params;
    params.codedSize = {width, height};
    params.sourceFormat = grey.View();
    EXPECT_TRUE(encoder->SetParams(params));
    encoder->EncodeRTP(grey.View(), 0, sink, true);
    EXPECT_FALSE(sink.payloads.empty());
    return sink.payloads;
}
