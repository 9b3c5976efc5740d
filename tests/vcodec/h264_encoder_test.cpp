/*
 * Codes drawn scenes with the h264e engine itself and measures what comes out. Correctness is
 * checked by decoding an access unit and comparing it with the engine's reconstruction, or by
 * comparing the bytes of two sessions. Rate control is checked by queueing coded bits before a
 * model line that drains at a fixed rate, and quality by the luma PSNR. These measurements read
 * the latest picture's state from the context, so they have to come before the next picture is
 * coded.
 */
#include <gtest/gtest.h>

#include "support/allocation_counter.h"
#include "vcodec/random_coding.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/scene.h"

namespace {

h264e_params CallParams(int width, int height) {
    h264e_params p;
    p.width = width;
    p.height = height;
    p.bitrate_kbps = 300;
    p.rc_mode = h264e_rc_mode::Picture;
    // In bits: half a second at 300 kbps.
    p.rc_buffer_size = 150000;
    p.idr_interval = 0;
    p.reference_frames = 2;
    p.intra4x4_enabled = p.partitions_enabled = p.deblocking = true;
    return p;
}

// The engine's usual pattern: every second picture is kept, in the long-term slot.
bool CodeOfCall(h264e_context& ctx, tTestPicture& picture, int index) {
    // Index 0 has no reference and is a key picture; the others refer to slot 1, which even
    // indexes replace. Odd pictures aren't stored, so no later one depends on them. Times start at
    // 1000000 and step by 40000 microseconds, 25 pictures a second.
    return h264e_encode_picture(ctx, picture.Frame(), index == 0 ? -1 : 1, index % 2 == 0 ? 1 : -1,
                                40000 * (index + 25));
}

// Compares the reconstruction with the samples now in picture, so the picture must not be redrawn
// between coding and this call. The floor of 1 under the sum avoids a division by zero: an exact
// copy at 352x288 gives about 98.2 dB.
double LumaPsnr(const h264e_context& ctx, tTestPicture& picture) {
    const h264e_plane& recon = Reconstruction(ctx).Luma();
    double sum = 0;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            const double d = *recon.At(x, y) - picture.Plane(0)[y * picture.width + x];
            sum += d * d;
        }
    }
    return 10 * std::log10(255.0 * 255 * picture.width * picture.height / std::max(sum, 1.0));
}

size_t PictureBits(const h264e_context& ctx) {
    return 8 * AccessUnit(ctx).size();
}

}  // namespace

// ZEL_VIDEO_ROUNDS=10000 searches longer.
TEST(H264Encoder, FfmpegDecodesExactlyWhatItReconstructs) {
    for (uint32_t seed = 1; seed <= Rounds(60); ++seed) {
        // Odd seeds take the vector kernels and even ones the plain kernels, so both are held
        // against the decoder.
        tRandomCoding session(seed, seed % 2 ? kVectorKernels : kPlainKernels, 1);
        ASSERT_TRUE(session.ctx);
        tReferenceDecoder decoder;
        for (int i = 0; i < 12; ++i) {
            if (!session.CodeNext()) continue;
            const tPictureView decoded = decoder.Decode(AccessUnit(*session.ctx));
            ASSERT_EQ(FirstDifference(*session.ctx, decoded), "")
                << "seed " << seed << ", picture " << i;
        }
    }
}

TEST(H264Encoder, OthersShowEachPictureAtOnceAlsoAfterALoss) {
    const auto ctx = h264e_create(CallParams(352, 288), kVectorKernels);
    tReferenceDecoder decoder;
    tTestPicture picture(352, 288);
    for (int i = 0; i < 20; ++i) {
        DrawScene(picture, 0, i);
        ASSERT_TRUE(CodeOfCall(*ctx, picture, i));
        if (i == 11) continue;  // lost, and no other needs it
        ASSERT_EQ(FirstDifference(*ctx, decoder.Decode(AccessUnit(*ctx))), "") << i;
    }
    EXPECT_EQ(decoder.PicturesPerSecond(), 25);
}

