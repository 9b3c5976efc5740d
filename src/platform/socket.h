#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

// UDP sockets and addresses. Functions that answer bool leave the system's error in errno.

struct tSockAddr {
    socklen_t length = sizeof(sockaddr_in);
    sockaddr_storage storage{};

    int Family() const { return storage.ss_family; }
    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&storage); }
    sockaddr* Get() { return reinterpret_cast<sockaddr*>(&storage); }
    const sockaddr_in& V4() const { return reinterpret_cast<const sockaddr_in&>(storage); }
    sockaddr_in& V4() { return reinterpret_cast<sockaddr_in&>(storage); }
    const sockaddr_in6& V6() const { return reinterpret_cast<const sockaddr_in6&>(storage); }
    sockaddr_in6& V6() { return reinterpret_cast<sockaddr_in6&>(storage); }
};

tSockAddr AnyAddress(int family);             // AF_INET or AF_INET6, port 0
bool IsAnyAddress(const tSockAddr& address);  // false for another family
uint16_t GetPort(const tSockAddr& address);   // host order; 0 for another family
bool SetPort(tSockAddr& address, uint16_t port);
bool SameHost(const tSockAddr& a, const tSockAddr& b);
bool SameAddress(const tSockAddr& a, const tSockAddr& b);
std::string AddressToString(const tSockAddr& address);  // 1.2.3.4:5000, [::1]:5000, ::1 for port 0

// Fill `out` after passing over `skip` addresses; an empty `out` only counts. They return how many.
// A null or empty host is this one.
uint32_t ResolveHost(const char* host, std::span<tSockAddr> out, uint32_t skip, int family);
// AF_UNSPEC lists both families.
uint32_t ListAdapterAddresses(std::span<tSockAddr> out, uint32_t skip, int family,
                              bool skipLoopback);
// The number of the adapter that has the address; 0: none.
uint32_t FindAdapter(const tSockAddr& address);

using tSocket = int;
inline constexpr tSocket kNoSocket = -1;

// Closes a socket that the variable still holds. An IPv6 socket takes IPv6 only, so that an IPv4
// socket may have the same port.
bool CreateUdpSocket(tSocket& socket, int family);
bool CloseSocket(tSocket& socket);  // true when there was none
bool BindSocket(tSocket socket, const tSockAddr& address);
bool GetSocketAddress(tSocket socket, tSockAddr& address);
// From which address packets to `remote` leave now, when their socket is bound to none.
bool GetRouteSource(const tSockAddr& remote, tSockAddr& source);

bool GetSendBufferSize(tSocket socket, int& size);
bool SetSendBufferSize(tSocket socket, int size);
bool GetReceiveBufferSize(tSocket socket, int& size);
bool SetReceiveBufferSize(tSocket socket, int size);
bool SetReuseAddress(tSocket socket, bool on);
bool SetNonBlocking(tSocket socket, bool on);
bool SetTypeOfService(tSocket socket, uint32_t tos);
bool SetArrivalTimes(tSocket socket, bool on);

bool SendTo(tSocket socket, std::span<const uint8_t> data, const tSockAddr& to);

enum class ReceiveResult {
    Datagram,
    Nothing,  // none is there, or it was longer than the buffer and is gone
    Error,
};
// `waitedMs`: for how long the datagram has been here, 0 unless SetArrivalTimes is on.
ReceiveResult ReceiveFrom(tSocket socket, std::span<uint8_t> buffer, size_t& length,
                          tSockAddr& from, uint32_t* waitedMs = nullptr);
