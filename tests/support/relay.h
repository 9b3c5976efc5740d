#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "platform/socket.h"
#include "support/line.h"

// Stands between the two ends of a call on this machine: each end sends to ports of the relay, and
// its packets come out of the other end's over a line. Where the ends listen it learns from what
// they send.
class Relay {
public:
    struct Datagram {
        uint32_t port;
        std::vector<uint8_t> bytes;
    };
    using Way = Line<Datagram>;
    enum Medium { kSound = 0, kPictures = 2 };  // places of RTP ports; RTCP has the next

    Relay();
    ~Relay();
    Relay(const Relay&) = delete;
    Relay& operator=(const Relay&) = delete;

    uint16_t PortFor(uint32_t end, Medium medium) const;
    Way& From(uint32_t end) { return ends_[end].out; }
    void Step(uint32_t now);

    // When the pictures of an end came by, by their RTP time.
    const std::map<uint32_t, uint32_t>& PicturesFrom(uint32_t end) const {
        return ends_[end].pictures;
    }

private:
    struct End {
        std::array<tSocket, 4> sockets{kNoSocket, kNoSocket, kNoSocket, kNoSocket};
        std::array<tSockAddr, 4> addresses;
        Way out;
        std::map<uint32_t, uint32_t> pictures;
    };

    void Receive(End& end, uint32_t now);

    std::array<End, 2> ends_;
};
