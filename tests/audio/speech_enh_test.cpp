/*
 * Runs the whole audio engine on a VirtualAudio backend, whose callbacks show what reaches the
 * speaker and supply what the microphone hears. Settings go in through the duplex settings,
 * devices are opened and muted through the device control, and players and recorders join through
 * the mixer. Sound runs on other threads, so the tests set a flag or a level from a callback and
 * wait for it with Eventually. Many tests of plugged and pulled devices use LateTimers, which hold
 * back the engine's reaction to a change until the test lets it go.
 */
#include "audio/speech_enh.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>

#include "eventually.h"
#include "platform/audio/virtual_audio.h"
#include "signals.h"

namespace {

class SpeechEnhTest : public testing::Test {
protected:
    SpeechEnhTest() {
        backend->SetSpeaker([this](std::span<const int16_t> played) {
            for (const int16_t sample : played) loudest = std::max<int>(loudest, std::abs(sample));
        });
    }

    tSolvaneParams GetParams() {
        tSolvaneParams params;
        params.mask = 0x6EF;
        audio.GetDuplexSettings().Get(params);
        return params;
    }
    void SetParams(tSolvaneParams params) { audio.GetDuplexSettings().Set(params); }

    // Members go in reverse order, so `audio` ends before the player and the level that are used
    // while it runs.
    std::atomic<int> loudest{0};
    ToneReader player{500, 8000};
    std::shared_ptr<VirtualAudio> backend = std::make_shared<VirtualAudio>();
    tSpeechEnh audio{backend, nullptr, nullptr, nullptr};
    tDeviceControl& control = audio.GetDeviceControl();
};

}  // namespace

TEST_F(SpeechEnhTest, BeginsWithEverythingOn) {
    SetParams({.mask = 0x403, .AecOn = 1, .Mode = kFullDuplex, .GainControl = 1});
    const tSolvaneParams params = GetParams();
    EXPECT_EQ(params.AecOn, 1u);
    EXPECT_EQ(params.Mode, kFullDuplex);
    EXPECT_EQ(params.EchoPath, 128u);
    EXPECT_EQ(params.AutoMode, 1);
    EXPECT_EQ(params.AecFreq, ZEL_RATE_16000);
    EXPECT_EQ(params.NLP, 1);
    EXPECT_EQ(params.NoiseSupp, 1);
    EXPECT_EQ(params.CNG, 1);
    EXPECT_EQ(params.GainControl, 1);
    EXPECT_FALSE(control.IsRunning());
}

TEST_F(SpeechEnhTest, EverySettingIsKept) {
    SetParams({.mask = 0x6EE,
               .Mode = kHalfDuplexFd,
               .EchoPath = 256,
               .AutoMode = 0,
               .AecFreq = ZEL_RATE_8000});
    const tSolvaneParams params = GetParams();
    EXPECT_EQ(params.Mode, kHalfDuplexFd);
    EXPECT_EQ(params.EchoPath, 256u);
    EXPECT_EQ(params.AutoMode, 0);
    EXPECT_EQ(params.AecFreq, ZEL_RATE_8000);
    // Not named above and therefore passed as 0; one that was still on would raise the sum.
    EXPECT_EQ(params.NLP + params.NoiseSupp + params.CNG + params.GainControl, 0);

    // Neither 7 nor 200 is accepted, and the values from before stay.
    SetParams(
        {.mask = tSolvaneParams::kEchoPath | tSolvaneParams::kMode, .Mode = 7, .EchoPath = 200});
    EXPECT_EQ(GetParams().EchoPath, 256u);
    EXPECT_EQ(GetParams().Mode, kHalfDuplexFd);
}

