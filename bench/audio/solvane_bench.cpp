/*
 * Measures the echo canceller's chain and its parts on eight seconds of synthetic speech, and
 * reports the share of a core that each would take in real time. RunOver builds a far end and a
 * microphone signal that holds its delayed echo plus a local voice, then feeds them block by block
 * to the step it was given. The part under test keeps its state across the blocks. Taps goes
 * without the signals and times the filter arithmetic alone.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>
#include <vector>

#include "audio/solvane/echo_filter.h"
#include "audio/solvane/slv_processor.h"

namespace {

constexpr size_t kRate = 16000;

// Gives back the gain that was last set, as a perfectly obedient device would. Logs and traces are
// dropped, so their output costs nothing here.
class Host final : public tiSlvHost {
public:
    uint16_t GetMicGain() override { return gain_; }
    uint16_t SetMicGain(uint16_t gain) override { return gain_ = gain; }
    bool IsMicGainAdjustable() override { return true; }
    void WriteLog(const char*) override {}
    void WriteTrace(std::span<const int16_t>, uint8_t) override {}

private:
    uint16_t gain_ = 30000;
};

// Noise that comes and goes like words.
std::vector<int16_t> MakeWords(uint32_t seed) {
    std::mt19937 random(seed);
    std::normal_distribution<float> level;
    std::vector<int16_t> words(8 * kRate);
    for (size_t i = 0; i < words.size(); ++i) {
        // One cycle of the sine is about 12566 samples, or 0.79 s, and its negative half becomes
        // silence. Seeds 1 and 2 are 3000 samples apart, nearly a quarter of a cycle, so the two
        // signals overlap at times and stand alone at others.
        const float loudness = std::max(0.0f, std::sin(static_cast<float>(i + seed * 3000) / 2000));
        words[i] =
            static_cast<int16_t>(std::clamp(level(random) * loudness * 3000, -32767.0f, 32767.0f));
    }
    return words;
}

// The percentage of a core that real time takes.
void ShowShare(benchmark::State& state, size_t samplesPerIteration) {
    const double seconds = static_cast<double>(samplesPerIteration * state.iterations()) / kRate;
    // The rate divides by the elapsed time and the inversion turns that round, which leaves 100 *
    // time / seconds. With 10 s of sound handled in 0.2 s: 0.1 / 0.2 = 0.5, inverted 2 %.
    state.counters["core%"] = benchmark::Counter(
        seconds / 100, benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

template <typename Step>
void RunOver(benchmark::State& state, size_t block, Step&& step) {
    const std::vector<int16_t> farEnd = MakeWords(1);
    const std::vector<int16_t> voice = MakeWords(2);
    std::vector<int16_t> microphone(farEnd.size());
    // The echo comes 200 samples, or 12.5 ms, late. Quartering both parts keeps the sum within 16
    // bits: at most 8191 + 8191.
    for (size_t i = 200; i < microphone.size(); ++i) {
        microphone[i] = static_cast<int16_t>(farEnd[i - 200] / 4 + voice[i] / 4);
    }
    std::vector<int16_t> nearEnd(block);
    size_t at = 0;
    for (auto _ : state) {
        // The step gets a writable block. Working on a copy keeps the microphone signal the same
        // for later passes.
        std::copy_n(microphone.begin() + static_cast<ptrdiff_t>(at), block, nearEnd.begin());
        step(std::span(farEnd).subspan(at, block), std::span(nearEnd));
        // Goes back to the start unless another whole block fits. With 128000 samples and blocks
        // of 160, the last one starts at 127840.
        at = at + 2 * block > microphone.size() ? 0 : at + block;
    }
    ShowShare(state, block);
}

void WholeChain(benchmark::State& state) {
    Host host;
    const auto processor = tSlvProcessor::Create({}, host);
    // The processor takes the near end first, the canceller below takes the far end first.
    RunOver(state, 160, [&](auto farEnd, auto nearEnd) { processor->Process(nearEnd, farEnd); });
}
BENCHMARK(WholeChain);

void Canceller(benchmark::State& state) {
    Host host;
    tSlvLog log(host, 0);
    tEchoCanceller canceller(log, SlvMode::FullDuplex, kRate);
    RunOver(state, 32, [&](auto farEnd, auto nearEnd) {
        // The canceller wants spans of fixed length, so the block size given to RunOver must be 32
        // as well.
        canceller.Process(farEnd.template first<32>(), nearEnd.template first<32>());
    });
}
BENCHMARK(Canceller);

// All that listen for speech, as often as they run in the chain.
void Detectors(benchmark::State& state) {
    tSpeechDetector speech[4];
    tVoicingDetector voicing[2];
    for (tSpeechDetector& detector : speech) detector.Init(kRate, 0.3f, 20);
    for (tVoicingDetector& detector : voicing) detector.Init(kRate, 500, 1);
    RunOver(state, 32, [&](auto, auto nearEnd) {
        for (tSpeechDetector& detector : speech)
            benchmark::DoNotOptimize(detector.Process(nearEnd));
        for (tVoicingDetector& detector : voicing)
            benchmark::DoNotOptimize(detector.Process(nearEnd));
    });
}
BENCHMARK(Detectors);

void Voicing(benchmark::State& state, tVoicingDetector::tCorrelate* correlate) {
    tVoicingDetector voicing;
    // The same settings as in Detectors, so the two results can be set side by side.
    voicing.Init(kRate, 500, 1);
    RunOver(state, 32, [&](auto, auto nearEnd) {
        benchmark::DoNotOptimize(voicing.Process(nearEnd, correlate));
    });
}
BENCHMARK_CAPTURE(Voicing, Plain, tVoicingDetector::CorrelatePlain);
BENCHMARK_CAPTURE(Voicing, Vector, tVoicingDetector::CorrelateVector);

// All bins of one filter.
template <auto Dot, auto Update>
void Taps(benchmark::State& state) {
    constexpr size_t kTaps = 64;
    std::vector<slv::Complex16> history(tEchoFilter::kBins * kTaps, {100, -50});
    std::vector<slv::Complex16> taps(history.size(), {30, 20});
    for (auto _ : state) {
        // The taps of one bin lie next to each other, so each step of 64 entries is one bin. The
        // dot product reads them before the update changes them, and the changed taps stay for the
        // next iteration.
        for (size_t i = 0; i < history.size(); i += kTaps) {
            const std::span<const slv::Complex16> past(&history[i], kTaps);
            benchmark::DoNotOptimize(Dot(past, std::span<const slv::Complex16>(&taps[i], kTaps)));
            Update(past, std::span(&taps[i], kTaps), {3, 2});
        }
    }
    // One pass over the bins is counted as the work for one block of 32 samples, which is 2 ms.
    ShowShare(state, 32);
}
BENCHMARK(Taps<slv::TapDotPlain, slv::TapUpdatePlain>)->Name("Taps/Plain");
BENCHMARK(Taps<slv::TapDot, slv::TapUpdate>)->Name("Taps/Vector");

}  // namespace
