/*
 * Feeds H.264 pictures, cut into network payloads or as one byte stream, to the decoder and
 * compares what comes out with the encoder's own reconstruction or with a second decoder.
 * tRandomCoding supplies pictures with random settings, x264 those of a foreign encoder; tests
 * that use x264 are skipped or go on without it. The fixture holds one decoder handle and its
 * latest output. Settings are taken only while the handle is closed, so Open closes it first.
 * Losses, reordering, damage and wrong calls are played through as well.
 */
#include <gtest/gtest.h>

#include "support/allocation_counter.h"
#include "vcodec/decoder/h264_stream_decoder.h"
#include "vcodec/lib/decoder_interface.h"
#include "vcodec/other_encoder.h"
#include "vcodec/random_coding.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/wire.h"

namespace {

// number counts packets and wraps after 65535; time_ms is shared by the payloads of one picture,
// which is how Receive tells a new picture from the same one.
struct tSentPayload {
    tPayload payload;
    uint16_t number;
    uint32_t time_ms;
    bool ends_picture;
};

// A unit begins with a start code of four bytes, so byte 4 is its header, whose low five bits are
// the type: 0x65 gives 5, a slice of a key picture; 1 is a slice of another. The unit must have at
// least five bytes.
bool IsSlice(const tPayload& unit) {
    const int type = unit[4] & 0x1F;
    return type == 1 || type == 5;
}

// The units of the picture just coded as older versions send them: with their slice groups.
std::vector<tPayload> OldWireUnits(h264e_context& ctx) {
    uint8_t buffer[64];
    h264e_bitstream bs;
    bs.Open(buffer);
    // A copy, so that the context's own parameter set stays as it is for the pictures to come.
    h264e_pps pps = ctx.pps;
    pps.are_slices = false;
    h264e_write_pps(bs, pps);
    bs.Flush();
    for (h264e_nal& nal : ctx.nals) {
        // The rewritten set replaces the one in ctx.nals, where WireUnits picks it up with the
        // other units. Slices are left as they are.
        if (nal.type == h264e_nal_type::Pps) nal.payload = {bs.Data(), bs.BytePosition()};
    }
    return WireUnits(ctx);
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
        // No payload but the last may bring a picture, and each must be taken whole, else the test
        // fails. No payloads at all give NoPicture.
        tVcResult result = tVcResult::NoPicture;
        for (size_t i = 0; i < payloads.size(); ++i) {
            EXPECT_EQ(result, tVcResult::NoPicture);
            result = Decode(payloads[i], i + 1 == payloads.size());
            EXPECT_EQ(output_.consumed, payloads[i].size());
        }
        return result;
    }

    // The next picture of a small stream, decoded.
    tVcResult DecodeNext(tRandomCoding& coding) {
        // CodeNext answers false when it coded no picture; such turns are passed over.
        while (!coding.CodeNext()) {
        }
        return DecodeAll(CutIntoPayloads(WireUnits(*coding.ctx), 1400));
    }

    std::string Difference(const h264e_context& ctx) {
        return FirstDifference(ctx, output_.picture);
    }

