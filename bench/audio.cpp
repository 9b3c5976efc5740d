/*
 * Times the mixer, the device path and the limiter kernels on steady artificial sound. The
 * microphone host and the channel reader fill whatever buffer they get with the value 1000 and
 * keep no state, so one reader can serve many channels and the signal doesn't vary between runs.
 * The conference and call benchmarks first run some sound through and then count allocations over
 * the timed loop.
 */
#include <benchmark/benchmark.h>

#include <array>
#include <vector>

#include "audio/device_path.h"
#include "audio/extio/extended_io_impl.h"
#include "audio/extio/mix_kernels.h"
#include "support/allocation_counter.h"

namespace {

struct Host final : tiMixerHost {
    size_t ReadProcessed(std::span<int16_t> out, bool*) override {
        std::ranges::fill(out, int16_t{1000});
        return out.size();
    }
    bool HasInputData() const override { return true; }
    void OnPlayers() override {}
    void OnLastEndpointGone() override {}
};

struct Constant final : tiAudioSampleReader {
    uint32_t GetAudio(std::span<int16_t> out, uint32_t&) override {
        std::ranges::fill(out, int16_t{1000});
        return static_cast<uint32_t>(out.size());
    }
    void OnOutputDeleted() override {}
};

// 10 ms of a conference: everybody hears everybody else. Time per link is what should stay the
// same.
void ConferenceStep(benchmark::State& state) {
    // Also the number of channel pairs: each participant gets an output and an input with the same
    // parameters. The tags start at 1 and differ, while the group is 1 throughout.
    const auto people = static_cast<uint32_t>(state.range(0));
    tLog log("bench.log");
    tLock lock(LockRank::Audio, "audio");
    Host host;
    Constant voice;
    tExtendedIOImpl mixer(log, lock, host);
    mixer.SetDeviceRate(ZEL_RATE_48000);
    mixer.SetMicRate(ZEL_RATE_16000);
    std::vector<tExtendedInput*> inputs;
    for (uint32_t i = 0; i < people; ++i) {
        const tExtendedIOChannelParams params{
            .mask = tExtendedIOChannelParams::kMixGroup | tExtendedIOChannelParams::kMixTag,
            .mixGroup = 1,
            .mixTag = i + 1};
        mixer.RegisterOutputChannel(kParticipantOutput, params, voice);
        inputs.push_back(mixer.RegisterInputChannel(kChannelInput, params));
    }
    // Both buffers hold 10 ms: 480 samples at the device's 48000 Hz and 160 at the microphone's
    // 16000 Hz. A change of either rate must change its buffer too.
    std::array<float, 480> speaker;
    std::array<int16_t, 160> heard;
    const auto step = [&] {
        mixer.ReadSpeaker(speaker);
        for (tExtendedInput* const input : inputs) input->Read(heard);
    };
    // A second of sound goes through before the counter is made, so buffers that grow at the start
    // don't show up as allocations of the steady state.
    for (int i = 0; i < 100; ++i) step();
    const AllocationCounter allocations;
    for (auto _ : state) step();
    state.counters["allocations"] = static_cast<double>(allocations.Count());
    // For 4 people that is 20: 12 directed pairs between different people and two more for each
    // person. Divide the time by this to compare the runs.
    state.counters["links"] = people * (people + 1);
}
BENCHMARK(ConferenceStep)->Arg(1)->Arg(2)->Arg(4)->Arg(8)->Arg(16)->Arg(32);

// All recorders hear the same: one mix, and a copy for each.
void EqualRecorders(benchmark::State& state) {
    tLog log("bench.log");
    tLock lock(LockRank::Audio, "audio");
    Host host;
    Constant voice;
    tExtendedIOImpl mixer(log, lock, host);
    mixer.SetDeviceRate(ZEL_RATE_16000);
    mixer.SetMicRate(ZEL_RATE_16000);
    for (int i = 0; i < 8; ++i) mixer.RegisterOutputChannel(kParticipantOutput, {}, voice);
    for (int i = 0; i < state.range(0); ++i) mixer.RegisterInputChannel(kRecorderInput + 1, {});
    // 10 ms at 16000 Hz. The recorders are registered but not read here, so their part is what
    // ReadSpeaker does for them.
    std::array<float, 160> speaker;
    for (auto _ : state) mixer.ReadSpeaker(speaker);
}
BENCHMARK(EqualRecorders)->Arg(1)->Arg(4)->Arg(16);

// The device side of a running call on the virtual devices: a second of it per iteration, so that
// the time in milliseconds is the share of a core in thousandths.
void SecondOfACall(benchmark::State& state) {
    Constant voice;
    DevicePath call;
    call.Open(ZEL_RATE_48000, ZEL_RATE_48000);
    call.mixer.RegisterOutputChannel(kParticipantOutput, {}, voice);
    tExtendedInput* const input = call.mixer.RegisterInputChannel(kChannelInput, {});
    const auto second = [&] {
        std::array<int16_t, 960> heard;
        // 500 steps of 2 ms make the second. The clock is moved by hand before each pump, so
        // nothing waits for real time.
        for (int i = 0; i < 500; ++i) {
            call.clock.Advance(2);
            call.devices.Pump();
            if (input->GetReadEvent().IsSet()) input->Read(heard);
        }
    };
    // The first second runs untimed, ahead of the allocation counter.
    second();
    const AllocationCounter allocations;
    for (auto _ : state) second();
    state.counters["allocations"] = static_cast<double>(allocations.Count());
    call.Close();
}
BENCHMARK(SecondOfACall)->Unit(benchmark::kMillisecond);

template <auto Kernel>
void Limit(benchmark::State& state) {
    // The buffer isn't refilled between iterations, so whatever a kernel leaves in it is the input
    // of the next one.
    std::vector<float> samples(480, 0.5f);
    for (auto _ : state) {
        Kernel(samples);
        benchmark::DoNotOptimize(samples.data());
    }
}
BENCHMARK(Limit<SoftLimitKernel>);
BENCHMARK(Limit<SoftLimitPlain>);

}  // namespace