TEST_F(SpeechEnhTest, EchoCancellationOffIsAHeadset) {
    // AecOn at 0 overrules the mode that is asked for. This call and the next differ only in
    // NoiseSupp, and that chooses between kHeadset and kHeadsetTransparent.
    SetParams({.mask = 0x3, .AecOn = 0, .Mode = kFullDuplex, .NoiseSupp = 1});
    EXPECT_EQ(GetParams().Mode, kHeadset);
    SetParams({.mask = 0x3, .AecOn = 0, .Mode = kFullDuplex});
    EXPECT_EQ(GetParams().Mode, kHeadsetTransparent);
    EXPECT_EQ(GetParams().AecOn, 0u);

    const uint8_t block[44] = {};
    audio.GetDuplexSettings().LoadCustomMode(std::span(block).first(10));
    EXPECT_EQ(GetParams().Mode, kFullDuplex);
    audio.GetDuplexSettings().ResetCustomMode();
}

TEST_F(SpeechEnhTest, ACallOpensTheDevicesAndItsEndClosesThem) {
    EXPECT_TRUE(audio.Start());
    EXPECT_TRUE(control.IsRunning());
    EXPECT_TRUE(control.IsMicrophoneOpen());
    EXPECT_TRUE(control.Stop());
    EXPECT_FALSE(control.IsRunning());
    EXPECT_FALSE(control.IsMicrophoneOpen());
}

// A channel keeps its reader as long as it exists, but only recorders go on after a call.
TEST_F(SpeechEnhTest, TheMicrophoneClosesWithTheLastReader) {
    tiExtendedIO& mixer = audio.GetExtendedIO();
    // Stays registered through the whole test, also after the calls, to show that a reader of this
    // kind keeps nothing open.
    mixer.RegisterInputChannel(kChannelInput, {});
    EXPECT_TRUE(audio.Start());
    tExtendedInput* const recorder = mixer.RegisterInputChannel(kRecorderInput, {});
    EXPECT_TRUE(control.Stop());
    EXPECT_TRUE(control.IsMicrophoneOpen());
    recorder->Release();
    // The release may return before the devices are closed, so this waits, while the state after
    // the last Stop is checked at once.
    EXPECT_TRUE(Eventually([&] { return !control.IsRunning(); }));
    EXPECT_FALSE(control.IsMicrophoneOpen());
    EXPECT_TRUE(audio.Start());
    EXPECT_TRUE(control.Stop());
    EXPECT_FALSE(control.IsRunning());
}

TEST_F(SpeechEnhTest, NoPlayerOpensTheMicrophoneOrKeepsIt) {
    std::atomic<bool> records{false};
    backend->SetMicrophone([&](std::span<int16_t>) { records = true; });
    // Clears the flag first, so that only sound asked for after this moment counts. A short time
    // serves where nothing is expected, since such a check has to wait until the end.
    const auto hears = [&](uint32_t ms = 5000) {
        records = false;
        return Eventually([&] { return records.load(); }, ms);
    };
    tiExtendedIO& mixer = audio.GetExtendedIO();
    EXPECT_TRUE(audio.Start(CaptureMode::None));
    EXPECT_TRUE(control.MicOpen());
    EXPECT_TRUE(hears());
    EXPECT_TRUE(control.Stop());

    tiExtendedOutput* const output = mixer.RegisterOutputChannel(kPlayerOutput, {}, player);
    EXPECT_TRUE(Eventually([&] { return loudest > 7000; }));
    EXPECT_FALSE(hears(100)) << "although a call had it unmuted before";
    EXPECT_TRUE(audio.Start());
    // From here the microphone has two users, and it stays open until both the call and the
    // recorder are gone.
    tExtendedInput* const recorder = mixer.RegisterInputChannel(kRecorderInput, {});
    EXPECT_TRUE(hears());
    EXPECT_TRUE(control.Stop());
    EXPECT_TRUE(hears()) << "while it is recorded";
    recorder->Release();
    EXPECT_TRUE(Eventually([&] { return !control.IsMicrophoneOpen(); }));
    EXPECT_FALSE(hears(100));
    EXPECT_TRUE(audio.Start());
    EXPECT_TRUE(hears());
    EXPECT_TRUE(control.Stop());
    EXPECT_FALSE(hears(100)) << "the call ends, the tone goes on";
    // `loudest` only grows, so without this the tone from before would satisfy the check.
    loudest = 0;
    EXPECT_TRUE(Eventually([&] { return loudest > 7000; }));
    output->DeleteOutput();
    // The callback refers to `records`, which ends with this test, while the backend belongs to
    // the fixture and lives longer.
    backend->SetMicrophone(nullptr);
}

