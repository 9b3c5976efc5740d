#include "video/send/encoder.h"

#include <gtest/gtest.h>

#include "base/codec_types.h"
#include "vcodec/lib/decoder_interface.h"
#include "vcodec/scene.h"
#include "video/video_codec_manager.h"

namespace {

using Coded = tiVideoEncoder::Coded;

// An encoder with a decoder behind it.
class Call : tiVideoPacketSink {
public:
    using Draw = void (*)(tTestPicture& picture, int number);
    static void Scene(tTestPicture& picture, int number) { DrawScene(picture, 0, number); }

    Call(int width, int height, Draw draw = Scene) {
        for (int i = 0; i < kFilm; ++i) draw(film_.emplace_back(width, height), i);

        encoder = tVideoCodecManagerImpl().CreateEncoder(CT_VIDEO_H264, nullptr);
        tVideoCodecParams params;
        params.codedSize = {uint32_t(width), uint32_t(height)};
        params.sourceFormat = {uint32_t(width),
                               uint32_t(height),
                               kI420,
                               {uint32_t(width), uint32_t(width + 1) / 2, uint32_t(width + 1) / 2}};
        EXPECT_TRUE(encoder->SetParams(params));
        VcDecCreate(&decoder_, tVcCodecType::H264);
        const uint32_t options = kVcOptionRtpPayloads;
        VcDecSetSettings(decoder_, &options);
        EXPECT_EQ(VcDecOpen(decoder_), tVcResult::Ok);
    }
    ~Call() { VcDecDestroy(&decoder_); }

    Coded Pass(uint32_t ms = 40, bool forceKey = false) {
        const int place = pictures++ % (2 * kFilm - 2);  // forth and back
        shown_ = &film_[place < kFilm ? place : 2 * kFilm - 2 - place];
        return encoder->EncodeRTP(shown_->View(), time += ms, *this, forceKey);
    }

    // How far the decoded picture is off, on the mean.
    double Error() const {
        double sum = 0;
        for (size_t i = 0; i < decoded_.size(); ++i) {
            sum += std::abs(int(decoded_[i]) - int(shown_->samples[i]));
        }
        return decoded_.empty() ? 255 : sum / double(decoded_.size());
    }

    std::unique_ptr<tiVideoEncoder> encoder;
    uint32_t time = 1000;
    int pictures = 0, decoded = 0;
    size_t bytes = 0, largest = 0, packets = 0;

private:
    bool PushPacket(RTP_Packet* packet) override {
        bytes += packet->payloadSize;
        largest = std::max<size_t>(largest, packet->payloadSize);
        ++packets;
        tVcDecOutput output;
        const tVcDecInput input{
            {packet->payload, packet->payloadSize}, time, false, packet->marker != 0};
        if (VcDecDecode(decoder_, input, output) == tVcResult::Ok) {
            ++decoded;
            const uint8_t* luma = output.picture.plane[0];
            decoded_.assign(luma, luma + shown_->width * shown_->height);
        }
        return true;
    }

    static constexpr int kFilm = 12;
    std::vector<tTestPicture> film_;
    tTestPicture* shown_ = nullptr;
    tVcDecoderHandle* decoder_ = nullptr;
    std::vector<uint8_t> decoded_;
};

}  // namespace

TEST(Encoder, EveryPictureComesOutAtTheOtherEnd) {
    struct {
        int width, height;
        std::optional<uint32_t> groups;
    } const cases[] = {{352, 288, {}}, {640, 480, {}}, {640, 480, 4}, {90, 50, 8}, {16, 16, 8}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.width);
        Call call(c.width, c.height);
        tVideoCodecParams params;
        params.sliceGroups = c.groups;
        params.bitRate = 1'000'000;
        ASSERT_TRUE(call.encoder->SetParams(params));
        EXPECT_EQ(call.Pass(), Coded::KeyPicture);
        for (int i = 0; i < 8; ++i) EXPECT_EQ(call.Pass(), Coded::Picture);
        EXPECT_EQ(call.Pass(40, true), Coded::KeyPicture);
        EXPECT_EQ(call.decoded, call.pictures);
        EXPECT_LT(call.Error(), 6);
    }
}

