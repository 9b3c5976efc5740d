// Processor time of each built-in codec, mode and direction. One iteration is one second of speech:
// 10 ms are 1 % of a core.

#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "base/codec_types.h"
#include "base/rate_codes.h"
#include "codecs/builtin_codecs.h"

namespace {

// Half a second of a gliding voice, half a second of noise.
std::vector<int16_t> OneSecond(uint32_t rateHz) {
    std::vector<int16_t> pcm(rateHz);
    uint32_t seed = 1;
    double phase = 0, y1 = 0, y2 = 0;
    for (uint32_t i = 0; i < rateHz; ++i) {
        // The fixed seed makes the same noise in each run. The multiplication wraps at 32 bits,
        // and the upper 16 bits give values from -0.5 to just below 0.5.
        seed = seed * 1664525u + 1013904223u;
        const double noise = static_cast<double>(seed >> 16) / 65536 - 0.5;
        // The phase counts cycles. The pitch climbs from 110 Hz to 130 Hz by the middle, where the
        // voice ends. Passing 1 gives a pulse of one sample, and taking off just 1 keeps the
        // fraction, so the pitch doesn't drift.
        phase += (110 + 40.0 * i / rateHz) / rateHz;
        const double pulse = phase >= 1 ? 1 : 0;
        if (phase >= 1) phase -= 1;
        const double source = i < rateHz / 2 ? 3000 * pulse + 30 * noise : 600 * noise;
        // A resonance at 600 Hz, whatever the rate. Its poles have radius 0.9 (1.8 is twice that,
        // 0.81 its square), and below 1 the ringing dies away.
        const double y =
            source + 1.8 * std::cos(2 * std::numbers::pi * 600 / rateHz) * y1 - 0.81 * y2;
        y2 = y1;
        y1 = y;
        pcm[i] = static_cast<int16_t>(y);
    }
    return pcm;
}

struct tCase {
    const tBuiltinAudioCodec& codec;
    uint32_t mode;
    bool encode;
};

void CodeOneSecond(benchmark::State& state, const tCase& c) {
    const auto encoder = c.codec.encoder->CreateInstance();
    const auto decoder = c.codec.decoder->CreateInstance();
    const tSoundFormat format{.mask = tSoundFormat::kMode, .mode = c.mode};
    // Set before the rate and the sizes are asked for, since a mode may change them.
    encoder->SetFormat(&format);
    const std::vector<int16_t> speech = OneSecond(GetSampleRateHz(encoder->GetRateCode()));
    const uint32_t frames = decoder->GetDefaultFrameCount();
    // The size is in bytes, two to a sample. Only whole packets count: 8000 samples in packets of
    // 240 make 33, and the last 80 samples are left out.
    const size_t samples = encoder->GetPcmSize(frames) / 2, count = speech.size() / samples;

    std::vector<std::vector<uint8_t>> packets(count);
    const auto encode = [&](size_t i) {
        return encoder->Encode(packets[i], {speech.data() + i * samples, samples}, frames, 1);
    };
    for (size_t i = 0; i < count; ++i) {
        // The encoder needs room for the largest packet. For decoding, the packet is then cut to
        // its coded size, which is the length the decoder sees. For encoding it keeps the room,
        // because the timed loop writes into it again.
        packets[i].resize(encoder->GetMaxCodedSize(frames));
        const uint32_t size = encode(i);
        if (!c.encode) packets[i].resize(size);
    }
    std::vector<int16_t> pcm(samples);
    for (auto _ : state) {
        for (size_t i = 0; i < count; ++i)
            benchmark::DoNotOptimize(c.encode ? encode(i)
                                              : decoder->Decode(pcm, packets[i], false));
    }
}

// Its initializer runs before main and registers the benchmarks, whose number is known only from
// the codec table.
const int registered = [] {
    for (const tBuiltinAudioCodec& codec : BuiltinAudioCodecTable()) {
        for (const bool encode : {true, false}) {
            for (uint32_t mode = 0; mode < codec.encoder->GetModeCount(); ++mode) {
                const std::string name = std::string(GetCodecTypeName(codec.codecType)) +
                                         (encode ? "/encode/" : "/decode/") + std::to_string(mode);
                // The benchmark runs long after these loops have ended, so mode and direction are
                // copied. The codec is held by reference, and its table entry must stay in place.
                benchmark::RegisterBenchmark(name.c_str(), [=, &codec](benchmark::State& state) {
                    CodeOneSecond(state, {codec, mode, encode});
                })->Unit(benchmark::kMillisecond);
            }
        }
    }
    return 0;
}();

}  // namespace
