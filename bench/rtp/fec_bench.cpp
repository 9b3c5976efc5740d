/*
 * Measures how fast parity packets are made and lost packets rebuilt, with memcpy as the
 * yardstick. Group turns the benchmark's arguments into packets, and the three benchmarks all
 * start from it. Encode feeds the encoder one group after another, while Decode makes its parity
 * once and then repairs the same loss in each round.
 */
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "rtp/packet_fec.h"

// Protected bytes per second, beside the speed of only copying them. Arguments: payload size,
// packets and parity packets in a group.

namespace {

// The packets point into payloads, so that member must stay alive and keep its size while they are
// used. A copied Group would still point at the bytes of the first one.
struct Group {
    std::vector<std::vector<uint8_t>> payloads;
    std::vector<RTP_Packet> packets;
    tFecScheme scheme;

    explicit Group(const benchmark::State& state)
        : payloads(state.range(1), std::vector<uint8_t>(state.range(0), 0x5A)),
          packets(state.range(1)),
          scheme{static_cast<uint8_t>(state.range(1)), static_cast<uint8_t>(state.range(2)), 0} {
        for (size_t i = 0; i < packets.size(); ++i) {
            packets[i].sequence = static_cast<uint16_t>(i);
            packets[i].payload = payloads[i].data();
            packets[i].payloadSize = static_cast<uint32_t>(payloads[i].size());
        }
    }
};

void SetBytes(benchmark::State& state) {
    // Only the protected payloads count, not the parity: {1200, 15, 8} gives 18000 bytes a round.
    state.SetBytesProcessed(state.iterations() * state.range(0) * state.range(1));
}

void Copy(benchmark::State& state) {
    const Group group(state);
    // Must hold the largest payload registered below, now 1200 bytes.
    std::vector<uint8_t> out(4096);
    for (auto _ : state) {
        for (const RTP_Packet& packet : group.packets) {
            std::memcpy(out.data(), packet.payload, packet.payloadSize);
            benchmark::ClobberMemory();
        }
    }
    SetBytes(state);
}

void Encode(benchmark::State& state) {
    Group group(state);
    tRSEncoder encoder;
    encoder.SetFecType(group.scheme);
    tPacketSinkFor sink([](RTP_Packet& packet) {
        benchmark::DoNotOptimize(packet.payload);
        return true;
    });
    for (auto _ : state) {
        for (RTP_Packet& packet : group.packets) {
            encoder.Encode(packet, &sink);
            // Moves on by a whole group to keep the numbers consecutive between rounds: 0 to 3 are
            // followed by 4 to 7. The cast wraps past 65535 as RTP does.
            packet.sequence = static_cast<uint16_t>(packet.sequence + group.packets.size());
        }
    }
    SetBytes(state);
}

// As many lost as can be.
void Decode(benchmark::State& state) {
    const Group group(state);
    tRSEncoder encoder;
    encoder.SetFecType(group.scheme);
    std::vector<std::vector<uint8_t>> bytes;
    std::vector<RTP_Packet> parity;
    // Copies the parity bytes and points the saved packet at the copy, so it doesn't depend on the
    // encoder's own buffer. When bytes grows, its inner vectors are moved with their storage, so
    // earlier pointers stay valid.
    tPacketSinkFor keep([&](RTP_Packet& packet) {
        bytes.emplace_back(packet.payload, packet.payload + packet.payloadSize);
        parity.push_back(packet);
        parity.back().payload = bytes.back().data();
        return true;
    });
    for (const RTP_Packet& packet : group.packets) encoder.Encode(packet, &keep);

    std::vector<const RTP_Packet*> arrived, repair;
    // Leaves out as many packets from the front as there are parity packets: with 15 and 8,
    // packets 0 to 7 are lost and 8 to 14 arrive.
    for (size_t i = parity.size(); i < group.packets.size(); ++i)
        arrived.push_back(&group.packets[i]);
    // Pointers are taken only now that parity is complete, as growth would have moved its
    // elements.
    for (const RTP_Packet& packet : parity) repair.push_back(&packet);
    tRSDecoder decoder;
    tPacketSinkFor sink([](RTP_Packet& packet) {
        benchmark::DoNotOptimize(packet.payload);
        return true;
    });
    for (auto _ : state) {
        // A round counts only if every missing packet was rebuilt.
        if (decoder.Decode(arrived, repair, sink) != parity.size())
            state.SkipWithError("not rebuilt");
    }
    SetBytes(state);
}

}  // namespace

BENCHMARK(Copy)->Args({160, 4, 1})->Args({1200, 4, 1})->Args({1200, 15, 8});
BENCHMARK(Encode)->Args({160, 4, 1})->Args({1200, 4, 1})->Args({1200, 15, 8});
BENCHMARK(Decode)->Args({160, 4, 1})->Args({1200, 4, 1})->Args({1200, 15, 8});
