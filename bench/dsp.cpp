/*
 * Times the conversions and repairs that sound goes through: changes of rate, changes of sample
 * format, and the concealment of lost blocks. The objects under test are made once and keep their
 * state from round to round, so setup isn't in the times. Results are handed to the benchmark
 * library, which keeps the compiler from dropping the work.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "dsp/pitch_concealer.h"
#include "dsp/resampler.h"
#include "dsp/sample_convert.h"
#include "support/two_filter_resampler.h"

// Each round handles 10 ms of sound.

namespace {

// A sine of about 126 samples per cycle, whatever the rate: some 127 Hz at 16000 Hz. Its peak of
// 9000 stays far from the 16-bit limits.
std::vector<int16_t> Sound(size_t count) {
    std::vector<int16_t> samples(count);
    for (size_t i = 0; i < count; ++i) samples[i] = int16_t(9000 * std::sin(double(i) * 0.05));
    return samples;
}

void Resample(benchmark::State& state) {
    // The arguments are in Hz, while Create gets ten times that. A hundredth of the rate is 10 ms,
    // so 44100 gives 441 samples.
    const auto from = uint32_t(state.range(0)), to = uint32_t(state.range(1));
    const auto resampler = tResampler::Create(from * 10, to * 10);
    const auto in = Sound(from / 100);
    // Room for the most that one block can yield, as the ratio need not give a whole number of
    // samples.
    std::vector<int16_t> out(resampler->MaxOutput(in.size()));
    for (auto _ : state) benchmark::DoNotOptimize(resampler->Process(in, out));
}
BENCHMARK(Resample)
    ->Args({16000, 8000})
    ->Args({8000, 16000})
    ->Args({48000, 16000})
    ->Args({16000, 48000})
    ->Args({44100, 16000});

// What folding both filters of the way down into one saves: compare with Resample/48000/16000.
void ResampleByTwoFilters(benchmark::State& state) {
    TwoFilterResampler resampler(48000, 16000);
    // Floats go in here, where Resample starts from 16-bit samples.
    const std::vector<float> in(480, 0.3f);
    for (auto _ : state) benchmark::DoNotOptimize(resampler.Process(in));
}
BENCHMARK(ResampleByTwoFilters);

void FloatToInt16(benchmark::State& state) {
    const std::vector<float> in(480, 0.3f);
    std::vector<int16_t> out(480);
    for (auto _ : state) {
        SampleConvertFloatToInt16(in, out);
        benchmark::DoNotOptimize(out.data());
    }
}
BENCHMARK(FloatToInt16);

void Int16ToFloat(benchmark::State& state) {
    const std::vector<int16_t> in(480, 300);
    std::vector<float> out(480);
    for (auto _ : state) {
        SampleConvertInt16ToFloat(in, out);
        benchmark::DoNotOptimize(out.data());
    }
}
BENCHMARK(Int16ToFloat);

// One loss in ten blocks: the search for the pitch is the dear part.
void Conceal(benchmark::State& state) {
    tPitchConcealer concealer;
    concealer.Init(160, true);
    const auto sound = Sound(160);
    auto block = sound;
    for (auto _ : state) {
        for (int i = 0; i < 9; ++i) {
            // The concealer gets a writable block, and the last round left a concealed one in it,
            // so the sound is put back each time. The sizes are equal, so the copy doesn't
            // allocate.
            block = sound;
            concealer.AddGoodBlock(block);
        }
        concealer.ConcealBlock(block);
    }
}
BENCHMARK(Conceal);

}  // namespace