TEST_F(SpeechEnhTest, APlayerOpensTheDevicesByItself) {
    tiExtendedOutput* const output =
        audio.GetExtendedIO().RegisterOutputChannel(kPlayerOutput, {}, player);
    EXPECT_TRUE(Eventually([&] { return loudest > 7000; }));
    EXPECT_TRUE(Eventually([&] { return audio.GetSpeakerLevel() > 7000; }));
    EXPECT_TRUE(audio.Start());  // a call joins
    output->DeleteOutput();
    control.MicClose();
    EXPECT_TRUE(Eventually([&] { return audio.GetSpeakerLevel() < 100; })) << "it is quiet now";
    // Deleting the last player must not end the call, so this waits the full 300 ms for nothing to
    // happen.
    EXPECT_FALSE(Eventually([&] { return !control.IsRunning(); }, 300));
    EXPECT_TRUE(control.Stop());
    EXPECT_FALSE(control.IsRunning());
}

TEST_F(SpeechEnhTest, APlayerNeedsNoMicrophoneButACallDoes) {
    const std::vector<AudioDevice> microphones = backend->Devices(Dir::Capture);
    backend->SetDevices(Dir::Capture, {});
    audio.GetExtendedIO().RegisterOutputChannel(kPlayerOutput, {}, player);
    EXPECT_TRUE(Eventually([&] { return loudest > 7000; }));
    // The call fails for want of a microphone, but it must not take down the speaker that the
    // player already uses.
    EXPECT_FALSE(audio.Start());
    EXPECT_EQ(audio.GetLastError(), -3);
    loudest = 0;
    EXPECT_TRUE(Eventually([&] { return loudest > 7000; })) << "the player goes on";
    backend->SetDevices(Dir::Capture, microphones);
    EXPECT_TRUE(audio.Start());
    EXPECT_TRUE(control.IsMicrophoneOpen());
    EXPECT_TRUE(control.Stop());
    EXPECT_TRUE(audio.Start(CaptureMode::None));
    EXPECT_FALSE(control.IsMicrophoneOpen()) << "muted from the first sample on";
}

TEST_F(SpeechEnhTest, WithoutAMicrophoneOnlyTheRightStartWorks) {
    backend->FailOpening(Dir::Capture, true);
    EXPECT_FALSE(audio.Start());
    EXPECT_EQ(audio.GetLastError(), -3);
    EXPECT_FALSE(control.IsRunning());
    EXPECT_TRUE(audio.Start(CaptureMode::None));
    EXPECT_FALSE(control.IsMicrophoneOpen());
    // MicOpen reports the failure and leaves the call running, so it can be tried again once the
    // device opens.
    EXPECT_FALSE(control.MicOpen());
    backend->FailOpening(Dir::Capture, false);
    EXPECT_TRUE(control.MicOpen());
    EXPECT_TRUE(control.IsMicrophoneOpen());
    control.MicClose();
    EXPECT_FALSE(control.IsMicrophoneOpen());
    EXPECT_TRUE(control.IsRunning());
}

