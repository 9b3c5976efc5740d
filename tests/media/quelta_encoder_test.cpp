/*
 * Pushes a tone into the encoder and examines the packets that come out. The fixture is itself the
 * outgoing queue: Use registers a PCM codec and points the encoder at the fixture, Speak pushes
 * sound, and PushMediaPacket collects the results in sent_. Because the PCM codec has known sizes,
 * the tests can state packet counts, timestamps and payloads exactly. Timestamps run at 8 per
 * millisecond whatever the codec's rate, so a packet of 20 ms moves them by 160.
 */
#include "media/quelta_encoder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <optional>
#include <thread>

#include "base/codec_types.h"
#include "base/ntp_time.h"
#include "media/activity_marking.h"
#include "media/dtmf_events.h"
#include "pcm_codec.h"
#include "support/allocation_counter.h"

namespace {

// The payload is copied while the packet is being pushed, so tests can read it later without
// relying on memory behind packet.payload.
struct Sent {
    RTP_Packet packet;
    std::vector<uint8_t> payload;
};

class QueltaEncoder : public testing::Test, protected tiPacketSink {
protected:
    void Use(uint32_t codecRate, uint32_t inputRate, uint32_t frames = 2, uint32_t frameMs = 10) {
        // The old codec must be unregistered before emplace destroys it, as the encoder was given
        // a pointer into it.
        if (codec_) encoder_.UnregisterCodec(PcmCodec::kType);
        codec_.emplace(codecRate, 24, false, frameMs);
        ASSERT_TRUE(encoder_.RegisterCodec(codec_->EncoderClass(), PcmCodec::kType));
        // The base class is protected, so the conversion is made here, where it is accessible.
        // Code outside the class, such as a template that receives this, could not make it.
        tiPacketSink* const queue = this;
        ASSERT_EQ(encoder_.SetParams({.codecType = PcmCodec::kType,
                                      .grouping = frames,
                                      .outgoingQueue = queue,
                                      .inputRate = inputRate}),
                  0);
        inputRate_ = GetSampleRateHz(inputRate);
    }
    ~QueltaEncoder() override {
        if (codec_) encoder_.UnregisterCodec(PcmCodec::kType);
    }

    bool PushMediaPacket(RTP_Packet& packet) override {
        // With keep_ off nothing is stored, so that the vectors here don't add to the allocations
        // a test counts.
        if (keep_) sent_.push_back({packet, {packet.payload, packet.payload + packet.payloadSize}});
        return true;
    }

    // A tone of 500 Hz, in blocks that fit no packet.
    void Speak(uint32_t ms, size_t block = 100) {
        // spoken_ goes on from call to call, so the tone has no jump between two calls at the same
        // input rate.
        std::vector<int16_t> samples(inputRate_ * ms / 1000);
        for (int16_t& sample : samples)
            sample = int16_t(8000 * std::sin(2 * M_PI * 500 * double(spoken_++) / inputRate_));
        for (size_t at = 0; at < samples.size(); at += block)
            encoder_.PushSamples(
                std::span(samples).subspan(at, std::min(block, samples.size() - at)));
    }