TEST(H264Encoder, ThreadsAndKernelsDontChangeTheStream) {
    for (uint32_t seed = 1000; seed < 1000 + Rounds(25); ++seed) {
        // The same seed has to give both sessions the same parameters and pictures, else the
        // comparison means nothing. A picture that one refuses must be refused by the other too.
        tRandomCoding one(seed, kPlainKernels, 1), other(seed, kVectorKernels, 8);
        if (one.params.mb_qp_offset_cb) continue;  // it would count both sessions' calls
        for (int i = 0; i < 6; ++i) {
            ASSERT_EQ(one.CodeNext(), other.CodeNext());
            ASSERT_EQ(AccessUnit(*one.ctx), AccessUnit(*other.ctx))
                << "seed " << seed << ", picture " << i;
        }
    }
}

TEST(H264Encoder, HoldsRateAndQualityThroughACut) {
    for (const h264e_rc_mode mode : {h264e_rc_mode::Picture, h264e_rc_mode::Buffer}) {
        h264e_params params = CallParams(352, 288);
        params.rc_mode = mode;
        const auto ctx = h264e_create(params, kVectorKernels);
        tTestPicture picture(352, 288);
        constexpr int kPictures = 60;
        double psnr = 0, bits = 0;
        for (int i = 0; i < kPictures; ++i) {
            // The cut comes at picture 40. The limit below allows 380000 / 25 * 60 = 912000 bits
            // in all, against 720000 at exactly the asked rate.
            DrawScene(picture, i < 40 ? 0 : 1, i);
            ASSERT_TRUE(CodeOfCall(*ctx, picture, i));
            psnr += LumaPsnr(*ctx, picture) / kPictures;
            bits += double(PictureBits(*ctx));
        }
        // Two key pictures within 60 weigh more than in a call.
        EXPECT_LT(bits / kPictures * 25, 380000);
        EXPECT_GT(psnr, mode == h264e_rc_mode::Picture ? 35 : 31);
    }
}

// What waits in front of a line of exactly the asked rate, in seconds.
class tLine {
public:
    explicit tLine(const h264e_params& params) : ctx_(h264e_create(params, kVectorKernels)) {}

    void SetRate(int kbps) {
        // Starts from the parameters in use, so just the rate and its half-second buffer change.
        // What waits already stays in waiting_ and counts against the new rate.
        h264e_params params = ctx_->params;
        params.bitrate_kbps = kbps;
        params.rc_buffer_size = 500 * kbps;
        ASSERT_TRUE(h264e_reconfigure(params, *ctx_));
    }
    double Send(int scene, int pictures) {
        const int rate = 1000 * ctx_->params.bitrate_kbps;
        for (const int end = index_ + pictures; index_ < end; ++index_) {
            DrawScene(picture_, scene, index_);
            // EXPECT, because a failing ASSERT returns without a value, which a function returning
            // double can't do.
            EXPECT_TRUE(CodeOfCall(*ctx_, picture_, index_));
            // The picture adds its bits and the line takes rate / 25 away, 12000 at 300 kbps. The
            // clamp at zero means that an idle line saves nothing up for later.
            waiting_ = std::max(0.0, waiting_ + double(PictureBits(*ctx_)) - rate / 25.0);
        }
        return waiting_ / rate;
    }

private:
    std::unique_ptr<h264e_context> ctx_;
    tTestPicture picture_{352, 288};
    // Runs on from one Send to the next, so a new scene doesn't ask for a key picture and the
    // turns of slot 1 stay in step.
    int index_ = 0;
    double waiting_ = 0;
};

TEST(H264Encoder, PaysBackWhatACutTook) {
    tLine line(CallParams(352, 288));
    for (int scene = 0; scene < 4; ++scene) {
        EXPECT_LT(line.Send(scene, 2), 0.6);
        EXPECT_LT(line.Send(scene, 48), 0.1) << "scene " << scene;
    }
}

TEST(H264Encoder, GetsSharpSoonAfterLongMovementAtTooLowARate) {
    h264e_params params = CallParams(352, 288);
    params.bitrate_kbps = 32;
    params.rc_buffer_size = 16000;
    const auto ctx = h264e_create(params, kVectorKernels);
    tTestPicture picture(352, 288);
    double moved = 0;
    for (int i = 0; i < 600; ++i) {
        // The first 500 pictures move for 20 s; the last 100 repeat the samples of picture 499, so
        // the gain comes from refining a still scene. 3 dB more means half the squared error.
        if (i < 500) DrawScene(picture, 0, 2 * i);
        ASSERT_TRUE(CodeOfCall(*ctx, picture, i));
        if (i == 499) moved = LumaPsnr(*ctx, picture);
    }
    EXPECT_GT(LumaPsnr(*ctx, picture), moved + 3) << "4 s later";
}

