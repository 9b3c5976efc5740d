/*
 * Carries datagrams between ends over lines that may lose or delay them. Every end has four
 * loopback sockets: RTP and RTCP for sound, then the same for pictures. Step() reads what each end
 * has sent into its outgoing lines, and sends on what is due from the receiver's own socket of the
 * same place. Nothing moves between two calls of Step().
 */
#include "support/relay.h"

#include <utility>

namespace {

tSockAddr LoopbackAddress(uint16_t port) {
    tSockAddr address = AnyAddress(AF_INET);
    address.V4().sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    SetPort(address, port);
    return address;
}

// Two neighbours, for RTP and RTCP.
void BindPair(tSocket* pair) {
    for (uint16_t port = 20'000; port < 60'000; port += 2) {
        CreateUdpSocket(pair[0], AF_INET);
        CreateUdpSocket(pair[1], AF_INET);
        // Receive() reads until nothing is left, which would hang on a blocking socket.
        SetNonBlocking(pair[0], true);
        SetNonBlocking(pair[1], true);
        if (BindSocket(pair[0], LoopbackAddress(port)) &&
            BindSocket(pair[1], LoopbackAddress(port + 1))) {
            return;
        }
    }
}

// The type is the low seven bits of the second byte; the top bit is RTP's marker. Needs two bytes
// at least, which the caller's check of the length ensures.
bool IsOfPicture(const std::vector<uint8_t>& rtp) {
    constexpr uint8_t kReports = 124, kParity = 125;
    const uint8_t type = rtp[1] & 0x7F;
    return type != kReports && type != kParity;
}

// The timestamp is in bytes 4 to 7, highest first: 00 01 5F 90 is 90000.
uint32_t RtpTime(const std::vector<uint8_t>& rtp) {
    return uint32_t{rtp[4]} << 24 | uint32_t{rtp[5]} << 16 | uint32_t{rtp[6]} << 8 | rtp[7];
}

}  // namespace

Relay::Relay(uint32_t ends) : ends_(ends) {
    for (End& end : ends_) {
        end.out.resize(ends);
        BindPair(&end.sockets[kSound]);
        BindPair(&end.sockets[kPictures]);
    }
}

Relay::~Relay() {
    for (End& end : ends_) {
        for (tSocket& socket : end.sockets) CloseSocket(socket);
    }
    for (tSocket& socket : dead_) CloseSocket(socket);
}

uint16_t Relay::PortFor(uint32_t end, Medium medium) const {
    tSockAddr address;
    GetSocketAddress(ends_[end].sockets[medium], address);
    return GetPort(address);
}

void Relay::ChangePorts(uint32_t end, Medium medium) {
    tSocket* const pair = &ends_[end].sockets[medium];
    // The old sockets stay bound until the destructor, so BindPair() has to find other ports, and
    // what still arrives at the old ones is not read. The addresses learned so far are kept.
    for (tSocket* socket : {pair, pair + 1}) dead_.push_back(std::exchange(*socket, kNoSocket));
    BindPair(pair);
}

void Relay::Step(uint32_t now) {
    for (uint32_t i = 0; i < ends_.size(); ++i) {
        Receive(i, now);
        for (const End& other : ends_) {
            Way& way = ends_[i].out[size_t(&other - ends_.data())];
            way.Deliver(now, [&](const Datagram& datagram) {
                const tSockAddr& to = other.addresses[datagram.port];
                // Port 0 means that this end has not been heard from yet; what has arrived for it
                // is dropped.
                if (GetPort(to) != 0) SendTo(other.sockets[datagram.port], datagram.bytes, to);
            });
        }
    }
}

void Relay::Receive(uint32_t from, uint32_t now) {
    End& end = ends_[from];
    std::array<uint8_t, 8192> buffer;
    size_t length = 0;
    tSockAddr sender;
    for (uint32_t port = 0; port < end.sockets.size(); ++port) {
        while (ReceiveFrom(end.sockets[port], buffer, length, sender) == ReceiveResult::Datagram) {
            Datagram datagram{port, {buffer.begin(), buffer.begin() + ptrdiff_t(length)}};
            // Taken from every datagram, so an end that moves to another port is followed.
            end.addresses[port] = sender;
            // Until RTCP itself arrives, its address is taken to be the next port: RTP from 40000
            // gives 40001.
            if (port % 2 == 0 && GetPort(end.addresses[port + 1]) == 0) {
                end.addresses[port + 1] = sender;
                SetPort(end.addresses[port + 1], GetPort(sender) + 1);
            }
            if (port == kPictures && length >= 12 && IsOfPicture(datagram.bytes)) {
                // A picture's packets share one RTP time, and emplace keeps the first entry, so
                // this is when its first packet came.
                end.pictures.emplace(RtpTime(datagram.bytes), now);
                end.pictureBytes += length;
            }
            if (port == kSound) {
                // The line to the first other end, so there must be at least two. It is asked
                // before this packet joins the queue.
                const Way& way = end.out[from == 0 ? 1 : 0];
                end.voiceWaits.push_back({now, static_cast<uint32_t>(way.QueueMs(now))});
            }
            for (uint32_t to = 0; to < ends_.size(); ++to) {
                if (to != from) end.out[to].Send(datagram, length, now);
            }
        }
    }
}
