/*
 * Joins a real encoder to a real decoder in one thread. Run makes 10 ms of sound, the encoder
 * hands its packets to the fixture, which numbers, drops or keeps them, and the decoder gets the
 * kept ones before the mixer draws 10 ms from it. The tests judge the outcome by the mean level
 * heard and the keys reported. A manual clock moves with each step, so seconds of a call pass
 * without waiting.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "base/codec_types.h"
#include "base/rate_codes.h"
#include "media/decoder.h"
#include "media/dtmf_events.h"
#include "media/fake_mixer.h"
#include "media/quelta_encoder.h"
#include "rtp/pooled_packet.h"

namespace {

// One side speaks, the other listens, 10 ms at a time.
class MediaLoop : public testing::Test, protected tiDTMFListener, private tiPacketSink {
protected:
    static constexpr uint32_t kPeer = 7;

    void Use(uint32_t codecType) {
        tiPacketSink* const queue = this;
        ASSERT_EQ(
            encoder_.SetParams(
                {.codecType = codecType, .outgoingQueue = queue, .inputRate = ZEL_RATE_16000}),
            0);
        ASSERT_EQ(encoder_.GetState().codecType, codecType);
        decoder_.SetDTMFListener(this);
        decoder_.CreateParticipant(kPeer, nullptr);
    }

    // Under the encoder's lock, so the other side gets them later.
    bool PushMediaPacket(RTP_Packet& packet) override {
        // The decoder finds the participant made in Use by this number.
        packet.source = kPeer;
        if (noise_) {  // a sender that tells of a pause once, and then sends nothing
            // Leaves before a sequence number is taken, so the silence does not look like a loss.
            if (paused_) return true;
            paused_ = packet.payloadSize == 2;
        }
        packet.sequence = uint16_t(packets_);
        // A lost packet has used up its number, so the decoder sees the hole. With loseEvery_ at
        // 20 the 20th, 40th and so on are missing.
        if (++packets_ % loseEvery_) underway_.push_back(CopyToPool(pool_, packet));
        return true;
    }
    void OnDTMF(uint32_t, uint32_t event, uint32_t state) override {
        keys_.emplace_back(event, state);
    }

    // The mean level of what is heard in `ms`.
    double Run(uint32_t ms, double amplitude) {
        double energy = 0;
        size_t count = 0;
        for (uint32_t i = 0; i < ms; i += 10, clock_.Advance(10)) {
            std::array<int16_t, 160> block;
            for (int16_t& sample : block)
                sample = int16_t(amplitude *
                                 (noise_ ? chance_(random_) : std::sin(0.15 * double(spoken_++))));
            encoder_.PushSamples(block);
            for (const tPooledPacket& packet : underway_) decoder_.PushPacket(*packet);
            underway_.clear();
            const auto heard = mixer_.Pull();
            for (const int16_t sample : heard) energy += double(sample) * sample;
            count += heard.size();
        }
        // For a sine this is the amplitude divided by the root of 2, so 8000 gives about 5657 if
        // nothing is lost.
        return std::sqrt(energy / double(count));
    }

    // Comes before underway_, so the packets are released while their pool still exists.
    tBlockPool pool_{4000};
    std::vector<tPooledPacket> underway_;
    ManualClock clock_;
    tFakeMixer mixer_;
    tQueltaEncoder encoder_{1, nullptr, clock_};
    Quelta::tDecoder decoder_{2, &mixer_, nullptr, clock_};
    std::vector<std::pair<uint32_t, uint32_t>> keys_;
    size_t spoken_ = 0;
    bool noise_ = false, paused_ = false;
    std::minstd_rand random_{3};
    std::uniform_real_distribution<double> chance_{-1, 1};
    uint32_t packets_ = 0;
    // More packets than a test here sends, so nothing is lost unless a test lowers it.
    uint32_t loseEvery_ = 1000000;
};

TEST_F(MediaLoop, EveryKeyArrivesAsEventAndAsTone) {
    Use(CT_ZANT_V2_5);
    decoder_.SetInBandDetectionEnabled(true);
    // Lets the call settle with quiet sound before the first key.
    Run(500, 300);
    for (const bool asTone : {false, true}) {
        encoder_.SetInBandDTMFEnabled(asTone);
        const uint32_t down = asTone ? ZEL_KEY_TONE_DOWN : ZEL_KEY_DOWN;
        const uint32_t up = asTone ? ZEL_KEY_TONE_UP : ZEL_KEY_UP;
        for (uint32_t key = 0; key < 16; ++key) {
            SCOPED_TRACE(testing::Message()
                         << "key " << key << (asTone ? " as tone" : " as event"));
            keys_.clear();
            encoder_.PushDTMF(key, 100);
            Run(600, 300);
            // In-band detection stays on in both rounds, so a key sent as an event must not be
            // reported as a tone as well, nor the reverse.
            EXPECT_EQ(keys_, (std::vector<std::pair<uint32_t, uint32_t>>{{key, down}, {key, up}}));
        }
    }
}

TEST_F(MediaLoop, SpeechKeepsItsLevelThroughLosses) {
    // After some of the losses G.729 is quiet for many packets.
    for (const auto& [codecType, allowed] : {std::pair{CT_G729, 4000}, {CT_ZANT_V2_5, 1500}}) {
        SCOPED_TRACE(GetCodecTypeName(codecType));
        Use(codecType);
        loseEvery_ = 20;
        Run(500, 8000);
        for (int i = 0; i < 20; ++i) {
            // Checked for each half second and not over the whole, so one long quiet stretch
            // cannot hide in the average. For G.729 the level may lie between about 1657 and 9657.
            EXPECT_NEAR(Run(500, 8000), 8000 / std::sqrt(2.0), allowed) << i;
        }
    }
}

// Longer than a sender's clock may jump, and shorter than the sound that is made up meanwhile.
TEST_F(MediaLoop, TheFirstWordsAfterAPauseAreHeard) {
    Use(CT_G729);
    encoder_.SetParams({.grouping = 6});
    Run(1000, 8000);
    encoder_.SetParams({.mute = true});
    Run(3000, 8000);
    encoder_.SetParams({.mute = false});
    Run(500, 8000);
    tParticipantStatistics heard;
    decoder_.GetStatistics(kPeer, heard);
    // The decoder must take the packets that follow 3 s of mute, and not refuse them for the jump
    // in their time.
    EXPECT_EQ(heard.packets.rejected, 0u);
}

TEST_F(MediaLoop, ThePauseOfTheOtherEndIsNeverDead) {
    Use(CT_G729);
    tSoundFormat pauses;
    pauses.mask = tSoundFormat::kOptions;
    pauses.optionMask = pauses.options = kG729OptionVad;
    encoder_.SetParams({.codecFormat = pauses});
    Run(1000, 8000);
    noise_ = true;
    Run(2000, 50);
    // Without a pause packet the encoder's sound would still flow, and the loop below would prove
    // nothing.
    ASSERT_TRUE(paused_);
    // Nothing arrives any more, so the level heard is noise that the decoder makes by itself.
    for (int i = 0; i < 10; ++i) EXPECT_GT(Run(500, 50), 5) << i;
    // Also lets packets through again, as the dropping depends on noise_.
    noise_ = false;
    EXPECT_GT(Run(500, 8000), 3000);
}

}  // namespace