TEST(H264Encoder, FollowsALargeChangeOfRateAtOnce) {
    tLine line(CallParams(352, 288));
    line.SetRate(2000);
    line.Send(2, 100);
    // A picture's share falls from 80000 to 8000 bits. Two more pictures of the old size would
    // leave 2 * 72000 bits waiting, 0.72 s on the new line and over the limit.
    line.SetRate(200);
    EXPECT_LT(line.Send(2, 10), 0.4);
    EXPECT_LT(line.Send(2, 40), 0.4);
}

TEST(H264Encoder, AFilmThatGoesOnAfterAPauseDoesntFloodTheLine) {
    const auto ctx = h264e_create(CallParams(352, 288), kVectorKernels);
    tTestPicture picture(352, 288);
    double waiting = 0, longest = 0;
    for (int i = 0; i < 200; ++i) {
        const bool is_paused = i >= 25 && i < 175;
        // Picture 25 is drawn and then repeated up to 174, for 6 s. At 175 the scene jumps from
        // position 100 to 700.
        if (!is_paused || i == 25) DrawScene(picture, 2, 4 * i);
        // Forgets the earlier backlog, so that longest measures the restart alone. This line takes
        // 14400 bits a picture, a fifth above the asked rate, hence the division by 360000.
        if (i == 175) waiting = 0;
        ASSERT_TRUE(CodeOfCall(*ctx, picture, i));
        waiting = std::max(0.0, waiting + double(PictureBits(*ctx)) - 1.2 * 300000 / 25);
        if (i >= 175) longest = std::max(longest, waiting / 360000);
    }
    EXPECT_LT(longest, 0.5);
}

TEST(H264Encoder, AStillSceneBecomesFinerLittleByLittle) {
    h264e_params params = CallParams(352, 288);
    params.bitrate_kbps = 64;
    params.rc_buffer_size = 32000;
    params.min_qp = 16;
    const auto ctx = h264e_create(params, kVectorKernels);
    tTestPicture picture(352, 288);
    DrawScene(picture, 0, 0);
    tReferenceDecoder decoder;
    for (int i = 0; i < 250; ++i) {
        ASSERT_TRUE(CodeOfCall(*ctx, picture, i));
        if (i > 0) {
            // 25600 bits, 0.4 s of the line. The first picture is exempt as a key picture.
            EXPECT_LT(PictureBits(*ctx), 64000 * 0.4) << i;
        }
        ASSERT_EQ(FirstDifference(*ctx, decoder.Decode(AccessUnit(*ctx))), "");
    }
    EXPECT_GT(LumaPsnr(*ctx, picture), 44);
}

// By a few rows for each picture, or by three lines at once as a mouse wheel does.
TEST(H264Encoder, ScrolledTextStaysReadable) {
    for (const auto& [rows, pictures] : {std::pair(6, 1), {-6, 1}, {42, 6}}) {
        const h264e_params params = CallParams(352, 288);
        const auto ctx = h264e_create(params, kVectorKernels);
        tTestPicture picture(352, 288);
        // 99 lies above the 98.2 dB that LumaPsnr can reach at this size, so the first measured
        // picture replaces it.
        double waiting = 0, longest = 0, least = 99;
        for (int i = 0; i < 150; ++i) {
            // The text is still up to picture 50, moves until 125 and then rests. The division
            // comes before the product, so {42, 6} jumps 42 rows every sixth picture: i = 61 gives
            // 11 / 6 * 42 = 42. Starting at 1000 leaves room to scroll back 75 * 6 = 450 rows.
            DrawText(picture, 1000 + std::clamp(i - 50, 0, 75) / pictures * rows);
            ASSERT_TRUE(CodeOfCall(*ctx, picture, i));
            waiting = std::max(0.0, waiting + double(PictureBits(*ctx)) - 300000 / 25);
            if (i < 50) continue;
            longest = std::max(longest, waiting / 300000);
            least = std::min(least, LumaPsnr(*ctx, picture));
            if (i == 137) {
                EXPECT_GT(LumaPsnr(*ctx, picture), 45) << "half a second after it";
            }
        }
        EXPECT_GT(least, 40) << rows;
        EXPECT_LT(longest, 0.5) << rows;
    }
}

