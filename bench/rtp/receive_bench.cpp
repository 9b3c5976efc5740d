/*
 * Times how a session takes in RTP packets written by hand. ReceiveRtp keeps one session and goes
 * round a fixed set of peers, so its time per packet shows how the cost grows with their number.
 * ReceiveFromStrangers makes a new session in each round, and its time includes building it, one
 * call of Process and tearing it down.
 */
#include <benchmark/benchmark.h>

#include <vector>

#include "rtp/session.h"

namespace {

struct Codecs : tiCodecClockInfo {
    bool GetCodecClockInfo(uint32_t codecType, uint32_t* rtp, uint32_t* media,
                           uint32_t* flags) override {
        // The leading colons reach the free function; without them the method would call itself
        // without end.
        return ::GetCodecClockInfo(codecType, rtp, media, flags);
    }
};

struct Listener : tiSessionListener {
    void OnPeer(uint32_t, bool) override {}
    void OnMediaPacket(RTP_Packet& packet) override { benchmark::DoNotOptimize(packet.payload); }
    void OnArsFeedback(uint32_t, std::span<const uint8_t>) override {}
    void OnRetransmit(uint32_t, uint32_t, uint16_t) override {}
    void OnIntraRequest() override {}
};

// One voice packet from the datagram to the listener. 50 peers should cost less than twice what one
// does.
void ReceiveRtp(benchmark::State& state) {
    const size_t peers = static_cast<size_t>(state.range(0));
    tRawPool pool(9000);
    Codecs codecs;
    Listener listener;
    tSession session(1, pool, codecs, nullptr, nullptr);
    session.SetListener(&listener);
    session.Open(true, false);

    // 52 bytes are an RTP header of 12 and a payload of 40.
    std::vector<std::vector<uint8_t>> packets(peers, std::vector<uint8_t>(52));
    for (size_t i = 0; i < peers; ++i) {
        // RTP version 2 without padding, extension or contributing sources; the next byte is
        // payload type 18, G.729.
        packets[i][0] = 0x80;
        packets[i][1] = 18;
        // Bytes 8 to 11 are the SSRC. The last one tells up to 256 peers apart, and the first
        // spreads them: peer 10 gets 370 mod 256 = 114.
        packets[i][8] = static_cast<uint8_t>(i * 37);
        packets[i][11] = static_cast<uint8_t>(i);
    }
    size_t next = 0;
    for (auto _ : state) {
        std::vector<uint8_t>& packet = packets[next];
        const RTP_Address sender{RTP_Address::kIPv4, 5000, static_cast<uint32_t>(next + 1), {}};
        // Bytes 2 and 3 are the sequence number, high byte first, so 0x00FF goes on to 0x0100.
        // Each peer counts in its own packet.
        if (++packet[3] == 0) ++packet[2];
        if (!session.ReceiveRtp(sender, packet)) state.SkipWithError("refused");
        if (++next == peers) next = 0;
    }
}
BENCHMARK(ReceiveRtp)->Arg(1)->Arg(10)->Arg(50);

// Each packet from somebody new, as in an attack. The cost of one should hardly grow with their
// number.
void ReceiveFromStrangers(benchmark::State& state) {
    const uint32_t count = static_cast<uint32_t>(state.range(0));
    tRawPool pool(9000);
    Codecs codecs;
    for (auto _ : state) {
        tSession session(1, pool, codecs, nullptr, nullptr);
        session.Open(true, false);
        std::vector<uint8_t> packet(52);
        packet[0] = 0x80;
        packet[1] = 18;
        for (uint32_t i = 0; i < count; ++i) {
            // The low 24 bits of i become the SSRC, so strangers stay distinct up to 16777216 of
            // them: 70000 gives the bytes 0x01, 0x11 and 0x70.
            packet[9] = static_cast<uint8_t>(i >> 16);
            packet[10] = static_cast<uint8_t>(i >> 8);
            packet[11] = static_cast<uint8_t>(i);
            // The result is not looked at, so a refused stranger counts like an accepted one.
            session.ReceiveRtp({RTP_Address::kIPv4, 5000, i, {}}, packet);
        }
        session.Process();
    }
    // Counted per packet, so that the rates for 1000 and 100000 strangers can be compared
    // directly.
    state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(ReceiveFromStrangers)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

}  // namespace