    // One payload, as the engine hands them in: a gap in the numbers is a loss, and a picture whose
    // end never came restarts the decoder. Answers how many pictures came.
    int Receive(const tSentPayload& sent, bool keeps_state = false) {
        const bool is_new = sent.time_ms != time_ms_;
        // The cast lets the count wrap: after 65535 comes uint16_t(65536) = 0, which is no gap.
        // Without a number yet, nothing can be missing.
        const bool after_loss = number_ && sent.number != uint16_t(*number_ + 1);
        // Looks at the time of the payload before, so it must come ahead of the assignments below.
        // complete_ms_ differs from it when that picture's last payload never came.
        if (number_ && is_new && complete_ms_ != time_ms_ && !keeps_state) VcDecOpen(decoder_);
        time_ms_ = sent.time_ms;
        number_ = sent.number;
        if (sent.ends_picture) complete_ms_ = time_ms_;
        int pictures = 0;
        tVcDecOutput next;
        // A payload can first push out the picture before it, whose end was lost. Then consumed
        // stays below the payload's size, and the same payload is handed in once more, whole, for
        // its own picture.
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
    // Damages one to six randomly picked payloads; the same one may be hit repeatedly. The list
    // must not be empty.
    for (int spoilt = dice.Pick(1, 6); spoilt > 0; --spoilt) {
        tPayload& payload = payloads[pick()];
        // One of the first most + 1 bytes, or of all if there are fewer; 100000 therefore means
        // anywhere. The payload must not be empty.
        const auto byte = [&](int most) -> uint8_t& {
            return payload[size_t(dice.Pick(0, std::min(most, int(payload.size()) - 1)))];
        };
        // An empty payload has no byte to change, so it gets the case that makes a new one.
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
                // One payload is lost and another comes twice, unless both picks are the same.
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
            const bool is_old = seed % 4 == 0;
            // Every fourth seed sends the older form, which must decode to the same samples.
            auto units = is_old ? OldWireUnits(*coding.ctx) : WireUnits(*coding.ctx);
            if (seed % 3 == 0) {  // slices late or twice
                // What stands before the first slice, such as parameter sets, keeps its place,
                // since slices can't be decoded without it. The slice that is then first comes
                // once more at the end.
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
        // Near the end of the 16 bits, so the count wraps after 36 packets.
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
                    // A dropped packet still advances number in the loop's head, which leaves the
                    // gap that Receive takes for a loss.
                    is_whole = false;
                    continue;
                }
                pictures += Receive({payloads[k], number, 40 * i, k + 1 == payloads.size()});
            }
            // One lost packet stops the output until a key picture gets through, because later
            // pictures may refer to the damaged one.
            if (!is_whole) is_damaged = true;
            // Parameter sets that are known already may be lost.
            if (coding.ctx->slice.is_idr && (is_whole || pictures > 0)) {
                is_damaged = false;
                had_key = true;
            }
            // As a number the condition is 0 or 1: exactly one picture comes when a key picture
            // has been seen and nothing is missing since, otherwise none.
            ASSERT_EQ(pictures, had_key && !is_damaged) << "seed " << seed << ", picture " << i;
            shown += pictures;
            lost += is_damaged;
            if (pictures == 0) continue;
            ASSERT_EQ(output_.time_ms, 40 * i);
            ASSERT_EQ(Difference(*coding.ctx), "") << "seed " << seed << ", picture " << i;
        }
    }
    // Both outcomes must have occurred often; otherwise the checks above would prove little.
    EXPECT_GT(shown, 100);
    EXPECT_GT(lost, 100);
}

// The next packet tells of the loss, and belongs to the next picture.
TEST_F(VcDecoder, HoldsBackAKeyPictureWhoseEndIsLost) {
    int held_back = 0;
    for (uint32_t seed = 1; seed <= 60; ++seed) {
        tRandomCoding coding(seed, kVectorKernels, 1);
        Open(kVcOptionRtpPayloads);
        while (!coding.CodeNext()) {
        }
        auto payloads = CutIntoPayloads(WireUnits(*coding.ctx), 200);
        // The payloads left are handed in without an end mark. The empty one after them carries
        // the mark and tells of the loss.
        payloads.pop_back();
        for (const tPayload& payload : payloads) Decode(payload, false);
        if (Decode({}, true, true) == tVcResult::Ok) {  // only filler was lost
            ASSERT_EQ(Difference(*coding.ctx), "") << "seed " << seed;
        } else {
            ++held_back;
        }
    }
    EXPECT_GT(held_back, 20);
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
            // Either the whole picture goes missing or just its last payload, but never at i = 0,
            // so that the decoder has something to start from.
            const bool is_lost = i > 0 && dice.OneIn(4), is_end_lost = i > 0 && dice.OneIn(4);
            if (coding.ctx->slice.is_idr) has_key = !is_lost && !is_end_lost;
            for (size_t k = 0; k < payloads.size(); ++k, ++number) {
                const bool is_end = k + 1 == payloads.size();
                // The number still moves on, but with keeps_state set Receive neither restarts the
                // decoder nor reports the gap to it.
                if (is_lost || (is_end_lost && is_end)) continue;
                const int pictures = Receive({payloads[k], number, 40 * i, is_end}, true);
                // The first packet may bring the picture before, whose end was lost.
                if (!is_end || !has_key) continue;
                // At least one, since a picture of a single payload may also push out the one
                // before it. output_ then holds the later one, whose time is checked.
                ASSERT_GE(pictures, 1) << "seed " << seed << ", picture " << i;
                ASSERT_EQ(output_.time_ms, 40 * i) << "seed " << seed;
            }
        }
    }
}

