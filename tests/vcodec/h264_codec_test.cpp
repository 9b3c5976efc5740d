/*
 * Drives the codec's outer interface with flat grey pictures and checks the units it hands back. A
 * test changes the fixture's settings, opens the encoder with h264_encode_init and then codes
 * pictures through Code, while the callback collects the units of the latest call. Settings
 * changed on an open encoder are passed on with h264_set_params.
 */
#include <gtest/gtest.h>

#include "vcodec/h264/encoder.h"
#include "vcodec/scene.h"

namespace {

using tBytes = std::vector<uint8_t>;

class H264Codec : public testing::Test {
protected:
    H264Codec() {
        encoder_.settings.width = 352;
        encoder_.settings.height = 288;
        encoder_.settings.reference_frames = 2;
        encoder_.params.bit_rate = 300000;
        encoder_.params.rc_buffer_size = 150000;
        encoder_.params.qp_min = 10;
        encoder_.time_base = {1, 25};
        encoder_.cpu_features = 8;
        encoder_.unit_user = this;
        // The user pointer leads back to the fixture, so the lambda needs no capture. Cutting four
        // bytes off puts the unit's header byte at index 0; a unit must have at least those four.
        encoder_.unit_callback = [](void* test, std::span<const uint8_t> unit, bool is_last) {
            auto* self = static_cast<H264Codec*>(test);
            self->units_.emplace_back(unit.begin() + 4, unit.end());
            self->last_flags_.push_back(is_last);
        };
    }

    int Code(int64_t pts, int reference, int store) {
        tTestPicture grey(encoder_.settings.width, encoder_.settings.height);
        std::fill(grey.samples.begin(), grey.samples.end(), uint8_t(128));
        const h264e_frame planes = grey.Frame();
        tVcFrame frame;
        // The frame takes bare plane pointers, so grey has to live until h264_encode returns.
        std::copy_n(planes.planes, 3, frame.plane.begin());
        std::copy_n(planes.strides, 3, frame.stride.begin());
        frame.pts = pts;
        frame.reference_index = reference;
        frame.store_index = store;
        // Emptied first, so that after a refused picture units_ shows whether anything was
        // delivered.
        units_.clear();
        last_flags_.clear();
        return h264_encode(encoder_, out_, frame);
    }

    tH264Encoder encoder_;
    tBytes out_ = tBytes(100000);
    std::vector<tBytes> units_;
    std::vector<bool> last_flags_;
};

}  // namespace

TEST_F(H264Codec, AKeyPictureOfEightGroupsHasTenUnits) {
    // 352x288 is 22 * 18 = 396 macroblocks, and 7 * 49 + 53 = 396, so the runs cover the picture
    // once. Two parameter sets and eight slices make the ten units.
    encoder_.slice_groups = {8, tVcSliceMap::Runs, {49, 49, 49, 49, 49, 49, 49, 53}};
    ASSERT_TRUE(h264_encode_init(encoder_));
    ASSERT_GT(Code(1000000, -1, 1), 0);

    ASSERT_EQ(units_.size(), 10u);
    EXPECT_EQ(tBytes(units_[0].begin(), units_[0].begin() + 3), (tBytes{0x67, 0x42, 0xE0}));
    EXPECT_EQ(units_[1], (tBytes{0x68, 0xCE, 0x3C, 0x80})) << "plain slices to any decoder";
    for (size_t i = 2; i < 10; ++i) EXPECT_EQ(units_[i][0], 0x65);
    EXPECT_EQ(std::count(last_flags_.begin(), last_flags_.end(), true), 1);
    EXPECT_TRUE(last_flags_.back());
    EXPECT_TRUE(encoder_.coded_frame.key_frame);
}

TEST_F(H264Codec, ANewRateLeavesTheProfileAsItIs) {
    ASSERT_TRUE(h264_encode_init(encoder_));
    encoder_.params.bit_rate = 200000;
    ASSERT_TRUE(h264_set_params(encoder_));
    ASSERT_GT(Code(0, -1, 1), 0);
    EXPECT_EQ(tBytes(units_[0].begin(), units_[0].begin() + 3), (tBytes{0x67, 0x42, 0xE0}));
}

TEST_F(H264Codec, RefusesATimeThatDoesntAdvanceAndCountsOnWithoutOne) {
    ASSERT_TRUE(h264_encode_init(encoder_));
    ASSERT_GT(Code(0, -1, 1), 0);
    // The time of the picture before is refused. The next one brings no time and gets the last
    // accepted one plus 1/25 s: 0 + 40000 microseconds.
    EXPECT_EQ(Code(0, 1, -1), -1);
    ASSERT_GT(Code(kVcNoTime, 1, -1), 0);
    EXPECT_EQ(encoder_.coded_frame.pts, 40000);
    EXPECT_EQ(encoder_.coded_frame.pict_type, tVcPictureType::Predicted);
}

TEST_F(H264Codec, APictureThatDoesntFitIsFollowedByAKeyPicture) {
    ASSERT_TRUE(h264_encode_init(encoder_));
    ASSERT_GT(Code(1, -1, 1), 0);
    // Six bytes can't hold the picture that was meant for slot 1, so the next call must give a key
    // picture although it asks for reference 1.
    out_.resize(6);
    EXPECT_EQ(Code(2, 1, 1), -1);
    EXPECT_TRUE(units_.empty());
    out_.resize(100000);
    ASSERT_GT(Code(3, 1, 1), 0);
    EXPECT_TRUE(encoder_.coded_frame.key_frame);
}

TEST_F(H264Codec, NewSliceGroupsReachAnOpenEncoderWithAKeyPicture) {
    ASSERT_TRUE(h264_encode_init(encoder_));
    ASSERT_GT(Code(1, -1, 1), 0);
    encoder_.slice_groups = {2, tVcSliceMap::Runs, {200, 196}};
    EXPECT_TRUE(h264_set_params(encoder_));
    ASSERT_GT(Code(2, 1, -1), 0);
    // Two parameter sets and two slices, thus a key picture, though reference 1 was asked for.
    EXPECT_EQ(units_.size(), 4u);

    encoder_.params.bit_rate = 500000;
    EXPECT_TRUE(h264_set_params(encoder_));
    ASSERT_GT(Code(3, 0, 0), 0);
}

TEST_F(H264Codec, RefusesSliceGroupsThatItCannotCode) {
    const tVcSliceGroups refused[] = {
        {9, tVcSliceMap::Dispersed, {}},      {2, tVcSliceMap::Runs, {1, 0}},
        {2, tVcSliceMap::Runs, {1}},          {~0u, tVcSliceMap::Runs, {1, 1}},
        {2, static_cast<tVcSliceMap>(3), {}}, {2, static_cast<tVcSliceMap>(6), {}},
    };
    for (const tVcSliceGroups& groups : refused) {
        encoder_.slice_groups = groups;
        EXPECT_FALSE(h264_encode_init(encoder_)) << groups.count << " " << int(groups.map);
    }
    // Back to the default groups, so that the refusal comes from the 17 reference frames; H.264
    // allows 16.
    encoder_.slice_groups = {};
    encoder_.settings.reference_frames = 17;
    EXPECT_FALSE(h264_encode_init(encoder_));
}
