/*
 * Tests three separate parts: the list of codecs, the conversion between a client's encoder
 * settings and the internal ones, and a decoder that calls a client's functions. The decoder test
 * uses PlainDecoder as its client; this hands back each payload as the picture itself, so that the
 * test can compare plane addresses with its own buffer.
 */
#include <gtest/gtest.h>

#include "base/codec_types.h"
#include "video/client_video.h"
#include "video/ext_video_decoder.h"
#include "video/video_codec_manager.h"

TEST(VideoCodecManager, KnowsTheBuiltInCodecAndThoseOfClients) {
    tVideoCodecManagerImpl codecs;
    ASSERT_EQ(codecs.GetCodecCount(), 1u);
    EXPECT_EQ(codecs.GetCodecInfo(0)->payloadType, 35);
    EXPECT_EQ(codecs.FindCodecByName("tavrel h.264")->codecType, CT_VIDEO_H264);
    EXPECT_FALSE(codecs.FindCodecByName(nullptr));

    // The type is what must be unique: it belongs to the built-in codec, so a new name doesn't
    // help.
    EXPECT_FALSE(codecs.Register({.codecType = CT_VIDEO_H264, .name = "another"}));
    // Registered without any functions of a client, so it can be found and listed but can't make
    // an encoder.
    EXPECT_TRUE(codecs.Register({.codecType = 0x48001, .payloadType = 100, .name = "mine"}));
    EXPECT_STREQ(codecs.GetCodecInfo(1)->name, "mine");
    EXPECT_FALSE(codecs.GetCodecInfo(2));
    EXPECT_FALSE(codecs.CreateEncoder(0x48001, nullptr)) << "it can't encode";
    EXPECT_TRUE(codecs.Unregister(0x48001));
    EXPECT_FALSE(codecs.GetCodecInfoByType(0x48001));
}

TEST(ClientVideo, SettingsComeBackAsTheyWereSet) {
    tZelVideoEncoder asked{};
    asked.bit_rate = 300'000;
    asked.frame_rate = 29.97f;
    asked.key_interval = 2000;
    asked.value = 10;
    // The number of slice groups is kept in the flags from bit 1 up, so 3 * 2 stands for three
    // groups.
    asked.flags = ZEL_VIDEO_FASTEST | 3 * 2 | ZEL_VIDEO_STILL_SCENES;
    // Tells which of the flags are meant to be set, so one that is named here but missing above
    // counts as turned off.
    asked.flag_mask = ZEL_VIDEO_FASTER | ZEL_VIDEO_FASTEST | ZEL_VIDEO_SLICE_GROUPS;
    const tVideoCodecParams params = VideoParamsToMasked(asked);
    EXPECT_EQ(params.speed, tVideoCodecParams::Speed::ProfileB);
    EXPECT_EQ(params.sliceGroups, 3u);
    EXPECT_FALSE(params.codedSize);

    tZelVideoEncoder told{};
    EXPECT_TRUE(VideoParamsFromMasked(params, told));
    EXPECT_EQ(told.bit_rate, asked.bit_rate);
    EXPECT_NEAR(told.frame_rate, asked.frame_rate, 0.001);
    EXPECT_EQ(told.key_interval, asked.key_interval);
    EXPECT_EQ(told.value, asked.value);
    EXPECT_EQ(told.flags, asked.flags);
    // Empty params hold nothing to tell, and the result says so.
    EXPECT_FALSE(VideoParamsFromMasked({}, told));
}

namespace {

// Shows each payload as the rows of a picture, and notes who asked.
struct PlainDecoder {
    // One entry for each call of Decode, whether or not it came with a picture.
    std::vector<uint32_t> instances;
    std::vector<uint32_t> released;

    // Static, to serve as a plain function pointer; the object comes back through context.
    static uint32_t Decode(void* context, uint32_t instance, tZelVideoDecodeRequest* request) {
        static_cast<PlainDecoder*>(context)->instances.push_back(instance);
        // The request may be null. A payload of one byte counts as no picture yet; a longer one is
        // lent as the first plane, not copied, so it must outlive the picture.
        if (request && request->size > 1) request->picture.planes[0] = request->payload;
        return 0;
    }
    static uint32_t Release(void* context, uint32_t instance, uint32_t which) {
        if (which == 1) static_cast<PlainDecoder*>(context)->released.push_back(instance);
        return 0;
    }
};

}  // namespace

TEST(ExtVideoDecoder, DeliversEachPictureOnceAndTellsItsInstancesApart) {
    PlainDecoder plain;
    const tZelVideoCodec client{"plain", 100, nullptr, PlainDecoder::Decode, PlainDecoder::Release,
                                &plain};
    // The descriptor points to client, which points to plain; both are declared before the
    // decoders and so outlive them.
    const tVideoCodecDescriptor descriptor{.codecType = 0x48001, .client = &client};
    auto first = tExtVideoDecoder::Create(descriptor, nullptr);
    auto second = tExtVideoDecoder::Create(descriptor, nullptr);
    first->SetParams({.format = tImageFormat{4, 2, kI420, {}}});

    // Exactly one I420 picture of 4 by 2: 8 bytes of brightness, then 2 and 2 of colour. The
    // client sets only the first plane, so the others must be found at 8 and 10.
    uint8_t bytes[12];
    RTP_Packet packet;
    packet.payload = bytes;
    packet.payloadSize = 1;
    packet.mediaTimestamp = 9000;
    tiVideoDecoder::Picture picture;
    first->DecodeRTP(packet);
    EXPECT_FALSE(first->RetrieveFrame(picture));
    packet.payloadSize = sizeof bytes;
    first->DecodeRTP(packet);
    ASSERT_TRUE(first->RetrieveFrame(picture));
    EXPECT_EQ(picture.timestamp, 9000u);
    EXPECT_EQ(picture.view.plane[1], bytes + 8) << "right behind the first plane";
    EXPECT_EQ(picture.view.plane[2], bytes + 10);
    // A picture is handed out once; asking again without a new packet gives none.
    EXPECT_FALSE(first->RetrieveFrame(picture));

    // Reset also reaches the client's Decode, so the last noted instance is that of the second
    // decoder.
    second->Reset();
    EXPECT_NE(plain.instances.front(), plain.instances.back());
    // Destroying the first decoder releases its own instance alone; the second one is still alive
    // here.
    first.reset();
    EXPECT_EQ(plain.released, std::vector{plain.instances.front()});
}
