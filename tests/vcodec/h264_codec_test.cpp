#include <gtest/gtest.h>

#include "vcodec/h264/encoder.h"
#include "vcodec/scene.h"

namespace {

using tBytes = std::vector<uint8_t>;

class H264Codec : public testing::Test {
protected:
    H264Codec() {
        context_.settings.width = 352;
        context_.settings.height = 288;
        context_.settings.reference_frames = 2;
        context_.params.bit_rate = 300000;
        context_.params.rc_buffer_size = 150000;
        context_.params.qp_min = 10;
        context_.time_base = {1, 25};
        context_.cpu_features = 8;
        context_.unit_opaque = this;
        context_.unit_callback = [](tVcCodecContext& context, std::span<const uint8_t> unit,
                                    bool is_last) {
            auto* self = static_cast<H264Codec*>(context.unit_opaque);
            self->units_.emplace_back(unit.begin() + 4, unit.end());
            self->last_flags_.push_back(is_last);
        };
    }
    ~H264Codec() override { vc_codec_close(context_); }

    int Code(int64_t pts, int reference, int store) {
        tTestPicture grey(context_.settings.width, context_.settings.height);
        std::fill(grey.samples.begin(), grey.samples.end(), uint8_t(128));
        const h264e_frame planes = grey.Frame();
        tVcFrame frame;
        std::copy_n(planes.planes, 3, frame.data);
        std::copy_n(planes.strides, 3, frame.linesize);
        frame.pts = pts;
        frame.reference_index = reference;
        frame.store_index = store;
        units_.clear();
        last_flags_.clear();
        return vc_codec_encode(context_, out_, frame);
    }

    tVcCodecContext context_;
    tBytes out_ = tBytes(100000);
    std::vector<tBytes> units_;
    std::vector<bool> last_flags_;
};

}  // namespace

TEST_F(H264Codec, AKeyPictureOfEightGroupsHasTenUnits) {
    context_.slice_groups = {8, tVcSliceMap::Runs, {49, 49, 49, 49, 49, 49, 49, 53}};
    ASSERT_EQ(vc_codec_open(context_, h264_encoder_descriptor), 0);
    ASSERT_GT(Code(1000000, -1, 1), 0);

    ASSERT_EQ(units_.size(), 10u);
    EXPECT_EQ(tBytes(units_[0].begin(), units_[0].begin() + 3), (tBytes{0x67, 0x42, 0xE0}));
    EXPECT_EQ(units_[1], (tBytes{0x68, 0xCE, 0x3C, 0x80})) << "plain slices to any decoder";
    for (size_t i = 2; i < 10; ++i) EXPECT_EQ(units_[i][0], 0x65);
    EXPECT_EQ(std::count(last_flags_.begin(), last_flags_.end(), true), 1);
    EXPECT_TRUE(last_flags_.back());
    EXPECT_TRUE(context_.coded_frame->key_frame);
}

TEST_F(H264Codec, RefusesATimeThatDoesntAdvanceAndCountsOnWithoutOne) {
    ASSERT_EQ(vc_codec_open(context_, h264_encoder_descriptor), 0);
    ASSERT_GT(Code(0, -1, 1), 0);
    EXPECT_EQ(Code(0, 1, -1), -1);
    ASSERT_GT(Code(kVcNoTime, 1, -1), 0);
    EXPECT_EQ(context_.coded_frame->pts, 40000);
    EXPECT_EQ(context_.coded_frame->pict_type, tVcPictureType::Predicted);
}

TEST_F(H264Codec, APictureThatDoesntFitIsFollowedByAKeyPicture) {
    ASSERT_EQ(vc_codec_open(context_, h264_encoder_descriptor), 0);
    ASSERT_GT(Code(1, -1, 1), 0);
    out_.resize(6);
    EXPECT_EQ(Code(2, 1, 1), -1);
    EXPECT_TRUE(units_.empty());
    out_.resize(100000);
    ASSERT_GT(Code(3, 1, 1), 0);
    EXPECT_TRUE(context_.coded_frame->key_frame);
}

TEST_F(H264Codec, NewSliceGroupsReachAnOpenEncoderWithAKeyPicture) {
    ASSERT_EQ(vc_codec_open(context_, h264_encoder_descriptor), 0);
    ASSERT_GT(Code(1, -1, 1), 0);
    context_.slice_groups = {2, tVcSliceMap::Runs, {200, 196}};
    EXPECT_EQ(h264_set_slice_groups(context_), 0);
    ASSERT_GT(Code(2, 1, -1), 0);
    EXPECT_EQ(units_.size(), 4u);

    context_.params.bit_rate = 500000;
    EXPECT_EQ(h264_set_ratecontrol(context_), 0);
    ASSERT_GT(Code(3, 0, 0), 0);
}

TEST_F(H264Codec, RefusesSliceGroupsThatItCannotCode) {
    const tVcSliceGroups refused[] = {
        {9, tVcSliceMap::Dispersed, {}},      {2, tVcSliceMap::Runs, {1, 0}},
        {2, tVcSliceMap::Runs, {1}},          {~0u, tVcSliceMap::Runs, {1, 1}},
        {2, static_cast<tVcSliceMap>(3), {}}, {2, static_cast<tVcSliceMap>(6), {}},
    };
    for (const tVcSliceGroups& groups : refused) {
        context_.slice_groups = groups;
        EXPECT_EQ(vc_codec_open(context_, h264_encoder_descriptor), -1)
            << groups.count << " " << int(groups.map);
    }
    context_.slice_groups = {};
    context_.settings.reference_frames = 17;
    EXPECT_EQ(vc_codec_open(context_, h264_encoder_descriptor), -1);
}
