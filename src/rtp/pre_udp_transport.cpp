/*
 * Reserves a channel's local RTP port, and the next one for RTCP if wanted, before the channel
 * starts. Open settles the local address, then takes the given port or has FindFreePorts look for
 * a pair. The sockets end up in ports_, from where they are lent out until the destructor closes
 * them. CreatePreUdpTransport joins these steps, so that its caller gets either an object with
 * open ports or null.
 */
#include "rtp/pre_udp_transport.h"

#include <cerrno>
#include <vector>

#include "rtp/transport.h"

namespace {

constexpr int kSearches = 200;

// Reuse has to be set before the bind to have an effect on it. After a failure the socket may
// still be open, so callers close it.
bool OpenBound(tSocket& socket, const tSockAddr& local, bool reuse) {
    return CreateUdpSocket(socket, local.Family()) && (!reuse || SetReuseAddress(socket, true)) &&
           BindSocket(socket, local);
}

tSockAddr WithPort(tSockAddr address, uint32_t port) {
    SetPort(address, static_cast<uint16_t>(port));
    return address;
}

}  // namespace

bool tPortPair::Open(const tSockAddr& local, bool wantRtcp, bool reuse) {
    address = local;
    const uint32_t port = GetPort(local);
    // Without a port there is no number to derive the RTCP port from, so only an unbound RTP
    // socket is made.
    if (port == 0) return CreateUdpSocket(rtp, local.Family());
    // Behind the last port is none.
    const bool opened = !(wantRtcp && port == 65535) && OpenBound(rtp, local, reuse) &&
                        (!wantRtcp || OpenBound(rtcp, WithPort(local, port + 1), reuse));
    // This also gives up an RTP port that was bound before RTCP failed.
    if (!opened) Close();
    return opened;
}

tSockAddr tPortPair::AddressOf(uint32_t kind) const {
    const uint32_t port = GetPort(address);
    // Port 5004 gives 5004 for RTP and 5005 for RTCP; port 0 stays 0, as 0 + 1 would name a real
    // port.
    return port ? WithPort(address, port + kind) : address;
}

void tPortPair::Close() {
    CloseSocket(rtp);
    CloseSocket(rtcp);
}

tPreUdpTransport::tPreUdpTransport(tiTransportOwner& owner)
    : log_(owner.GetLog()), name_(std::string(owner.GetName()) + ".pre-udp") {}

tPreUdpTransport::~tPreUdpTransport() {
    LogPrintfSafe(log_, kLogFull, "%s: RTP socket [%08X] close", name_.c_str(), ports_.rtp);
    LogPrintfSafe(log_, kLogFull, "%s: RTCP socket [%08X] close", name_.c_str(), ports_.rtcp);
    ports_.Close();
}

bool tPreUdpTransport::GetPorts(uint16_t* rtp, uint16_t* rtcp) const {
    const uint16_t port = GetPort(ports_.address);
    if (rtp) *rtp = port;
    if (rtcp) *rtcp = ports_.rtcp == kNoSocket ? 0 : port + 1;
    return ports_.rtp != kNoSocket;
}

uint32_t tPreUdpTransport::Open(const char* localHost, uint16_t port, bool wantRtcp, bool ipv6) {
    const int family = ipv6 ? AF_INET6 : AF_INET;
    tSockAddr local = AnyAddress(family);
    // A null or empty host keeps the wildcard address. A host that yields no address ends the call
    // before a socket exists.
    if (localHost && *localHost && ResolveHost(localHost, {&local, 1}, 0, family) == 0) {
        LogPrintfSafe(log_, kLogErrors, "%s: fail to get local address; ipv6=%d, host=%s, err=%d",
                      name_.c_str(), ipv6, localHost, errno);
        return ZEL_NO_HOST;
    }
    SetPort(local, port);
    if (!(port ? ports_.Open(local, wantRtcp) : FindFreePorts(local, wantRtcp))) {
        return ZEL_NO_TRANSPORT;
    }
    LogPrintfSafe(log_, kLogFull, "%s: RTP socket [%08X] opened, addr=%s", name_.c_str(),
                  ports_.rtp, AddressToString(ports_.address).c_str());
    if (ports_.rtcp != kNoSocket) {
        LogPrintfSafe(log_, kLogFull, "%s: RTCP socket [%08X] opened, addr=%s", name_.c_str(),
                      ports_.rtcp, AddressToString(ports_.AddressOf(1)).c_str());
    }
    return 0;
}

// The system names a free port at random; the one behind it may be taken. Ports that didn't do stay
// open meanwhile, so that it names others.
bool tPreUdpTransport::FindFreePorts(tSockAddr local, bool wantRtcp) {
    std::vector<tSocket> rejected;
    bool found = false;
    for (int search = 0; !found && search < kSearches; ++search) {
        tSocket rtp = kNoSocket;
        tSockAddr bound;
        // The port in `local` is 0 here, so the bind picks one and only the socket can tell which.
        if (!OpenBound(rtp, local, false) || !GetSocketAddress(rtp, bound)) {
            LogPrintfSafe(log_, kLogErrors,
                          "%s: fail to get address from RTP socket [%08X]; err=%d", name_.c_str(),
                          rtp, errno);
            CloseSocket(rtp);
            break;
        }
        const uint32_t port = GetPort(bound);
        tSocket rtcp = kNoSocket;
        // 65535 is turned down, because the port behind it would become 0 in WithPort.
        found = !wantRtcp || (port < 65535 && OpenBound(rtcp, WithPort(bound, port + 1), false));
        if (found) {
            ports_ = {bound, rtp, rtcp};
        } else {
            // It may have been created even though its bind failed.
            CloseSocket(rtcp);
            rejected.push_back(rtp);
        }
    }
    // Only now, since a port closed earlier could be named again.
    for (tSocket& socket : rejected) CloseSocket(socket);
    if (!found) {
        LogPrintfSafe(log_, kLogErrors, "%s: free RTP/RTCP ports not found", name_.c_str());
    }
    return found;
}

uint32_t CreatePreUdpTransport(std::unique_ptr<tPreUdpTransport>& out, tiTransportOwner& owner,
                               const char* localHost, uint16_t port, bool wantRtcp, bool ipv6) {
    out = std::make_unique<tPreUdpTransport>(owner);
    const uint32_t result = out->Open(localHost, port, wantRtcp, ipv6);
    if (result != 0) out.reset();
    return result;
}