TEST_F(SpeechEnhTest, ADeviceThatCantBeOpenedIsRefusedAndTheOldOneComesBack) {
    backend->SetDevices(Dir::Render, {{"one", "One", ""}, {"two", "Two", ""}});
    EXPECT_TRUE(audio.SelectDevice(Dir::Render, "One"));
    EXPECT_TRUE(audio.Start());
    EXPECT_TRUE(audio.SelectDevice(Dir::Render, "Two"));
    EXPECT_EQ(audio.GetDevices().GetOutputDeviceName(), "Two");
    EXPECT_TRUE(control.IsRunning());

    backend->FailOpening(Dir::Render, true);
    EXPECT_FALSE(audio.SelectDevice(Dir::Render, "One"));
    // The choice falls back to Two, but that cannot be opened either while opening fails, so the
    // status shows an error.
    EXPECT_EQ(audio.GetDevices().GetOutputDeviceName(), "Two");
    EXPECT_NE(control.GetStatus(), 0);
    // The call goes on as soon as there is a device again.
    backend->FailOpening(Dir::Render, false);
    EXPECT_TRUE(audio.SelectDevice(Dir::Render, "One"));
    EXPECT_EQ(control.GetStatus(), 0);

    control.MicClose();
    EXPECT_TRUE(control.MicOpen());
    backend->FailOpening(Dir::Capture, true);
    EXPECT_FALSE(audio.SelectDevice(Dir::Capture, "Virtual Microphone"));
    EXPECT_EQ(control.GetStatus(), 0) << "the speaker goes on";
}

TEST_F(SpeechEnhTest, OnlyATelephoneThatNeedsItForcesAMode) {
    const AudioDevice webcam{"webcam", "Webcam", "\\\\?\\usb#vid_046d&pid_0a44#webcam"};
    const AudioDevice phone{"phone", "Phone", "\\\\?\\usb#vid_04b4&pid_0306#phone"};
    backend->SetDevices(Dir::Capture, {{"mic", "Mic", ""}, webcam, phone});
    backend->SetDevices(Dir::Render, {{"speaker", "Speaker", ""}, phone});
    EXPECT_TRUE(audio.SelectDevice(Dir::Capture, "Webcam"));
    EXPECT_EQ(GetParams().Mode, kFullDuplex) << "both ends are heard while both speak";

    EXPECT_TRUE(audio.SelectDevice(Dir::Capture, "Phone"));
    EXPECT_TRUE(audio.SelectDevice(Dir::Render, "Phone"));
    EXPECT_EQ(GetParams().Mode, kCustomDevice);
    EXPECT_EQ(GetParams().AutoMode, 0);
    // The speaker is still the phone here, so giving up one of the two is enough to bring back the
    // mode and AutoMode from before.
    EXPECT_TRUE(audio.SelectDevice(Dir::Capture, "Mic"));
    EXPECT_EQ(GetParams().Mode, kFullDuplex);
    EXPECT_EQ(GetParams().AutoMode, 1);
}

TEST(SpeechEnhDevices, ACallBeginsWithTheUsersVolumes) {
    // About 30, 80 and 100 percent of 65535. Each round has a fresh backend and engine, because
    // the volume must be there before the engine is made.
    for (const uint16_t volume : {19660, 52428, 65535}) {
        const auto backend = std::make_shared<VirtualAudio>();
        const std::string microphone = backend->DefaultId(Dir::Capture);
        ASSERT_TRUE(backend->SetVolume({microphone}, volume));
        tSpeechEnh audio(backend, nullptr, nullptr, nullptr);
        tDeviceControl& control = audio.GetDeviceControl();
        audio.GetDuplexSettings().Set({.mask = tSolvaneParams::kGainControl, .GainControl = 1});
        uint16_t level = 0;
        bool mute = false;
        EXPECT_TRUE(backend->GetVolume({microphone}, level, mute));
        EXPECT_EQ(level, volume);
        EXPECT_TRUE(audio.Start());
        EXPECT_EQ(control.GetMicGain(), volume);
    }
}

TEST_F(SpeechEnhTest, GainControlHoldsTheMicrophoneUp) {
    EXPECT_TRUE(audio.Start());
    control.SetMicGain(1000);
    // 1000 is lifted to 6553, about a tenth of 65535, for as long as gain control runs.
    EXPECT_EQ(control.GetMicGain(), 6553);
    audio.GetDuplexSettings().RunGainControl(false);
    control.SetMicGain(1000);
    EXPECT_EQ(control.GetMicGain(), 1000);
}

