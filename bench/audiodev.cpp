#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>

#include "audiodev/audio_interface.h"
#include "platform/audio/virtual_audio.h"

namespace {

struct Engine : tiAudioInterfaceSink {
    int32_t OnCaptureData(std::span<int16_t>, std::span<const int16_t>) override { return 0; }
    int32_t OnRenderRequest(std::span<int16_t> samples, std::span<int16_t>) override {
        std::ranges::fill(samples, 1000);
        return 0;
    }
    void OnDefaultDeviceChange() override {}
    void OnDeviceListChange() override {}
};

struct Running {
    explicit Running(const Clock& clock) : audio({}, clock), devices(audio, engine, {}, clock) {
        const tAudioDeviceParams params{1, 48000, 48000, 960, 960, 320, 100, 100};
        devices.Open(params, CaptureMode::Required);
        devices.Start();
    }
    VirtualAudio audio;
    Engine engine;
    AudioInterface devices;
};

// A tick at which no side is due.
void IdlePump(benchmark::State& state) {
    ManualClock clock;
    Running running(clock);
    for (int i = 0; i < 100; ++i, clock.Advance(2)) running.devices.Pump();
    running.devices.Pump();
    for (auto _ : state) benchmark::DoNotOptimize(running.devices.Pump());
}
BENCHMARK(IdlePump);

// One second of both directions on the virtual devices: the time is what a call's device side takes
// of a core, in ms per second.
void SecondOfSound(benchmark::State& state) {
    ManualClock clock;
    Running running(clock);
    for (auto _ : state) {
        for (int i = 0; i < 500; ++i, clock.Advance(2)) running.devices.Pump();
    }
}
BENCHMARK(SecondOfSound)->Unit(benchmark::kMillisecond);

// The same on the machine's own clock, with its 2 ms timer, on the devices that the environment
// gives: ZEL_AUDIO=virtual or a sound server. All threads count.
void ShareOfACore(benchmark::State& state) {
    const std::shared_ptr<AudioBackend> audio = OpenAudioBackend();
    Engine engine;
    AudioInterface devices(*audio, engine, {});
    const tAudioDeviceParams params{1, 48000, 48000, 960, 960, 320, 100, 100};
    if (devices.Open(params, CaptureMode::Required) || devices.Start()) {
        return state.SkipWithError("no devices");
    }
    Event never(Event::Reset::Manual);
    const clock_t before = clock();
    double seconds = 0;
    for (auto _ : state) {
        for (int i = 0; i < 1000; ++i) {
            devices.GetTimerHandle().Wait(never);
            devices.Pump();
        }
        seconds += 2;
    }
    state.counters["percent"] = 100.0 * double(clock() - before) / CLOCKS_PER_SEC / seconds;
}
BENCHMARK(ShareOfACore)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
