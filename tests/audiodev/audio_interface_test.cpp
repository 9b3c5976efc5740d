/*
 * Runs AudioInterface against virtual devices and checks the sound it moves, the errors it reports
 * and how it follows devices, volumes and mutes that change under it. Run calls Pump after each
 * step of the simulated clock; the engine numbers each block it renders, so a gap or a wrong
 * pairing shows in the numbers. Changes of devices and volumes arrive through a message hub in
 * real time, so those tests wait with Soon. Timers run out only when a test says so, and events
 * are kept as records of code, kind and value.
 */
#include "audiodev/audio_interface.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <thread>

#include "platform/audio/virtual_audio.h"
#include "support/allocation_counter.h"

namespace {

constexpr tAudioDeviceParams kParams{1, 48000, 48000, 960, 960, 320, 100, 100};

// Numbers what it plays, in the sound and in the reference.
struct Engine : tiAudioInterfaceSink {
    // One sample stands for the whole block, since the engine fills each with a single number.
    int32_t OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) override {
        captured.push_back(samples[0]);
        references.push_back(reference[0]);
        return 0;
    }
    int32_t OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) override {
        // Counts before filling, so the first block is 1 and zero remains silence. The number must
        // fit 16 bits, which at one block for each 10 ms lasts for 327 seconds.
        ++rendered;
        std::ranges::fill(samples, int16_t(rendered));
        std::ranges::fill(reference, int16_t(rendered));
        return 0;
    }
    void OnDefaultDeviceChange() override { ++defaultChanges; }
    void OnDeviceListChange() override { ++listChanges; }

    std::vector<int> captured, references;
    int rendered = 0;
    std::atomic<int> defaultChanges{0}, listChanges{0};
};

struct Events : tiNotificationPost {
    bool PostEvent(uint32_t) override { return false; }
    bool PostChannelEvent(uint32_t, uint32_t, uint32_t) override { return false; }
    bool PostRecord(const tNotification& record) override {
        // A post may come from another thread while a test counts.
        const std::lock_guard guard(lock);
        uint32_t kind = 0, value = 0;
        // The size tells which record this is; the cast would read past the end of a shorter one.
        // Other records keep kind and value at zero, and Count finds them by {code, 0, 0}.
        if (record.size == sizeof(tAudioDeviceEvent)) {
            const auto& event = reinterpret_cast<const tAudioDeviceEvent&>(record);
            kind = event.kind;
            value = event.value;
        }
        records.push_back({record.code, kind, value});
        return true;
    }
    int Count(std::array<uint32_t, 3> record) {
        const std::lock_guard guard(lock);
        return int(std::ranges::count(records, record));
    }
    std::mutex lock;
    std::vector<std::array<uint32_t, 3>> records;  // code, kind, value
};

// Timers that a test lets run out.
struct Timers : tiTimers {
    // Only remembers the handler and the first delay. Ids count up from 1 and are not reused, so
    // `last` also tells how many timers were ever started.
    uint32_t AddTimer(tiTimerHandler& handler, uint32_t, uint32_t firstMs) override {
        const std::lock_guard guard(lock);
        pending[++last] = {&handler, firstMs};
        return last;
    }
    bool KillTimer(uint32_t id) override { return DropTimer(id); }
    bool DropTimer(uint32_t id) override {
        const std::lock_guard guard(lock);
        return pending.erase(id) > 0;
    }
    // Clears the timers of every handler, which is enough while a single AudioInterface uses them.
    uint32_t KillTimersOf(tiTimerHandler&) override {
        const std::lock_guard guard(lock);
        pending.clear();
        return 0;
    }
    std::vector<uint32_t> Delays() {
        const std::lock_guard guard(lock);
        std::vector<uint32_t> delays;
        for (const auto& [id, timer] : pending) delays.push_back(timer.second);
        return delays;
    }
    void RunOut() {
        std::unique_lock guard(lock);
        // Takes the timers out and lets go of the lock before the calls: a handler that adds or
        // drops a timer takes the same lock, and a timer it adds waits for the next RunOut.
        const auto due = std::exchange(pending, {});
        guard.unlock();
        for (const auto& [id, timer] : due) timer.first->OnTimer(id);
    }
    std::mutex lock;
    std::map<uint32_t, std::pair<tiTimerHandler*, uint32_t>> pending;
    std::atomic<uint32_t> last{0};
};

