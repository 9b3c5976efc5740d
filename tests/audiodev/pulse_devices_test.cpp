/*
 * Runs the whole engine against a real sound server, once for each kind of server. One test plays
 * a ramp into a loopback and checks that every sample comes back in order and that the reference
 * keeps a steady lead. The other changes and removes the default device and expects the engine to
 * report it and to play on the new one after it is opened again. The engine moves sound only while
 * a test pumps it, so even the waiting is done by pumping.
 */
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <optional>
#include <thread>
#include <vector>

#include "audiodev/audio_interface.h"
#include "platform/audio/pulse_audio.h"
#include "support/machine_lateness.h"
#include "support/sound_server.h"

namespace {

constexpr tAudioDeviceParams kParams{1, 48000, 48000, 960, 960, 320, 100, 100};
constexpr int kPeriod = 7919;  // a prime: no buffer size hides a lost piece

// Plays an endless ramp and looks for breaks in what comes back. The reference has every third
// sample of it.
struct Engine : tiAudioInterfaceSink {
    int32_t OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) override {
        for (const int16_t sample : samples) {
            // The ramp runs from 1 to 7919 and begins again: after 5 comes 6, and after 7919 comes
            // 7919 % 7919 + 1 = 1. 0 is silence, so the silence before the first sound is no
            // break, while a gap later on is counted once, where it begins.
            if (last > 0 && sample != last % kPeriod + 1) ++breaks;
            if (last > 0 || sample > 0) ++heard;
            last = sample;
        }
        // Silence and the places near the jump from 7919 to 1 are left out, as they don't tell
        // clearly where in the ramp a sample lies.
        const auto isInside = [](int16_t place) { return place > 100 && place < kPeriod - 100; };
        if (isInside(samples[0]) && isInside(reference[0])) {
            // The period is added because the reference may already be in the next round: with 200
            // against 7800 the lead is (200 - 7800 + 7919) % 7919 = 319 samples.
            const int lead = (reference[0] - samples[0] + kPeriod) % kPeriod;
            shortestLead = std::min(shortestLead, lead);
            longestLead = std::max(longestLead, lead);
        }
        return 0;
    }
    int32_t OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) override {
        for (size_t i = 0; i < samples.size(); ++i) {
            samples[i] = int16_t(next);
            // A block of 960 samples fills 320 places of the reference.
            if (i % 3 == 0) reference[i / 3] = int16_t(next);
            next = next % kPeriod + 1;
        }
        return 0;
    }
    void OnDefaultDeviceChange() override { ++defaultChanges; }
    void OnDeviceListChange() override { ++listChanges; }

    int next = 1, last = 0;
    int64_t heard = 0;
    int breaks = 0, shortestLead = kPeriod, longestLead = 0;
    // Atomic, so that the callbacks may come on another thread than the one that waits for them.
    std::atomic<int> defaultChanges{0}, listChanges{0};
};

// On each sound server, the second one with the long cycles that it has in virtual machines.
struct PulseDevices : testing::TestWithParam<const char*> {
    void SetUp() override {
        if (!SoundServer::IsWanted()) GTEST_SKIP() << "set PULSE_SERVER";
        // The parameter is a plain pointer; without the std::string the comparison would be one of
        // addresses.
        server.emplace(GetParam(), GetParam() == std::string("pipewire") ? "1024" : "");
    }
    void ListenWithoutABreak(AudioInterface& devices, uint32_t seconds) {
        int resyncs = 0;
        // The pumping gets a thread of its own so that the raised priority ends with it. The
        // checks come after the join, on the caller's thread, because the caller's fake reporter
        // catches only failures of the thread that made it.
        std::thread([&] {
            SetThreadPriority(ThreadPriority::Realtime);
            Pump(devices, 500);  // the devices stood still before, and their buffers ran dry
            engine.shortestLead = kPeriod;
            engine.longestLead = 0;
            engine.breaks = 0;
            engine.heard = 0;
            resyncs = Pump(devices, seconds * 1000);
        }).join();
        EXPECT_EQ(resyncs, 0);
        // 2400 samples are 50 ms at 48 samples per millisecond. The limits below are 2 ms for the
        // variation of the lead and 50 ms for its size.
        EXPECT_NEAR(double(engine.heard), seconds * 48000.0, 2400);
        EXPECT_EQ(engine.breaks, 0);
        EXPECT_LE(engine.longestLead - engine.shortestLead, 2 * 48) << "the server's word varies";
        EXPECT_GE(engine.shortestLead, 0);
        EXPECT_LT(engine.longestLead, 50 * 48) << "the canceller looks back so far";
    }
    // While the devices run; a busy server takes its time.
    static bool Hears(AudioInterface& devices, const std::function<bool()>& condition) {
        // At most 100 rounds of 100 ms, about 10 seconds.
        for (int i = 0; i < 100 && !condition(); ++i) Pump(devices, 100);
        return condition();
    }
    static int Pump(AudioInterface& devices, uint32_t ms) {
        int resyncs = 0;
        // Nobody sets this event, so it can't cut short the wait for the device's timer.
        Event never(Event::Reset::Manual);
        const uint32_t start = Clock::System().TickMs();
        // The unsigned difference stays right when the tick count wraps around.
        while (Clock::System().TickMs() - start < ms) {
            devices.GetTimerHandle().Wait(never);
            resyncs += devices.Pump() == kDeviceOutOfSync;
        }
        return resyncs;
    }
    std::optional<SoundServer> server;
    Engine engine;
};