TEST(Encoder, KeepsTheRateAndMakesPayloadsToSuitIt) {
    Call call(352, 288);
    struct {
        uint32_t rate, extra;
        size_t payload;
    } const cases[] = {
        {300'000, 0, 750}, {100'000, 0, 300}, {500'000, 0, 1156}, {200'000, 97, 1000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.rate);
        tVideoCodecParams params;
        params.bitRate = c.rate;
        params.extraRatePercent = c.extra;
        ASSERT_TRUE(call.encoder->SetParams(params));
        call.encoder->GetParams(params);
        EXPECT_EQ(params.payloadSize, c.payload);
        for (int i = 0; i < 50; ++i) call.Pass();  // settle
        call.bytes = call.largest = 0;
        for (int i = 0; i < 100; ++i) call.Pass();
        const double full = c.rate * (1 + *params.extraRatePercent / 100.0);
        EXPECT_NEAR(double(call.bytes) * 8 / 4, full, full / 10);
        EXPECT_LE(call.largest, c.payload);
    }
    EXPECT_EQ(call.decoded, call.pictures) << "a new rate needs no new start";
}

TEST(Encoder, FasterWaysOfCodingAreFitToLookAt) {
    const auto text = [](tTestPicture& picture, int i) { DrawText(picture, 6 * i); };
    const auto cut = [](tTestPicture& picture, int i) { DrawScene(picture, i / 6, i); };
    for (const Call::Draw draw : {Call::Draw(text), Call::Draw(cut)}) {
        for (const auto speed :
             {tVideoCodecParams::Speed::ProfileA, tVideoCodecParams::Speed::ProfileB}) {
            Call call(352, 288, draw);
            tVideoCodecParams params;
            params.speed = speed;
            params.bitRate = 500'000;
            ASSERT_TRUE(call.encoder->SetParams(params));
            for (int i = 0; i < 75; ++i) call.Pass();
            double error = 0;
            for (int i = 0; i < 25; ++i) {
                call.Pass();
                error += call.Error() / 25;
            }
            EXPECT_LT(error, 4);
        }
    }
}

TEST(Encoder, CountsTheKeyIntervalInTime) {
    Call call(64, 64);
    tVideoCodecParams params;
    params.keyIntervalMs = 2000;
    call.encoder->SetParams(params);
    std::vector<int> keys;
    for (int i = 0; i < 22; ++i) {
        if (call.Pass(200) == Coded::KeyPicture) keys.push_back(i);  // far below the set rate
    }
    EXPECT_EQ(keys, (std::vector{0, 10, 20}));
    EXPECT_EQ(call.Pass(11'000), Coded::KeyPicture) << "after a jump in time";
}

TEST(Encoder, GoesOnAsItWasAfterAnImpossibleSize) {
    EXPECT_TRUE(VideoCodecTakesSize(CT_VIDEO_H264, 704, 576));
    EXPECT_FALSE(VideoCodecTakesSize(CT_VIDEO_H264, 100'000, 100'000));
    Call call(64, 64);
    call.Pass();
    tVideoCodecParams params;
    params.codedSize = {100'000, 100'000};
    params.bitRate = 50'000;
    EXPECT_FALSE(call.encoder->SetParams(params));
    EXPECT_EQ(call.Pass(), Coded::Picture);
    call.encoder->GetParams(params);
    EXPECT_EQ(params.codedSize, (tVideoCodecParams::Size{64, 64}));
    EXPECT_EQ(params.bitRate, 300'000u);
}

TEST(Encoder, GoesOnAfterAResetAtARateThatNoLevelHas) {
    Call call(64, 64);
    call.Pass();
    tVideoCodecParams params;
    params.bitRate = 400'000'000;
    EXPECT_TRUE(call.encoder->SetParams(params));
    call.encoder->Reset();
    EXPECT_EQ(call.Pass(), Coded::KeyPicture);
}
