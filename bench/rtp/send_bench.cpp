/*
 * Compares a bare UDP send with the whole way of an RTP packet through queue, packing and
 * transport, and times the receive statistics by themselves. Sink gives both senders a real socket
 * on the loopback address, so that what the longer way costs beyond the system call is the
 * difference between the two rows. Owner gives the transport the callbacks it needs and does
 * nothing in them.
 */
#include <benchmark/benchmark.h>

#include <array>

#include "base/codec_types.h"
#include "rtp/outgoing_queue.h"
#include "rtp/rtp_library.h"
#include "rtp/rx_stat.h"
#include "rtp/transport.h"

// What one packet costs on its way out, beside the system call that it ends in.

namespace {

constexpr uint32_t kPayloadSize = 160;

// A socket that takes packets and never reads them.
struct Sink {
    tSocket socket = kNoSocket;
    tSockAddr address;
    Sink() {
        address = AnyAddress(AF_INET);
        address.V4().sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        CreateUdpSocket(socket, AF_INET);
        BindSocket(socket, address);
        // Read back after binding, so that address carries the port the socket really has.
        // BareSend sends to it, and QueuePackAndSend takes its port from it.
        GetSocketAddress(socket, address);
    }
    ~Sink() { CloseSocket(socket); }
};

struct Owner final : tiTransportOwner, tiTransportErrorListener {
    const char* GetName() const override { return "bench"; }
    tLog* GetLog() override { return nullptr; }
    bool IsVideo() const override { return false; }
    bool IsRtcpDisabled() const override { return false; }
    bool OnRtpPacket(const RTP_Address&, std::span<uint8_t>, uint32_t) override { return true; }
    bool OnRtcpPacket(const RTP_Address&, std::span<uint8_t>) override { return true; }
    // The event is dropped and never run.
    void OweEvent(std::function<void()>) override {}
    void OnSendError(uint32_t) override {}
    void OnReceiveError(uint32_t) override {}
};

void BareSend(benchmark::State& state) {
    const Sink sink;
    tSocket socket = kNoSocket;
    CreateUdpSocket(socket, AF_INET);
    // 172 bytes, the size of an RTP packet with the shortest header and this payload.
    const std::array<uint8_t, 12 + kPayloadSize> packet{};
    for (auto _ : state) SendTo(socket, packet, sink.address);
    CloseSocket(socket);
}

void QueuePackAndSend(benchmark::State& state) {
    const Sink sink;
    Owner owner;
    const auto transport = CreateTransport(ZEL_TRANSPORT_UDP, owner, owner);
    tTransportParams params;
    params.kind = ZEL_TRANSPORT_UDP;
    params.remoteHost = "127.0.0.1";
    params.remotePort = GetPort(sink.address);
    if (transport->Open(params, nullptr) != 0) return state.SkipWithError("no transport");

    // Handed on by address below, so it is declared before the session and outlives it.
    const tPayloadMap map = BuildPayloadTypeMap(true, false);
    auto session = RTP_MultiSessionCreate(nullptr, true);
    RTP_ChannelParams channelParams;
    channelParams.flags = RTP_ChannelParams::kPayloadMap;
    channelParams.payloadMap = &map;
    RTP_Channel* channel = nullptr;
    // Fills in channel, whose id the packets then carry as their source.
    RTP_MultiSessionAddChannel(*session, channelParams, 0, channel);

    tRawPool pool(8192);
    tOutgoingQueue queue(pool);
    std::array<uint8_t, kPayloadSize> payload{};
    RTP_Packet packet;
    packet.codecType = CT_G729;
    packet.source = channel->id;
    packet.payload = payload.data();
    packet.payloadSize = kPayloadSize;
    // Called with the packet that leaves the queue. It must be packed before the send, which reads
    // buffer and packetSize; returning false reports that it did not go out.
    tPacketSinkFor send([&](RTP_Packet& queued) {
        if (RTP_MultiSessionPack(*channel, queued, 0) != RTP_Error::Ok) {
            state.SkipWithError("not packed");
            return false;
        }
        transport->SendRTP({queued.buffer, queued.packetSize});
        return true;
    });
    for (auto _ : state) {
        // Each round sends a new packet in the stream, not a repeat: the number goes up by one and
        // the timestamp by 160, which is 20 ms at 8000 Hz.
        ++packet.sequence;
        packet.mediaTimestamp += 160;
        queue.PushMediaPacket(packet);
        // One push and one pop per round, so that the queue does not fill up as the run goes on.
        queue.PopMediaPacket(send);
    }
}

// At the given number of packets per second.
void UpdateReceiveStatistics(benchmark::State& state) {
    ManualClock clock;
    tRxStat stat(1, clock);
    RTP_Packet packet;
    packet.codecType = CT_G729;
    packet.payloadSize = kPayloadSize;
    for (auto _ : state) {
        ++packet.sequence;
        // Timestamp and clock advance by the same time, so packets arrive evenly: at 50 a second
        // by 160 units and 20 ms, at 200 by 40 units and 5 ms. Both are whole divisions, so the
        // rate should divide 1000, or the two drift apart.
        packet.mediaTimestamp += 8000 / state.range(0);
        clock.Advance(static_cast<uint32_t>(1000 / state.range(0)));
        // Taken after the clock has moved, from the same clock that the statistics were given.
        packet.arrivalTime = clock.TickMs();
        stat.Update(packet, 0);
    }
}

}  // namespace

BENCHMARK(BareSend);
BENCHMARK(QueuePackAndSend);
BENCHMARK(UpdateReceiveStatistics)->Arg(50)->Arg(200);