// Else it would be blurred a little more in each picture.
TEST(H264Encoder, NoiseDoesntMoveAStillScene) {
    h264e_params params = CallParams(352, 288);
    params.bitrate_kbps = 1000;
    params.min_qp = 16;
    const auto ctx = h264e_create(params, kVectorKernels);
    tTestPicture still(352, 288), noisy = still;
    for (int i = 0; i < 352 * 288; ++i) {
        still.samples[size_t(i)] =
            uint8_t(128 + 60 * std::sin(i % 352 / 9.0) * std::sin(i / 352 / 7.0));
    }
    std::minstd_rand random(1);
    int moved = 0;
    for (int i = 0; i < 50; ++i) {
        // Adds -2 to 2 to each sample. It starts from still each time, so the noise doesn't pile
        // up, and the fixed seed repeats it in every run.
        std::ranges::transform(still.samples, noisy.samples.begin(), [&](int sample) {
            return uint8_t(std::clamp(sample + int(random() % 5) - 2, 0, 255));
        });
        ASSERT_TRUE(CodeOfCall(*ctx, noisy, i));
        // Looks up one vector per macroblock, at its top left sample, and leaves out the key
        // picture. The limit of 49 * 396 / 5 = 3880 means that fewer than one in five may have
        // moved.
        for (int k = 0; i > 0 && k < ctx->mb_count; ++k) {
            const int x = k % ctx->mb_width, y = k / ctx->mb_width;
            moved += *ctx->mv_field.At(16 * x, 16 * y) != h264e_mv{};
        }
    }
    EXPECT_LT(moved, 49 * ctx->mb_count / 5);
}

TEST(H264Encoder, MovementAfterAStillSceneKeepsTheRate) {
    const auto ctx = h264e_create(CallParams(176, 144), kVectorKernels);
    tTestPicture picture(176, 144);
    DrawScene(picture, 0, 0);
    int index = 0;
    for (; index < 300; ++index) ASSERT_TRUE(CodeOfCall(*ctx, picture, index));
    double bits = 0;
    for (int i = 0; i < 50; ++i) {
        DrawScene(picture, 0, 0.3 * i);
        ASSERT_TRUE(CodeOfCall(*ctx, picture, index++));
        bits += double(PictureBits(*ctx));
    }
    // 50 pictures last 2 s, so this allows 900000 bits, one and a half times the asked rate.
    EXPECT_LT(bits, 2 * 1.5 * 300000);
}

TEST(H264Encoder, AKeyPictureOfTheBufferModeIsCodedEvenly) {
    h264e_params params = CallParams(352, 288);
    params.rc_mode = h264e_rc_mode::Buffer;
    const auto ctx = h264e_create(params, kVectorKernels);
    tTestPicture picture(352, 288);
    for (int i = 0; i < 80; ++i) {
        DrawScene(picture, 0, 0.2 * i);
        ASSERT_TRUE(CodeOfCall(*ctx, picture, i));
    }
    ASSERT_TRUE(h264e_encode_picture(*ctx, picture.Frame(), -1, 1, 5'000'000));
    const auto [finest, coarsest] = std::ranges::minmax(ctx->mb_qp);
    EXPECT_LT(coarsest - finest, 20);
}

TEST(H264Encoder, SendsNothingNewWhileTheBufferIsOverfull) {
    h264e_params params = CallParams(176, 144);
    params.overflow_skip = true;
    // A twelfth of one picture's share of 12000 bits, so that the key picture overfills the
    // buffer.
    params.rc_buffer_size = 1000;
    params.reference_frames = 1;
    const auto ctx = h264e_create(params, kVectorKernels);
    tTestPicture picture(176, 144);
    DrawScene(picture, 0, 0);
    ASSERT_TRUE(h264e_encode_picture(*ctx, picture.Frame(), -1, 0, 0));
    DrawScene(picture, 1, 0);
    ASSERT_TRUE(h264e_encode_picture(*ctx, picture.Frame(), 0, 0, 40000));
    // About two bits for each of the 99 macroblocks, too few to describe the new scene.
    EXPECT_LT(PictureBits(*ctx), 200u);
    EXPECT_FALSE(ctx->motion_detected);
}