    ManualClock clock_;
    std::optional<PcmCodec> codec_;
    // Declared after clock_ and codec_, so that it is destroyed before both.
    tQueltaEncoder encoder_{1, nullptr, clock_};
    std::vector<Sent> sent_;
    bool keep_ = true;
    uint32_t inputRate_ = 16000;
    size_t spoken_ = 0;
};

TEST_F(QueltaEncoder, CutsSoundOfAnyRateIntoWholePackets) {
    // Relies on the rate codes being consecutive numbers.
    for (uint32_t inputRate = ZEL_RATE_5512; inputRate <= ZEL_RATE_48000; ++inputRate) {
        SCOPED_TRACE(inputRate);
        sent_.clear();
        Use(ZEL_RATE_8000, inputRate);
        // Starting at 65534 makes the sequence wrap within the run: 65534, 65535, 0. The timestamp
        // starts at 1000 so that a start value that is ignored would show.
        encoder_.Reset(false, 1000, 65534, false);
        Speak(1000);
        // One packet more or less is allowed, as the change of rate need not end on a packet
        // boundary.
        ASSERT_NEAR(double(sent_.size()), 50, 1);
        for (size_t i = 0; i < sent_.size(); ++i) {
            const RTP_Packet& packet = sent_[i].packet;
            EXPECT_EQ(packet.codecType, PcmCodec::kType);
            // Two frames of 10 ms at 8000 Hz are 160 samples, or 320 bytes, whatever the input
            // rate.
            EXPECT_EQ(packet.payloadSize, 320u);
            EXPECT_EQ(packet.mediaTimestamp, 1000 + 160 * i);
            EXPECT_EQ(packet.sequence, uint16_t(65534 + i));
            EXPECT_EQ(packet.marker, i == 0);
        }
    }
}

TEST_F(QueltaEncoder, SendsTheSamplesItGot) {
    Use(ZEL_RATE_16000, ZEL_RATE_16000);
    Speak(100);
    ASSERT_EQ(sent_.size(), 5u);
    for (size_t i = 0; i < 1600; ++i) {
        const auto* samples = reinterpret_cast<const int16_t*>(sent_[i / 320].payload.data());
        // Input and codec have the same rate, so the samples must be equal bit by bit, not just
        // close.
        ASSERT_EQ(samples[i % 320], int16_t(8000 * std::sin(2 * M_PI * 500 * double(i) / 16000)))
            << i;
    }
}

TEST_F(QueltaEncoder, AnotherCodecTakesOverTheSoundThatWaits) {
    Use(ZEL_RATE_16000, ZEL_RATE_16000);
    // The first 20 ms leave as a packet and 10 ms stay behind, too little for two frames.
    Speak(30);
    encoder_.SetParams({.grouping = 1});
    encoder_.SetParams({.codecType = CT_ZANT_V2_5});
    Speak(10);
    ASSERT_FALSE(sent_.empty());
    EXPECT_EQ(sent_.back().packet.codecType, CT_ZANT_V2_5);
    // The sound that waited begins at 20 ms, which is 160. The new codec's packet must start there
    // and not at 30 ms, where the next sound begins.
    EXPECT_EQ(sent_.back().packet.mediaTimestamp, 160u);
}

TEST_F(QueltaEncoder, MuteLeavesAGapInTimeAndTheNextPacketIsMarked) {
    Use(ZEL_RATE_16000, ZEL_RATE_16000);
    Speak(40);
    encoder_.SetParams({.mute = true});
    Speak(100);
    encoder_.SetParams({.mute = false});
    Speak(40);
    ASSERT_EQ(sent_.size(), 4u);
    // 40 ms of voice and 100 ms of mute are 140 ms, or 7 packets' worth of time. The sequence goes
    // on from 1 to 2, so a receiver sees a pause and not a loss.
    EXPECT_EQ(sent_[2].packet.mediaTimestamp, 7 * 160u);
    EXPECT_EQ(sent_[2].packet.sequence, 2);
    EXPECT_TRUE(sent_[2].packet.marker);
    EXPECT_FALSE(sent_[3].packet.marker);
}

TEST_F(QueltaEncoder, AKeyTakesThePlaceOfVoice) {
    Use(ZEL_RATE_16000, ZEL_RATE_16000);
    Speak(40);
    EXPECT_EQ(encoder_.PushDTMF(5, 100), 0);
    Speak(140);
    // Two packets of voice, five while the key lasts its 100 ms, three that mark its end, and two
    // more of voice. The end packets take no time of their own, so 140 ms are enough for the key
    // and the voice behind it.
    ASSERT_EQ(sent_.size(), 2 + 5 + 3 + 2u);
    const uint8_t lengths[] = {1, 2, 3, 4, 5, 5, 5, 5};  // in frames of 160
    for (size_t i = 0; i < sent_.size(); ++i) {
        EXPECT_EQ(sent_[i].packet.sequence, i);  // end packets repeat, their numbers don't
        if (i < 2 || i >= 10) continue;
        const uint32_t duration = 160 * lengths[i - 2];
        // The key, then a byte whose top bit marks the end, then the duration with its high byte
        // first. At full length that is 5 * 160 = 800, sent as 3 and 32.
        const std::vector<uint8_t> expected{5, uint8_t(i >= 7 ? 0x90 : 0x10),
                                            uint8_t(duration >> 8), uint8_t(duration)};
        EXPECT_EQ(sent_[i].packet.codecType, uint32_t{CT_DTMF});
        // The timestamp stays at the start of the key while the duration grows.
        EXPECT_EQ(sent_[i].packet.mediaTimestamp, 320u);
        EXPECT_EQ(sent_[i].packet.marker, i == 2);
        EXPECT_EQ(sent_[i].payload, expected);
    }
    EXPECT_TRUE(sent_[10].packet.marker);
    // Voice resumes after two packets of voice and five of key; the repeated end packets do not
    // move the time.
    EXPECT_EQ(sent_[10].packet.mediaTimestamp, 7 * 160u);
}

TEST_F(QueltaEncoder, ToneKeysSoundInTheVoiceEvenWhenMuted) {
    Use(ZEL_RATE_16000, ZEL_RATE_16000);
    encoder_.SetParams({.mute = true});
    encoder_.SetInBandDTMFEnabled(true);
    EXPECT_EQ(encoder_.PushDTMF(5, 100), 0);
    Speak(400);
    // 210 ms fill ten packets and half of an eleventh, whose rest must be silent. After that the
    // mute holds and nothing more is sent.
    ASSERT_EQ(sent_.size(), 11u);  // 210 ms of key
    int peak = 0;
    for (const Sent& sent : sent_) {
        EXPECT_EQ(sent.packet.codecType, PcmCodec::kType);
        for (size_t i = 0; i < 320; ++i)
            peak = std::max<int>(
                peak, std::abs(reinterpret_cast<const int16_t*>(sent.payload.data())[i]));
    }
    EXPECT_NEAR(peak, 16000, 300);
    // Not a millisecond of the voice, neither before the tone nor behind it.
    const auto isSilent = [](const int16_t* samples) {
        // 16 samples are 1 ms at 16 kHz.
        return std::all_of(samples, samples + 16, [](int16_t sample) { return sample == 0; });
    };
    EXPECT_TRUE(isSilent(reinterpret_cast<const int16_t*>(sent_.front().payload.data())));
    // The last of the 320 samples begin at 304.
    EXPECT_TRUE(isSilent(reinterpret_cast<const int16_t*>(sent_.back().payload.data()) + 304));
}

TEST_F(QueltaEncoder, ProtectsVoiceWithParityPackets) {
    Use(ZEL_RATE_8000, ZEL_RATE_16000);
    encoder_.SetParams({.fec = tFecScheme{4, 1, 0}});
    Speak(200);
    std::vector<uint32_t> types;
    for (const Sent& sent : sent_) types.push_back(sent.packet.codecType == TAV_FEC);
    // 200 ms give ten packets of voice. A parity packet follows each full group of four, and the
    // last two voice packets are still waiting for their group to fill.
    EXPECT_EQ(types, (std::vector<uint32_t>{0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0}));
    EXPECT_EQ(sent_[4].packet.fecSnBase, 0);
    // The second group begins at 4, not 5, so parity packets don't use up the sequence numbers of
    // the voice.
    EXPECT_EQ(sent_[9].packet.fecSnBase, 4);
    EXPECT_EQ(sent_[9].packet.mediaTimestamp, sent_[8].packet.mediaTimestamp);

    for (const tFecScheme scheme : {tFecScheme{16, 1, 0}, {4, 9, 0}, {4, 0, 0}}) {
        // A working scheme is set first, which would give ten packets in 100 ms. Five therefore
        // show that the next scheme switched protection off, and was not just ignored in favour of
        // the old one.
        encoder_.SetParams({.fec = tFecScheme{1, 1, 0}});
        encoder_.SetParams({.fec = scheme});
        sent_.clear();
        Speak(100);
        EXPECT_EQ(sent_.size(), 5u);
    }
}

TEST_F(QueltaEncoder, MarksActivityAndTimeWhenAskedTo) {
    Use(ZEL_RATE_16000, ZEL_RATE_16000);
    encoder_.SetParams({.wallClock = true});
    Speak(20);
    tClockInfo clock;
    EXPECT_TRUE(encoder_.GetClockRef()->Invoke(clock));
    encoder_.SetParams({.activityMarking = false});
    encoder_.SetParams({.wallClock = false});
    Speak(20);
    ASSERT_EQ(sent_.size(), 2u);
    EXPECT_TRUE(sent_[0].packet.hasExtension);
    // The activity is carried in the profile field, so the extension has no further content.
    EXPECT_EQ(sent_[0].packet.extSize, 0);
    EXPECT_EQ(sent_[0].packet.extProfile,
              MakeActivityProfile(8));  // loud, but not yet known as speech
    // The manual clock stands still while 20 ms are pushed, so the start of the packet lies 20 ms
    // before the present time.
    EXPECT_EQ(sent_[0].packet.wallClock, MicrosecondsToNtp(clock_.WallMicros() - 20000));
    EXPECT_EQ(clock.wallClock, sent_[0].packet.wallClock);
    EXPECT_FALSE(sent_[1].packet.hasExtension);
    EXPECT_FALSE(sent_[1].packet.hasWallClock);
}

TEST_F(QueltaEncoder, LimitsPacketsToWhatFits) {
    struct {
        // asked and expected are frames per packet. A frame at 8 kHz has 160 bytes: 8 make 1280,
        // but 9 would make 1440. At 48 kHz one frame of 10 ms has 960 bytes, so a second won't
        // fit. A request for 0 still gives one frame.
        uint32_t rate, frameMs, asked, expected;
    } const cases[] = {{ZEL_RATE_8000, 10, 0, 1},
                       {ZEL_RATE_8000, 10, 3, 3},
                       {ZEL_RATE_8000, 10, 100, 8},
                       {ZEL_RATE_48000, 10, 100, 1},
                       {ZEL_RATE_48000, 20, 100, 1}};  // more, but few codecs leave it as long
    for (const auto& c : cases) {                      // 1400 bytes hold 8 frames at 8 kHz
        Use(c.rate, ZEL_RATE_48000, c.asked, c.frameMs);
        EXPECT_EQ(encoder_.GetState().grouping, c.expected);
        EXPECT_EQ(encoder_.GetState().inputRate, uint32_t{ZEL_RATE_48000});
    }
}

TEST_F(QueltaEncoder, FollowsACodecThatChangesItsRate) {
    Use(ZEL_RATE_16000, ZEL_RATE_16000);
    for (const uint32_t rate : {ZEL_RATE_8000, ZEL_RATE_32000}) {
        tSoundFormat format;
        // The mask must name the mode, or PcmCodec's encoder leaves its rate alone.
        format.mask = tSoundFormat::kMode;
        format.mode = rate;
        encoder_.SetParams({.grouping = 1, .codecFormat = format});
        sent_.clear();
        Speak(100);
        ASSERT_EQ(sent_.size(), 10u);
        // 10 ms remain 80 in the timestamp, although the payload changes from 160 bytes at 8 kHz
        // to 640 at 32 kHz.
        EXPECT_EQ(sent_[1].packet.mediaTimestamp - sent_[0].packet.mediaTimestamp, 80u);
        EXPECT_EQ(sent_[1].payload.size(), GetSampleRateHz(rate) / 100 * sizeof(int16_t));
    }
}

TEST_F(QueltaEncoder, GoesOnWhenACodecIsRefusedAndDropsSoundWithoutOne) {
    Use(ZEL_RATE_8000, ZEL_RATE_16000);
    EXPECT_FALSE(encoder_.RegisterCodec(nullptr, 0x30401));
    EXPECT_FALSE(encoder_.RegisterCodec(codec_->EncoderClass(), CT_VIDEO_H264));
    EXPECT_EQ(encoder_.GetError(), -2);

    PcmCodec withoutRate(kRateNone);  // no sizes either
    ASSERT_TRUE(encoder_.RegisterCodec(withoutRate.EncoderClass(), 0x30401));
    EXPECT_EQ(encoder_.SetParams({.codecType = 0x30401}), -2);
    EXPECT_EQ(encoder_.GetError(), -6);
    Speak(100);
    // The refused codec must not have displaced the earlier one, which still sends 20 ms packets.
    EXPECT_EQ(sent_.size(), 5u);
    sent_.clear();
    EXPECT_EQ(encoder_.SetParams({.codecType = 0}), -2);
    Speak(100);
    EXPECT_TRUE(sent_.empty());
    // Must come before the end of the test, where withoutRate is destroyed while encoder_ lives
    // on.
    EXPECT_TRUE(encoder_.UnregisterCodec(0x30401));
}

TEST_F(QueltaEncoder, ItsClockCanBeAskedWhileItGoesAndAfterwards) {
    auto encoder = std::make_unique<tQueltaEncoder>(2, nullptr, clock_);
    encoder->SetTimestamp(4711);
    // The reference is kept beyond the encoder's life, and afterwards has to answer false.
    const auto clock = encoder->GetClockRef();
    tClockInfo info;
    EXPECT_TRUE(clock->Invoke(info));
    EXPECT_EQ(info.timestamp, 4711u);
    std::thread asking([&] {
        // Ends early once the encoder is gone. Until then each answer must be the full, unchanged
        // timestamp.
        for (int i = 0; i < 100'000 && clock->Invoke(info); ++i) EXPECT_EQ(info.timestamp, 4711u);
    });
    encoder.reset();
    // info is shared with the thread, so it may be used here only after the join.
    asking.join();
    EXPECT_FALSE(clock->Invoke(info));
}

TEST_F(QueltaEncoder, SettingsMayChangeWhileSoundIsPushed) {
    Use(ZEL_RATE_8000, ZEL_RATE_16000);
    // The thread reads inputRate_ and may fill sent_, so the loop below changes the encoder's own
    // settings but never calls Use or touches sent_ before the join.
    std::thread encode([this] { Speak(4000, 160); });
    tAudioHookBlock last{};
    const auto sink = [](const tAudioHookBlock* block) {
        *static_cast<tAudioHookBlock*>(block->context) = *block;
    };
    for (uint32_t i = 0; i < 100; ++i) {
        // The remainders differ so that the settings meet in changing combinations. Every fifth
        // pass has no codec at all.
        encoder_.SetParams({.codecType = i % 5 ? PcmCodec::kType : 0,
                            .fec = tFecScheme{uint8_t(i % 4), 1, 1},
                            .grouping = i % 9,
                            .inputRate = ZEL_RATE_8000 + i % 8});
        encoder_.PushDTMF(i % 16, 40);
        encoder_.SetInBandDTMFEnabled(i % 2);
        encoder_.GetAudioDataHook().AddSink(sink, &last, ZEL_HOOK_CLASS);
        tClockInfo clock;
        EXPECT_TRUE(encoder_.GetClockRef()->Invoke(clock));
        EXPECT_TRUE(encoder_.GetAudioDataHook().RemoveSink(sink, &last));
        if (i % 10 == 0) encoder_.Reset(false, 0, 0, false);
    }
    encode.join();
    // Brings back a known codec, rate and grouping, since the loop leaves whatever its last pass
    // set.
    Use(ZEL_RATE_8000, ZEL_RATE_16000);
    encoder_.Reset(false, 0, 0, false);
    encoder_.SetInBandDTMFEnabled(false);
    sent_.clear();
    Speak(200);
    EXPECT_EQ(sent_.size(), 10u);
}

TEST_F(QueltaEncoder, CopiesFollowTheLossAndTheClientsModeStays) {
    tiPacketSink* const queue = this;
    const auto set = [&](uint32_t mode, uint32_t frames) {
        tSoundFormat format;
        format.mask = tSoundFormat::kMode;
        format.mode = mode;
        // The queue goes along with each change, as this test does without Use and its PCM codec.
        encoder_.SetParams({.grouping = frames, .outgoingQueue = queue, .codecFormat = format});
    };
    const auto bytes = [&] {
        EXPECT_FALSE(sent_.empty());
        const auto size = [](const Sent& sent) { return sent.payload.size(); };
        size_t sum = 0;
        for (const Sent& sent : sent_) sum += size(sent);
        return sum;
    };
    for (const uint32_t frames : {1, 3}) {
        for (uint32_t mode = 0; mode < 6; ++mode) {
            SCOPED_TRACE(testing::Message() << "mode " << mode << ", " << frames << " frames");
            encoder_.ProtectAgainst(10, 8000);
            set(mode, frames);
            // Lets the new settings take effect and the sound that waits run out, so that only
            // packets made under them are measured.
            Speak(120);
            sent_.clear();
            Speak(600);
            const size_t withCopies = bytes();
            // The mode reported must be the one that was set, with copies and without.
            EXPECT_EQ(encoder_.GetState().codecFormat.mode, mode);

            encoder_.ProtectAgainst(0, 8000);
            Speak(120);
            sent_.clear();
            Speak(600);
            const size_t without = bytes();
            // In modes 0 to 4 the copies must add over 200 bytes in 600 ms; in mode 5 any increase
            // will do.
            EXPECT_GT(withCopies, without + (mode < 5 ? 200 : 0));
            // 12000 / 8 * 0.6 = 900 bytes is the most they may add.
            EXPECT_LT(withCopies, without + 12000 / 8 * 0.6);  // bit/s: much of a tone is copied
            EXPECT_EQ(encoder_.GetState().codecFormat.mode, mode);
        }
    }
}

TEST_F(QueltaEncoder, AllocatesNothingOnceWarm) {
    Use(ZEL_RATE_8000, ZEL_RATE_48000);
    encoder_.SetParams({.fec = tFecScheme{4, 2, 1}});
    // Lets buffers grow to their working size before anything is counted.
    Speak(400);
    keep_ = false;
    std::vector<int16_t> samples(4800, 1000);
    // Pushed before the counter starts, so that its key sounds during the counted second without
    // its own call being counted.
    encoder_.PushDTMF(1, 40);
    const AllocationCounter counter;
    for (int i = 0; i < 10; ++i) encoder_.PushSamples(samples);
    EXPECT_EQ(counter.Count(), 0u);

    encoder_.SetParams({.codecType = CT_ZANT_V2_5, .grouping = 4});
    // Changing the codec may allocate, so one push goes through before counting begins again.
    encoder_.PushSamples(samples);
    const AllocationCounter withCopies;
    for (const uint32_t loss : {10, 0, 30, 1}) {
        encoder_.ProtectAgainst(loss, 8000);
        encoder_.PushSamples(samples);
    }
    EXPECT_EQ(withCopies.Count(), 0u);
}

}  // namespace