// For the thread sanitizer, and for owners that delete what is ending by itself.
TEST_F(SpeechEnhTest, EndpointsComeAndGoWhileTheCallRuns) {
    EXPECT_TRUE(audio.Start());
    tiExtendedIO& mixer = audio.GetExtendedIO();
    tExtendedInput* const input = mixer.RegisterInputChannel(kChannelInput, {});
    size_t heard = 0;
    // WaitAny gives 1 for the stop event, the first in the list; a read event and 20 ms without
    // any both lead to a Read.
    tFunctionThread reader("reader", LockRank::Channel, [&](Event& stop) {
        std::array<int16_t, 960> samples;
        while (WaitAny({&stop, &input->GetReadEvent()}, 20) != 1) heard += input->Read(samples);
    });
    reader.Start();
    // Nobody sets it, so each Wait on it is a plain pause of 0, 5 or 10 ms, and the deletes fall
    // into different moments of playing.
    Event never(Event::Reset::Manual);
    for (uint32_t i = 0; i < 60; ++i) {
        // Lives for one round only, so the output has to let go of it before DeleteOutput returns,
        // whether the tone has ended by itself or not.
        ToneReader shortOne(500, 8000, ZEL_RATE_16000, 16 * i);
        tiExtendedOutput* const output =
            mixer.RegisterOutputChannel(kPlayerOutput + i % 4, {}, shortOne);
        never.Wait(i % 3 * 5);
        output->SetParams({.mask = tExtendedIOChannelParams::kGain, .gain = 0.5f});
        mixer.SetParams(
            {.mask = tExtendedIOParams::kLoopback, .loopback = static_cast<uint8_t>(i % 2)});
        output->DeleteOutput();
        EXPECT_LE(shortOne.deleted, 1);
    }
    // Comes first, since the thread uses `input`, and `heard` is a plain number that may be read
    // only once the thread is done.
    reader.Stop();
    input->Release();
    EXPECT_GT(heard, 1000u);
}

// Through the device layer's own watchers, which wait until a burst of changes is over.
TEST(SpeechEnhDevices, ACallGoesOnWhenADeviceComesBack) {
    tLog log("unused.log");
    tOwedCalls events(LockRank::Events, "events");
    tNotificationControl notifications(log, events);
    tMessageHub messages(&log);
    notifications.Start();
    messages.Start();
    {
        const auto backend = std::make_shared<VirtualAudio>();
        const std::vector<AudioDevice> speakers = backend->Devices(Dir::Render);
        // Made in an inner block, so that it is gone before the notifications and messages it
        // points to. One object serves it both as the source of events and as the timers.
        tSpeechEnh audio(backend, &notifications, &notifications, &messages);
        tDeviceControl& control = audio.GetDeviceControl();
        ASSERT_TRUE(audio.Start());
        backend->SetDevices(Dir::Render, {});
        EXPECT_TRUE(Eventually([&] { return control.GetStatus() != 0; }));
        EXPECT_TRUE(control.IsMicrophoneOpen());
        control.MicClose();  // the user mutes it meanwhile
        backend->SetDevices(Dir::Render, speakers);
        EXPECT_TRUE(Eventually([&] { return control.GetStatus() == 0; }));
        EXPECT_FALSE(control.IsMicrophoneOpen());
        EXPECT_TRUE(control.MicOpen());
        EXPECT_TRUE(control.IsMicrophoneOpen());
        EXPECT_TRUE(control.Stop());
        EXPECT_FALSE(control.IsRunning());
        // Stopped while the engine still exists, so that neither can call into one that is gone.
        messages.Stop();
        notifications.Stop();
    }
}

