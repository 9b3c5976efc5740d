#include <gtest/gtest.h>

#include <cstring>

#include "vcodec/lib/decoder_interface.h"
#include "vcodec/random_coding.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/wire.h"

namespace {

struct tSentPayload {
    tPayload payload;
    uint16_t number;
    uint32_t time_ms;
    bool ends_picture;
};

// Where a delivered picture's planes lie.
tVcPicture Delivered(tVcDecoderHandle* decoder, const tVcDecOutput& output) {
    tVcPicture picture;
    tVcImageFormat format;
    VcDecGetDestFormat(decoder, &format);
    for (int i = 0; i < 3 && output.picture; ++i) {
        picture.data[i] = output.picture + format.offset[i];
        picture.linesize[i] = format.linesize[i];
    }
    return picture;
}

class VcDecoder : public testing::Test {
protected:
    VcDecoder() {
        EXPECT_EQ(VcDecCreate(&decoder_, tVcCodecType::H264), tVcResult::Ok);
        Open(kVcOptionRtpPayloads | kVcOptionLowDelay);
    }
    ~VcDecoder() override { VcDecDestroy(&decoder_); }

    void Open(uint32_t options) {
        VcDecClose(decoder_);
        EXPECT_EQ(VcDecSetSettings(decoder_, &options), tVcResult::Ok);
        EXPECT_EQ(VcDecOpen(decoder_), tVcResult::Ok);
    }

    tVcResult Decode(std::span<const uint8_t> data, bool ends_picture, bool after_loss = false) {
        return VcDecDecode(decoder_, {data, time_ms_, after_loss, ends_picture}, output_);
    }

    // All payloads of a picture. The result of the last one.
    tVcResult DecodeAll(const std::vector<tPayload>& payloads) {
        tVcResult result = tVcResult::NoPicture;
        for (size_t i = 0; i < payloads.size(); ++i) {
            EXPECT_EQ(result, tVcResult::NoPicture);
            result = Decode(payloads[i], i + 1 == payloads.size());
            EXPECT_EQ(output_.consumed, payloads[i].size());
        }
        return result;
    }

    std::string Difference(const h264e_context& ctx) {
        return FirstDifference(ctx, Delivered(decoder_, output_), ctx.params.width,
                               ctx.params.height);
    }

    // One payload, as the engine hands them in: a gap in the numbers is a loss, and a picture whose
    // end never came restarts the decoder. Answers how many pictures came.
    int Receive(const tSentPayload& sent, bool keeps_state = false) {
        const bool is_new = sent.time_ms != time_ms_;
        const bool after_loss = number_ && sent.number != uint16_t(*number_ + 1);
        if (number_ && is_new && complete_ms_ != time_ms_ && !keeps_state) VcDecOpen(decoder_);
        time_ms_ = sent.time_ms;
        number_ = sent.number;
        if (sent.ends_picture) complete_ms_ = time_ms_;
        int pictures = 0;
        tVcDecOutput next;
        do {
            const tVcDecInput input{sent.payload, time_ms_, after_loss && !keeps_state,
                                    sent.ends_picture};
            if (VcDecDecode(decoder_, input, next) != tVcResult::Ok) break;
            output_ = next;
            ++pictures;
        } while (next.consumed < sent.payload.size());
        return pictures;
    }

    tVcDecoderHandle* decoder_ = nullptr;
    tVcDecOutput output_;
    std::optional<uint32_t> time_ms_ = 0, complete_ms_;
    std::optional<uint16_t> number_;
};

}  // namespace

TEST_F(VcDecoder, ReturnsExactlyWhatTheEncoderReconstructs) {
    for (uint32_t seed = 1; seed <= Rounds(60); ++seed) {
        tRandomCoding coding(seed, kVectorKernels, 1);
        ASSERT_EQ(VcDecOpen(decoder_), tVcResult::Ok);
        for (int i = 0; i < 12; ++i) {
            if (!coding.CodeNext()) continue;
            const auto payloads = CutIntoPayloads(WireUnits(*coding.ctx), 300 + seed, seed % 2);
            ASSERT_EQ(DecodeAll(payloads), tVcResult::Ok) << "seed " << seed << ", picture " << i;
            ASSERT_EQ(Difference(*coding.ctx), "") << "seed " << seed << ", picture " << i;
            EXPECT_EQ(output_.is_key, coding.ctx->slice.is_idr);
        }
    }
}

TEST_F(VcDecoder, ShowsOnlyWholePicturesAndGoesOnWithTheNextWholeKeyPicture) {
    int shown = 0, lost = 0;
    for (uint32_t seed = 1; seed <= Rounds(60); ++seed) {
        tDice dice(seed);
        tRandomCoding coding(seed, kVectorKernels, 1);
        Open(kVcOptionRtpPayloads);
        number_.reset();
        uint16_t number = 65500;
        bool is_damaged = false, had_key = false;
        for (uint32_t i = 0; i < 40; ++i) {
            if (!coding.CodeNext()) continue;
            const auto payloads = CutIntoPayloads(WireUnits(*coding.ctx), 100 + 10 * seed);
            bool is_whole = true;
            int pictures = 0;
            for (size_t k = 0; k < payloads.size(); ++k, ++number) {
                // The first packet of all sets the count.
                if (number_ && dice.OneIn(50)) {
                    is_whole = false;
                    continue;
                }
                pictures += Receive({payloads[k], number, 40 * i, k + 1 == payloads.size()});
            }
            if (!is_whole) is_damaged = true;
            // Parameter sets that are known already may be lost.
            if (coding.ctx->slice.is_idr && (is_whole || pictures > 0)) {
                is_damaged = false;
                had_key = true;
            }
            ASSERT_EQ(pictures, had_key && !is_damaged) << "seed " << seed << ", picture " << i;
            shown += pictures;
            lost += is_damaged;
            if (pictures == 0) continue;
            ASSERT_EQ(output_.time_ms, 40 * i);
            ASSERT_EQ(Difference(*coding.ctx), "") << "seed " << seed << ", picture " << i;
        }
    }
    EXPECT_GT(shown, 100);
    EXPECT_GT(lost, 100);
}