TEST_F(VcDecoder, PlaysTheStreamsOfAnotherEncoder) {
    // Several slices and reference pictures, then interlaced coding. A width of 180 and a height
    // of 140 are no multiples of 16, so the stream also carries cropping.
    for (const auto& [profile, params] :
         {std::pair("baseline", "slices=3:ref=3"), {"main", "slices=3:interlaced=1"}}) {
        Open(kVcOptionRtpPayloads | kVcOptionLowDelay);
        const auto stream = EncodeWithX264(180, 140, 40, profile, params);
        if (stream.empty()) GTEST_SKIP() << "no x264";
        ASSERT_EQ(stream.size(), 40u);
        tReferenceDecoder reference;
        for (const tPayload& picture : stream) {
            ASSERT_EQ(DecodeAll(CutIntoPayloads(SplitUnits(picture), 500, true)), tVcResult::Ok);
            ASSERT_EQ(FirstDifference(reference.Decode(picture), output_.picture, 180, 140), "");
        }
    }
}

// As some senders are commonly set up.
TEST_F(VcDecoder, PlaysAStreamWithParameterSetsBeforeEachSlice) {
    const auto stream = EncodeWithX264(180, 138, 12);
    if (stream.empty()) GTEST_SKIP() << "no x264";
    tReferenceDecoder reference;
    // Kept across pictures, so a picture that brings no sets of its own still gets the latest ones
    // before each slice.
    std::vector<tPayload> sets;
    for (const tPayload& picture : stream) {
        std::vector<tPayload> units;
        for (const tPayload& unit : SplitUnits(picture)) {
            const int type = unit[4] & 0x1F;
            // Type 7, a sequence parameter set, opens a new collection; 8 is a picture parameter
            // set, which joins it.
            if (type == 7) sets.clear();
            if (type == 7 || type == 8) sets.push_back(unit);
            if (!IsSlice(unit)) continue;
            units.insert(units.end(), sets.begin(), sets.end());
            units.push_back(unit);
        }
        ASSERT_EQ(DecodeAll(CutIntoPayloads(units, 500)), tVcResult::Ok);
        ASSERT_EQ(FirstDifference(reference.Decode(picture), output_.picture, 180, 138), "");
    }
}

TEST_F(VcDecoder, ShowsStreamsThatAreRefreshedWithoutKeyPictures) {
    const auto stream = EncodeWithX264(176, 144, 90, "main", "intra-refresh=1:keyint=30");
    if (stream.empty()) GTEST_SKIP() << "no x264";
    // The receiver joins at picture 5 and later misses picture 50 entirely.
    constexpr size_t kFirstSeen = 5, kLost = 50;
    tReferenceDecoder reference;
    int shown = 0;
    for (size_t i = 0; i < stream.size(); ++i) {
        // The reference decodes even what the receiver misses, so sent is always the undamaged
        // picture.
        const tPictureView sent = reference.Decode(stream[i]);
        if (i < kFirstSeen || i == kLost) continue;
        const auto payloads = CutIntoPayloads(SplitUnits(stream[i]), 500);
        for (size_t k = 0; k < payloads.size(); ++k) {
            const bool after_loss = i == kLost + 1 && k == 0;
            // No picture is a proper answer while the image isn't refreshed yet, but whatever is
            // shown must be exact.
            if (Decode(payloads[k], k + 1 == payloads.size(), after_loss) != tVcResult::Ok)
                continue;
            ASSERT_EQ(FirstDifference(sent, output_.picture, 176, 144), "") << i;
            ++shown;
        }
    }
    // 90 - 5 - 1 = 84 pictures are handed in. A decoder that waited for a key picture would show
    // none of them.
    EXPECT_GT(shown, 25);
}

