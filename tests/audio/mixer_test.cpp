/*
 * Drives the mixer in steps of 10 ms and judges what arrives at the speaker and at the inputs.
 * Sources get tones of different frequencies, so that the share of each in a mix can be measured,
 * or a constant level, so that a single sample shows the gain. Smoothness is checked by the
 * largest difference between neighbouring samples, with a bound just above what the sound or a
 * fade of 10 ms needs. Most checks let some steps pass after a change, so that fades and queues
 * have settled. The outputs go by reference to their readers, so a local reader's output has to
 * end before the reader does.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <numeric>
#include <thread>

#include "mixer_fixture.h"
#include "support/allocation_counter.h"

using Params = tExtendedIOChannelParams;

namespace {

// The mask names the fields that count. An output and an input with the same tag belong to one
// participant, which is how the mixer knows whose voice to leave out.
Params InGroup(uint32_t tag) {
    return {.mask = Params::kMixGroup | Params::kMixTag, .mixGroup = 7, .mixTag = tag};
}

constexpr size_t kTenthSecond = 1600;

}  // namespace

TEST_F(MixerTest, InAConferenceEachHearsTheOthersAndNeverItself) {
    constexpr double kTones[] = {400, 700, 1100};
    std::vector<tExtendedInput*> inputs;
    Speak(250, 3000);
    for (uint32_t i = 0; i < 3; ++i) {
        AddOutput(kParticipantOutput, Tone(kTones[i], 3000), InGroup(i + 1));
        inputs.push_back(AddInput(kChannelInput, InGroup(i + 1)));
    }
    for (size_t i = 0; i < 3; ++i) {
        // The others are read too, or the microphone's queue would run over.
        std::vector<int16_t> heard;
        while (heard.size() < 2 * kTenthSecond) {
            Step();
            for (size_t k = 0; k < 3; ++k) {
                std::array<int16_t, 960> piece;
                const size_t got = inputs[k]->Read(piece);
                if (k == i) heard.insert(heard.end(), piece.begin(), piece.begin() + got);
            }
        }
        // Keeps the last 1600 samples, in which the start of the tones and older queued sound have
        // passed.
        heard.erase(heard.begin(), heard.end() - kTenthSecond);
        for (size_t k = 0; k < 3; ++k) {
            EXPECT_NEAR(ToneLevel(heard, kTones[k], 16000), k == i ? 0 : 3000, 150)
                << i << " hears " << k;
        }
        EXPECT_NEAR(ToneLevel(heard, 250, 16000), 3000, 150);
    }
}

TEST_F(MixerTest, TwoPlayersAddSoftlyAndOneIsLeftAlone) {
    ToneReader& first = Tone(0, 10000);
    ToneReader& second = Tone(0, 10000);
    AddOutput(kPlayerOutput, first);
    Step(10);
    EXPECT_EQ(speaker.back(), 10000);
    EXPECT_EQ(playing, 1);

    tiExtendedOutput* const other = AddOutput(kPlayerOutput, second);
    Step(10);
    // Two levels of 10000 don't give 20000: with r = 20000 / 32000 = 0.625, 32000 * r / sqrt(1 + r
    // * r) is 16960. A single player, before and after, passes unchanged at 10000.
    EXPECT_NEAR(speaker.back(), 16960, 1);

    other->DeleteOutput();
    Step(10);
    EXPECT_EQ(speaker.back(), 10000);
}

// Two who talk by turns, digitally silent in between: neither makes the other louder or softer.
TEST_F(MixerTest, AVoiceStaysAsLoudWhileAnotherFallsSilent) {
    struct Pausing final : tiAudioSampleReader {
        int step = 0;
        uint32_t GetAudio(std::span<int16_t> out, uint32_t&) override {
            // Gives 20 blocks of zeros and then 20 of ones, by turns. One is the smallest step
            // there is, so the source is inaudible throughout but truly silent only half of the
            // time; a limiter that depended on silence would switch with it.
            std::ranges::fill(out, static_cast<int16_t>(step++ / 20 % 2));
            return static_cast<uint32_t>(out.size());
        }
        void OnOutputDeleted() override {}
    } pausing;
    AddOutput(kParticipantOutput, Tone(0, 16000));
    tiExtendedOutput* const other = AddOutput(kParticipantOutput, pausing);
    Step(10);
    // Drops the beginning, where the levels are still fading in.
    speaker.clear();
    Step(100);
    const auto [low, high] = std::ranges::minmax(speaker);
    EXPECT_LE(high - low, 1);

    // Whoever joins, leaves, is muted or has ended switches the limiter.
    other->DeleteOutput();
    Step(10);
    EXPECT_EQ(speaker.back(), 16000);
    // A silent player of 1600 samples lasts ten steps. After five it still counts, and the limiter
    // takes 16000 down to about 14300; after fifteen it has ended and the full level is back.
    AddOutput(kPlayerOutput, Tone(0, 0, ZEL_RATE_16000, 1600));
    Step(5);
    EXPECT_LT(speaker.back(), 15000);
    Step(10);
    EXPECT_EQ(speaker.back(), 16000);
    tiExtendedOutput* const last = AddOutput(kParticipantOutput, Tone(0, 0));
    for (const uint8_t mute : {1, 0}) {
        last->SetParams({.mask = Params::kMuteSpk, .muteSpk = mute});
        Step(10);
        // A muted output doesn't count as a second source, so the voice is untouched while the
        // mute is on and limited once it is off.
        EXPECT_EQ(speaker.back() == 16000, mute == 1);
    }
    for (size_t i = 1; i < speaker.size(); ++i) {
        // Switching the limiter changes the level by about 1700, which over the 160 samples of 10
        // ms is some 11 a sample.
        ASSERT_LE(std::abs(speaker[i] - speaker[i - 1]), 20) << "at " << i;
    }
}

// What makes a change smooth must not thump: beside a hiss that would be heard.
TEST_F(MixerTest, ChangesAddNoLowTones) {
    constexpr size_t kPeriods = 80;  // 15 of 3000 Hz
    // Over 80 samples, 15 whole periods, the tone itself sums to zero, so the mean that remains
    // comes from anything slower. The window slides by one sample so as to catch a thump wherever
    // it falls.
    const auto lowPart = [](std::span<const int16_t> sound) {
        double most = 0;
        for (size_t i = 0; i + kPeriods <= sound.size(); ++i) {
            const auto part = sound.subspan(i, kPeriods);
            most = std::max(most, std::abs(std::accumulate(part.begin(), part.end(), 0.0)));
        }
        return most / kPeriods;
    };
    AddOutput(kParticipantOutput, Tone(3000, 8000));
    Speak(3000, 8000);
    tExtendedInput* const input = AddInput(kChannelInput);
    std::vector<int16_t> sent;
    // Collects the pieces in one row, so that the seams between them are judged as well as the
    // sound within.
    const auto go = [&] { std::ranges::copy(Hear(*input, 1117), std::back_inserter(sent)); };
    go();
    for (int i = 0; i < 10; ++i) {
        // The silent participant switches the limiter for the speaker, while the mute fades what
        // the input sends; each is then undone, followed by a player that comes into the call and
        // leaves it.
        tiExtendedOutput* const silent = AddOutput(kParticipantOutput, Tone(0, 0));
        input->SetParams({.mask = Params::kMuteMic, .muteMic = 1});
        go();
        silent->DeleteOutput();
        input->SetParams({.mask = Params::kMuteMic, .muteMic = 0});
        go();
        tiExtendedOutput* const player = AddOutput(kPlayerOutput + 1, Tone(3000, 8000));
        go();
        player->DeleteOutput();
        go();
    }
    EXPECT_LT(lowPart(speaker), 600);
    EXPECT_LT(lowPart(sent), 600);
}

TEST_F(MixerTest, WhoIsNotHeardLeavesUnheard) {
    constexpr size_t kPeriod = 50;  // of 320 Hz
    AddOutput(kParticipantOutput, Tone(320, 8000));
    tiExtendedOutput* const muted =
        AddOutput(kParticipantOutput, Tone(500, 8000), {.mask = Params::kGain, .gain = 0});
    Step(10);
    muted->DeleteOutput();
    Step(10);
    for (size_t i = 1000; i < speaker.size(); ++i) {
        // Compares with the sample one period earlier, 16000 / 320 = 50 back, so any change of
        // level shows at once. The output with gain 0 is deleted at sample 1600, well inside the
        // range checked.
        ASSERT_NEAR(speaker[i], speaker[i - kPeriod], 2) << "at " << i;
    }
}

TEST_F(MixerTest, FullScaleNeverWraps) {
    ToneReader& first = Tone(500, 32767);
    ToneReader& second = Tone(500, 32767);
    AddOutput(kPlayerOutput, first);
    AddOutput(kPlayerOutput, second);
    Step(30);
    for (size_t i = 1000; i < speaker.size(); ++i) {
        ASSERT_LE(std::abs(speaker[i]), 32000);
        // The tones are in phase and add up to 65534, whose steepest step at 500 Hz is about
        // 12850, and the limiter doesn't make it steeper.
        ASSERT_LE(std::abs(speaker[i] - speaker[i - 1]), 13000)
            << "at " << i;  // a wrap would jump by 65535
    }
}

// Whatever changes, the sound changes over 10 ms: from one sample to the next by at most 1/160.
TEST_F(MixerTest, GainsNeverJump) {
    ToneReader& player = Tone(0, 16000);
    tiExtendedOutput* const output = AddOutput(kPlayerOutput, player);
    Step(10);
    output->SetParams({.mask = Params::kGain, .gain = 0.25f});
    Step(10);
    EXPECT_EQ(speaker.back(), 4000);
    output->SetParams({.mask = Params::kMuteSpk, .muteSpk = 1});
    Step(10);
    EXPECT_EQ(speaker.back(), 0);
    output->SetParams({.mask = Params::kMuteSpk, .muteSpk = 0});
    Step(10);
    EXPECT_EQ(speaker.back(), 4000);
    mixer.SetParams({.mask = tExtendedIOParams::kSpkMute, .spkMute = 1});
    Step(10);
    EXPECT_EQ(speaker.back(), 0);
    // Both changes come in one call and one fade: from 0 straight to 4000 * 2 = 8000.
    mixer.SetParams({.mask = tExtendedIOParams::kSpkMute | tExtendedIOParams::kSpkGain,
                     .spkMute = 0,
                     .spkGain = 2});
    Step(10);
    EXPECT_EQ(speaker.back(), 8000);
    output->DeleteOutput();
    Step(10);
    EXPECT_EQ(speaker.back(), 0);
    Speak(0, 4000);
    tExtendedInput* const reader = AddInput(kChannelInput);
    for (const uint8_t loopback : {1, 0}) {
        mixer.SetParams({.mask = tExtendedIOParams::kLoopback, .loopback = loopback});
        // Loopback plays the microphone on the speaker: 4000 with the speaker gain of 2 still in
        // force is 8000. The input is read meanwhile so that its queue doesn't fill up.
        Hear(*reader, kTenthSecond);
        EXPECT_EQ(speaker.back(), loopback ? 8000 : 0);
    }
    for (size_t i = 1; i < speaker.size(); ++i) {
        // The largest change here is the 16000 at the start, 100 a sample over 160 samples; the
        // one on top is for rounding.
        ASSERT_LE(std::abs(speaker[i] - speaker[i - 1]), 101) << "at " << i;
    }
}

TEST_F(MixerTest, EveryRateComesThroughClean) {
    for (const uint32_t from : {ZEL_RATE_5512, ZEL_RATE_8000, ZEL_RATE_11025, ZEL_RATE_22050,
                                ZEL_RATE_44100, ZEL_RATE_48000}) {
        for (const uint32_t to : {ZEL_RATE_8000, ZEL_RATE_11025, ZEL_RATE_16000, ZEL_RATE_48000}) {
            mixer.SetDeviceRate(to);
            ToneReader& player = Tone(1000, 10000, from);
            tiExtendedOutput* const output =
                AddOutput(kPlayerOutput, player, {.mask = Params::kRate, .rateCode = from});
            speaker.clear();
            Step(60);
            const double hz = GetSampleRateX10(to) / 10.0;
            // The last 0.4 s of the 0.6 s played, which leaves out the fade and the start of the
            // rate conversion.
            const auto heard = LastPlayed(static_cast<size_t>(hz * 2 / 5));
            EXPECT_NEAR(ToneLevel(heard, 1000, hz), 10000, 300) << from << " to " << to;
            // The level alone would not show distortion or mirrored tones, so what remains beside
            // the tone is measured too.
            EXPECT_LT(RestBesideTone(heard, 1000, hz), 150) << from << " to " << to;
            output->DeleteOutput();
        }
    }
}

TEST_F(MixerTest, ASoundIsPlayedToItsEndAtEveryRate) {
    mixer.SetDeviceRate(ZEL_RATE_48000);
    // It ends where its wave crosses zero, and with a whole step.
    AddOutput(kPlayerOutput, Tone(500, 8000, ZEL_RATE_8000, 800),
              {.mask = Params::kRate, .rateCode = ZEL_RATE_8000});
    Step(20);
    for (size_t i = 1; i < speaker.size(); ++i) {
        // At 48 kHz this tone moves by at most about 524 a sample. Its 800 samples last 100 ms,
        // half of the time played, so a tail cut off by the conversion would show as a larger
        // jump.
        ASSERT_LE(std::abs(speaker[i] - speaker[i - 1]), 1000) << "at " << i;
    }
}

TEST_F(MixerTest, AnOutputThatEndsTellsItsOwnerOnceAndStaysValidForIt) {
    ToneReader& player = Tone(0, 1000, ZEL_RATE_16000, 500);
    tiExtendedOutput* const output = AddOutput(kPlayerOutput, player);
    Step(10);
    // The 500 samples run out in the fourth step. The mixer drops the output by itself and tells
    // the reader, but the object stays usable until the owner deletes it.
    EXPECT_EQ(player.deleted, 1);
    EXPECT_EQ(playing, 0);
    EXPECT_EQ(emptied, 1);
    EXPECT_EQ(speaker.back(), 0);

    Params params;
    EXPECT_TRUE(output->GetParams(params));  // the owner may not know yet
    EXPECT_TRUE(output->SetParams({.mask = Params::kGain, .gain = 0.5f}));
    output->DeleteOutput();
    // The owner's own deletion must not bring a second notice.
    EXPECT_EQ(player.deleted, 1);
}

// The owner deletes its output as soon as it hears of the end, on the audio thread; its other
// thread has the pointer in hand.
TEST_F(MixerTest, AnOutputThatItsOwnerDeletesAtTheEndCanStillBeCalled) {
    struct Player final : tiAudioSampleReader {
        tiExtendedOutput* output = nullptr;
        // Returning 0 means the end, so the output is over at the first request.
        uint32_t GetAudio(std::span<int16_t>, uint32_t&) override { return 0; }
        // The member is cleared before the deletion, so nothing that the call leads to can find
        // the old pointer there.
        void OnOutputDeleted() override { std::exchange(output, nullptr)->DeleteOutput(); }
    } player;
    player.output = AddOutput(kPlayerOutput, player);
    tiExtendedOutput* const inHand = player.output;
    Step(10);
    EXPECT_EQ(player.output, nullptr);
    EXPECT_TRUE(inHand->SetParams({.mask = Params::kGain, .gain = 0.5f}));
    // The same reader may be registered again after its first output has ended.
    player.output = AddOutput(kPlayerOutput, player);
    Step(10);
    EXPECT_EQ(playing, 0);
}

TEST_F(MixerTest, PlayersReachTheCallsTheyAddress) {
    const struct {
        // By type, the player goes to no call, to every call, to the channel it names or to the
        // group it names.
        uint32_t type;
        bool heard[3];  // by channel 1 in group 5, channel 2 in group 5, channel 3 in group 6
    } cases[] = {
        {kPlayerOutput, {false, false, false}},
        {kPlayerOutput + 1, {true, true, true}},
        {kPlayerOutput + 2, {true, false, false}},
        {kPlayerOutput + 3, {true, true, false}},
    };
    tExtendedInput* inputs[3];
    for (uint32_t i = 0; i < 3; ++i) {
        inputs[i] = AddInput(kChannelInput, {.mask = Params::kChannelId | Params::kMixGroup,
                                             .channelId = i + 1,
                                             .mixGroup = i < 2 ? 5u : 6u});
    }
    Speak(300, 3000);
    for (const auto& c : cases) {
        ToneReader& player = Tone(1000, 4000);
        tiExtendedOutput* const output =
            AddOutput(c.type, player,
                      {.mask = Params::kChannelId | Params::kMixGroup | Params::kMuteMic,
                       .channelId = 1,
                       .mixGroup = 5,
                       .muteMic = 1});
        for (size_t i = 0; i < 3; ++i) {
            Hear(*inputs[i], kTenthSecond);  // what came before
            const std::vector<int16_t> heard = Hear(*inputs[i], kTenthSecond);
            EXPECT_NEAR(ToneLevel(heard, 1000, 16000), c.heard[i] ? 4000 : 0, 200)
                << c.type << " " << i;
            EXPECT_NEAR(ToneLevel(heard, 300, 16000), c.heard[i] ? 0 : 3000, 200)
                << c.type << " " << i;
        }
        output->DeleteOutput();
    }
}

TEST_F(MixerTest, RecordersTapTheCallsTheyAddress) {
    ToneReader& first = Tone(500, 4000);
    ToneReader& second = Tone(900, 4000);
    AddOutput(kParticipantOutput, first, {.mask = Params::kChannelId, .channelId = 1});
    AddOutput(kParticipantOutput, second, {.mask = Params::kChannelId, .channelId = 2});
    // The plain type gets nothing of the participants, the next one all of them, and the third the
    // channel it names, here the one with 900 Hz.
    const struct {
        uint32_t type;
        double levels[2];
    } cases[] = {{kRecorderInput, {0, 0}},
                 {kRecorderInput + 1, {4000, 4000}},
                 {kRecorderInput + 2, {0, 4000}}};
    for (const auto& c : cases) {
        tExtendedInput* const recorder = AddInput(
            c.type, {.mask = Params::kChannelId | Params::kMuteMic, .channelId = 2, .muteMic = 1});
        Speak(300, 3000);
        Hear(*recorder, kTenthSecond);
        const std::vector<int16_t> heard = Hear(*recorder, kTenthSecond);
        EXPECT_NEAR(ToneLevel(heard, 500, 16000), c.levels[0], 150) << c.type;
        EXPECT_NEAR(ToneLevel(heard, 900, 16000), c.levels[1], 150) << c.type;
        // With the microphone muted for the recorder, the voice has to be missing in each of the
        // three cases.
        EXPECT_NEAR(ToneLevel(heard, 300, 16000), 0, 20) << c.type;
        recorder->Release();
    }
}

TEST_F(MixerTest, TheMicrophoneAloneArrivesAtOnceAndWithoutGaps) {
    Speak(1000, 8000);
    for (const uint32_t rate : {ZEL_RATE_8000, ZEL_RATE_11025, ZEL_RATE_16000, ZEL_RATE_48000}) {
        tExtendedInput* const input =
            AddInput(kChannelInput, {.mask = Params::kRate, .rateCode = rate});
        const double hz = GetSampleRateX10(rate) / 10.0;
        Hear(*input, 1000);
        // A whole second at the input's own rate, after the first 1000 samples have been dropped,
        // so that a gap would appear as sound beside the tone.
        const std::vector<int16_t> heard = Hear(*input, static_cast<size_t>(hz));
        EXPECT_NEAR(ToneLevel(heard, 1000, hz), 8000, 200) << rate;
        EXPECT_LT(RestBesideTone(heard, 1000, hz), 100) << rate;
        input->Release();
    }
}

TEST_F(MixerTest, TheMicrophoneInAMixHasNoGaps) {
    Speak(1000, 8000);
    // Loopback sends the microphone through the speaker's mix. The input is read for two seconds
    // to keep the sound flowing, and the last second of the speaker is judged.
    mixer.SetParams({.mask = tExtendedIOParams::kLoopback, .loopback = 1});
    tExtendedInput* const input = AddInput(kChannelInput);
    Hear(*input, 32000);
    const auto heard = LastPlayed(16000);
    EXPECT_NEAR(ToneLevel(heard, 1000, 16000), 8000, 100);
    EXPECT_LT(RestBesideTone(heard, 1000, 16000), 50);
}

// It takes long, and the devices' thread and the exports need the lock.
TEST_F(MixerTest, TheAudioLockIsFreeWhileTheMicrophoneIsProcessed) {
    Speak(400, 3000);
    tExtendedInput* input = AddInput(kChannelInput);
    bool isFree = false;
    whileProcessing = [&] {
        // Another thread tries the lock, as that is who would need it. It tries without waiting,
        // because the join would hang here if the lock were held. The join also makes sure that
        // `isFree` is written before the test reads it.
        std::thread([&] {
            const tLockGuard audio(audioLock, std::try_to_lock);
            isFree = static_cast<bool>(audio);
        }).join();
    };
    Hear(*input, 160);
    EXPECT_TRUE(isFree);
}

// The voice goes the short way to the encoder, and through the mixer while something is played into
// the call.
TEST_F(MixerTest, TheOwnVoiceNeverJumps) {
    Speak(333, 10000);
    tExtendedInput* const input = AddInput(kChannelInput);
    std::vector<int16_t> sent = Hear(*input, 1600);
    const auto go = [&] { std::ranges::copy(Hear(*input, 1600), std::back_inserter(sent)); };
    for (int i = 0; i < 5; ++i) {
        // A silent player is enough to send the voice the other way, and adds nothing of its own
        // to what is compared.
        tiExtendedOutput* const player = AddOutput(kPlayerOutput + 1, Tone(0, 0));
        go();
        player->DeleteOutput();
        go();
    }
    for (const uint8_t mute : {1, 0}) {
        input->SetParams({.mask = Params::kMuteMic, .muteMic = mute});
        go();
    }
    for (size_t i = 1; i < sent.size(); ++i) {
        // The voice itself moves by up to about 1310 a sample, 10000 * 2 * pi * 333 / 16000, so
        // there is little room for a jump at a change of route.
        ASSERT_LE(std::abs(sent[i] - sent[i - 1]), 1500) << "at " << i;
    }
}

TEST_F(MixerTest, ANewCallBeginsWithoutAnEchoOfTheLast) {
    Speak(0, 10000);
    tExtendedInput* const input = AddInput(kChannelInput);
    Hear(*input, 160);
    // Leaves a change of gain pending, so that Clear has to drop not just queued sound but also
    // what a fade would still carry over.
    input->SetParams({.mask = Params::kGain, .gain = 0.5f});
    input->Clear();
    Speak(0, 0);
    EXPECT_THAT(Hear(*input, 160), testing::Each(0));
}

TEST_F(MixerTest, MutingTheMicrophoneFadesIt) {
    std::vector<int16_t> heard;
    for (const uint8_t mute : {0, 1, 0}) {
        mixer.SetParams({.mask = tExtendedIOParams::kMicMute, .micMute = mute});
        // The first block fades and the second shows the settled level. A fade takes 10000 / 160 =
        // 62.5 a sample, which rounds to within 64.
        for (int i = 0; i < 2; ++i) {
            std::array<int16_t, 160> block;
            block.fill(10000);
            mixer.ApplyMicParams(block);
            heard.insert(heard.end(), block.begin(), block.end());
        }
        EXPECT_EQ(heard.back(), mute ? 0 : 10000);
    }
    for (size_t i = 1; i < heard.size(); ++i) {
        ASSERT_LE(std::abs(heard[i] - heard[i - 1]), 64) << "at " << i;
    }
}

TEST_F(MixerTest, ASlowReaderGetsTheNewestSound) {
    ToneReader& player = Tone(0, 1000);
    AddOutput(kPlayerOutput + 1, player);
    tExtendedInput* const input = AddInput(kChannelInput);
    Step(100);
    EXPECT_TRUE(input->GetReadEvent().IsSet());
    std::vector<int16_t> heard(16000);
    // Of the 16000 samples of this second, the queue has kept the last 3840, or 240 ms. The first
    // of them is already at the full 1000, so it was the beginning that was dropped.
    EXPECT_EQ(input->Read(heard), 3840u);
    EXPECT_EQ(heard[0], 1000);
    EXPECT_EQ(input->Read(heard), 0u);
    // The event is set while there is something to read and is off again once the queue has been
    // emptied.
    EXPECT_FALSE(input->GetReadEvent().IsSet());
}

TEST_F(MixerTest, RefusesTypesOfTheOtherKind) {
    ToneReader& player = Tone(0, 1);
    EXPECT_EQ(AddInput(0x20002), nullptr);
    EXPECT_EQ(log.GetError(), -2);
    EXPECT_EQ(AddOutput(0x10002, player), nullptr);
    // A refused output was never registered, so its reader gets no notice of a deletion.
    EXPECT_EQ(player.deleted, 0);
}

TEST_F(MixerTest, ARunningMixAllocatesNothing) {
    std::vector<tExtendedInput*> inputs;
    for (uint32_t i = 0; i < 4; ++i) {
        AddOutput(kParticipantOutput,
                  Tone(300 + 100 * i, 3000, i % 2 ? ZEL_RATE_8000 : ZEL_RATE_44100),
                  InGroup(i + 1));
        inputs.push_back(AddInput(kChannelInput, InGroup(i + 1)));
    }
    // The two runs play 200 * 160 = 32000 samples, so the fixture's own recording doesn't have to
    // grow while allocations are counted.
    speaker.reserve(1000000);
    const auto run = [&] {
        for (int step = 0; step < 100; ++step) {
            Step();
            std::array<int16_t, 960> piece;
            for (tExtendedInput* const input : inputs) input->Read(piece);
        }
    };
    // The first run lets the mixer's buffers reach their size; the counter starts after it, and
    // the second run has to manage with what is there.
    run();
    const AllocationCounter allocations;
    run();
    EXPECT_EQ(allocations.Count(), 0u);
}
