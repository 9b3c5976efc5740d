// The engine with a sound card's own mixer, which "the user" moves meanwhile.
#include <gtest/gtest.h>

#include <algorithm>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "audiodev/audio_interface.h"
#include "platform/audio/virtual_audio.h"
#include "support/fake_cards.h"

namespace {

constexpr tAudioDeviceParams kParams{1, 48000, 48000, 960, 960, 320, 100, 100};
// The values are the places of the items in the card's "Capture Source" control, so the order here
// must match the card's: kStereoMix is 3 there.
enum Source { kMic, kLine, kCd, kStereoMix, kFrontMic };

struct Silence : tiAudioInterfaceSink {
    int32_t OnCaptureData(std::span<int16_t>, std::span<const int16_t>) override { return 0; }
    int32_t OnRenderRequest(std::span<int16_t>, std::span<int16_t>) override { return 0; }
    void OnDefaultDeviceChange() override {}
    void OnDeviceListChange() override {}
};

// Stands in for the client's notifications and keeps a history of control changes. Nothing is
// removed from it, so Told finds a value however long ago it came, and a test can't use it to see
// the same value told twice.
struct Events : tiNotificationPost {
    bool PostEvent(uint32_t) override { return false; }
    bool PostChannelEvent(uint32_t, uint32_t, uint32_t) override { return false; }
    bool PostRecord(const tNotification& record) override {
        // The record is the head of a larger event. Its kind and value may be read only when the
        // code says that it is a control event, which is why they are touched behind the check
        // below.
        const auto& event = reinterpret_cast<const tAudioDeviceEvent&>(record);
        const std::lock_guard guard(lock);
        if (record.code == ZEL_EVENT_AUDIO_CONTROL) told.emplace_back(event.kind, event.value);
        return true;
    }
    bool Told(uint32_t kind, uint32_t value) {
        const std::lock_guard guard(lock);
        return std::ranges::find(told, std::pair(kind, value)) != told.end();
    }
    // Records are posted while a test polls Told from its own thread, so both sides take the lock.
    std::mutex lock;
    std::vector<std::pair<uint32_t, uint32_t>> told;
};

// Waits for what the engine does in the background, for 500 sleeps of 4 ms, about 2 seconds. The
// condition runs once more at the end even after it held, so it must have no side effects and must
// stay true.
template <class Condition>
bool Soon(Condition condition) {
    for (int i = 0; i < 500 && !condition(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(4));
    return condition();
}

// A hand on the card's controls, in its own steps.
class User {
public:
    explicit User(const char* card) : card_(CardMixer::Open(card, {}, error_)) {}
    // The card must exist and have a control of that name. Only a failed read gives -1, which
    // equals no value that the tests expect.
    int Get(const char* name) { return card_->Get(*card_->Find(name)).value_or(-1); }
    void Set(const char* name, int value) { ASSERT_TRUE(card_->Set(*card_->Find(name), value)); }

private:
    // It stands before card_ because Open writes into it: members are initialised in this order,
    // and the other way round the 0 would wipe the error.
    int error_ = 0;
    const std::unique_ptr<CardMixer> card_;
};

// The order of the members matters. The fake cards must exist before user opens one of them, and
// devices comes last so that it goes first, while the audio, sink, events and hub that it points
// to still live.
struct CardDevices : testing::Test {
    CardDevices() {
        // The last field ties a device to its card. The Bluetooth microphone has none, so the
        // engine finds no mixer for it.
        audio.SetDevices(Dir::Capture, {{"m0", "Card Mic", "", kFormMicrophone, 48000, "hw:0"},
                                        {"m1", "Headset Mic", "", kFormHeadset, 48000, "hw:1"},
                                        {"m2", "Bluetooth", "", kFormHeadset, 48000, ""}});
        audio.SetDevices(Dir::Render, {{"s0", "Card", "", 0, 48000, "hw:0"},
                                       {"s1", "Headset", "", 0, 48000, "hw:1"}});
        hub.Start();
        devices.emplace(audio, silence,
                        AudioInterface::Services{nullptr, &events, nullptr, &hub, true});
    }
    void Start() {
        ASSERT_EQ(devices->Open(kParams, CaptureMode::Required), 0);
        ASSERT_EQ(devices->Start(), 0);
    }

    const FakeCards cards;
    User user{"hw:0"};
    VirtualAudio audio;
    Silence silence;
    Events events;
    tMessageHub hub{nullptr};
    std::optional<AudioInterface> devices;
};

TEST_F(CardDevices, RecordTheChosenLine) {
    EXPECT_EQ(devices->GetRecordingLine(), 1u);
    EXPECT_TRUE(devices->SetRecordingLine(2));
    EXPECT_EQ(user.Get("Capture Source"), kLine);
    EXPECT_EQ(devices->GetRecordingLine(), 2u);
    EXPECT_FALSE(devices->SetRecordingLine(0));
    EXPECT_FALSE(devices->SetRecordingLine(3));

    user.Set("Capture Source", kMic);
    EXPECT_TRUE(Soon([&] { return events.Told(kRecordingLineValue, 1); }));
    user.Set("Capture Source", kCd);
    EXPECT_TRUE(Soon([&] { return events.Told(kRecordingLineValue, 0); }));

    EXPECT_EQ(devices->SetInputDeviceName("Headset Mic"), 0);
    EXPECT_EQ(devices->GetRecordingLine(), 1u) << "all that it has";
    EXPECT_FALSE(devices->SetRecordingLine(2));
}

// This card calls its controls "Phone" instead of "Capture" and "Master", and the engine must find
// them all the same. The full gain of 65535 lands on step 35 and a gain of 0 on step 0.
TEST_F(CardDevices, FindTheVolumesOfAUsbPhone) {
    EXPECT_EQ(devices->SetInputDeviceName("Headset Mic"), 0);
    EXPECT_EQ(devices->SetOutputDeviceName("Headset"), 0);
    devices->SetMicGain(65535);
    devices->SetSpeakerGain(0);
    User phone("hw:1");
    EXPECT_EQ(phone.Get("Phone Capture Volume"), 35);
    EXPECT_EQ(phone.Get("Phone Playback Volume"), 0);
}

// Gain control goes in steps that are smaller than the card's.
TEST_F(CardDevices, TakeMicrophoneGainsInSmallSteps) {
    // The card's full volume is 46, so one of its steps is about 1425 of gain. 33000 is 23.2 steps
    // and 40440, after 20 additions of 372, is 28.4: five steps more. If GetMicGain gave back the
    // card's rounded value, each 372 would be lost in the rounding and the card would stay at 23.
    devices->SetMicGain(33000);
    const int before = user.Get("Capture Volume");
    for (int i = 0; i < 20; ++i) devices->SetMicGain(devices->GetMicGain() + 372u);
    EXPECT_EQ(devices->GetMicGain(), 33000 + 20 * 372);
    EXPECT_EQ(user.Get("Capture Volume"), before + 5);
    // A move by the user replaces the finer value that the engine remembers.
    user.Set("Capture Volume", 46);
    EXPECT_EQ(devices->GetMicGain(), 65535);
}

TEST_F(CardDevices, ComeBackToTheMicrophoneThatTheUserChose) {
    user.Set("Capture Source", kFrontMic);
    EXPECT_TRUE(devices->SetRecordingLine(1));
    EXPECT_EQ(user.Get("Capture Source"), kFrontMic);
    EXPECT_TRUE(devices->SetRecordingLine(2));
    EXPECT_EQ(user.Get("Capture Source"), kLine);
    EXPECT_TRUE(devices->SetRecordingLine(1));
    EXPECT_EQ(user.Get("Capture Source"), kFrontMic);
}

TEST_F(CardDevices, PutTheClientsLineIntoTheStereoMixAndGiveAllBack) {
    Start();
    bool active = true;
    EXPECT_TRUE(devices->GetStereoMixMode(active));
    EXPECT_FALSE(active);
    EXPECT_TRUE(devices->SetStereoMixMode(true));
    EXPECT_EQ(user.Get("Capture Source"), kStereoMix);
    // The source is now the mix, but the client still sees its own line, which reaches the mix
    // through its playback switch and volume.
    EXPECT_EQ(devices->GetRecordingLine(), 1u);
    EXPECT_EQ(user.Get("Mic Playback Switch"), 1);
    EXPECT_EQ(user.Get("Mic Playback Volume"), 27);
    EXPECT_EQ(user.Get("Line Playback Switch"), 0);

    // With the mix on, another line leaves the capture source alone. The old line gets its volume
    // of 10 back and is switched off, and the new one goes up to 27.
    EXPECT_TRUE(devices->SetRecordingLine(2));
    EXPECT_EQ(user.Get("Capture Source"), kStereoMix);
    EXPECT_EQ(devices->GetRecordingLine(), 2u);
    EXPECT_EQ(user.Get("Mic Playback Switch"), 0);
    EXPECT_EQ(user.Get("Mic Playback Volume"), 10);
    EXPECT_EQ(user.Get("Line Playback Switch"), 1);
    EXPECT_EQ(user.Get("Line Playback Volume"), 27);

    // It goes on with another speaker, and over a pause with the speaker's volumes at rest.
    EXPECT_EQ(devices->SetOutputDeviceName("Card"), 0);
    EXPECT_EQ(devices->GetRecordingLine(), 2u);
    EXPECT_EQ(user.Get("Line Playback Volume"), 27);
    // At rest the line has its old volume of 20 again; the next start lifts it back to 27 because
    // the mix mode is still on.
    devices->Stop();
    EXPECT_EQ(user.Get("Line Playback Volume"), 20);
    Start();
    EXPECT_EQ(user.Get("Line Playback Volume"), 27);

    // 5 isn't the 27 that the mix had set, so ending the mix must leave it and not bring back the
    // 20.
    user.Set("Line Playback Volume", 5);
    EXPECT_TRUE(devices->SetStereoMixMode(false));
    EXPECT_EQ(user.Get("Capture Source"), kLine);
    EXPECT_EQ(user.Get("Line Playback Volume"), 5) << "the user's newest wish";
    EXPECT_EQ(user.Get("Mic Playback Switch"), 0);

    // Destroying the engine with the mix on has to give back the same things as switching it off.
    devices->SetStereoMixMode(true);
    devices.reset();
    EXPECT_EQ(user.Get("Capture Source"), kLine);
    EXPECT_EQ(user.Get("Line Playback Volume"), 5);
}

// Here the user starts the mix, and the engine follows with the volume of the line that was
// recorded before: first the microphone, later the line input.
TEST_F(CardDevices, FollowAUserWhoChoosesTheStereoMix) {
    Start();
    user.Set("Capture Source", kStereoMix);
    EXPECT_TRUE(Soon([&] { return user.Get("Mic Playback Volume") == 27; }));
    bool active = false;
    devices->GetStereoMixMode(active);
    EXPECT_TRUE(active);
    user.Set("Capture Source", kLine);
    EXPECT_TRUE(Soon([&] { return user.Get("Mic Playback Volume") == 10; }));
    EXPECT_EQ(devices->GetRecordingLine(), 2u);

    user.Set("Capture Source", kStereoMix);
    EXPECT_TRUE(Soon([&] { return user.Get("Line Playback Volume") == 27; }));
    // The volumes were the engine's doing and go back to 20. The source was the user's choice and
    // stays.
    devices.reset();
    EXPECT_EQ(user.Get("Capture Source"), kStereoMix) << "it was the user's";
    EXPECT_EQ(user.Get("Line Playback Volume"), 20);
}

TEST_F(CardDevices, SwitchTheBoostInTheCardsOwnSteps) {
    // The 9s show up if a call leaves its output unwritten.
    uint32_t flags = 0, kind = 0, index = 9, value = 9;
    EXPECT_EQ(devices->GetAdvControlCount(1), 0u);
    EXPECT_EQ(devices->GetAdvControlCount(2), 1u);
    ASSERT_TRUE(devices->FindMicBoostControl(&kind, &index));
    // Nine letters and the end mark just fit, and the returned length leaves the end mark out.
    char name[10];
    EXPECT_EQ(devices->GetAdvControlName(kind, index, name, sizeof name), 9u);
    EXPECT_STREQ(name, "Mic Boost");
    EXPECT_TRUE(devices->SetAdvControlValue(kind, index, 2));
    EXPECT_EQ(user.Get("Mic Boost Volume"), 2);
    user.Set("Mic Boost Volume", 3);
    EXPECT_TRUE(Soon([&] { return events.Told(kMicBoostValue, 3); }));
    EXPECT_TRUE(devices->GetAdvControlValue(kind, index, &value));
    EXPECT_EQ(value, 3u);

    devices->GetDeviceCapabilities(flags);
    EXPECT_EQ(flags, ZEL_CAPS_INPUT | ZEL_CAPS_OTHER_INPUT | ZEL_CAPS_INPUT_VOLUME |
                         ZEL_CAPS_OUTPUT | ZEL_CAPS_OTHER_OUTPUT | ZEL_CAPS_OUTPUT_VOLUME |
                         ZEL_CAPS_LINE_AUDIBLE | ZEL_CAPS_LINE_IN | ZEL_CAPS_STEREO_MIX |
                         ZEL_CAPS_DUPLEX | ZEL_CAPS_BOOST | ZEL_CAPS_BOOST_ON);
    EXPECT_EQ(devices->SetInputDeviceName("Bluetooth"), 0) << "no card, and still a microphone";
    devices->GetDeviceCapabilities(flags);
    EXPECT_FALSE(flags & (ZEL_CAPS_INPUT_VOLUME | ZEL_CAPS_BOOST | ZEL_CAPS_STEREO_MIX));
}

TEST_F(CardDevices, KeepBothVolumesOfTheSpeakerTogether) {
    Start();
    devices->SetSpeakerGain(30000);
    // The numbers fit a Master of 87 steps and a PCM of 255. 30000 of 65535 is 39.8 steps of the
    // one and 116.7 of the other, so they rest at 40 and 117.
    EXPECT_TRUE(Soon([&] { return user.Get("Master Playback Volume") == 40; }));
    EXPECT_TRUE(Soon([&] { return user.Get("PCM Playback Volume") == 117; }));
    // 40 of 87 and 117 of 255 are not quite the same height. The pause gives the two time to start
    // correcting each other, which they must not do.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(user.Get("PCM Playback Volume"), 117) << "steps of different size, and at rest";

    user.Set("Master Playback Volume", 80);
    EXPECT_TRUE(Soon([&] { return user.Get("PCM Playback Volume") == 234; }));
    // 80 of 87 moves PCM to 234, and the gain is read from that finer control: 234 * 257 = 60138,
    // where Master alone would give 60262.
    EXPECT_TRUE(Soon([&] { return devices->GetSpeakerGain() == 60138; }));

    // A small step of the finer one counts too.
    user.Set("PCM Playback Volume", 63);
    EXPECT_TRUE(Soon([&] { return devices->GetSpeakerGain() == 16191; }));
    EXPECT_EQ(user.Get("Master Playback Volume"), 21);
    // 63 is 21.5 steps of Master, just below the half, and 64 is 21.8, so Master goes from 21 to
    // 22.
    user.Set("PCM Playback Volume", 64);
    EXPECT_TRUE(Soon([&] { return user.Get("Master Playback Volume") == 22; }));
    EXPECT_EQ(user.Get("PCM Playback Volume"), 64);

    devices->SetSpeakerMute(true);
    EXPECT_TRUE(Soon([&] { return user.Get("Master Playback Switch") == 0; }));
    user.Set("Master Playback Switch", 1);
    EXPECT_TRUE(Soon([&] { return !devices->GetSpeakerMute(); }));

    user.Set("Capture Volume", 46);
    EXPECT_TRUE(Soon([&] { return devices->GetMicGain() == 65535; }));
    EXPECT_TRUE(Soon([&] { return events.Told(kMicVolumeValue, 65535); }));
}

// The two volumes start at different heights, 40 of 87 and the full 255. Opening and closing the
// devices is no move, so it must not pull them together.
TEST_F(CardDevices, LeaveVolumesAloneThatNobodyMoves) {
    user.Set("Master Playback Volume", 40);
    user.Set("PCM Playback Volume", 255);
    Start();
    devices->Close();  // before the gain thread's first look
    EXPECT_EQ(user.Get("Master Playback Volume"), 40);
}

}  // namespace