TEST_F(VcDecoder, LosesNoPictureOfAStreamThatReordersThem) {
    const auto stream = EncodeWithX264(180, 138, 30, "main", "bframes=2:b-adapt=0");
    if (stream.empty()) GTEST_SKIP() << "no x264";
    int shown = 0;
    for (const tPayload& picture : stream) {
        const tVcResult result = DecodeAll(CutIntoPayloads(SplitUnits(picture), 500));
        EXPECT_NE(result, tVcResult::Failed);
        shown += result == tVcResult::Ok;
    }
    // 30 were sent, and with bframes=2 two may still be held back at the end.
    EXPECT_GE(shown, 28) << "the last ones wait for others";
}

// Everything behind the decoder takes pictures for BT.601 in studio range.
TEST_F(VcDecoder, BringsTheColoursOfOtherSendersIntoOurs) {
    struct {
        const char* said;
        bool has_full_range;
        // The factors are 2 x (1 - the colour's weight in the luma): for red 2 x (1 - 0.299) =
        // 1.402 in BT.601 and 2 x (1 - 0.2126) = 1.5748 in BT.709.
        double red, blue;  // what a distance from grey adds to the luma
    } const cases[] = {{"fullrange=on", true, 1.402, 1.772},
                       {"colormatrix=bt709", false, 1.5748, 1.8556}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.said);
        const auto stream = EncodeWithX264(180, 138, 1, "baseline", c.said);
        if (stream.empty()) GTEST_SKIP() << "no x264";
        tReferenceDecoder reference;
        const tPictureView sent = reference.Decode(stream[0]);
        ASSERT_EQ(DecodeAll(CutIntoPayloads(SplitUnits(stream[0]), 500)), tVcResult::Ok);
        const tPictureView& got = output_.picture;
        // Steps of 2 visit each chroma sample once, with the luma of its upper left pixel.
        for (int y = 0; y < 138; y += 2) {
            for (int x = 0; x < 180; x += 2) {
                const auto at = [&](const tPictureView& picture, int plane) {
                    const int shift = plane == 0 ? 0 : 1;
                    return double(
                        picture.plane[plane][(y >> shift) * picture.stride[plane] + (x >> shift)]);
                };
                // Studio luma spans 16 to 235, so 235 becomes (235 - 16) x 255 / 219 = 255; its
                // chroma spans 224 steps instead of 255. Full range needs no stretching.
                const double luma = c.has_full_range ? at(sent, 0) : (at(sent, 0) - 16) * 255 / 219;
                const double scale = c.has_full_range ? 1 : 255.0 / 224;
                const double shown = (at(got, 0) - 16) * 255 / 219;
                // Red, and below it blue, are computed from both pictures, each by its own rule,
                // and must agree to within 3.
                ASSERT_NEAR(shown + 1.402 * 255 / 224 * (at(got, 2) - 128),
                            luma + c.red * scale * (at(sent, 2) - 128), 3);
                ASSERT_NEAR(shown + 1.772 * 255 / 224 * (at(got, 1) - 128),
                            luma + c.blue * scale * (at(sent, 1) - 128), 3);
            }
        }
    }
}

