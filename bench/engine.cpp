// Whole calls through the public interface, on virtual devices, which run in real time.
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <span>

#include "engine/client_kit.h"
#include "engine/wire.h"

namespace {

using Clock = std::chrono::steady_clock;

double Seconds(const timeval& time) {
    return double(time.tv_sec) + 1e-6 * double(time.tv_usec);
}

// Totals for the whole process, with the engine's threads included. Only the difference between
// two readings means something. The wakes are voluntary context switches: a thread that goes to
// sleep counts one.
struct Usage {
    double processor = 0;  // seconds
    double wakes = 0;

    static Usage Now() {
        rusage usage{};
        getrusage(RUSAGE_SELF, &usage);
        return {Seconds(usage.ru_utime) + Seconds(usage.ru_stime), double(usage.ru_nvcsw)};
    }
};

class Engine {
public:
    // The sound is a member, so the virtual devices are there before ZelInit runs.
    explicit Engine(const std::vector<int16_t>& microphone = {}) : sound_(microphone) { ZelInit(); }
    ~Engine() {
        // The ends must go while the engine still runs. Left to the member's own destruction, they
        // would outlive ZelExit.
        ends_.clear();
        ZelExit();
    }

    void StartChannels(size_t count) {
        for (size_t i = 0; i < count; ++i) {
            ends_.push_back(std::make_unique<WireEnd>());
            // Pairs 0 with 1, 2 with 3 and so on, before any of them starts. With an odd count the
            // last one has no partner, as in the runs with one channel. The indices assume that
            // there were no ends before.
            if (i % 2) ends_[i]->Connect(*ends_[i - 1]);
        }
        for (const auto& end : ends_) end->Start();
    }
    WireEnd& operator[](size_t i) { return *ends_[i]; }
    const VirtualSound& Sound() const { return sound_; }

private:
    const VirtualSound sound_;
    std::vector<std::unique_ptr<WireEnd>> ends_;
};

// The time is the processor's for one second of the call.
void MeasureSeconds(benchmark::State& state, Engine& engine) {
    const auto channels = double(state.range(0));
    Usage all;
    for (auto _ : state) {
        const Usage before = Usage::Now();
        // The work is done by the engine's own threads while this one sleeps, so the time has to
        // be set by hand and the benchmarks that call this need UseManualTime.
        Sleep(1000);
        const Usage after = Usage::Now();
        state.SetIterationTime(after.processor - before.processor);
        all.processor += after.processor - before.processor;
        all.wakes += after.wakes - before.wakes;
        // Empties the lists of sent packets between the two readings of one second and the next,
        // so they don't grow and clearing them isn't counted.
        for (size_t i = 0; i < size_t(channels); ++i) engine[i].TakeSent();
    }
    // An iteration is one second of sleep. If 32 channels use 0.96 s of processor time over three
    // of them, that is 100 * 0.96 / 3 / 32 = 1 % for each.
    const auto seconds = double(state.iterations());
    state.counters["percent/channel"] = 100 * all.processor / seconds / channels;
    state.counters["wakes/s/channel"] = all.wakes / seconds / channels;
}

void Call(benchmark::State& state) {
    Engine engine(Hum(300, 16000, 20));
    engine.StartChannels(size_t(state.range(0)));
    // Half a second for the call to settle. It stays outside the measurement.
    Sleep(500);
    MeasureSeconds(state, engine);
}
BENCHMARK(Call)->Arg(1)->Arg(8)->Arg(32)->UseManualTime()->Iterations(3)->Unit(
    benchmark::kMillisecond);

void MutedChannels(benchmark::State& state) {
    Engine engine;
    engine.StartChannels(size_t(state.range(0)));
    for (size_t i = 0; i < size_t(state.range(0)); ++i) ZelaudioSetMute(engine[i].channel, 1);
    Sleep(500);
    MeasureSeconds(state, engine);
}
BENCHMARK(MutedChannels)
    ->Arg(1)
    ->Arg(32)
    ->UseManualTime()
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

// One packet from the client through session and transport into the other channel and back to the
// client.
void PacketPath(benchmark::State& state) {
    Engine engine;
    const auto channels = size_t(state.range(0));
    engine.StartChannels(channels);
    // The handler is a plain function pointer and can't capture, so the count is static. It must
    // be cleared because the library may call this function several times.
    static std::atomic<uint64_t> received;
    received = 0;
    for (size_t i = 0; i < channels; ++i) {
        // Muted, to keep the channels' own sound out of the measured path.
        ZelaudioSetMute(engine[i].channel, 1);
        ZelApp_RTPAddPayloadHandler(
            engine[i].channel, 110,
            [](void*, uint32_t, uint32_t, const tZelAppRtp*) { ++received; }, nullptr);
    }
    std::array<char, 160> payload{};
    // Type 110 is the one the handlers above are registered for.
    tZelAppRtp packet{0, 110, 0, 0, payload.size(), payload.data()};
    for (auto _ : state) {
        // The rising sequence number also picks the sender, so the channels take turns.
        ZelApp_RTPSend(engine[packet.sequence % channels].channel, &packet);
        ++packet.sequence;
    }
    // Nothing waits before this check, so the last packet too must have reached its handler by the
    // time its send returned.
    if (received != uint64_t(state.iterations())) state.SkipWithError("packets were lost");
}
BENCHMARK(PacketPath)->Arg(2)->Arg(32);

// When each point of the way first heard the sound that begins in the middle of silence.
struct Way {
    struct Point {
        std::atomic<Clock::rep> heard{0};