// Waits for up to 500 pauses of at least 4 ms of real time, since ManualClock doesn't move other
// threads. The condition is asked once more after the loop, so it must stay true and not only
// flash by.
template <class Condition>
bool Soon(Condition condition) {
    for (int i = 0; i < 500 && !condition(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(4));
    return condition();
}

struct Devices : testing::Test {
    // Returns the last code other than 0 that Pump gave, or 0 if there was none; a later success
    // doesn't hide an earlier error.
    int32_t Run(AudioInterface& devices, uint32_t ms) {
        int32_t result = 0;
        for (uint32_t i = 0; i < ms; i += 2) {
            clock.Advance(2);
            if (const int32_t code = devices.Pump()) result = code;
        }
        return result;
    }

    ManualClock clock;
    VirtualAudio audio{{}, clock};
    Engine engine;
    Events events;
    Timers timers;
};

TEST_F(Devices, PairEachRecordedBlockWithWhatWasHeardMeanwhile) {
    // The microphone hears the speaker at once: block and reference are the same sound.
    VirtualAudioSettings settings;
    settings.echoGain = 1;
    VirtualAudio room(settings, clock);
    AudioInterface devices(room, engine, {}, clock);
    ASSERT_EQ(devices.Open(kParams, CaptureMode::Required), 0);
    ASSERT_EQ(devices.Start(), 0);
    Run(devices, 100);
    EXPECT_EQ(Run(devices, 60'000), 0);
    // 60.1 seconds make 6010 blocks of 10 ms.
    ASSERT_NEAR(engine.captured.size(), 6010, 3);
    for (size_t i = 50; i < engine.captured.size(); ++i) {
        ASSERT_EQ(engine.captured[i], engine.captured[i - 1] + 1) << "a gap at " << i;
        // The shift may not change over the minute: a block lost or doubled on one side alone
        // would move it.
        ASSERT_EQ(engine.references[i] - engine.captured[i],
                  engine.references[50] - engine.captured[50]);
    }
    // The reference may lead by 0 to 2 blocks, at most 20 ms.
    EXPECT_NEAR(engine.references[50] - engine.captured[50], 1, 1);
}

TEST_F(Devices, GoOnPlayingWhenTheMicrophoneComesAndGoes) {
    VirtualAudioSettings settings;
    settings.echoGain = 1;
    VirtualAudio room(settings, clock);
    std::vector<int16_t> played;
    room.SetSpeaker([&](std::span<const int16_t> samples) {
        played.insert(played.end(), samples.begin(), samples.end());
    });
    AudioInterface devices(room, engine, {}, clock);
    ASSERT_EQ(devices.Open(kParams, CaptureMode::Required), 0);
    ASSERT_EQ(devices.Start(), 0);
    for (int i = 0; i < 100; ++i) {  // wherever in its ring of buffers the speaker is
        Run(devices, 200);
        devices.CloseMicrophone();
        Run(devices, 200);
        ASSERT_TRUE(devices.OpenMicrophone());
        engine.captured.clear();
        engine.references.clear();
        Run(devices, 210);
        // The reference comes first, but not by much.
        EXPECT_NEAR(engine.references.back() - engine.captured.back(), 1, 1);
    }
    const auto first = std::ranges::find(played, 1);
    // Begins at block 1, after the silence of the start. A lost block would jump by 2; silence in
    // between would fall to 0 and fail the second check.
    for (auto sample = first + 1; sample < played.end(); ++sample) {
        ASSERT_LE(*sample - sample[-1], 1) << "a gap";
        ASSERT_GE(*sample, sample[-1]);
    }
}

TEST_F(Devices, RunWithoutTheHeap) {
    AudioInterface devices(audio, engine, {}, clock);
    devices.Open(kParams, CaptureMode::Required);
    devices.Start();
    // The engine's own lists would otherwise grow during the run and be counted as well; ten
    // seconds need about 1000 entries.
    engine.captured.reserve(10'000);
    engine.references.reserve(10'000);
    // The first Pump lies before the counter, so what it may still allocate isn't counted.
    Run(devices, 2);
    const AllocationCounter counter;
    Run(devices, 10'000);
    EXPECT_EQ(counter.Count(), 0u);
}

TEST_F(Devices, PlayWithoutAMicrophoneOnlyWhenThatIsAllowed) {
    audio.SetDevices(Dir::Capture, {});
    AudioInterface devices(audio, engine, {}, clock);
    EXPECT_EQ(devices.Open(kParams, CaptureMode::Required), kDeviceFailed);
    EXPECT_EQ(devices.Open(kParams, CaptureMode::Optional), 0);
    EXPECT_EQ(devices.Start(), 0);
    // Expected here and again after CloseMicrophone: the speaker runs without a microphone.
    EXPECT_EQ(devices.GetDeviceState(), 1);
    Run(devices, 200);
    EXPECT_GT(engine.rendered, 15);
    EXPECT_TRUE(engine.captured.empty());

    audio.SetDevices(Dir::Capture, {{"mic", "Mic", "", kFormMicrophone, 48000}});
    EXPECT_TRUE(devices.OpenMicrophone());
    Run(devices, 200);
    EXPECT_FALSE(engine.captured.empty());
    devices.CloseMicrophone();
    EXPECT_EQ(devices.GetDeviceState(), 1);
    devices.Close();
    EXPECT_FALSE(devices.IsDeviceOpen());
}

TEST_F(Devices, ReportASideThatKeepsFailingOnceAndGoOn) {
    for (const auto& [direction, code] : {std::pair{Dir::Capture, 11u}, {Dir::Render, 12u}}) {
        AudioInterface devices(audio, engine, {.events = &events}, clock);
        devices.Open(kParams, CaptureMode::Required);
        devices.Start();
        Run(devices, 1000);
        audio.FailStreams(direction, true);
        EXPECT_EQ(Run(devices, 40), 0);
        // 40 ms of failure must stay quiet, and two seconds more must bring a single event, not
        // one for each attempt. Pump returns 0 throughout.
        EXPECT_EQ(events.Count({code, 0, 0}), 0);
        EXPECT_EQ(Run(devices, 2000), 0);
        EXPECT_EQ(events.Count({code, 0, 0}), 1);

        audio.FailStreams(direction, false);
        const size_t before = engine.captured.size() + size_t(engine.rendered);
        Run(devices, 1000);
        // A second gives about 100 captured and 100 rendered blocks, so more than 190 shows that
        // both sides run.
        EXPECT_GT(engine.captured.size() + size_t(engine.rendered), before + 190) << "it came back";
    }
}

TEST_F(Devices, SwitchWhileTheyRun) {
    audio.SetDevices(Dir::Render, {{"a", "A", "", 0, 48000}, {"b", "B", "", 0, 48000}});
    AudioInterface devices(audio, engine, {}, clock);
    devices.Open(kParams, CaptureMode::Required);
    devices.Start();
    Run(devices, 100);
    EXPECT_EQ(devices.SetOutputDeviceName("B"), 0);
    EXPECT_TRUE(devices.IsRenderOpen());
    EXPECT_EQ(devices.Start(), 0);
    const int before = engine.rendered;
    Run(devices, 1000);
    EXPECT_NEAR(engine.rendered - before, 105, 6) << "a second and the lead";
    EXPECT_EQ(devices.SetOutputDeviceName(std::string(300, 'x').c_str()), kDeviceBadParameter);
    EXPECT_EQ(devices.GetOutputDeviceName(), "B");
    audio.SetDevices(Dir::Capture, {});
    EXPECT_EQ(devices.SetInputDeviceName("A"), kDeviceNoMicrophone);
}

TEST_F(Devices, PlayOnAUsbHeadsetAsSoonAsOnAnyOther) {
    const auto countRendered = [&](const char* path) {
        audio.SetDevices(Dir::Render, {{"a", "A", path, 0, 48000}});
        AudioInterface devices(audio, engine, {}, clock);
        devices.Open(kParams, CaptureMode::Required);
        devices.Start();
        // The engine is shared by the three runs and counts on, hence the difference.
        const int before = engine.rendered;
        Run(devices, 1000);
        return engine.rendered - before;
    };
    const int usual = countRendered("");
    EXPECT_EQ(countRendered("\\\\?\\usb#vid_046d&pid_0a44#a"), usual);
    // More than two extra blocks in the same second mean a lead longer by over 20 ms.
    EXPECT_GT(countRendered("\\\\?\\bluetooth#a"), usual + 2) << "its radio wants bursts";
}

TEST_F(Devices, CollectChangesOfTheListsIntoOneCheck) {
    tMessageHub hub(nullptr);
    hub.Start();
    AudioInterface devices(audio, engine, {nullptr, &events, &timers, &hub}, clock);
    audio.SetDevices(Dir::Render, {{"a", "A", "", 0, 48000}, {"b", "B", "", 0, 48000}});
    audio.SetDevices(Dir::Capture, {});
    audio.SetDefault(Dir::Render, "b");
    // Three changes start three timers, but only one is left pending: each change replaces the
    // timer of the one before.
    EXPECT_TRUE(Soon([&] { return timers.last == 3; }));
    EXPECT_TRUE(Soon([&] { return timers.Delays() == std::vector<uint32_t>{500}; }));
    EXPECT_EQ(engine.listChanges, 0);
    timers.RunOut();
    EXPECT_EQ(engine.listChanges, 1);
    EXPECT_EQ(engine.defaultChanges, 1);
    EXPECT_EQ(events.Count({1, 0, 0}), 1);
    EXPECT_EQ(events.Count({2, 0, 0}), 1);

    audio.SetDefault(Dir::Render, "a");
    EXPECT_TRUE(Soon([&] { return timers.last == 4; }));
    timers.Delays();
    // Asking returns the new name at once and swaps the pending 500 ms timer for one of 100 ms.
    // Asking again adds no second event: the total goes from 1 to 2.
    EXPECT_EQ(devices.CheckDefaultOutputDevice(), "A");
    EXPECT_EQ(timers.Delays(), std::vector<uint32_t>{100}) << "asked for: told sooner";
    EXPECT_EQ(devices.CheckDefaultOutputDevice(), "A");
    timers.RunOut();
    EXPECT_EQ(events.Count({2, 0, 0}), 2);
}

TEST_F(Devices, AreOpenedAnewAfterOneWasAwayForAMoment) {
    tMessageHub hub(nullptr);
    hub.Start();
    const AudioInterface devices(audio, engine, {nullptr, &events, &timers, &hub}, clock);
    const std::vector<AudioDevice> speakers = audio.Devices(Dir::Render);
    audio.SetDevices(Dir::Render, {});
    audio.SetDevices(Dir::Render, speakers);
    EXPECT_TRUE(Soon([&] { return timers.last == 2; }));
    // The list is the same again when the timer runs out, so comparing lists wouldn't notice; the
    // change must be reported all the same. The default is what it was, so nothing is told of it.
    timers.RunOut();
    EXPECT_EQ(engine.listChanges, 1);
    EXPECT_EQ(engine.defaultChanges, 0);
}

TEST_F(Devices, FollowTheGainsBothWays) {
    tMessageHub hub(nullptr);
    hub.Start();
    AudioInterface devices(audio, engine, {nullptr, &events, &timers, &hub}, clock);
    uint16_t volume = 0;
    bool mute = false;
    devices.SetSpeakerGain(30000);
    EXPECT_TRUE(audio.GetVolume({}, volume, mute));
    EXPECT_EQ(volume, 30000) << "at once while nothing runs";

    devices.Open(kParams, CaptureMode::Required);
    devices.Start();
    // From here on, GetSpeakerGain knows the new gain at once, but the device may get it a little
    // later, hence the waiting.
    devices.SetSpeakerGain(20000);
    devices.SetSpeakerMute(true);
    EXPECT_EQ(devices.GetSpeakerGain(), 20000);
    EXPECT_TRUE(Soon([&] { return audio.GetVolume({}, volume, mute) && volume == 20000 && mute; }));
    EXPECT_TRUE(Soon([&] { return events.Count({10, kSpeakerVolumeValue, 20000}) == 1; }));
    EXPECT_TRUE(Soon([&] { return events.Count({10, kSpeakerMuteValue, 1}) == 1; }));

    const VolumeTarget microphone{audio.DefaultId(Dir::Capture)};
    audio.SetVolume(microphone, 12345);  // the user does
    EXPECT_TRUE(Soon([&] { return devices.GetMicGain() == 12345; }));
    EXPECT_TRUE(Soon([&] { return events.Count({10, kMicVolumeValue, 12345}) > 0; }));
    devices.Close();
    // Close must leave the user's setting alone and not put an older volume back.
    EXPECT_TRUE(audio.GetVolume(microphone, volume, mute));
    EXPECT_EQ(volume, 12345);
}

// The virtual devices, as if they were real ones: two processes must not share them, and the first
// stream of a program gets the mute that the server remembers of its last run.
struct RealDevices : AudioBackend {
    explicit RealDevices(VirtualAudio& devices) : audio(devices) {}
    std::vector<AudioDevice> Devices(Dir direction) override { return audio.Devices(direction); }
    std::string DefaultId(Dir direction) override { return audio.DefaultId(direction); }
    std::unique_ptr<PcmStream> Open(Dir direction, const std::string& id, uint32_t rate) override {
        // The exchange clears the flag, so only the first speaker stream gets the mute.
        if (direction == Dir::Render && std::exchange(wasMuted, false)) SetMute({}, true);
        return audio.Open(direction, id, rate);
    }
    bool GetVolume(const VolumeTarget& t, uint16_t& v, bool& m) override {
        return audio.GetVolume(t, v, m);
    }
    bool SetVolume(const VolumeTarget& t, uint16_t v) override { return audio.SetVolume(t, v); }
    bool SetMute(const VolumeTarget& t, bool m) override { return audio.SetMute(t, m); }
    void Subscribe(AudioEvents& events) override { audio.Subscribe(events); }
    void Unsubscribe(AudioEvents& events) override { audio.Unsubscribe(events); }
    VirtualAudio& audio;
    bool wasMuted = false;
};

TEST_F(Devices, TellWhoQuitWhileMutedThatHeStillIs) {
    tMessageHub hub(nullptr);
    hub.Start();
    RealDevices real(audio);
    real.wasMuted = true;
    AudioInterface devices(real, engine, {nullptr, &events, &timers, &hub}, clock);
    // Not muted before Open; the mute comes with the first stream and must then be reported,
    // though nobody set it through `devices`.
    EXPECT_FALSE(devices.GetSpeakerMute());
    ASSERT_EQ(devices.Open(kParams, CaptureMode::None), 0);
    EXPECT_TRUE(Soon([&] { return events.Count({10, kSpeakerMuteValue, 1}) == 1; }));
}

TEST_F(Devices, SayThatAnotherInstanceHasTheMicrophone) {
    RealDevices real(audio);
    // Two interfaces on one backend play the two program instances.
    AudioInterface first(real, engine, {}, clock), second(real, engine, {}, clock);
    uint32_t flags = 0;
    EXPECT_EQ(second.GetDeviceCapabilities(flags), 0);
    EXPECT_EQ(flags, ZEL_CAPS_INPUT | ZEL_CAPS_INPUT_VOLUME | ZEL_CAPS_OUTPUT |
                         ZEL_CAPS_OUTPUT_VOLUME | ZEL_CAPS_DUPLEX);

    ASSERT_EQ(first.Open(kParams, CaptureMode::Required), 0);
    second.GetDeviceCapabilities(flags);
    EXPECT_TRUE(flags & ZEL_CAPS_INPUT_TAKEN);
    first.CloseMicrophone();
    first.GetDeviceCapabilities(flags);
    EXPECT_FALSE(flags & ZEL_CAPS_INPUT_TAKEN) << "muted";
    ASSERT_TRUE(first.OpenMicrophone());
    EXPECT_EQ(second.Open(kParams, CaptureMode::Required), 0)
        << "no harm while the device can be shared";
    second.Close();
    // The same failure to open gets two answers: kDeviceOtherInstance while `first` holds the
    // microphone, kDeviceFailed once it has closed.
    audio.FailOpening(Dir::Capture, true);
    EXPECT_EQ(second.Open(kParams, CaptureMode::Required), kDeviceOtherInstance);
    first.Close();
    EXPECT_EQ(second.Open(kParams, CaptureMode::Required), kDeviceFailed);
    second.GetDeviceCapabilities(flags);
    EXPECT_EQ(flags & (ZEL_CAPS_INPUT_TAKEN | ZEL_CAPS_INPUT_FAILS), ZEL_CAPS_INPUT_FAILS);
}

}  // namespace
