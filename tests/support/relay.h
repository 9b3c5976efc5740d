#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "platform/socket.h"
#include "support/line.h"

// Stands between the ends of a call on this machine: each end sends to ports of the relay, and its
// packets come out of every other end's over a line. Where the ends listen it learns from what they
// send.
class Relay {
public:
    struct Datagram {
        uint32_t port;
        std::vector<uint8_t> bytes;
    };
    using Way = Line<Datagram>;
    enum Medium { kSound = 0, kPictures = 2 };  // places of RTP ports; RTCP has the next

    explicit Relay(uint32_t ends = 2);
    ~Relay();
    Relay(const Relay&) = delete;
    Relay& operator=(const Relay&) = delete;

    uint16_t PortFor(uint32_t end, Medium medium) const;
    Way& Between(uint32_t from, uint32_t to) { return ends_[from].out[to]; }
    Way& From(uint32_t end) { return Between(end, 1 - end); }  // of two
    void Step(uint32_t now);
    // As a router may do at any time: what an end hears comes from new ports, and the old ones are
    // dead.
    void ChangePorts(uint32_t end, Medium medium);

    // When the pictures of an end came by, by their RTP time.
    const std::map<uint32_t, uint32_t>& PicturesFrom(uint32_t end) const {
        return ends_[end].pictures;
    }
    uint64_t PictureBytesFrom(uint32_t end) const { return ends_[end].pictureBytes; }
    // How long each packet of an end's voice waits for its turn on the line, and when it came.
    struct Wait {
        uint32_t at, ms;
    };
    const std::vector<Wait>& VoiceWaitsFrom(uint32_t end) const { return ends_[end].voiceWaits; }

private:
    struct End {
        std::array<tSocket, 4> sockets{kNoSocket, kNoSocket, kNoSocket, kNoSocket};
        std::array<tSockAddr, 4> addresses;
        std::vector<Way> out;  // to each end; the one to itself is idle
        std::map<uint32_t, uint32_t> pictures;
        uint64_t pictureBytes = 0;
        std::vector<Wait> voiceWaits;
    };

    void Receive(uint32_t from, uint32_t now);

    std::vector<End> ends_;
    std::vector<tSocket> dead_;  // open, as nobody else is to get their ports
};
