/*
 * Checks the path of a dialled key stage by stage: characters to event numbers, events to packets
 * and back, and tones made and found again in the sound itself. The fixtures turn callbacks into
 * values that are easy to compare: a list of keys and states for the receiver and the detector, a
 * string for the sender. Time moves as the tests move it, through now_, time_ or the count of
 * samples. Objects keep their state between the steps of a test, so later expectations rest on
 * earlier calls and their order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "base/rate_codes.h"
#include "media/dtmf_events.h"
#include "media/in_band_dtmf_detector.h"
#include "media/telephone_event_receiver.h"
#include "media/telephone_event_sender.h"
#include "media/tone_generator.h"

namespace {

struct Heard {
    // States are bits: 1 for down, 2 for up, and 3 for both told in one report.
    uint32_t event, state;
    bool operator==(const Heard&) const = default;
};
std::ostream& operator<<(std::ostream& out, Heard heard) {
    return out << heard.event << '/' << heard.state;
}
using HeardKeys = std::vector<Heard>;

TEST(DtmfEvents, CharactersAndEventsMatch) {
    for (const char c : std::string("0123456789*#ABCDFP")) {
        const auto event = DtmfEventFromCharacter(uint32_t(c), false);
        ASSERT_TRUE(event) << c;
        EXPECT_EQ(DtmfCharacterFromEvent(*event), uint32_t(c));
    }
    EXPECT_EQ(DtmfEventFromCharacter('d', false), 15u);
    // The loop above gets an event for the same letter with false, so here the flag alone makes
    // the difference.
    EXPECT_FALSE(DtmfEventFromCharacter('F', true));
    for (const char c : std::string("EGXe/: "))
        EXPECT_FALSE(DtmfEventFromCharacter(uint32_t(c), false)) << c;
    EXPECT_EQ(DtmfCharacterFromEvent(17), 0xFFFFu);
}

class EventReceiver : public testing::Test {
protected:
    // Builds the four bytes of a telephone event: the key, the flags with 0x80 as the end bit, and
    // the duration with its high byte first. Only 16 bits of the duration fit, so 80000 goes out
    // as 14464.
    void Receive(uint32_t event, bool end, uint32_t duration, uint32_t timestamp) {
        const uint8_t payload[] = {uint8_t(event), uint8_t(end ? 0x90 : 0x10),
                                   uint8_t(duration >> 8), uint8_t(duration)};
        EXPECT_TRUE(receiver_.Parse(payload, timestamp, now_));
    }
    uint32_t now_ = 0xFFFFFF00;  // close to the wrap
    HeardKeys heard_;
    uint32_t duration_ = 0;
    tTelephoneEventReceiver receiver_{[this](uint32_t event, uint32_t duration, uint32_t state) {
        heard_.push_back({event, state});
        duration_ = duration;
    }};
};

TEST_F(EventReceiver, TellsEachKeyOnceHoweverItsPacketsArrive) {
    Receive(5, false, 160, 1000);
    Receive(5, false, 480, 1000);
    Receive(5, false, 320, 1000);  // late
    for (int copy = 0; copy < 3; ++copy) Receive(5, true, 800, 1000);
    EXPECT_EQ(duration_, 800u);
    // As no start was seen, the end has to tell both halves, hence state 3. The copy has the same
    // timestamp and adds nothing.
    Receive(7, true, 400, 2000);  // only its end arrives
    Receive(7, true, 400, 2000);
    Receive(6, false, 160, 1500);  // older than the last key
    Receive(8, false, 160, 3000);
    // The new timestamp makes it a new press, so the old one is closed with {8, 2} before the
    // second {8, 1}.
    Receive(8, false, 160, 4000);  // the same key again; the first one's end was lost
    EXPECT_EQ(heard_, (HeardKeys{{5, 1}, {5, 2}, {7, 3}, {8, 1}, {8, 2}, {8, 1}}));
}

// As senders do after a hold.
TEST_F(EventReceiver, HearsKeysAlsoWhenTheSendersClockBeginsAnew) {
    Receive(5, true, 800, 5000000);
    now_ += 10000;
    // The timestamp lies behind the last one, as that of the refused key 6 does in the test above,
    // but here 10 s have passed since the last packet.
    Receive(6, true, 800, 160);
    EXPECT_EQ(heard_, (HeardKeys{{5, 3}, {6, 3}}));
}

TEST_F(EventReceiver, EndsAKeyWhosePacketsStop) {
    // The timestamp wraps within the key's duration, and now_ wraps with the next step, so neither
    // can be compared by plain size.
    Receive(5, false, 800, 0xFFFFFFF0);
    now_ += 1099;
    receiver_.CheckTimeout(now_);
    EXPECT_EQ(heard_, (HeardKeys{{5, 1}}));
    // This makes 1100 ms since the last packet, and the key ends. The call after it must not tell
    // the end a second time.
    receiver_.CheckTimeout(++now_);
    receiver_.CheckTimeout(now_ + 5000);
    EXPECT_EQ(heard_, (HeardKeys{{5, 1}, {5, 2}}));
}

// Packets of a key held for long may all say the most that they can.
TEST_F(EventReceiver, AKeyGoesOnWhileItsPacketsCome) {
    for (int packet = 0; packet < 100; ++packet, now_ += 50) {
        Receive(5, false, 8000, 0);
        receiver_.CheckTimeout(now_);
    }
    EXPECT_EQ(heard_, (HeardKeys{{5, 1}}));
}

TEST_F(EventReceiver, CountsPastWhatAPacketCanSay) {
    // After 64000 the next packet says 72000 - 65536 = 6464. The receiver has to read that as a
    // wrap and go on counting, although a slightly smaller duration is just a late packet.
    for (uint32_t duration = 8000; duration <= 80000; duration += 8000)
        Receive(5, duration == 80000, duration, 0);
    EXPECT_EQ(duration_, 80000u);
    const uint8_t tooShort[] = {5, 0x90, 0};
    EXPECT_FALSE(receiver_.Parse(tooShort, 9, now_));
}

class EventSender : public testing::Test, protected tiTelephoneEventOutput {
protected:
    void OnEventState(bool started) override { log_ += started ? '(' : ')'; }
    // "5" for a packet of the key, "5!" for an end packet, "*5" for one with the marker.
    void SendEventPacket(uint32_t, std::span<const uint8_t> payload, bool marker) override {
        if (marker) log_ += '*';
        log_ += char(DtmfCharacterFromEvent(payload[0]));
        if (payload[1] & 0x80) log_ += '!';
    }
    // Frames of 20 ms; "." for one that is left to the voice.
    void Frames(int count) {
        for (; count > 0; --count, time_ += 160)
            if (!sender_.PacketizeFrame(time_, 160)) log_ += '.';
    }
    std::string log_;
    // 256 units before the wrap, so the clock passes zero in the second frame of 160.
    uint32_t time_ = 0xFFFFFF00;
    tTelephoneEventSender sender_{*this};
};

TEST_F(EventSender, SendsKeysOneAfterAnother) {
    sender_.Push(1, 320, 16);
    sender_.Push(kDtmfPause, 320, 16);
    sender_.Push(2, 160, 16);
    Frames(7);
    // Of the seven frames key 1 takes two, the pause two and key 2 one, which leaves two to the
    // voice. The pause sends no packets but keeps its frames from the voice.
    EXPECT_EQ(log_, "(*111!1!1!*22!2!2!)..");
}

TEST_F(EventSender, EqualKeysAreKeptApart) {
    for (const uint32_t key : {1, 1, 2, 3}) sender_.Push(key, 160, 16);
    Frames(8);
    // Four keys of one frame and three frames between the two equal ones make seven, so the eighth
    // is the voice's. Different keys follow each other without such a gap.
    EXPECT_EQ(log_, "(*11!1!1!*11!1!1!*22!2!2!*33!3!3!).");

    log_.clear();
    sender_.Push(3, 160, 16);  // pressed again at once
    Frames(4);
    // Two frames of waiting are left from the gap after the last 3, then comes the key's own
    // frame, and the fourth is free.
    EXPECT_EQ(log_, "(*33!3!3!).");
}

TEST_F(EventSender, AHeldKeyEndsWithStopOrWhenOthersWait) {
    sender_.Push(1, 0, 16);
    Frames(2);
    sender_.Stop(0);
    Frames(2);
    EXPECT_EQ(log_, "(*111!1!1!)..");

    log_.clear();
    sender_.Push(1, 0, 16);
    sender_.Push(2, 160, 16);
    Frames(16);  // the first waits: the same key ended just before
    // The 16 frames are one of waiting, 13 of the held key, one of key 2 and one for the voice.
    // Without a Stop, the waiting key 2 is what ends the held one.
    EXPECT_EQ(log_, "(*11111111111111!1!1!*22!2!2!).");  // 250 ms are 13 frames
}

TEST_F(EventSender, TapsBetweenTwoPacketsAreKeysToo) {
    for (const uint32_t key : {1, 2}) {
        sender_.Stop(0);
        sender_.Push(key, 0, 16);
        // The key is stopped before a frame could carry it. It is still sent, with two plain
        // packets before its ends.
        sender_.Stop(0);
    }
    Frames(5);
    EXPECT_EQ(log_, "(*111!1!1!*222!2!2!).");

    log_.clear();
    sender_.Push(3, 800, 16);  // one that the client takes back
    // Unlike the held keys above, this one was pushed with a length, and a Stop before its first
    // packet removes it altogether.
    sender_.Stop(0);
    Frames(1);
    EXPECT_EQ(log_, ".");
}

TEST_F(EventSender, AKeyPushedRightAfterAStopComesAlone) {
    sender_.Push(1, 0, 16);
    for (const uint32_t key : {7, 8, 9}) sender_.Push(key, 160, 16);
    Frames(1);
    sender_.Stop(0);
    sender_.Push(2, 160, 16);
    Frames(3);
    // Key 1 had begun when it was stopped, so the push that follows replaces it at once: no end
    // packets for 1, a second start, and the waiting 7, 8 and 9 are dropped.
    EXPECT_EQ(log_, "(*1(*22!2!2!)..");

    // Ends when the queue takes no more keys, so Reset is tried on a full one.
    while (sender_.Push(3, 160, 16)) {
    }
    sender_.Reset();
    log_.clear();
    Frames(2);
    // The log is cleared after Reset, so the closing state is told by the next frame and not by
    // Reset itself.
    EXPECT_EQ(log_, ")..");
}

TEST(TelephoneEvents, EveryKeyArrives) {
    struct : tiTelephoneEventOutput {
        void OnEventState(bool) override {}
        void SendEventPacket(uint32_t timestamp, std::span<const uint8_t> payload, bool) override {
            // The arrival time stays 0, so keys are told apart by their timestamps alone.
            EXPECT_TRUE(receiver.Parse(payload, timestamp, 0));
        }
        HeardKeys heard;
        tTelephoneEventReceiver receiver{
            [this](uint32_t event, uint32_t, uint32_t state) { heard.push_back({event, state}); }};
    } wire;
    tTelephoneEventSender sender(wire);
    HeardKeys expected;
    for (uint32_t event = 0; event <= kDtmfFlash; ++event) {
        ASSERT_TRUE(sender.Push(event, 800, 16));
        expected.insert(expected.end(), {{event, ZEL_KEY_DOWN}, {event, ZEL_KEY_UP}});
    }
    for (uint32_t time = 0; sender.PacketizeFrame(time, 160); time += 160) {
    }
    EXPECT_EQ(wire.heard, expected);
}

// Plays one key into a buffer 400 ms longer than the key; what the generator does not write stays
// silent. Lengths are given to it in units of 8 kHz, eight to the ms.
std::vector<int16_t> Tone(uint32_t event, uint32_t ms, uint32_t rateCode, size_t block = 160) {
    tToneGenerator generator;
    EXPECT_TRUE(generator.Start(event, ms * 8, 16000, false));
    std::vector<int16_t> samples(GetSampleRateHz(rateCode) * (ms + 400) / 1000);
    for (size_t at = 0; at < samples.size(); at += block)
        generator.Process(rateCode,
                          std::span(samples).subspan(at, std::min(block, samples.size() - at)));
    return samples;
}

TEST(ToneGenerator, FadesSpeechThenPlaysATone) {
    for (const uint32_t rateCode : {ZEL_RATE_8000, ZEL_RATE_16000, ZEL_RATE_44100}) {
        SCOPED_TRACE(rateCode);
        // Rounded down to 44 at 44100 Hz, so positions drift by almost half a ms over the tone.
        // The ranges below keep a distance from the edges for that.
        const size_t ms = GetSampleRateHz(rateCode) / 1000;
        tToneGenerator generator;
        ASSERT_TRUE(generator.Start(5, 800, 16000, true));
        std::vector<int16_t> samples(ms * 400, 10000);
        const size_t written = generator.Process(rateCode, samples);
        // 10 ms of fading speech, 40 of silence, a ramp of 10, the 100 ms asked for, a ramp of 10
        // and a gap of 40 make 210.
        EXPECT_NEAR(double(written) / GetSampleRateHz(rateCode), 0.210, 0.001);
        EXPECT_EQ(samples[written], 10000);
        const auto peak = [&](size_t from, size_t to) {
            int value = 0;
            for (size_t i = from * ms; i < to * ms; ++i)
                value = std::max(value, std::abs(int{samples[i]}));
            return value;
        };
        EXPECT_EQ(peak(0, 5), 10000);
        EXPECT_LT(peak(9, 10), 1500);
        EXPECT_EQ(peak(12, 49), 0);
        EXPECT_LT(peak(50, 52), 5000);
        EXPECT_NEAR(peak(62, 158), 16000, 400);
        EXPECT_EQ(peak(174, 204), 0);
    }
}

TEST(ToneGenerator, AStopInTheRampLeavesTheShortestToneAtEveryRate) {
    for (const uint32_t rateCode : {ZEL_RATE_8000, ZEL_RATE_16000, ZEL_RATE_48000}) {
        tToneGenerator generator;
        generator.Start(5, 0, 16000, false);
        const size_t ms = GetSampleRateHz(rateCode) / 1000;
        std::vector<int16_t> samples(ms * 500);
        // Length 0 holds the tone until Stop, which comes here halfway through the first ramp of
        // 10 ms.
        size_t written = generator.Process(rateCode, std::span(samples).first(ms * 5));
        generator.Stop(false);
        written += generator.Process(rateCode, samples);
        EXPECT_EQ(written, ms * 100) << rateCode;  // 10 + 40 + 10 and the gap
    }
}

class InBandDetector : public testing::Test {
protected:
    // Blocks are handed over for writing, as the detector may take the tone out of them in place.
    void Listen(std::span<int16_t> samples, uint32_t rateCode, size_t block) {
        for (size_t at = 0; at < samples.size(); at += block)
            detector_.Process(rateCode, samples.subspan(at, std::min(block, samples.size() - at)));
    }
    HeardKeys heard_;
    uint32_t duration_ = 0;
    tInBandDtmfDetector detector_{[this](uint32_t event, uint32_t duration) {
        // The detector tells a start with duration 0 and an end with the real one, so the duration
        // gives the state.
        heard_.push_back({event, duration ? 2u : 1u});
        duration_ = duration;
    }};
};

TEST_F(InBandDetector, HearsAllKeysAtAllRates) {
    for (const uint32_t rateCode : {ZEL_RATE_8000, ZEL_RATE_16000, ZEL_RATE_48000}) {
        for (uint32_t event = 0; event < 16; ++event) {
            heard_.clear();
            auto samples = Tone(event, 100, rateCode);
            Listen(samples, rateCode, GetSampleRateHz(rateCode) / 50);
            EXPECT_EQ(heard_, (HeardKeys{{event, 1}, {event, 2}})) << rateCode;
            EXPECT_NEAR(duration_ / 8.0, 130, 40);
        }
    }
}

TEST_F(InBandDetector, RefusesUnevenTonesAndNoise) {
    std::vector<int16_t> samples(8000);
    // 770 and 1336 Hz are the row and column of key 5, so level is the one thing that can make it
    // refused.
    const auto play = [&](double row, double column) {
        heard_.clear();
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = int16_t(row * std::sin(2 * M_PI * 770 * i / 8000) +
                                 column * std::sin(2 * M_PI * 1336 * i / 8000));
        Listen(samples, ZEL_RATE_8000, 160);
        // Keeps what is left of one sound from counting towards the next.
        detector_.Reset();
        return !heard_.empty();
    };
    EXPECT_TRUE(play(3277, 2320));   // 3 dB
    EXPECT_FALSE(play(6000, 1500));  // 12 dB
    EXPECT_FALSE(play(1500, 6000));
    EXPECT_FALSE(play(4000, 0));
    EXPECT_FALSE(play(80, 80));

    std::mt19937 random(1);
    std::normal_distribution<float> noise(0, 4000);
    samples.resize(8000 * 60);
    // Clamped first, because converting a float outside the range of int16_t is undefined.
    for (int16_t& sample : samples)
        sample = int16_t(std::clamp(noise(random), -32000.0f, 32000.0f));
    heard_.clear();
    Listen(samples, ZEL_RATE_8000, 160);
    EXPECT_TRUE(heard_.empty());
}

TEST_F(InBandDetector, ATornToneIsOneKeyAndTheNextKeyEndsIt) {
    auto samples = Tone(5, 200, ZEL_RATE_8000);
    // Puts a foreign tone over almost 19 ms in the middle of the key, too short a break to count
    // as its end.
    for (size_t i = 1000; i < 1150; ++i)
        samples[i] = int16_t(12000 * std::sin(2 * M_PI * 300 * i / 8000));
    const auto next = Tone(9, 100, ZEL_RATE_8000);
    // The second key comes at once, without a gap.
    samples.resize(1600);
    // The cut at 200 ms falls before the first tone's closing ramp at 210 ms, so its end can be
    // told only from the change to key 9.
    samples.insert(samples.end(), next.begin(), next.end());
    Listen(samples, ZEL_RATE_8000, 160);
    EXPECT_EQ(heard_, (HeardKeys{{5, 1}, {5, 2}, {9, 1}, {9, 2}}));
}

TEST_F(InBandDetector, TakesTheToneOutOfTheSoundWithoutClicks) {
    detector_.SetSuppress(true);
    auto samples = Tone(5, 200, ZEL_RATE_16000);
    const auto before = samples;
    samples.insert(samples.end(), 8000, 1000);
    Listen(samples, ZEL_RATE_16000, 160);
    size_t loud = 0;
    for (size_t i = 0; i < before.size(); ++i) loud += std::abs(samples[i]) > 500;
    // 45 ms at 16 samples each, so 720 loud samples at most.
    EXPECT_LT(loud, 16 * 45u);  // until it is sure, and 10 ms to fade
    EXPECT_EQ(samples.back(), 1000);
    // The steady 1000 after the tone may come back gradually, but a sample below the one before it
    // would be a click.
    for (size_t i = before.size(); i < samples.size(); ++i)
        ASSERT_GE(samples[i], i > before.size() ? samples[i - 1] : 0);
}

}  // namespace
