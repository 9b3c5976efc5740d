/*
 * Exercises address handling and UDP sockets against the real system, over the loopback interface.
 * Addresses are resolved from numeric text, then compared, printed and listed. The socket test
 * sends to itself, so a single socket shows sending, receiving, the limit of the buffer and the
 * time a datagram has waited.
 */
#include "platform/socket.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <vector>

namespace {

// Offers room for one address and expects just one. A port of 0 counts as none: such an address
// prints without port and, for IPv6, without brackets.
tSockAddr Resolved(const char* host, int family, uint16_t port = 0) {
    tSockAddr address;
    EXPECT_EQ(ResolveHost(host, {&address, 1}, 0, family), 1u) << host;
    SetPort(address, port);
    return address;
}

}  // namespace

TEST(SockAddr, ComparesAndPrints) {
    const tSockAddr v4 = Resolved("1.2.3.4", AF_INET, 5000);
    const tSockAddr v6 = Resolved("::1", AF_INET6, 5000);
    EXPECT_EQ(AddressToString(v4), "1.2.3.4:5000");
    EXPECT_EQ(AddressToString(v6), "[::1]:5000");
    EXPECT_EQ(AddressToString(Resolved("::1", AF_INET6)), "::1");
    EXPECT_EQ(AddressToString(Resolved("1.2.3.4", AF_INET)), "1.2.3.4");

    tSockAddr other = v4;
    SetPort(other, 5001);
    EXPECT_TRUE(SameHost(v4, other));
    EXPECT_FALSE(SameAddress(v4, other));
    EXPECT_FALSE(SameHost(v4, v6));
    EXPECT_TRUE(SameAddress(v6, v6));
    for (const int family : {AF_INET, AF_INET6}) EXPECT_TRUE(IsAnyAddress(AnyAddress(family)));
    EXPECT_FALSE(IsAnyAddress(v4));

    // A family that is neither IPv4 nor IPv6 has no port to set or read, and does not count as the
    // wildcard address either.
    tSockAddr unknown = AnyAddress(AF_UNIX);
    EXPECT_FALSE(SetPort(unknown, 1));
    EXPECT_EQ(GetPort(unknown), 0);
    EXPECT_FALSE(IsAnyAddress(unknown));
}

TEST(AddressLists, SkipAndCount) {
    // An empty list has room for nothing, so the call only counts. The second argument skips: of 3
    // addresses, skipping 2 yields the last one and returns 1, while skipping 3 returns 0.
    const uint32_t all = ListAdapterAddresses({}, 0, AF_UNSPEC, false);
    std::vector<tSockAddr> listed(all);
    ASSERT_GE(all, 1u);
    EXPECT_EQ(ListAdapterAddresses(listed, 0, AF_UNSPEC, false), all);
    tSockAddr last;
    EXPECT_EQ(ListAdapterAddresses({&last, 1}, all - 1, AF_UNSPEC, false), 1u);
    EXPECT_TRUE(SameAddress(last, listed.back()));
    EXPECT_EQ(ListAdapterAddresses({}, all, AF_UNSPEC, false), 0u);
    EXPECT_NE(FindAdapter(last), 0u);
    EXPECT_EQ(FindAdapter(AnyAddress(AF_INET)), 0u);

    // The name resolves to one address, and that one is skipped, so nothing is left to return.
    EXPECT_EQ(ResolveHost("127.0.0.1", {&last, 1}, 1, AF_INET), 0u);
    EXPECT_EQ(ResolveHost("no such host", {&last, 1}, 0, AF_INET), 0u);
}

TEST(Socket, CarriesDatagramsAndDropsWhatIsTooLong) {
    tSocket socket = kNoSocket;
    // Closing a socket that was never created succeeds.
    EXPECT_TRUE(CloseSocket(socket));
    ASSERT_TRUE(CreateUdpSocket(socket, AF_INET));
    // Port 0 lets the system choose a free one, which is why the address is asked for afterwards.
    ASSERT_TRUE(BindSocket(socket, Resolved("127.0.0.1", AF_INET)));
    ASSERT_TRUE(SetNonBlocking(socket, true));
    tSockAddr own;
    ASSERT_TRUE(GetSocketAddress(socket, own));

    std::array<uint8_t, 8> buffer;
    size_t length = 0;
    tSockAddr from;
    uint32_t waitedMs = 0;
    const auto receive = [&] { return ReceiveFrom(socket, buffer, length, from, &waitedMs); };
    ASSERT_TRUE(SetArrivalTimes(socket, true));
    EXPECT_EQ(receive(), ReceiveResult::Nothing);
    // Nine bytes don't fit the buffer of eight. The first receive below uses this datagram up and
    // reports Nothing; the second then gets the one that fits, marked by its 7.
    EXPECT_TRUE(SendTo(socket, std::array<uint8_t, 9>{}, own));
    EXPECT_TRUE(SendTo(socket, std::array<uint8_t, 8>{7}, own));
    usleep(20'000);
    EXPECT_EQ(receive(), ReceiveResult::Nothing);
    ASSERT_EQ(receive(), ReceiveResult::Datagram);
    EXPECT_EQ(length, 8u);
    EXPECT_EQ(buffer[0], 7);
    EXPECT_TRUE(SameAddress(from, own));
    // The system takes a moment until it notes them.
    for (int i = 0; i < 100 && waitedMs < 20; ++i) {
        // Each datagram lies in the queue for at least 20 ms before it is read, so waitedMs
        // reaches 20 as soon as arrival times are noted.
        EXPECT_TRUE(SendTo(socket, std::array<uint8_t, 8>{}, own));
        usleep(20'000);
        ASSERT_EQ(receive(), ReceiveResult::Datagram);
    }
    EXPECT_GE(waitedMs, 20u);

    EXPECT_TRUE(CloseSocket(socket));  // UDP sockets are never connected; that is no failure
    EXPECT_EQ(socket, kNoSocket);
}
