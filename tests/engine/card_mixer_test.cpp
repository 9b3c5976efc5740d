// What ZEL_MIXER=card promises, seen by a client of the public interface on a sound server whose
// devices belong to a card.
#include "platform/audio/card_mixer.h"

#include <gtest/gtest.h>

#include <optional>

#include "engine/client_kit.h"
#include "engine/wire.h"
#include "support/fake_cards.h"
#include "support/sound_server.h"

namespace {

// The server is built in Start and not in SetUp, since each test names the card its devices belong
// to. After a skip gtest still runs TearDown, so that has to cope with an engine that was not
// started.
class CardMixerOfTheEngine : public testing::Test {
protected:
    void SetUp() override {
        if (!SoundServer::IsWanted()) GTEST_SKIP() << "set PULSE_SERVER";
    }
    // Both devices carry the card's number as alsa.card and become the defaults, which ties the
    // engine's sound to that card. user_ is a second, independent view of the same mixer.
    // ZEL_MIXER has to be set before ZelInit, and TearDown takes it away again because the
    // environment outlives the test.
    void Start(const std::string& card) {
        server_.emplace();
        server_->Control(
            "load-module module-null-sink norewinds=1 sink_name=card_out "
            "sink_properties=alsa.card=" +
            card);
        server_->Control(
            "load-module module-remap-source master=ci_feed.monitor "
            "source_name=card_in source_properties=alsa.card=" +
            card);
        server_->Control("set-default-sink card_out");
        server_->Control("set-default-source card_in");
        int error = 0;
        user_ = CardMixer::Open("hw:" + card, {}, error);
        ASSERT_TRUE(user_);
        setenv("ZEL_MIXER", "card", 1);
        ASSERT_EQ(ZelInit(), 0u);
    }
    void TearDown() override {
        ZelExit();
        unsetenv("ZEL_MIXER");
    }
    // The control has to exist on the card, as the result of Find is used unchecked. A control
    // without a value reads as -1, which no test here expects.
    int Get(const char* control) { return user_->Get(*user_->Find(control)).value_or(-1); }

    // Declared first, so the fake cards are there before the server starts and go after the server
    // and user_ are gone.
    const FakeCards cards_;
    std::optional<SoundServer> server_;
    std::unique_ptr<CardMixer> user_;
};

uint32_t Caps() {
    uint32_t caps = 0;
    EXPECT_EQ(ZelaudioGetDeviceCaps(&caps), 0u);
    return caps;
}

TEST_F(CardMixerOfTheEngine, HasBoostRecordingLineAndStereoMix) {
    constexpr uint32_t kLineIn = 1, kStereoMix = 3;  // as the card counts its sources
    Start("0");
    EXPECT_EQ(Caps() & (ZEL_CAPS_LINE_IN | ZEL_CAPS_STEREO_MIX | ZEL_CAPS_BOOST),
              uint32_t{ZEL_CAPS_LINE_IN | ZEL_CAPS_STEREO_MIX | ZEL_CAPS_BOOST});
    tAudioParams params{};
    params.mask = ZEL_AUDIO_MIC_BOOST;
    params.mic_boost = 1;
    EXPECT_EQ(ZelaudioSetAudioParams(&params), 0u);
    // A boost set without a call is remembered and reaches the card when the call below starts.
    EXPECT_EQ(Get("Mic Boost Volume"), 0) << "nobody listens yet";
    {
        WireEnd call;
        ASSERT_EQ(call.Start(), 0u);
        EXPECT_EQ(Get("Mic Boost Volume"), 1);
        EXPECT_TRUE(Caps() & ZEL_CAPS_BOOST_ON);

        EXPECT_EQ(ZelaudioSetRecordingLine(2), 0u);
        EXPECT_EQ(Get("Capture Source"), int(kLineIn));

        params.mask = ZEL_AUDIO_STEREO_MIX;
        params.stereo_mix = 1;
        EXPECT_EQ(ZelaudioSetAudioParams(&params), 0u);
        EXPECT_EQ(Get("Capture Source"), int(kStereoMix));
        uint32_t line = 0;
        EXPECT_EQ(ZelaudioGetRecordingLine(&line), 0u);
        // Stereo mix moves the card's source to 3 but leaves the client's chosen line as it was.
        EXPECT_EQ(line, 2u);

        // params.stereo_mix is still 1 here, so the 0 expected below must come from the card's
        // present source, not from what the client set last.
        user_->Set(*user_->Find("Capture Source"), 0);  // the user leaves it
        params.mask = ZEL_AUDIO_STEREO_MIX;
        EXPECT_EQ(ZelaudioGetAudioParams(&params), 0u);
        EXPECT_EQ(params.stereo_mix, 0u);
    }
    ZelExit();
    EXPECT_EQ(Get("Mic Boost Volume"), 0) << "as it was";
}

TEST_F(CardMixerOfTheEngine, PutsTheBoostBackWhenAnotherDeviceTakesOver) {
    Start("0");
    tAudioParams params{};
    params.mask = ZEL_AUDIO_MIC_BOOST;
    params.mic_boost = 1;
    EXPECT_EQ(ZelaudioSetAudioParams(&params), 0u);
    WireEnd call;
    ASSERT_EQ(call.Start(), 0u);
    EXPECT_EQ(Get("Mic Boost Volume"), 1);
    // ci_mic is not one of the two devices Start gave to the card. The server tells of the change
    // in its own time, hence the waits.
    server_->Control("set-default-source ci_mic");
    EXPECT_TRUE(WaitFor([&] { return Get("Mic Boost Volume") == 0; }));
    server_->Control("set-default-source card_in");
    EXPECT_TRUE(WaitFor([&] { return Get("Mic Boost Volume") == 1; }));
}

TEST_F(CardMixerOfTheEngine, RecordsTheSpeakerWhereTheCardCant) {
    // The microphone level is the probe. The looped tone goes to the speaker, so the level stays 0
    // until stereo mix is switched on and falls back to 0 when it is switched off.
    Start("1");
    const TemporaryFolder folder;
    WriteWave(folder / "tone.wav", Tone(500, 16000, 1), 16000);
    tZelPlayer player{};
    player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE | ZEL_PLAYER_LOOP | ZEL_PLAYER_SPEAKER;
    player.source = ZEL_STREAM_WAVE_FILE;
    const std::string file = folder / "tone.wav";
    player.file_name = file.c_str();
    player.loop = player.speaker = 1;
    uint32_t id = 0;
    WireEnd call;
    ASSERT_EQ(call.Start(), 0u);
    ASSERT_EQ(ZelStreamPlayerStartEx(&id, &player), 0u);

    const auto hears = [] {
        uint16_t level = 0;
        EXPECT_EQ(ZelaudioGetMicLevel(&level), 0u);
        return level > 0;
    };
    // The tone gets time to play, else a level of 0 would prove nothing.
    Sleep(500);
    EXPECT_FALSE(hears());
    for (const bool on : {true, false}) {
        tAudioParams params{};
        params.mask = ZEL_AUDIO_STEREO_MIX;
        params.stereo_mix = on;
        EXPECT_EQ(ZelaudioSetAudioParams(&params), 0u);
        EXPECT_TRUE(WaitFor([&] { return hears() == on; })) << on;
    }
}

}  // namespace
