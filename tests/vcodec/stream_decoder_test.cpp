#include <gtest/gtest.h>

#include "vcodec/decoder/h264_stream_decoder.h"
#include "vcodec/h264/packets/rtp_depacketizer.h"
#include "vcodec/h264/picture_driver.h"
#include "vcodec/random_coding.h"
#include "vcodec/reference_decoder.h"
#include "vcodec/wire.h"

namespace {

using tOutcome = tH264StreamDecoder::tOutcome;

class H264StreamDecoder : public testing::Test {
protected:
    H264StreamDecoder() { EXPECT_TRUE(decoder_.Open()); }

    tOutcome Decode(const tPayload& payload, bool ends_picture, bool after_loss = false) {
        tPayload bytes(h264_rtp_unpack_size(payload));
        bytes.resize(h264_rtp_unpack(bytes, payload));
        const auto result = decoder_.Decode({bytes, 0, after_loss, ends_picture});
        consumed_all_ = result.consumed == bytes.size();
        return result.outcome;
    }

    tH264StreamDecoder decoder_;
    bool consumed_all_ = false;
};
}  // namespace
TEST_F(H264StreamDecoder, ReturnsExactlyWhatTheEncoderReconstructs) {
    for (uint32_t seed = 1; seed <= Rounds(60); ++seed) {
        tRandomCoding coding(seed, kVectorKernels, 1);
        ASSERT_TRUE(decoder_.Open());
        for (int i = 0; i < 12; ++i) {
            if (!coding.CodeNext()) continue;
            const auto payloads = CutIntoPayloads(WireUnits(*coding.ctx), 300 + seed, seed % 2);
            for (size_t k = 0; k < payloads.size(); ++k) {
                const bool is_last = k + 1 == payloads.size();
                ASSERT_EQ(Decode(payloads[k], is_last),
                          is_last ? tOutcome::Picture : tOutcome::NoPicture);
            }
            ASSERT_EQ(FirstDifference(*coding.ctx, decoder_.Picture()), "")
                << "seed " << seed << ", picture " << i;
        }
    }
}
