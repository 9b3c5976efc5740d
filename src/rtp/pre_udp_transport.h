#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/log.h"
#include "platform/socket.h"

class tiTransportOwner;

// A local RTP port and the RTCP port behind it.
struct tPortPair {
    tSockAddr address;  // of the RTP port
    tSocket rtp = kNoSocket;
    tSocket rtcp = kNoSocket;

    // Port 0 gives a socket that is bound by its first send, and none for RTCP. `reuse` lets other
    // sockets on these ports, which allow it as well, stay. After a failure both are closed.
    bool Open(const tSockAddr& local, bool wantRtcp, bool reuse = false);
    void Close();

    // With its port: 0 for RTP, 1 for RTCP.
    tSockAddr AddressOf(uint32_t kind) const;
};

// Holds a channel's local ports from before its start and lends them to its transport, which it
// must outlive.
class tPreUdpTransport {
public:
    explicit tPreUdpTransport(tiTransportOwner& owner);
    ~tPreUdpTransport();  // gives the ports back
    tPreUdpTransport(const tPreUdpTransport&) = delete;
    tPreUdpTransport& operator=(const tPreUdpTransport&) = delete;

    // False when no RTP port is held. Either may be null. The RTCP port is 0 without RTCP.
    bool GetPorts(uint16_t* rtp, uint16_t* rtcp) const;
    const tPortPair& Ports() const { return ports_; }
    // The last call, which may have used them.
    const std::optional<uint32_t>& GetLastCallEnd() const { return lastCallEnd_; }
    void OnCallEnd(uint32_t now) { lastCallEnd_ = now; }

    uint32_t Open(const char* localHost, uint16_t port, bool wantRtcp, bool ipv6);

private:
    bool FindFreePorts(tSockAddr local, bool wantRtcp);

    tLog* const log_;
    const std::string name_;
    tPortPair ports_;
    std::optional<uint32_t> lastCallEnd_;
};

// Port 0 takes any free pair. 0, 8 (no free port) or 29 (unknown host); `out` is null after a
// failure.
uint32_t CreatePreUdpTransport(std::unique_ptr<tPreUdpTransport>& out, tiTransportOwner& owner,
                               const char* localHost, uint16_t port, bool wantRtcp, bool ipv6);
