#include <gtest/gtest.h>

#include "vcodec/decoder/h264_stream_decoder.h"
#include "vcodec/h264/encoder.h"
#include "vcodec/h264/packets/rtp_depacketizer.h"
#include "vcodec/lib/encoder_handle.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/scene.h"

namespace {

// The engine's way to use an encoder: every second picture is kept, in long-term slot 1.
class tCall {
public:
    tCall(int32_t width, int32_t height) : picture(width, height) {
        EXPECT_EQ(VcEncCreate(&handle, tVcCodecType::H264), tVcResult::Ok);
        VcEncGetSettings(handle, &settings);
        VcEncGetParams(handle, &params);
        settings.options = 0x37E00;
        settings.width = width;
        settings.height = height;
        settings.max_packet_size = 1400;
        settings.reference_frames = 2;
        settings.packet_context = this;
        settings.packet_callback = [](const tVcPacket& packet, void* context) {
            static_cast<tCall*>(context)->OnPacket(packet);
        };
        params.frame_rate = {25000, 1000};
        params.bit_rate = 300000;
        params.rc_buffer_size = 150000;
        params.qp_min = 10;
        params.key_interval = 0;
        params.speed_level = 0;
    }
    ~tCall() { VcEncDestroy(&handle); }

    tVcResult Start() {
        if (const auto result = VcEncSetSettings(handle, &settings); result != tVcResult::Ok) {
            return result;
        }
        if (const auto result = VcEncSetParams(handle, &params); result != tVcResult::Ok) {
            return result;
        }
        EXPECT_TRUE(decoder.Open());
        return VcEncOpen(handle);
    }

    tVcResult Encode() { return Encode(1000 + 40 * uint32_t(index)); }
    tVcResult Encode(std::optional<uint32_t> time_ms) {
        const bool keeps = index % 2 == 0;
        const int32_t reference = index++ == 0 ? -1 : 1;
        delivered = false;
        return VcEncEncode(handle, out, &written,
                           {picture.samples.data(), reference, keeps ? 1 : -1, time_ms});
    }

    const h264e_context& Coder() const { return *h264_get_context(handle->encoder->codec); }

    tVcEncoderHandle* handle = nullptr;
    tVcEncSettings settings;
    tVcEncParams params;
    tTestPicture picture;
    std::vector<uint8_t> out = std::vector<uint8_t>(2000000);
    size_t written = 0;
    int index = 0;

    std::vector<tVcPacket> packets;
    tH264StreamDecoder decoder;
    bool delivered = false;

private:
    void OnPacket(const tVcPacket& packet) {
        packets.push_back(packet);
        stream_.resize(h264_rtp_unpack_size(packet.payload));
        stream_.resize(h264_rtp_unpack(stream_, packet.payload));
        const auto result = decoder.Decode({stream_, 0, false, packet.is_last});
        EXPECT_NE(result.outcome, tH264StreamDecoder::tOutcome::Failed);
        delivered |= result.outcome == tH264StreamDecoder::tOutcome::Picture;
        EXPECT_EQ(delivered, packet.is_last);
    }

    std::vector<uint8_t> stream_;
};

}  // namespace

TEST(VcEncoder, ItsPayloadsDecodeToExactlyItsReconstruction) {
    constexpr int32_t kSizes[][2] = {{352, 288}, {180, 138}, {90, 50}, {34, 130}, {18, 18}};
    for (uint32_t groups = 1; groups <= 8; ++groups) {
        for (const auto& [width, height] : kSizes) {
            const auto macroblocks = uint32_t((width + 15) / 16 * ((height + 15) / 16));
            if (groups > macroblocks) continue;
            tCall call(width, height);
            call.params.rc_mode = groups % 2 ? tVcRcMode::Picture : tVcRcMode::Buffer3;
            if (width % 4 != 0) call.params.rc_mode = tVcRcMode(3 - uint32_t(call.params.rc_mode));
            tVcSliceGroups& slices = call.params.slice_groups.emplace();
            slices.count = groups;
            slices.run_length.fill(macroblocks / groups);
            slices.run_length[groups - 1] = macroblocks;
            ASSERT_EQ(call.Start(), tVcResult::Ok);
            for (int i = 0; i < 6; ++i) {
                DrawScene(call.picture, i / 4, i);
                ASSERT_EQ(call.Encode(), tVcResult::Ok);
                ASSERT_TRUE(call.delivered);
                ASSERT_EQ(FirstDifference(call.Coder(), call.decoder.Picture()), "")
                    << groups << " groups, " << width << "x" << height << ", picture " << i;
            }
        }
    }
}