TEST_F(VcDecoder, NoPictureIsLargerThanTheBudget) {
    const auto small = EncodeWithX264(64, 64, 1, "baseline", "slices=3");
    // An sps-id of 1 lets these parameter sets stand beside those of the small stream instead of
    // replacing them.
    const auto large = EncodeWithX264(320, 240, 2, "baseline", "slices=3:sps-id=1");
    if (small.empty()) GTEST_SKIP() << "no x264";
    const auto units = [](const tPayload& picture, bool slices) {
        auto found = SplitUnits(picture);
        std::erase_if(found, [&](const tPayload& unit) { return IsSlice(unit) != slices; });
        return found;
    };
    const auto join = [](const std::vector<std::vector<tPayload>>& parts) {
        tPayload all;
        for (const auto& part : parts) {
            for (const tPayload& unit : part) all.insert(all.end(), unit.begin(), unit.end());
        }
        return all;
    };
    const tPayload other = EncodeWithX264(64, 64, 1, "baseline", "slices=3:sps-id=1")[0];
    // Each case is a row of pictures sent after a good small one. All bring in the parameter sets
    // of the large stream, while the slices that follow belong to it, to both streams or to small
    // ones.
    const std::vector<tPayload> cases[] = {
        {join({units(large[0], false), units(large[1], true)})},  // no key picture
        {join({units(large[0], false),
               units(small[0], false),
               {units(large[0], true).front()},
               {units(small[0], true).back()}})},
        // Sets without a picture never reach FFmpeg, which goes on with those before.
        {join({units(large[0], false), SplitUnits(small[0])}), join({units(other, false)}),
         join({units(other, true)})},
    };
    // Each case gets a fresh decoder, which must first accept the small picture: the budget of 20
    // doesn't simply refuse everything.
    for (const std::vector<tPayload>& hostile : cases) {
        tH264StreamDecoder stream;
        stream.UseBudget(std::make_shared<tPictureBudget>(20));
        ASSERT_TRUE(stream.Open());
        ASSERT_EQ(stream.Decode({small[0], 0, false, true}).outcome,
                  tH264StreamDecoder::tOutcome::Picture);
        for (const tPayload& picture : hostile) stream.Decode({picture, 0, false, true});
        EXPECT_LT(stream.Picture().width, 320u);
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
    // From single bytes, which split even start codes, to pieces of 2^20 bytes.
    for (const size_t piece : {1, 7, 1000, 1 << 20}) {
        // Without the option for payloads the input is taken as a byte stream.
        Open(0);
        int decoded = 0;
        std::span<const uint8_t> rest = stream;
        while (!rest.empty()) {
            decoded += Decode(rest.first(std::min(piece, rest.size())), false) == tVcResult::Ok;
            // Decode may stop within a piece, so the next piece starts where it stopped.
            rest = rest.subspan(output_.consumed);
        }
        // The last picture of a byte stream has no successor that would mark its end; empty input
        // brings it out.
        decoded += Decode({}, false) == tVcResult::Ok;
        EXPECT_EQ(decoded, coded) << piece;
    }
}

TEST_F(VcDecoder, FiltersSeeTheQuantisersAndNeverReachTheReferences) {
    tRandomCoding coding(3, kVectorKernels, 1);
    const tVcPostfilterSettings on{.deblocking = true, .deringing = true, .flip = true}, off;
    for (int i = 0; i < 12; ++i) {
        const bool is_on = i % 3 != 2;
        ASSERT_EQ(VcDecSetPostfilter(decoder_, is_on ? &on : &off), tVcResult::Ok);
        ASSERT_EQ(DecodeNext(coding), tVcResult::Ok);
        // Two pictures are filtered, then one isn't. Filtered ones must differ from the
        // reconstruction, and the third must equal it exactly, which would fail if the filtered
        // pictures before it served as references.
        ASSERT_EQ(Difference(*coding.ctx) == "", !is_on) << i;
    }

    tH264StreamDecoder stream;
    stream.ExportQuantisers(true);
    ASSERT_TRUE(stream.Open());
    tRandomCoding other(6, kVectorKernels, 1);
    for (int i = 0; i < 12; ++i) {
        if (!other.CodeNext()) continue;
        std::vector<uint8_t> bytes;
        for (const tPayload& unit : WireUnits(*other.ctx)) {
            bytes.insert(bytes.end(), unit.begin(), unit.end());
        }
        ASSERT_EQ(stream.Decode({bytes, 0, false, true}).outcome,
                  tH264StreamDecoder::tOutcome::Picture);
        const auto quantisers = stream.Quantisers();
        ASSERT_TRUE(std::ranges::equal(quantisers, other.ctx->mb_qp)) << i;
    }
}

TEST_F(VcDecoder, WaitsForAKeyPictureAndRefusesForeignSliceGroups) {
    tRandomCoding coding(3, kVectorKernels, 1);
    while (!coding.CodeNext()) {
    }
    const auto key = CutIntoPayloads(WireUnits(*coding.ctx), 1400);
    // The decoder never got the key picture coded above, so the next one, which isn't a key
    // picture, can't be shown.
    ASSERT_EQ(DecodeNext(coding), tVcResult::NoPicture);
    ASSERT_FALSE(coding.ctx->slice.is_idr);
    ASSERT_EQ(DecodeAll(key), tVcResult::Ok);
    EXPECT_TRUE(output_.is_key);

    h264e_params params = coding.params;
    params.slice_groups = 2;
    params.slice_group_map_type = h264e_map_type::Dispersed;
    const auto ctx = h264e_create(params, kVectorKernels, 1);
    tTestPicture picture(params.width, params.height);
    ASSERT_TRUE(h264e_encode_picture(*ctx, picture.Frame(), -1, 0, 0));
    // The payloads are handed in without an end mark, so the refusal doesn't show until the empty
    // payload that ends the picture.
    tVcResult result = tVcResult::Ok;
    for (const auto& payload : CutIntoPayloads(WireUnits(*ctx), 1400))
        result = Decode(payload, false);
    EXPECT_EQ(result, tVcResult::NoPicture);
    EXPECT_EQ(Decode({}, true), tVcResult::Failed);
}

TEST_F(VcDecoder, DeliversTheFormatThatIsAskedFor) {
    h264e_params params;
    params.width = 180;
    params.height = 138;
    params.min_qp = params.max_qp = 20;
    const auto ctx = h264e_create(params, kVectorKernels, 1);
    tTestPicture picture(params.width, params.height);
    std::fill(picture.samples.begin(), picture.samples.end(), uint8_t(128));
    // Red in studio range: 81, 90 and 240 give red (81 - 16) x 1.164 + 1.596 x (240 - 128) = 254,
    // and green and blue near 0.
    std::fill_n(picture.Plane(0), 180 * 138, uint8_t(81));
    std::fill_n(picture.Plane(1), 90 * 69, uint8_t(90));
    std::fill_n(picture.Plane(2), 90 * 69, uint8_t(240));
    ASSERT_TRUE(h264e_encode_picture(*ctx, picture.Frame(), -1, 0, 0));
    const auto payloads = CutIntoPayloads(WireUnits(*ctx), 1400);

    const uint32_t rtp = kVcOptionRtpPayloads;
    // A size or stride left out of asked is filled in by the decoder, as got shows. Luma alone
    // gives grey: (81 - 16) x 255 / 219 = 76 in all three bytes.
    struct {
        uint32_t options;
        tImageFormat asked, got;
        int first, second, third;  // samples: red, or what the options leave of it
    } const cases[] = {
        {rtp, kVcAnySize, {180, 138, kI420, {180, 90, 90}}, 81, 81, 81},
        {rtp, {0, 0, kRgb24X, {}}, {180, 138, kRgb24X, {540}}, 255, 0, 0},
        {rtp, {90, 70, kRgb24, {300}}, {90, 70, kRgb24, {300}}, 0, 0, 255},
        {rtp | kVcOptionHalfSize, kVcAnySize, {90, 69, kI420, {90, 45, 45}}, 81, 81, 81},
        {rtp | kVcOptionLumaOnly, {0, 0, kRgb24X, {}}, {180, 138, kRgb24X, {540}}, 76, 76, 76},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        Open(c.options);
        ASSERT_EQ(VcDecSetDestFormat(decoder_, &c.asked), tVcResult::Ok);
        ASSERT_EQ(DecodeAll(payloads), tVcResult::Ok);
        tImageFormat got;
        ASSERT_EQ(VcDecGetDestFormat(decoder_, &got), tVcResult::Ok);
        EXPECT_EQ(got, c.got);
        // Row 30, byte 60: with three bytes a pixel, the start of pixel 20, so the bytes line up
        // with its colours. The two RGB formats hold them in opposite order.
        const uint8_t* middle = output_.picture.plane[0] + got.stride[0] * 30 + 60;
        EXPECT_NEAR(middle[0], c.first, 2);
        EXPECT_NEAR(middle[1], c.second, 2);
        EXPECT_NEAR(middle[2], c.third, 2);
    }
    // A row needs 3 x 180 = 540 bytes.
    const tImageFormat too_short{180, 138, kRgb24, {100}};
    EXPECT_EQ(VcDecSetDestFormat(decoder_, &too_short), tVcResult::BadPicture);
}

TEST_F(VcDecoder, KeepsItsSettingsWhenNewOnesAreRefused) {
    Open(kVcOptionRtpPayloads);
    uint32_t before = 0, after = 0;
    VcDecGetSettings(decoder_, &before);
    const uint32_t wanted = before | kVcOptionConversion;
    EXPECT_EQ(VcDecSetSettings(decoder_, &wanted), tVcResult::WrongState);
    VcDecGetSettings(decoder_, &after);
    EXPECT_EQ(after, before);
}

// An encoder in conversion mode puts a band of 80 rows above a picture of 352 x 288, with a copy of
// a quarter of the size.
TEST_F(VcDecoder, ShowsTheSmallCopyWhileThePictureIsDamaged) {
    constexpr int kCopy = 60, kPicture = 180;
    h264e_params params;
    params.width = 352;
    params.height = 368;
    params.min_qp = params.max_qp = 10;
    const auto ctx = h264e_create(params, kVectorKernels, 1);
    tTestPicture picture(params.width, params.height);
    std::fill(picture.samples.begin(), picture.samples.end(), uint8_t(128));
    // The picture starts below the band's 80 rows; the copy fills 352 / 4 = 88 by 288 / 4 = 72
    // samples in the band's corner. Different greys tell which of the two is shown.
    std::fill_n(picture.Plane(0) + 80 * 352, 288 * 352, uint8_t(kPicture));
    for (int y = 0; y < 72; ++y) std::fill_n(picture.Plane(0) + y * 352, 88, uint8_t(kCopy));

    Open(kVcOptionRtpPayloads | kVcOptionConversion);
    const tImageFormat wrong{0, 0, kMjpg, {}}, follow = kVcAnySize;
    EXPECT_EQ(VcDecSetDestFormat(decoder_, &wrong), tVcResult::InvalidArgument);
    EXPECT_EQ(VcDecSetDestFormat(decoder_, &follow), tVcResult::OutOfMemory) << "no size yet";

    // 0 stands for no picture. A loss is reported with picture 1, which stays hidden; picture 2
    // shows the copy, and the key picture 3 brings back the full one.
    const int expected[] = {kPicture, 0, kCopy, kPicture};
    for (int i = 0; i < 4; ++i) {
        const bool is_key = i == 0 || i == 3;
        ASSERT_TRUE(h264e_encode_picture(*ctx, picture.Frame(), is_key ? -1 : 0, 0, 40000 * i));
        const auto payloads = CutIntoPayloads(WireUnits(*ctx), 100000);
        tVcResult result = tVcResult::NoPicture;
        for (const tPayload& payload : payloads) {
            result = Decode(payload, &payload == &payloads.back(), i == 1);
        }
        if (expected[i] == 0) {
            EXPECT_EQ(result, tVcResult::NoPicture);
            continue;
        }
        ASSERT_EQ(result, tVcResult::Ok) << i;
        tImageFormat format;
        VcDecGetDestFormat(decoder_, &format);
        EXPECT_EQ(format.width, 352u);
        EXPECT_EQ(format.height, 288u);
        // Top, middle and bottom rows must all be free of the band. Column 200 lies beyond the
        // copy's 88, so the copy must have been enlarged.
        for (const int y : {0, 140, 287}) {
            EXPECT_NEAR(output_.picture.plane[0][y * format.stride[0] + 200], expected[i], 3) << i;
        }
    }
}

TEST_F(VcDecoder, AllocatesNoMoreForAPictureThanFfmpegAlone) {
    if (!AllocationCounter::IsActive()) GTEST_SKIP();
    tRandomCoding coding(3, kVectorKernels, 1);
    // Payloads are prepared ahead, so that making them isn't counted.
    std::vector<std::vector<tPayload>> call;
    std::vector<std::vector<uint8_t>> stream;
    while (call.size() < 20) {
        if (!coding.CodeNext()) continue;
        call.push_back(CutIntoPayloads(WireUnits(*coding.ctx), 500));
        stream.push_back(AccessUnit(*coding.ctx));
    }
    tReferenceDecoder reference;
    uint64_t ours = 0, alone = 0;
    for (int round = 0; round < 3; ++round) {  // the last one counts
        const AllocationCounter counter;
        for (const auto& payloads : call) ASSERT_EQ(DecodeAll(payloads), tVcResult::Ok);
        ours = counter.Count();
        for (const auto& picture : stream) reference.Decode(picture);
        // The counter runs on, so what was ours is taken off again.
        alone = counter.Count() - ours;
    }
    EXPECT_LE(ours, alone);
}

TEST_F(VcDecoder, AnswersWrongUseWithItsCode) {
    using enum tVcResult;
    uint32_t options = 0;
    EXPECT_EQ(VcDecSetSettings(decoder_, &options), WrongState);
    EXPECT_EQ(VcDecClose(decoder_), Ok);
    EXPECT_EQ(Decode({}, true), WrongState);
    // 1 and 2 are accepted each alone but not together as 3, and refused options don't stop the
    // ones after them.
    for (const auto& [given, result] : {std::pair(3u, InvalidOptions),
                                        {0x40u, InvalidOptions},
                                        {1u, Ok},
                                        {2u, Ok},
                                        {0u, Ok},
                                        {0x2000002Cu, Ok}}) {
        EXPECT_EQ(VcDecSetSettings(decoder_, &given), result) << given;
        if (result != Ok) continue;
        EXPECT_EQ(VcDecGetSettings(decoder_, &options), Ok);
        EXPECT_EQ(options, given);
    }
    tVcDecoderHandle* none = nullptr;
    // A failed creation leaves the handle null, and the calls on it below answer NoHandle.
    EXPECT_EQ(VcDecCreate(&none, tVcCodecType(1)), Failed);
    EXPECT_EQ(VcDecOpen(none), NoHandle);
    EXPECT_EQ(VcDecDecode(none, {}, output_), NoHandle);
    EXPECT_EQ(VcDecDestroy(&none), NoHandle);
}

// ZEL_VIDEO_ROUNDS=10000 makes a million payloads.
TEST_F(VcDecoder, SurvivesAnyPayload) {
    const auto other = EncodeWithX264(96, 80, 12);
    int shown = 0;
    for (uint32_t seed = 1; seed <= Rounds(60); ++seed) {
        tDice dice(seed);
        tRandomCoding coding(seed, kVectorKernels, 1);
        Open((dice.OneIn(8) ? 0 : kVcOptionRtpPayloads) | (dice.OneIn(8) ? kVcOptionHalfSize : 0) |
             (dice.OneIn(8) ? kVcOptionConversion : 0));
        const tImageFormat format{.format = dice.OneIn(2) ? 0u : uint32_t(dice.Pick(0, 13))};
        const tVcPostfilterSettings filters{.deblocking = dice.OneIn(4),
                                            .deringing = dice.OneIn(4),
                                            .temporal_smoothing = dice.OneIn(4),
                                            .adjustment = dice.OneIn(4),
                                            .flip = dice.OneIn(4)};
        VcDecSetDestFormat(decoder_, &format);
        VcDecSetPostfilter(decoder_, &filters);
        for (uint32_t i = 0; i < 12; ++i) {
            // Without x264 the list is empty and all pictures come from the random coder.
            // Otherwise it was asked for 12 pictures, as many as the loop has turns.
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
                // Handed in at least once, so that empty payloads are tried as well. What is left
                // after a picture goes in again.
                do {
                    result = Decode(rest, is_end, dice.OneIn(50));
                    rest = rest.subspan(output_.consumed);
                    shown += result == tVcResult::Ok;
                    // Ends the test if one payload keeps giving pictures without being used up.
                    ASSERT_LT(++calls, 100u);
                } while (result == tVcResult::Ok && !rest.empty());
            }
        }
    }
    // A decoder that refused everything would survive too, so some pictures have to come.
    EXPECT_GT(shown, 20);
}
