/*
 * Drives an encoder through its VcEnc calls and checks result codes, parameter ranges, timing, bit
 * rate and picture content. The tests share a fixture that owns the encoder handle; by default the
 * packets it emits are unpacked from RTP and fed straight to an H.264 decoder, so a test can look
 * at the decoded picture as soon as an encode call returns. A test adjusts the fixture's settings
 * and params first, then calls Start, then Encode. Several tests also read the handle's codec
 * directly, so they depend on its internals as well as on the interface.
 */
#include <gtest/gtest.h>

#include "support/allocation_counter.h"
#include "vcodec/decoder/h264_stream_decoder.h"
#include "vcodec/h264/packets/rtp_depacketizer.h"
#include "vcodec/lib/encoder_handle.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/scene.h"

namespace {

// The engine's way to use an encoder: every second picture is kept, in long-term slot 1.
class tCall {
public:
    // Reads the encoder's defaults first and overrides only some of them, so untouched fields keep
    // valid values. EXPECT is used because ASSERT cannot return from a constructor.
    tCall(int32_t width, int32_t height) : picture(width, height) {
        EXPECT_EQ(VcEncCreate(&handle, tVcCodecType::H264), tVcResult::Ok);
        VcEncGetSettings(handle, &settings);
        VcEncGetParams(handle, &params);
        settings.width = width;
        settings.height = height;
        settings.max_packet_size = 1400;
        settings.reference_frames = 2;
        // The encoder is given this object's address, so a tCall must stay where it was built for
        // as long as the handle lives.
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

    // Settings go in before params because the packet size in the settings caps
    // params.payload_size. The first refusal is returned unchanged, and the encoder is then not
    // opened.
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

    // Times start at 1000 ms and step by 40 ms, which matches the 25 pictures a second set in the
    // constructor.
    tVcResult Encode() { return Encode(1000 + 40 * uint32_t(index)); }
    tVcResult Encode(std::optional<uint32_t> time_ms) {
        // Picture 0 has no reference and is kept, picture 1 refers to slot 1 and is dropped,
        // picture 2 refers to slot 1 and then replaces it. The index advances even when the
        // encoder refuses the call.
        const bool keeps = index % 2 == 0;
        const int32_t reference = index++ == 0 ? -1 : 1;
        delivered = false;
        return VcEncEncode(handle, out, &written,
                           {picture.View(), reference, keeps ? 1 : -1, time_ms});
    }

    const h264e_context& Coder() const { return *handle->codec.coder; }

    tVcEncoderHandle* handle = nullptr;
    tVcEncSettings settings;
    tVcEncParams params;
    tTestPicture picture;
    std::vector<uint8_t> out = std::vector<uint8_t>(2000000);
    size_t written = 0;
    int index = 0;

    tH264StreamDecoder decoder;
    bool delivered = false;

private:
    // Runs inside VcEncEncode, once per packet. The buffer is sized for the unpacked payload
    // first, then cut to the bytes really written.
    void OnPacket(const tVcPacket& packet) {
        stream_.resize(h264_rtp_unpack_size(packet.payload));
        stream_.resize(h264_rtp_unpack(stream_, packet.payload));
        const auto result = decoder.Decode({stream_, 0, false, packet.is_last});
        EXPECT_NE(result.outcome, tH264StreamDecoder::tOutcome::Failed);
        delivered |= result.outcome == tH264StreamDecoder::tOutcome::Picture;
        // The picture must come out with the last packet, neither earlier nor later. This relies
        // on delivered being cleared before each picture.
        EXPECT_EQ(delivered, packet.is_last);
    }

    std::vector<uint8_t> stream_;
};

}  // namespace

TEST(VcEncoder, ItsPayloadsDecodeToExactlyItsReconstruction) {
    constexpr int32_t kSizes[][2] = {{352, 288}, {180, 138}, {90, 50}, {34, 130}, {33, 35}};
    for (uint32_t groups = 1; groups <= 8; ++groups) {
        for (const auto& [width, height] : kSizes) {
            // Partly covered macroblocks count as whole ones: 180x138 gives 12 x 9 = 108.
            const auto macroblocks = uint32_t((width + 15) / 16 * ((height + 15) / 16));
            if (groups > macroblocks) continue;
            tCall call(width, height);
            call.params.rc_mode = groups % 2 ? tVcRcMode::Picture : tVcRcMode::Buffer3;
            // Widths 90, 34 and 33 take the mode numbered 3 minus the chosen one, so the same
            // group count also runs under a different rate control mode.
            if (width % 4 != 0) call.params.rc_mode = tVcRcMode(3 - uint32_t(call.params.rc_mode));
            tVcSliceGroups& slices = call.params.slice_groups.emplace();
            slices.count = groups;
            slices.run_length.fill(macroblocks / groups);
            // The last run is made long enough to take up the remainder of the division. With 108
            // macroblocks in 5 groups, four runs of 21 leave 24 for the last group, three more
            // than an even share.
            slices.run_length[groups - 1] = macroblocks;
            ASSERT_EQ(call.Start(), tVcResult::Ok);
            for (int i = 0; i < 6; ++i) {
                // The second argument turns from 0 to 1 at picture 4, which is predicted from
                // picture 2, the last one kept.
                DrawScene(call.picture, i / 4, i);
                ASSERT_EQ(call.Encode(), tVcResult::Ok);
                ASSERT_TRUE(call.delivered);
                // Compared after every picture, because a mismatch in a kept picture would spread
                // into those predicted from it.
                ASSERT_EQ(FirstDifference(call.Coder(), call.decoder.Picture()), "")
                    << groups << " groups, " << width << "x" << height << ", picture " << i;
            }
        }
    }
}

TEST(VcEncoder, RefusesWhatItCannotDo) {
    tVcEncoderHandle* none = nullptr;
    EXPECT_EQ(VcEncCreate(&none, static_cast<tVcCodecType>(1)), tVcResult::Failed);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(VcEncOpen(none), tVcResult::NoHandle);

    tCall call(352, 288);
    // This refused call still advances the index, so the first picture accepted below asks for
    // slot 1 before anything has been kept there, and must succeed all the same.
    EXPECT_EQ(call.Encode(), tVcResult::WrongState);
    const struct {
        uint32_t options;
        int32_t width, height;
        tVcResult result;
    } cases[] = {
        {0, 4096, 2304, tVcResult::Ok},
        {0, 4112, 2304, tVcResult::InvalidArgument},
        {0, 8703, 16, tVcResult::Ok},
        {0, 8704, 16, tVcResult::InvalidArgument},
        {0, 0, 288, tVcResult::InvalidArgument},
        {0x100, 352, 288, tVcResult::InvalidOptions},
        {kVcOptionConversion, 100, 96, tVcResult::InvalidArgument},
    };
    // The cases sit on both sides of two limits. 4096x2304 is 36864 macroblocks and one more
    // column makes 37008; 8703 and 8704 both round up to 544 macroblocks, so the width limit does
    // not follow the rounded count. Start later replaces whatever the last accepted case left in
    // the handle.
    for (const auto& [options, width, height, result] : cases) {
        tVcEncSettings settings = call.settings;
        settings.options = options;
        settings.width = width;
        settings.height = height;
        EXPECT_EQ(VcEncSetSettings(call.handle, &settings), result) << width << "x" << height;
    }

    ASSERT_EQ(call.Start(), tVcResult::Ok);
    EXPECT_EQ(VcEncSetSettings(call.handle, &call.settings), tVcResult::WrongState);
    ASSERT_EQ(call.Encode(1000), tVcResult::Ok);
    EXPECT_EQ(call.Encode(1000), tVcResult::TimeNotLater);
    EXPECT_EQ(call.Encode(900), tVcResult::TimeNotLater);
    // 901 is before the accepted 1000 but after the refused 900. Its success means a clock set
    // back does not block the encoder until 1000 comes round again.
    EXPECT_EQ(call.Encode(901), tVcResult::Ok) << "the clock has moved back";
    // A row of 352 pixels at 3 bytes each needs 1056 bytes, more than the 1000 given.
    const tImageFormat short_rows{352, 288, kRgb24, {1000}};
    EXPECT_EQ(VcEncSetSourceFormat(call.handle, &short_rows), tVcResult::BadPicture);
}

TEST(VcEncoder, BringsParametersIntoTheirRanges) {
    tCall call(352, 288);
    // Applies one change to a fresh copy of the params and reads back what the encoder stored, so
    // changes do not add up from one check to the next.
    const auto set = [&](auto change) {
        tVcEncParams params = call.params, got;
        change(params);
        VcEncSetParams(call.handle, &params);
        VcEncGetParams(call.handle, &got);
        return got;
    };
    EXPECT_EQ(set([](auto& p) { p.frame_rate = {2001, 1}; }).frame_rate, (tVcRational{1000, 1}));
    EXPECT_EQ(set([](auto& p) { p.frame_rate = {1, 2}; }).frame_rate, (tVcRational{1, 1}));
    EXPECT_EQ(set([](auto& p) { p.frame_rate = {25000, 1000}; }).frame_rate, (tVcRational{25, 1}));
    EXPECT_EQ(set([](auto& p) { p.rc_buffer_size = 0; }).rc_buffer_size, 614000);
    // The minimum is limited to 51, the highest H.264 quantiser for 8-bit video, and the maximum
    // of 40 is then raised to meet it.
    const tVcEncParams got = set([](auto& p) { p.qp_min = 60, p.qp_max = 40; });
    EXPECT_EQ(got.qp_min, 51);
    EXPECT_EQ(got.qp_max, 51);

    // The handle learns the packet size of 1400 only here, and the payload check below needs it as
    // its ceiling.
    VcEncSetSettings(call.handle, &call.settings);
    EXPECT_EQ(set([](auto& p) { p.payload_size = 2000; }).payload_size, 1400);
    tVcEncParams params = call.params;
    params.bit_rate = 0;
    // A bit rate of zero is refused, unlike the out-of-range values above, which are corrected.
    EXPECT_EQ(VcEncSetParams(call.handle, &params), tVcResult::Failed);
}

TEST(VcEncoder, TellsWhatWasSet) {
    tCall call(352, 288);
    ASSERT_EQ(call.Start(), tVcResult::Ok);
    // Empty row lengths are accepted, whereas a given length that is too short is refused.
    const tImageFormat source{320, 240, kRgb24X, {}};
    ASSERT_EQ(VcEncSetSourceFormat(call.handle, &source), tVcResult::Ok);
    const tVcPrefilterSettings hold{.temporal_hold = true};
    ASSERT_EQ(VcEncSetPrefilter(call.handle, &hold), tVcResult::Ok);

    tImageFormat format;
    EXPECT_EQ(VcEncGetSourceFormat(call.handle, &format), tVcResult::Ok);
    EXPECT_EQ(format.width, 320u);
    tVcPrefilterSettings prefilter;
    EXPECT_EQ(VcEncGetPrefilter(call.handle, &prefilter), tVcResult::Ok);
    EXPECT_TRUE(prefilter.temporal_hold);

    int32_t width = 0, height = 0;
    EXPECT_EQ(VcGetPictureSize(&width, &height, tVcPictureSize::Cif), tVcResult::Ok);
    EXPECT_EQ(width, 352);
    EXPECT_EQ(height, 288);
    EXPECT_EQ(VcGetPictureSize(&width, &height, tVcPictureSize(6)), tVcResult::InvalidArgument);
    // Width held 352 before the failing call, so the zero shows that failure clears the output.
    EXPECT_EQ(width, 0);
}

TEST(VcEncoder, FollowsTheRateAtWhichPicturesComeButNotTheirPauses) {
    tCall call(176, 144);
    call.params.frame_rate = {10, 1};
    ASSERT_EQ(call.Start(), tVcResult::Ok);
    // A reference, so each check below reads the current value.
    const tVcRational& duration = call.handle->codec.time_base;
    uint32_t time = 0;
    const auto send = [&](int pictures) {
        // ASSERT_EQ leaves only the lambda, so a failure ends this batch but not the test.
        for (int i = 0; i < pictures; ++i) ASSERT_EQ(call.Encode(time += 40), tVcResult::Ok);
    };
    send(3);
    // 1000/14286 of a second is 70 ms, halfway between the 100 ms set in the params and the 40 ms
    // at which pictures arrive.
    EXPECT_EQ(duration, (tVcRational{1000, 14286}));
    send(12);
    EXPECT_EQ(duration, (tVcRational{1000, 25000}));
    // The next picture comes 5040 ms after the last, and that gap must have left no trace in the
    // rate 20 pictures later.
    time += 5000;
    send(20);
    EXPECT_EQ(duration, (tVcRational{1000, 25000}));

    tVcEncStatistics statistics;
    VcEncGetStatistics(call.handle, &statistics);
    EXPECT_EQ(statistics.frame_rate, (tVcRational{25, 1}));
    // Still the time of the very first picture, so neither the change of rate nor the pause caused
    // a new key picture.
    EXPECT_EQ(statistics.last_key_time_ms, 40u);
    ASSERT_EQ(call.Encode(std::nullopt), tVcResult::Ok);
    // Without a time there is nothing to measure, so the duration falls back to the 10 pictures a
    // second in the params.
    EXPECT_EQ(duration, (tVcRational{1, 10}));
}

TEST(VcEncoder, GivesASlideTheBitsOfItsSecond) {
    tCall call(352, 288);
    ASSERT_EQ(call.Start(), tVcResult::Ok);
    uint32_t time = 0;
    const auto send = [&](int pictures, uint32_t apart) {
        for (int i = 0; i < pictures; ++i) ASSERT_EQ(call.Encode(time += apart), tVcResult::Ok);
    };
    const tVcRational& duration = call.handle->codec.time_base;
    send(20, 40);
    call.params.frame_rate = {1, 1};
    ASSERT_EQ(VcEncSetParams(call.handle, &call.params), tVcResult::Ok);
    send(10, 40);
    EXPECT_EQ(duration, (tVcRational{1, 25})) << "they still come as before";
    // One gap that agrees with the newly set rate is enough to switch the duration.
    send(1, 1000);
    EXPECT_EQ(duration, (tVcRational{1, 1}));
    size_t largest = 0;
    for (int page = 0; page < 60; ++page) {
        // Integer division gives ten pictures in a row the same text: pages 0 to 9 use 0, pages 10
        // to 19 use 5000, up to 25000 for the last ten.
        DrawText(call.picture, page / 10 * 5000);  // each gets sharp before the next one comes
        send(1, 1000);
        largest = std::max(largest, call.written);
    }
    // At one picture a second, a picture may use a whole second's 300000 bits plus 20 percent,
    // which is 45000 bytes.
    EXPECT_LT(largest * 8, 300000 * 1.2);
    call.params.frame_rate = {25, 1};
    ASSERT_EQ(VcEncSetParams(call.handle, &call.params), tVcResult::Ok);
    send(20, 40);
    EXPECT_EQ(duration, (tVcRational{1, 25}));
}

TEST(VcEncoder, NewRateAndQuantisersReachItWhileItIsOpen) {
    tCall call(176, 144);
    ASSERT_EQ(call.Start(), tVcResult::Ok);
    call.params.bit_rate = 500000;
    call.params.qp_min = 33;
    call.params.rc_mode = tVcRcMode::Buffer;
    ASSERT_EQ(VcEncSetParams(call.handle, &call.params), tVcResult::Ok);
    // Read straight from the coder with no picture encoded in between, so the new params must take
    // effect within VcEncSetParams.
    EXPECT_EQ(call.Coder().params.bitrate_kbps, 500);
    EXPECT_EQ(call.Coder().params.min_qp, 33);
    EXPECT_TRUE(call.Coder().IsTwoPass());
}

TEST(VcEncoder, TakesPicturesOfOtherFormatsAndSizes) {
    tCall call(176, 144);
    ASSERT_EQ(call.Start(), tVcResult::Ok);
    std::vector<uint8_t> samples;
    for (int i = 0; i < 320 * 240; ++i) samples.insert(samples.end(), {10, 200, 30});
    // The same colour as the RGB samples, already converted: R 10, G 200, B 30 is about Y 122, U
    // 81, V 57 in limited-range BT.601. 4:1:1 chroma has a quarter of the width and the full
    // height.
    const std::vector<uint8_t> luma(320 * 240, 122), first(80 * 240, 81), second(80 * 240, 57);
    const tPictureView cases[] = {
        {{320, 240, kRgb24X, {960}}, {samples.data()}},
        {{320, 240, kYuv411P, {320, 80, 80}}, {luma.data(), first.data(), second.data()}}};
    uint32_t time = 0;
    for (const tPictureView& source : cases) {
        ASSERT_EQ(VcEncSetSourceFormat(call.handle, &source), tVcResult::Ok);
        // Cleared by hand because Encode is bypassed; a leftover true would fail the check in
        // OnPacket on any packet before the last.
        call.delivered = false;
        ASSERT_EQ(VcEncEncode(call.handle, call.out, nullptr, {source, -1, 1, time += 40}),
                  tVcResult::Ok);
        const tVcFrame& decoded = call.decoder.Picture();
        const int expected[3] = {122, 81, 57};
        for (int plane = 0; plane < 3; ++plane) {
            EXPECT_NEAR(decoded.plane[plane][20 * decoded.stride[plane] + 30], expected[plane], 2);
        }
    }
    // The planes and row lengths are large enough, so the refusal comes from a width that differs
    // from the 320 announced as the source format.
    const tPictureView narrow{{160, 240, kYuv411P, {320, 80, 80}}, cases[1].plane};
    EXPECT_EQ(VcEncEncode(call.handle, call.out, nullptr, {narrow, -1, 1, time += 40}),
              tVcResult::Failed);
}

TEST(VcEncoder, AllocatesNothingForAPicture) {
    if (!AllocationCounter::IsActive()) GTEST_SKIP();
    tCall call(352, 288);
    ASSERT_EQ(call.Start(), tVcResult::Ok);
    // The fixture's own callback resizes a vector and runs a decoder, which could add allocations
    // to the count. It is replaced in the handle itself because VcEncSetSettings is refused once
    // the encoder is open.
    call.handle->codec.settings.packet_callback = [](const tVcPacket&, void*) {};
    const tVcPrefilterSettings prefilter{.smoothing = true};
    VcEncSetPrefilter(call.handle, &prefilter);
    const tImageFormat source{320, 240, kI420, {}};
    VcEncSetSourceFormat(call.handle, &source);
    call.picture = {320, 240};
    DrawScene(call.picture, 0, 0);
    // Warms up with a first picture, a dropped one and a kept one, so buffers set up on first use
    // are not counted.
    for (int i = 0; i < 3; ++i) call.Encode();
    const AllocationCounter counter;
    for (int i = 0; i < 20; ++i) call.Encode();
    EXPECT_EQ(counter.Count(), 0u);
}

// What is drawn small in the corner of the band, and the picture below it.
TEST(VcEncoder, KeepsASmallCopyInABandAboveThePicture) {
    tCall call(352, 288);
    call.settings.options |= kVcOptionConversion;
    // Equal limits pin the quantiser at 10, low enough for the flat areas to stay within 3 of
    // their source values.
    call.params.qp_min = call.params.qp_max = 10;
    ASSERT_EQ(call.Start(), tVcResult::Ok);
    // The band adds 80 rows for the coder, while the settings read back still give the caller's
    // 288.
    EXPECT_EQ(call.Coder().params.height, 368);
    VcEncGetSettings(call.handle, &call.settings);
    EXPECT_EQ(call.settings.height, 288);

    const size_t luma = 352 * 288;
    std::fill_n(call.picture.samples.begin(), luma, uint8_t(100));
    std::fill(call.picture.samples.begin() + luma, call.picture.samples.end(), uint8_t(60));
    ASSERT_EQ(call.Encode(), tVcResult::Ok);
    const tVcFrame& decoded = call.decoder.Picture();
    const auto at = [&](int plane, int x, int y) {
        return int(decoded.plane[plane][y * decoded.stride[plane] + x]);
    };
    // The copy is a quarter of the size each way, 88x72, so this is its last pixel. Right of it
    // the band is black, and row 80 is the first of the picture itself.
    EXPECT_NEAR(at(0, 87, 71), 100, 3);
    EXPECT_NEAR(at(0, 100, 71), 0, 3);
    EXPECT_NEAR(at(0, 300, 80), 100, 3);
    // Chroma is halved both ways: the copy covers 44x36, the band 40 rows. Thus (60, 30) is
    // neutral band and (60, 50) is picture.
    EXPECT_NEAR(at(1, 40, 30), 60, 3);
    EXPECT_NEAR(at(2, 60, 30), 128, 3);
    EXPECT_NEAR(at(2, 60, 50), 60, 3);
}