// Timers whose last moment comes when the test says so.
struct LateTimers final : tiTimers {
    // Holds one handler at most: a further AddTimer replaces it, and the times that are asked for
    // are ignored.
    std::atomic<tiTimerHandler*> pending{nullptr};
    int fired = 0;
    uint32_t AddTimer(tiTimerHandler& handler, uint32_t, uint32_t) override {
        pending = &handler;
        return 1;
    }
    bool KillTimer(uint32_t) override { return false; }
    bool DropTimer(uint32_t) override { return false; }
    // Fires what is pending instead of dropping it, like a timer that goes off just as its owner
    // takes it back.
    uint32_t KillTimersOf(tiTimerHandler&) override { return Fire(); }
    uint32_t Fire() {
        // The exchange takes the handler out before it is called, so one AddTimer leads to one
        // OnTimer at most, even when two threads fire at once.
        if (tiTimerHandler* const handler = pending.exchange(nullptr)) {
            handler->OnTimer(1);
            ++fired;
        }
        return 0;
    }
};

TEST(SpeechEnhDevices, ACallThatLosesItsMicrophoneStillHearsTheOthers) {
    LateTimers timers;
    tMessageHub messages(nullptr);
    messages.Start();
    const auto backend = std::make_shared<VirtualAudio>();
    const std::vector<AudioDevice> microphones = backend->Devices(Dir::Capture);
    tSpeechEnh audio(backend, nullptr, &timers, &messages);
    tDeviceControl& control = audio.GetDeviceControl();
    std::atomic<bool> plays, records;
    backend->SetSpeaker([&](std::span<const int16_t>) { plays = true; });
    backend->SetMicrophone([&](std::span<int16_t>) { records = true; });
    ASSERT_TRUE(audio.Start());
    for (const auto& devices : {std::vector<AudioDevice>(), microphones}) {
        backend->SetDevices(Dir::Capture, devices);
        // Fire does nothing while no timer is pending, so the engine must have set one first.
        ASSERT_TRUE(Eventually([&] { return timers.pending != nullptr; }));
        timers.Fire();
        plays = records = false;
        EXPECT_TRUE(Eventually([&] { return plays && records == !devices.empty(); }));
        EXPECT_TRUE(control.IsMicrophoneOpen()) << "nobody has muted it";
    }
    // The flags were declared after `audio` and go before it, so the callbacks that use them have
    // to be taken out first.
    backend->SetSpeaker(nullptr);
    backend->SetMicrophone(nullptr);
}

TEST(SpeechEnhDevices, APlayerWaitsForASpeaker) {
    LateTimers timers;
    tMessageHub messages(nullptr);
    messages.Start();
    const auto backend = std::make_shared<VirtualAudio>();
    const std::vector<AudioDevice> speakers = backend->Devices(Dir::Render);
    backend->SetDevices(Dir::Render, {});
    ToneReader player{500, 8000};
    tSpeechEnh audio(backend, nullptr, &timers, &messages);
    audio.GetExtendedIO().RegisterOutputChannel(kPlayerOutput, {}, player);
    ASSERT_TRUE(Eventually([&] { return audio.GetDeviceControl().GetStatus() != 0; }));
    EXPECT_TRUE(audio.GetDeviceControl().SwitchDevice(Dir::Capture, "")) << "it isn't needed";
    backend->SetDevices(Dir::Render, speakers);
    ASSERT_TRUE(Eventually([&] { return timers.pending != nullptr; }));
    timers.Fire();
    EXPECT_TRUE(Eventually([&] { return audio.GetSpeakerLevel() > 7000; }));
}

