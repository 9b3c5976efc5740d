/*
 * Times the receiving path from coded packet to pulled sound, for one receiver or many, and the
 * playout speed adapter by itself. Encode makes 50 coded packets once; Receive pushes them into
 * each tReceiver and pulls blocks from its mixer, while a clock moved by hand lets a second of
 * sound pass as fast as the code can go. With a single receiver, each pull is also timed
 * separately to show its longest holds.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>
#include <vector>

#include "base/codec_types.h"
#include "media/decoder.h"
#include "media/fake_mixer.h"
#include "media/pcm_codec.h"
#include "media/playout_rate_adapter.h"
#include "media/test_packet.h"
#include "rtp/rx_stat.h"

// Each round receives and plays one second of sound, in packets of 20 ms and blocks of 10.

namespace {

using Payloads = std::vector<std::vector<uint8_t>>;

// The product of two sines stays within 6000 either way. The slow one crosses zero about every
// 7854 samples (pi / 0.0004), so loud and nearly silent stretches both occur.
std::vector<int16_t> Sound(size_t samples) {
    std::vector<int16_t> sound(samples);
    for (size_t i = 0; i < samples; ++i)
        sound[i] = int16_t(6000 * std::sin(double(i) * 0.05) * std::sin(double(i) * 0.0004));
    return sound;
}

Payloads Encode(const tiSoundEncoderClass& codec) {
    const auto encoder = codec.CreateInstance();
    // PCM sizes are in bytes: 640 are 320 samples, or 20 ms at 16 kHz, so one frame fills a
    // packet. Other codecs get two frames, which suits frames of 10 ms.
    const uint32_t frames = encoder->GetPcmSize(1) == 640 ? 1 : 2;
    const size_t packet = encoder->GetPcmSize(frames) / 2;
    const std::vector<int16_t> sound = Sound(50 * packet);
    Payloads payloads;
    for (size_t at = 0; at < sound.size(); at += packet) {
        std::vector<uint8_t> payload(encoder->GetMaxCodedSize(frames));
        // The buffer starts at the largest coded size and is cut to the length that Encode
        // returns.
        payload.resize(encoder->Encode(payload, std::span(sound).subspan(at, packet), frames, 1));
        payloads.push_back(std::move(payload));
    }
    return payloads;
}

// One listening end with its own mixer, statistics and decoder. The decoder is given pointers to
// the first two, so they are declared before it and destroyed after it. The clock is shared and
// must outlive the receiver.
struct tReceiver {
    static constexpr uint32_t kPeer = 7;

    tReceiver(const Clock& clock, uint32_t codecType, const tiSoundDecoderClass* codec)
        : clock(clock),
          statistics(clock),
          decoder(1, &mixer, nullptr, clock),
          codecType(codecType) {
        // Without a class nothing is registered, and the decoder has to know codecType by itself,
        // as in ReceiveZant.
        if (codec) decoder.RegisterCodec(codec, codecType);
        // The source has to be added first, since the next line looks up its statistics for the
        // participant.
        statistics.AddSource(kPeer);
        decoder.CreateParticipant(kPeer, statistics.FindStat(kPeer));
    }
    void Push(const std::vector<uint8_t>& payload) {
        tTestPacket packet(kPeer, codecType, sequence, sequence * 160u, payload);
        packet.arrivalTime = clock.TickMs();
        ++sequence;
        statistics.Update(packet, 1);
        decoder.PushPacket(packet);
    }

    const Clock& clock;
    tFakeMixer mixer;
    tRxStatRegistry statistics;
    Quelta::tDecoder decoder;
    const uint32_t codecType;
    uint16_t sequence = 0;
};

void Receive(benchmark::State& state, uint32_t codecType, const tiSoundDecoderClass* codec,
             const Payloads& payloads) {
    using Time = std::chrono::steady_clock;
    ManualClock clock;
    // Held by pointer, so that growth of the vector doesn't move a receiver whose decoder points
    // at its mixer.
    std::vector<std::unique_ptr<tReceiver>> receivers;
    for (int64_t i = 0; i < state.range(0); ++i)
        receivers.push_back(std::make_unique<tReceiver>(clock, codecType, codec));

    // A participant's lock is held for the whole of a pull.
    std::vector<double> holds;
    for (auto _ : state) {
        // 100 blocks of 10 ms make the second. Packets come on even blocks, so block 98 takes
        // payloads[49], the last of the 50. The clock moves only after all receivers have had
        // their turn.
        for (size_t block = 0; block < 100; ++block, clock.Advance(10)) {
            for (const auto& receiver : receivers) {
                if (block % 2 == 0) receiver->Push(payloads[block / 2]);
                const auto start = Time::now();
                benchmark::DoNotOptimize(receiver->mixer.Pull());
                if (state.range(0) == 1)
                    holds.push_back(
                        std::chrono::duration<double, std::micro>(Time::now() - start).count());
            }
        }
    }
    // Inverting the rate gives the seconds of work per receiver for one second of sound: if a
    // round with 32 receivers takes 3.2 ms, this shows 0.0001.
    state.counters["seconds_each"] =
        benchmark::Counter(double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate |
                                                       benchmark::Counter::kInvert);
    // Stays empty with more than one receiver, and the indexing below needs at least one entry.
    if (holds.empty()) return;
    std::ranges::sort(holds);
    // The index is always below the size. The 100 holds of a single round give 99, the same entry
    // as the maximum, so the two figures part only after more rounds.
    state.counters["hold_us_99.9%"] = holds[holds.size() * 999 / 1000];
    state.counters["hold_us_max"] = holds.back();
}

// Without a codec's own cost.
void ReceivePcm(benchmark::State& state) {
    const PcmCodec codec(ZEL_RATE_16000, 24, true);
    Receive(state, PcmCodec::kType, codec.DecoderClass(), Encode(*codec.EncoderClass()));
}
BENCHMARK(ReceivePcm)->Arg(1)->Arg(32)->Unit(benchmark::kMicrosecond);

void ReceiveZant(benchmark::State& state) {
    Receive(state, CT_ZANT_V2_5, nullptr, Encode(*FindBuiltinAudioCodec(CT_ZANT_V2_5)));
}
BENCHMARK(ReceiveZant)->Arg(1)->Arg(32)->Unit(benchmark::kMicrosecond);

void PlayAtSpeed(benchmark::State& state) {
    tPlayoutRateAdapter adapter(16000);
    adapter.SetSpeed(uint32_t(state.range(0)));
    const std::vector<int16_t> in = Sound(320);
    std::vector<int16_t> out(1000);
    // 50 blocks of 320 samples are one second at 16 kHz.
    for (auto _ : state)
        for (int i = 0; i < 50; ++i) benchmark::DoNotOptimize(adapter.Process(in, out));
}
BENCHMARK(PlayAtSpeed)->Arg(100)->Arg(115)->Arg(85)->Unit(benchmark::kMicrosecond);

}  // namespace