        void Hear(std::span<const int16_t> samples) {
            // Only the first loud block counts. The time is that of the hook's call and not of the
            // sample, so a point is exact to about one block.
            if (heard != 0) return;
            for (const int16_t sample : samples) {
                if (std::abs(sample) < 1500) continue;
                heard = Clock::now().time_since_epoch().count();
                return;
            }
        }
    };
    // The hook's number is the index, so it must stay below 8.
    std::array<Point, 8> points;  // by hook

    static void OnSound(const tAudioHookBlock* block) {
        static_cast<Way*>(block->context)
            ->points[block->hook]
            .Hear({static_cast<const int16_t*>(block->samples), block->count});
    }
    double Between(uint32_t from, uint32_t to) const {
        // From the clock's nanoseconds to milliseconds. It means something only once both points
        // have heard the sound.
        return 1e-6 * double(points[to].heard - points[from].heard);
    }
};

// The same threshold as in Way, so file and hooks agree on where the sound begins. Without a loud
// sample the result is the length.
size_t FirstLoud(const std::vector<int16_t>& samples) {
    const auto loud = [](int16_t sample) { return std::abs(sample) >= 1500; };
    return size_t(std::ranges::find_if(samples, loud) - samples.begin());
}

// From the microphone to the other end's speaker, on a link without delay. The parts add up to the
// whole but for the devices' own buffers.
void Delay(benchmark::State& state) {
    // Two seconds of silence come before the tone, so the call is running steadily when the tone
    // begins.
    std::vector<int16_t> microphone(2 * 16000);
    const auto speech = Tone(440, 16000, 1, 12000);
    microphone.insert(microphone.end(), speech.begin(), speech.end());
    std::map<std::string, double> sum;
    for (auto _ : state) {
        // A new call for each iteration, as the points keep their first time and the tone comes
        // once.
        Engine engine(microphone);
        tSolvaneSettings processing{};
        ZelaudioGetSolvaneParams(&processing);
        // Noise suppression may take a steady tone for noise, and a gain control may change its
        // level. Either would move the moment at which the threshold is passed.
        processing.noise_suppression = processing.gain_control = 0;
        ZelaudioSetSolvaneParams(&processing);
        engine.StartChannels(2);
        ZelaudioSetMute(engine[1].channel, 1);
        Way way;
        for (uint32_t hook = ZEL_HOOK_CAPTURED; hook <= ZEL_HOOK_RECEIVED; ++hook) {
            // Hooks before ZEL_HOOK_SENT are registered with owner 0. From there on they belong to
            // a channel: the sent one to channel 0, which talks, and the next to channel 1, which
            // listens.
            const uint32_t owner = hook < ZEL_HOOK_SENT ? 0 : engine[hook - ZEL_HOOK_SENT].channel;
            ZelaudioAudioDataHook_Register(owner, hook, Way::OnSound, &way, 0);
        }
        // Covers the two seconds of silence and leaves 600 ms for the tone to come through.
        Sleep(2600);
        // Samples to milliseconds: the speaker's file has 48 of them in each, the microphone 16.
        // Loud from sample 100800 in the file and from 32000 in the microphone would be 2100 -
        // 2000 = 100 ms.
        const double whole =
            double(FirstLoud(ReadWave(engine.Sound().Folder() / "speaker.wav"))) / 48 -
            double(FirstLoud(microphone)) / 16;
        state.SetIterationTime(whole / 1000);
        const double processed = way.Between(ZEL_HOOK_CAPTURED, ZEL_HOOK_PROCESSED);
        const double packed = way.Between(ZEL_HOOK_PROCESSED, ZEL_HOOK_SENT);
        const double carried = way.Between(ZEL_HOOK_SENT, ZEL_HOOK_RECEIVED);
        const double mixed = way.Between(ZEL_HOOK_RECEIVED, ZEL_HOOK_PLAYED);
        // The numbers in the names keep the parts in the order of the way, because the map sorts
        // by name.
        sum["1 echo and noise"] += processed;
        sum["2 packet"] += packed;
        sum["3 codec, link, jitter buffer"] += carried;
        sum["4 mixer"] += mixed;
        // The four parts join end to end, from captured to played. What the whole has beyond them
        // lies before the first hook and after the last.
        sum["5 devices"] += whole - processed - packed - carried - mixed;
    }
    for (const auto& [name, ms] : sum) state.counters[name] = ms / double(state.iterations());
}
BENCHMARK(Delay)->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond);

}  // namespace
