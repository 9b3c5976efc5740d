/*
 * Times the sending side of sound, both the encoder with all its steps and the key tone detector,
 * on the same made-up samples in blocks of 10 ms. Encode registers a codec that does no work, so
 * the rows without a codec show what the steps around it take, and a real codec's share is what
 * its row takes beyond that. Finished packets end in a sink that only counts them.
 */
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "base/rate_codes.h"
#include "media/in_band_dtmf_detector.h"
#include "media/quelta_encoder.h"

// Each round handles one second of sound, so that the time is the share of a processor that one
// channel takes (1 ms is 0.1 %).

namespace {

// A steady tone multiplied by a rising one, whose rate climbs from 900 to 2700 radians per second
// (about 143 to 430 Hz) over the second. The product stays within 6000, well inside 16 bits.
std::vector<int16_t> Second(uint32_t rate) {
    std::vector<int16_t> samples(rate);
    for (size_t i = 0; i < samples.size(); ++i) {
        const double seconds = double(i) / rate;
        samples[i] =
            int16_t(6000 * std::sin(800 * seconds) * std::sin(900 * seconds * (1 + seconds)));
    }
    return samples;
}

// Frames of 20 ms that cost nothing to code.
class NoCodecClass final : public tiSoundEncoderClass {
    struct Encoder final : tiSoundEncoder {
        explicit Encoder(const NoCodecClass& owner) : owner(owner) {}
        const tiSoundEncoderClass* GetClass() const override { return &owner; }
        uint32_t Encode(std::span<uint8_t> out, std::span<const int16_t>, uint32_t,
                        uint16_t) override {
            // Claims up to 40 coded bytes without writing them, so out keeps whatever it held.
            return uint32_t(std::min<size_t>(out.size(), 40));
        }
        // In bytes: 640 are 320 samples of 16 bits, or 20 ms at 16 kHz.
        uint32_t GetPcmSize(uint32_t frames) const override { return 640 * frames; }
        uint32_t GetMaxCodedSize(uint32_t frames) const override { return 40 * frames; }
        uint32_t GetRateCode() const override { return ZEL_RATE_16000; }
        uint32_t GetFormat(tSoundFormat*) const override { return 0; }
        bool SetFormat(const tSoundFormat*) override { return false; }
        const NoCodecClass& owner;
    };

public:
    std::unique_ptr<tiSoundEncoder> CreateInstance() const override {
        return std::make_unique<Encoder>(*this);
    }
    const char* GetName() const override { return "none"; }
    uint32_t GetFormat(tSoundFormat*) const override { return 0; }
    uint32_t GetMaxFramesPerPacket() const override { return 4; }
    uint32_t GetModeCount() const override { return 0; }
    uint32_t GetModes(std::span<uint32_t>, uint32_t) const override { return 0; }
};

void Encode(benchmark::State& state, uint32_t codecType, bool classify, tFecScheme fec = {}) {
    // Static, as the encoders it creates keep a reference to it and must not outlive it.
    static const NoCodecClass noCodec;
    struct Sink final : tiPacketSink {
        bool PushMediaPacket(RTP_Packet&) override { return ++packets, true; }
        size_t packets = 0;
    } sink;
    tQueltaEncoder encoder(1, nullptr);
    // Registered before SetParams, which may select it by this number.
    encoder.RegisterCodec(&noCodec, 0x30400);
    encoder.SetParams(
        {.codecType = codecType, .fec = fec, .activityMarking = classify, .outgoingQueue = &sink});
    // Reads back what was really chosen, so that a row whose codec can't be had reports an error
    // and not the time of something else.
    if (encoder.GetState().codecType != codecType) return state.SkipWithError("no such codec");
    const auto samples = Second(16000);
    for (auto _ : state)
        for (size_t at = 0; at < samples.size(); at += 160)
            encoder.PushSamples(std::span(samples).subspan(at, 160));
    // A round is one second of sound, so this is packets per second of sound and not of elapsed
    // time: 5000 packets in 100 rounds give 50.
    state.counters["packets/s"] = double(sink.packets) / double(state.iterations());
}
BENCHMARK_CAPTURE(Encode, without_codec, 0x30400, true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Encode, without_codec_or_classes, 0x30400, false)->Unit(benchmark::kMicrosecond);
// Classification is off as in the row above, so the two differ only in the parity scheme.
BENCHMARK_CAPTURE(Encode, without_codec_with_fec, 0x30400, false, tFecScheme{4, 1, 0})
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Encode, zant, 0x30017, true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Encode, g729, 0x3000e, true)->Unit(benchmark::kMicrosecond);

void DetectKeyTones(benchmark::State& state) {
    // The callback drops what is found. One detector serves the whole run, so the end of a round
    // is followed directly by the start of the same samples.
    tInBandDtmfDetector detector([](uint32_t, uint32_t) {});
    auto samples = Second(16000);
    for (auto _ : state)
        for (size_t at = 0; at < samples.size(); at += 160)
            detector.Process(ZEL_RATE_16000, std::span(samples).subspan(at, 160));
}
BENCHMARK(DetectKeyTones)->Unit(benchmark::kMicrosecond);

}  // namespace
