#pragma once

#include <array>
#include <cstdint>

// Where a datagram came from, as the session compares it.
struct RTP_Address {
    enum Kind : uint32_t {
        kClient = 0,  // the client's own transport: an IPv4 address that it may leave 0
        kIPv4 = 1,
        kIPv6 = 3,
    };

    uint32_t kind = kClient;
    uint16_t port = 0;               // host order
    uint32_t ipv4 = 0;               // host order
    std::array<uint8_t, 16> ipv6{};  // wire order

    bool SameHost(const RTP_Address& other) const {
        if (kind != other.kind) return false;
        return kind == kIPv6 ? ipv6 == other.ipv6 : ipv4 == other.ipv4;
    }
    bool operator==(const RTP_Address& other) const {
        return SameHost(other) && port == other.port;
    }
};