TEST(SpeechEnhDevices, OnlyAChangeOfItsOwnDevicesDisturbsACall) {
    LateTimers timers;
    tMessageHub messages(nullptr);
    messages.Start();
    const auto backend = std::make_shared<VirtualAudio>();
    const AudioDevice speaker = backend->Devices(Dir::Render).front();
    tSpeechEnh audio(backend, nullptr, &timers, &messages);
    tDeviceControl& control = audio.GetDeviceControl();
    // Makes the change, waits until the engine has set its timer and fires it, so that the status
    // can be checked right after the return.
    const auto change = [&](const auto& what) {
        what();
        EXPECT_TRUE(Eventually([&] { return timers.pending != nullptr; }));
        timers.Fire();
    };
    const auto plugInMonitor = [&] {
        backend->SetDevices(Dir::Render, {speaker, {"monitor", "Monitor", ""}});
    };
    ASSERT_TRUE(audio.Start());
    backend->FailOpening(Dir::Render, true);  // whoever opens a device anew is found out
    change(plugInMonitor);
    EXPECT_EQ(control.GetStatus(), 0);
    control.MicClose();
    change([&] { backend->SetDevices(Dir::Render, {speaker}); });
    EXPECT_EQ(control.GetStatus(), 0) << "muted";
    // Both steps fall before the timer, and the same speaker is back by then. The engine still
    // opens it anew, which fails and shows in the status.
    change([&] {
        backend->SetDevices(Dir::Render, {});
        plugInMonitor();
    });
    EXPECT_NE(control.GetStatus(), 0) << "away for a moment";
    backend->FailOpening(Dir::Render, false);
    // Opening works for this one change, so the call can move to the monitor. The change back has
    // to fail, and so proves that the new default device was opened.
    change([&] { backend->SetDefault(Dir::Render, "monitor"); });
    EXPECT_EQ(control.GetStatus(), 0);
    backend->FailOpening(Dir::Render, true);
    change([&] { backend->SetDefault(Dir::Render, speaker.id); });
    EXPECT_NE(control.GetStatus(), 0) << "it follows the system's default device";
}

// What two devices have in common says nothing about either, and each has a volume of its own.
TEST(SpeechEnhDevices, AnotherDeviceEndsTheAssistants) {
    const AudioDevice headset{"h", "Headset", ""}, desk{"d", "Desk", ""};
    // Three ways to lose the headset in the middle of a run. With the one that is left out for the
    // search, five combinations are tried.
    const std::pair<const char*, void (*)(VirtualAudio&, tSpeechEnh&)> changes[] = {
        {"pulled",
         [](VirtualAudio& b, tSpeechEnh&) { b.SetDevices(Dir::Capture, {{"d", "Desk", ""}}); }},
        {"default", [](VirtualAudio& b, tSpeechEnh&) { b.SetDefault(Dir::Capture, "d"); }},
        {"chosen",
         [](VirtualAudio&, tSpeechEnh& audio) { audio.SelectDevice(Dir::Capture, "Desk"); }}};
    for (const auto& [name, change] : changes) {
        for (const bool wizard : {true, false}) {
            if (!wizard && std::string(name) == "default") continue;  // it hears them one by one
            SCOPED_TRACE(testing::Message() << name << (wizard ? " wizard" : " search"));
            LateTimers timers;
            tMessageHub messages(nullptr);
            messages.Start();
            const auto backend = std::make_shared<VirtualAudio>();
            backend->SetDevices(Dir::Capture, {headset, desk});
            backend->SetVolume({"h"}, 26000);
            backend->SetVolume({"d"}, 40000);
            const auto volume = [&](const char* id) {
                uint16_t level = 0;
                bool mute;
                return backend->GetVolume({id}, level, mute) ? int(level) : -1;
            };
            tSpeechEnh audio(backend, nullptr, &timers, &messages);
            audio.GetDuplexSettings().LoadCustomMode(kQuietSpeaker);
            const int before = volume("h");
            std::atomic<int> finished{-1};
            const tAssistantListener listener{{}, [&](uint32_t status) { finished = int(status); }};
            ASSERT_TRUE(wizard ? audio.GetAudioWizard().StartWizard(listener)
                               : audio.GetMicAutoDetect().Start(listener));
            // Only once the assistant has turned the headset's volume is there something to put
            // back.
            EXPECT_TRUE(Eventually([&] { return volume("h") != before; }));
            change(*backend, audio);
            EXPECT_TRUE(Eventually([&] {
                // The timer may be set only after some time, and more than once, so each try fires
                // again.
                timers.Fire();
                return finished == 0;
            })) << finished;
            EXPECT_EQ(audio.GetMicAutoDetect().GetResultDeviceName(), nullptr);
            EXPECT_TRUE(Eventually([&] {
                timers.Fire();
                audio.GetDeviceControl().SetSpeakerGain(65535);
                return audio.GetDeviceControl().GetSpeakerGain() == 65535;
            })) << "it was tuned for the other one";
            // The desk keeps its own volume: neither the assistant's level nor the headset's old
            // one may end up on it.
            EXPECT_EQ(volume("d"), 40000);
            // The volume of a pulled device cannot be checked, but otherwise the headset must have
            // back what it had before.
            if (std::string(name) != "pulled") {
                EXPECT_EQ(volume("h"), before);
            }
        }
    }
}