// ZEL_PULSE_SECONDS makes it longer.
TEST_P(PulseDevices, PlayAndRecordWithoutABreak) {
    const char* const wanted = getenv("ZEL_PULSE_SECONDS");
    const uint32_t seconds = wanted ? uint32_t(std::atoi(wanted)) : 4;
    PulseAudio audio;
    AudioInterface devices(audio, engine, {});
    ASSERT_EQ(devices.SetInputDeviceName("CI Loopback"), 0);
    ASSERT_EQ(devices.Open(kParams, CaptureMode::Required), 0);
    ASSERT_EQ(devices.Start(), 0);
    // The server has no priority over what else the machine does. A break while the machine was
    // late proves nothing; any other is ours.
    constexpr int kTries = 5;
    constexpr std::chrono::milliseconds kServersReserve(5);
    for (int i = 0; i < kTries; ++i) {
        testing::TestPartResultArray faults;
        // Made before the listening begins, so that it covers the whole try.
        const MachineLateness lateness;
        {
            // The reporter must be gone before ADD_FAILURE below, or the faults passed on there
            // would land in the array again.
            const testing::ScopedFakeTestPartResultReporter reporter(&faults);
            ListenWithoutABreak(devices, seconds);
        }
        if (faults.size() == 0) return;
        // Only a try in which the machine was at least 5 ms late is repeated. Faults without such
        // a delay are reported at once, and five late tries skip the test instead of failing it.
        if (lateness.Longest() >= kServersReserve) continue;
        for (int f = 0; f < faults.size(); ++f) ADD_FAILURE() << faults.GetTestPartResult(f);
        return;
    }
    GTEST_SKIP() << "the machine is too busy to tell";
}

TEST_P(PulseDevices, FollowANewDefaultAndOutliveAVanishedDevice) {
    // The answer is the module's index, which is needed to unload it later.
    const std::string module =
        server->Control("load-module module-null-sink sink_name=short_lived norewinds=1");
    server->Control("set-default-sink short_lived");
    tLog log("");
    Event wake(Event::Reset::Automatic);
    tOwedCalls events(LockRank::Events, "events");
    tNotificationControl notifications(log, events);
    tMessageHub hub(nullptr);
    ASSERT_TRUE(notifications.Start() && hub.Start());
    PulseAudio audio;
    AudioInterface devices(audio, engine, {nullptr, &notifications, &notifications, &hub});
    const auto start = [&] {
        return devices.Open(kParams, CaptureMode::Required) == 0 && devices.Start() == 0;
    };
    // The second column of the short list is the sink that a stream plays to. It equals the index
    // only when there is exactly one stream.
    const auto isPlayedBy = [&](const std::string& sink) {
        const std::string index =
            server->Control("list short sinks | grep -w " + sink + " | cut -f1");
        return server->Control("list short sink-inputs | cut -f2") == index;
    };
    ASSERT_TRUE(start());
    EXPECT_TRUE(isPlayedBy("short_lived"));

    // The vanished sink was also the default, so both kinds of change must be reported before the
    // devices are opened again.
    server->Control("unload-module " + module);
    EXPECT_TRUE(Hears(devices, [&] { return engine.listChanges && engine.defaultChanges; }));
    ASSERT_TRUE(start());

    // The removal above has already raised the counter, so only a rise from here on proves that
    // the new default was noticed.
    const int changes = engine.defaultChanges;
    server->Control("set-default-sink ci_spk2");
    EXPECT_TRUE(Hears(devices, [&] { return engine.defaultChanges > changes; }));
    ASSERT_TRUE(start());
    EXPECT_TRUE(isPlayedBy("ci_spk2"));
}

INSTANTIATE_TEST_SUITE_P(On, PulseDevices, testing::Values("pulse", "pipewire"),
                         [](const auto& info) { return info.param; });

}  // namespace
