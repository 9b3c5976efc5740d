#include <benchmark/benchmark.h>

#include <vector>

#include "video/receive/video_rx_buffer.h"

// One packet into the jitter buffer and one out, while so many wait. It should cost the same with
// 10 and with 300, and little more than the copy of the packet.

namespace {

constexpr uint32_t kDelayMs = 40;  // of a line without jitter

RTP_Packet MakePacket(std::vector<uint8_t>& payload) {
    RTP_Packet packet;
    packet.payload = payload.data();
    packet.payloadSize = static_cast<uint32_t>(payload.size());
    return packet;
}

void Copy(benchmark::State& state) {
    std::vector<uint8_t> payload(1000);
    const RTP_Packet packet = MakePacket(payload);
    tRawPool pool(8488);
    for (auto _ : state) benchmark::DoNotOptimize(CopyToPool(pool, packet));
}

// Arguments: packets that wait, and how many come in the reverse order at a time.
void PushAndTake(benchmark::State& state) {
    const auto queued = static_cast<uint32_t>(state.range(0));
    const auto group = static_cast<uint32_t>(state.range(1));
    std::vector<uint8_t> payload(1000);
    RTP_Packet packet = MakePacket(payload);
    tRawPool pool(8488);
    ManualClock clock;
    tVideoRxBuffer buffer(clock);
    uint64_t number = 0, ms = 0, waiting = 0;
    for (auto _ : state) {
        const uint64_t place = number ^ (group - 1);
        packet.sequence = static_cast<uint16_t>(place);
        packet.mediaTimestamp = place * kDelayMs * 90 / queued;
        packet.arrivalTime = clock.TickMs();
        waiting += buffer.PushMedia(CopyToPool(pool, packet));
        ++number;
        for (; ms < number * kDelayMs / queued; ++ms) clock.Advance(1);
        uint32_t due = 0;
        while (tPooledPacket taken = buffer.Take(due)) {
            buffer.Retire(std::move(taken));
            --waiting;
        }
    }
    state.counters["waiting"] = static_cast<double>(waiting);
}

}  // namespace

BENCHMARK(Copy);
BENCHMARK(PushAndTake)->ArgNames({"queued", "reversed"})->ArgsProduct({{10, 300}, {1, 4}});