TEST(SpeechEnhDevices, AChangeWhileTheEngineEndsFindsItWhole) {
    LateTimers timers;
    tMessageHub messages(nullptr);
    messages.Start();
    const auto backend = std::make_shared<VirtualAudio>();
    {
        tSpeechEnh audio(backend, nullptr, &timers, &messages);
        ASSERT_TRUE(audio.Start());
        backend->SetDevices(Dir::Render, {{"new", "New", ""}});
        // The block ends with the timer still pending, and LateTimers fires it when the engine
        // takes its timers back, in the middle of its own end.
        ASSERT_TRUE(Eventually([&] { return timers.pending != nullptr; }));
    }
    // Shows that the timer did run during that end, and only once; nothing else in this test fires
    // it.
    EXPECT_EQ(timers.fired, 1);
}

TEST_F(SpeechEnhTest, WhoMutesAClosedMicrophoneSendsNothingWhenItOpens) {
    backend->SetMicrophone([](std::span<int16_t> sound) { std::ranges::fill(sound, 10000); });
    struct Heard {
        std::atomic<int> blocks{0}, loudest{0};
    } heard;
    const auto hear = [](const tAudioHookBlock* block) {
        Heard& all = *static_cast<Heard*>(block->context);
        const std::span samples(static_cast<const int16_t*>(block->samples), block->count);
        all.loudest = std::max<int>(all.loudest, std::ranges::max(samples));
        ++all.blocks;
    };
    EXPECT_TRUE(audio.Start());
    audio.GetAudioDataHook(ZEL_HOOK_CAPTURED)->AddSink(hear, &heard, 0);
    // Proves first that the hook hears the microphone, so that the silence further down means
    // something.
    EXPECT_TRUE(Eventually([&] { return heard.loudest > 0; }));
    control.MicClose();
    audio.GetExtendedIO().SetParams({.mask = tExtendedIOParams::kMicMute, .micMute = 1});
    // Reset after the mute, so that what was heard before does not count.
    heard.blocks = heard.loudest = 0;
    EXPECT_TRUE(control.MicOpen());
    // Waits for two blocks at least, since silence without a block would prove nothing.
    EXPECT_TRUE(Eventually([&] { return heard.blocks > 1; }));
    EXPECT_EQ(heard.loudest, 0);
    // The sink holds a pointer to `heard`, so the call has to end before this function does.
    control.Stop();
}

TEST_F(SpeechEnhTest, HooksOneToFive) {
    for (uint32_t id = 1; id <= 5; ++id) EXPECT_EQ(audio.GetAudioDataHook(id)->GetId(), id);
    EXPECT_EQ(audio.GetAudioDataHook(0), nullptr);
    EXPECT_EQ(audio.GetAudioDataHook(6), nullptr);
    EXPECT_EQ(audio.GetLastError(), -2);
}