TEST(H264Encoder, MacroblocksWithAnotherQpAreASliceGroupOfTheirOwn) {
    h264e_params params = CallParams(176, 144);
    params.rc_mode = h264e_rc_mode::Buffer;
    SplitIntoRuns(params, 3);
    int asked = 0;
    params.mb_qp_offset_user = &asked;
    params.mb_qp_offset_cb = [](void* user, int32_t) {
        // The count starts at 1 and a row has 11 macroblocks. In raster order column 1 makes it 2
        // and gets 6, column 8 makes it 9 and gets 0. As 99 is a multiple of 11, this holds for
        // the later pictures too.
        return ++*static_cast<int*>(user) % 11 < 4 ? 6 : 0;  // the left of the picture
    };
    const auto ctx = h264e_create(params, kVectorKernels);
    tTestPicture picture(176, 144);
    for (int i = 0; i < 3; ++i) {
        DrawScene(picture, i, i);
        ASSERT_TRUE(CodeOfCall(*ctx, picture, i));
    }
    EXPECT_EQ(asked, 3 * 99);
    ASSERT_EQ(ctx->nals.size(), 3u);
    EXPECT_EQ(ctx->nals[0].type, h264e_nal_type::Pps);
    int better = 0, usual = 0;
    for (int row = 0; row < 9; ++row) {
        // Columns 1 and 8 stand for the two kinds. A positive offset lowers the QP, and over 9
        // rows the mean difference must exceed 2.
        better += ctx->mb_qp[size_t(11 * row + 1)];
        usual += ctx->mb_qp[size_t(11 * row + 8)];
    }
    EXPECT_LT(better, usual - 9 * 2);
}

TEST(H264Encoder, AllocatesNothingForAPicture) {
    if (!AllocationCounter::IsActive()) GTEST_SKIP();
    for (const h264e_rc_mode mode : {h264e_rc_mode::Picture, h264e_rc_mode::Buffer}) {
        h264e_params params = CallParams(180, 140);
        params.rc_mode = mode;
        SplitIntoRuns(params, 8);
        const auto ctx = h264e_create(params, kVectorKernels);
        tTestPicture picture(180, 140);
        DrawScene(picture, 0, 0);
        // Created after the context and the drawing, so that their allocations don't count.
        const AllocationCounter counter;
        for (int i = 0; i < 10; ++i) CodeOfCall(*ctx, picture, i);
        EXPECT_EQ(counter.Count(), 0u);
    }
}

TEST(H264Encoder, GoesOnAfterItsOwnKeyPictureOnAnUnstoredTurn) {
    h264e_params params = CallParams(64, 64);
    // Key pictures fall on 0, 33, 66 and 99. Picture 33 is odd and not stored, and an IDR picture
    // empties the reference slots, so picture 34 asks for a slot 1 without a picture and must be
    // coded all the same.
    params.idr_interval = 33;
    const auto ctx = h264e_create(params, kVectorKernels);
    tTestPicture picture(64, 64);
    int key_pictures = 0;
    for (int i = 0; i < 100; ++i) {
        ASSERT_TRUE(CodeOfCall(*ctx, picture, i)) << i;
        key_pictures += ctx->slice.is_idr;
    }
    EXPECT_EQ(key_pictures, 4);
}

TEST(H264Encoder, RefusesWhatADecoderCouldNotFollow) {
    const auto ctx = h264e_create(CallParams(64, 64), kVectorKernels);
    tTestPicture picture(64, 64);
    const auto code = [&](int reference, int store) {
        return h264e_encode_picture(*ctx, picture.Frame(), reference, store, 0);
    };
    EXPECT_FALSE(code(-1, 2)) << "no such slot";
    ASSERT_TRUE(code(-1, -1));

    // With 6 bits for the order of pictures, one in 17 must be stored or start anew.
    int key_pictures = 0;
    for (int i = 0; i < 40; ++i) {
        ASSERT_TRUE(code(0, -1));
        if (!ctx->slice.is_idr) continue;
        ++key_pictures;
        // The key picture itself wasn't stored, so slot 0 is filled again for the turns that
        // follow.
        ASSERT_TRUE(code(0, 0));
    }
    EXPECT_GE(key_pictures, 2);
}
