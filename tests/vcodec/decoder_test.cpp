#include <gtest/gtest.h>

#include <cstring>

#include "vcodec/lib/decoder_interface.h"
#include "vcodec/other_encoder.h"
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

bool IsSlice(const tPayload& unit) {
    const int type = unit[4] & 0x1F;
    return type == 1 || type == 5;
}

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
        return FirstDifference(ctx, Delivered(decoder_, output_));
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

// What a bad network or a bad peer makes of payloads.
void Spoil(std::vector<tPayload>& payloads, tDice& dice) {
    const auto pick = [&]() -> size_t { return size_t(dice.Pick(0, int(payloads.size()) - 1)); };
    for (int spoilt = dice.Pick(1, 6); spoilt > 0; --spoilt) {
        tPayload& payload = payloads[pick()];
        const auto byte = [&](int most) -> uint8_t& {
            return payload[size_t(dice.Pick(0, std::min(most, int(payload.size()) - 1)))];
        };
        switch (payload.empty() ? 5 : dice.Pick(0, 8)) {
            case 0:
                byte(100000) ^= uint8_t(1 << dice.Pick(0, 7));
                break;
            case 1:
                byte(12) = uint8_t(dice.Pick(0, 255));
                break;  // headers and parameter sets
            case 2:
                byte(1) = uint8_t(dice.Pick(0, 255));
                break;  // the kind of packet
            case 3:
                payload.resize(size_t(dice.Pick(0, int(payload.size()))));
                break;
            case 4:
                payload = payloads[pick()];
                break;
            case 5:
                payload.resize(size_t(dice.Pick(0, 300)));
                for (uint8_t& value : payload) value = uint8_t(dice.Pick(0, 255));
                break;
            case 6:
                std::swap(payload, payloads[pick()]);
                break;
            case 7:
                payload.insert(payload.end(), size_t(dice.Pick(1, 40)), uint8_t(0));
                break;
            case 8:
                std::fill_n(&byte(100000), 1, uint8_t(0));
                break;
        }
    }
}

}  // namespace

TEST_F(VcDecoder, ReturnsExactlyWhatTheEncoderReconstructs) {
    for (uint32_t seed = 1; seed <= Rounds(60); ++seed) {
        tDice dice(seed);
        tRandomCoding coding(seed, kVectorKernels, 1);
        ASSERT_EQ(VcDecOpen(decoder_), tVcResult::Ok);
        for (int i = 0; i < 12; ++i) {
            if (!coding.CodeNext()) continue;
            auto units = WireUnits(*coding.ctx);
            if (seed % 3 == 0) {  // slices late or twice
                const auto first = std::find_if(units.begin(), units.end(), IsSlice);
                std::shuffle(first, units.end(), dice.random);
                units.push_back(*std::find_if(units.begin(), units.end(), IsSlice));
            }
            const auto payloads = CutIntoPayloads(units, 300 + seed, seed % 2);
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

// Without a restart damaged pictures are shown as well as they can be, and none waits for a later
// one. Only behind a lost key picture there may be none until the next.
TEST_F(VcDecoder, KeepsPaceThroughLossesWhenItsStateIsKept) {
    for (uint32_t seed = 1; seed <= Rounds(60); ++seed) {
        tDice dice(seed);
        tRandomCoding coding(seed, kVectorKernels, 1);
        Open(kVcOptionRtpPayloads);
        number_.reset();
        uint16_t number = 0;
        bool has_key = false;
        for (uint32_t i = 0; i < 30; ++i) {
            if (!coding.CodeNext()) continue;
            const auto payloads = CutIntoPayloads(WireUnits(*coding.ctx), 1400);
            const bool is_lost = i > 0 && dice.OneIn(4), is_end_lost = i > 0 && dice.OneIn(4);
            if (coding.ctx->slice.is_idr) has_key = !is_lost && !is_end_lost;
            for (size_t k = 0; k < payloads.size(); ++k, ++number) {
                const bool is_end = k + 1 == payloads.size();
                if (is_lost || (is_end_lost && is_end)) continue;
                const int pictures = Receive({payloads[k], number, 40 * i, is_end}, true);
                // The first packet may bring the picture before, whose end was lost.
                if (!is_end || !has_key) continue;
                ASSERT_GE(pictures, 1) << "seed " << seed << ", picture " << i;
                ASSERT_EQ(output_.time_ms, 40 * i) << "seed " << seed;
            }
        }
    }
}

TEST_F(VcDecoder, PlaysTheStreamOfAnotherEncoder) {
    const auto stream = EncodeWithX264(180, 138, 40);
    if (stream.empty()) GTEST_SKIP() << "no x264";
    ASSERT_EQ(stream.size(), 40u);
    tReferenceDecoder reference;
    for (const tPayload& picture : stream) {
        ASSERT_EQ(DecodeAll(CutIntoPayloads(SplitUnits(picture), 500, true)), tVcResult::Ok);
        ASSERT_EQ(
            FirstDifference(reference.Decode(picture), Delivered(decoder_, output_), 180, 138), "");
    }
}

TEST_F(VcDecoder, FindsThePicturesInAByteStreamCutAnywhere) {
    tRandomCoding coding(7, kVectorKernels, 1);
    std::vector<uint8_t> stream;
    int coded = 0;
    while (coded < 20) {
        if (!coding.CodeNext()) continue;
        for (const tPayload& unit : WireUnits(*coding.ctx)) {
            stream.insert(stream.end(), unit.begin(), unit.end());
        }
        ++coded;
    }
    for (const size_t piece : {1, 7, 1000, 1 << 20}) {
        Open(0);
        int decoded = 0;
        std::span<const uint8_t> rest = stream;
        while (!rest.empty()) {
            decoded += Decode(rest.first(std::min(piece, rest.size())), false) == tVcResult::Ok;
            rest = rest.subspan(output_.consumed);
        }
        decoded += Decode({}, false) == tVcResult::Ok;
        EXPECT_EQ(decoded, coded) << piece;
    }
}

// ZEL_VIDEO_ROUNDS=5000 makes a million payloads.
TEST_F(VcDecoder, SurvivesAnyPayload) {
    const auto other = EncodeWithX264(96, 80, 12);
    int shown = 0;
    for (uint32_t seed = 1; seed <= Rounds(60); ++seed) {
        tDice dice(seed);
        tRandomCoding coding(seed, kVectorKernels, 1);
        Open(dice.OneIn(8) ? 0 : kVcOptionRtpPayloads);
        for (uint32_t i = 0; i < 12; ++i) {
            const bool is_other = !other.empty() && dice.OneIn(8);
            if (!is_other && !coding.CodeNext()) continue;
            const auto units = is_other ? SplitUnits(other[i]) : WireUnits(*coding.ctx);
            auto payloads = CutIntoPayloads(units, uint32_t(dice.Pick(100, 1400)), dice.OneIn(2));
            if (!dice.OneIn(4)) Spoil(payloads, dice);
            for (size_t k = 0; k < payloads.size(); ++k) {
                const bool is_end = k + 1 == payloads.size() ? !dice.OneIn(8) : dice.OneIn(100);
                tVcResult result;
                size_t calls = 0;
                std::span<const uint8_t> rest = payloads[k];
                do {
                    result = Decode(rest, is_end, dice.OneIn(50));
                    rest = rest.subspan(output_.consumed);
                    shown += result == tVcResult::Ok;
                    ASSERT_LT(++calls, 100u);
                } while (result == tVcResult::Ok && !rest.empty());
            }
        }
    }
    EXPECT_GT(shown, 20);
}
