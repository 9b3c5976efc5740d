/*
 * Wraps UDP sockets and address lookup for IPv4 and IPv6. A socket goes through CreateUdpSocket,
 * the options and BindSocket, then SendTo and ReceiveFrom, and ends in CloseSocket, which leaves
 * kNoSocket in the caller's variable. ResolveHost and ListAdapterAddresses run their listings
 * through tAddressCollector, which gives both the same rules for skipping and counting.
 */
#include "platform/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/ip.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <memory>

#include "platform/clock.h"
#include "platform/host_info.h"

namespace {

socklen_t LengthOf(int family) {
    if (family == AF_INET) return sizeof(sockaddr_in);
    if (family == AF_INET6) return sizeof(sockaddr_in6);
    return 0;
}

// Passes over the first addresses of a listing, keeps the next ones, and counts.
class tAddressCollector {
public:
    tAddressCollector(std::span<tSockAddr> out, uint32_t skip) : out_(out), skip_(skip) {}

    // With 6 usable addresses and a skip of 2, three places get the third to the fifth and the
    // count is 3; with no places at all nothing is stored and the count is 4.
    void Add(const sockaddr* address) {
        const socklen_t length = LengthOf(address->sa_family);
        // Other families, such as the link-layer entries of getifaddrs, use up neither a skip nor
        // a place.
        if (length == 0 || IsFull()) return;
        if (skip_ > 0) {
            --skip_;
            return;
        }
        if (!out_.empty()) {
            out_[count_] = {};
            out_[count_].length = length;
            std::memcpy(&out_[count_].storage, address, length);
        }
        ++count_;
    }
    bool IsFull() const { return !out_.empty() && count_ == out_.size(); }
    uint32_t Count() const { return count_; }

private:
    const std::span<tSockAddr> out_;
    uint32_t skip_;
    uint32_t count_ = 0;
};

bool GetOption(tSocket socket, int option, int& value) {
    socklen_t length = sizeof value;
    return getsockopt(socket, SOL_SOCKET, option, &value, &length) == 0;
}

bool SetOption(tSocket socket, int level, int option, int value) {
    return setsockopt(socket, level, option, &value, sizeof value) == 0;
}

// The system stamps datagrams with the wall time, which may be set meanwhile.
uint32_t WaitedMs(msghdr& message) {
    const cmsghdr* const stamp = CMSG_FIRSTHDR(&message);
    // Without SetArrivalTimes there is no stamp, and the wait counts as 0.
    if (!stamp || stamp->cmsg_level != SOL_SOCKET || stamp->cmsg_type != SCM_TIMESTAMP) return 0;
    timeval arrived;
    // Copied out, as the data of a control message need not be aligned for a timeval.
    std::memcpy(&arrived, CMSG_DATA(stamp), sizeof arrived);
    const int64_t since = int64_t{arrived.tv_sec} * 1'000'000 + arrived.tv_usec;
    const int64_t waited = static_cast<int64_t>(Clock::System().WallMicros()) - since;
    // A clock set back could give a negative wait and one set forward a huge one; the result stays
    // between 0 and an hour.
    return static_cast<uint32_t>(std::clamp<int64_t>(waited / 1000, 0, 3'600'000));
}

}  // namespace

tSockAddr AnyAddress(int family) {
    tSockAddr address;
    address.length = family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
    address.storage.ss_family = static_cast<sa_family_t>(family);
    return address;
}

bool IsAnyAddress(const tSockAddr& address) {
    if (address.Family() == AF_INET) return address.V4().sin_addr.s_addr == INADDR_ANY;
    return address.Family() == AF_INET6 && IN6_IS_ADDR_UNSPECIFIED(&address.V6().sin6_addr);
}

uint16_t GetPort(const tSockAddr& address) {
    if (address.Family() == AF_INET) return ntohs(address.V4().sin_port);
    if (address.Family() == AF_INET6) return ntohs(address.V6().sin6_port);
    return 0;
}

bool SetPort(tSockAddr& address, uint16_t port) {
    if (address.Family() == AF_INET) {
        address.V4().sin_port = htons(port);
    } else if (address.Family() == AF_INET6) {
        address.V6().sin6_port = htons(port);
    } else {
        return false;
    }
    return true;
}

bool SameHost(const tSockAddr& a, const tSockAddr& b) {
    if (a.Family() != b.Family()) return false;
    if (a.Family() == AF_INET) return a.V4().sin_addr.s_addr == b.V4().sin_addr.s_addr;
    return a.Family() == AF_INET6 && IN6_ARE_ADDR_EQUAL(&a.V6().sin6_addr, &b.V6().sin6_addr);
}

bool SameAddress(const tSockAddr& a, const tSockAddr& b) {
    if (!SameHost(a, b) || GetPort(a) != GetPort(b)) return false;
    return a.Family() == AF_INET || (a.V6().sin6_scope_id == b.V6().sin6_scope_id &&
                                     a.V6().sin6_flowinfo == b.V6().sin6_flowinfo);
}

std::string AddressToString(const tSockAddr& address) {
    std::array<char, INET6_ADDRSTRLEN> host{};
    const uint16_t port = GetPort(address);
    if (address.Family() == AF_INET) {
        inet_ntop(AF_INET, &address.V4().sin_addr, host.data(), host.size());
        return port ? std::string(host.data()) + ":" + std::to_string(port) : host.data();
    }
    if (address.Family() != AF_INET6) return "";
    inet_ntop(AF_INET6, &address.V6().sin6_addr, host.data(), host.size());
    std::string text = host.data();
    if (const uint32_t scope = address.V6().sin6_scope_id) text += "%" + std::to_string(scope);
    // Brackets keep the colon of the port apart from those of the address: scope 2 and port 5004
    // end in "%2]:5004". Port 0 counts as none.
    return port ? "[" + text + "]:" + std::to_string(port) : text;
}

uint32_t ResolveHost(const char* host, std::span<tSockAddr> out, uint32_t skip, int family) {
    const std::string name = host && *host ? host : GetHostName();
    if (name.empty()) return 0;

    addrinfo hints{};
    hints.ai_family = family;
    // One socket type is named because getaddrinfo otherwise lists each address once for every
    // type.
    hints.ai_socktype = SOCK_DGRAM;
    addrinfo* answers = nullptr;
    if (getaddrinfo(name.c_str(), nullptr, &hints, &answers) != 0) return 0;
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(answers, freeaddrinfo);

    tAddressCollector collector(out, skip);
    for (const addrinfo* answer = answers; answer; answer = answer->ai_next) {
        collector.Add(answer->ai_addr);
    }
    return collector.Count();
}

uint32_t ListAdapterAddresses(std::span<tSockAddr> out, uint32_t skip, int family,
                              bool skipLoopback) {
    ifaddrs* adapters = nullptr;
    if (getifaddrs(&adapters) != 0) return 0;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(adapters, freeifaddrs);

    tAddressCollector collector(out, skip);
    for (const ifaddrs* adapter = adapters; adapter; adapter = adapter->ifa_next) {
        if (!adapter->ifa_addr || !(adapter->ifa_flags & IFF_UP)) continue;
        if (skipLoopback && (adapter->ifa_flags & IFF_LOOPBACK)) continue;
        if (family != AF_UNSPEC && adapter->ifa_addr->sa_family != family) continue;
        collector.Add(adapter->ifa_addr);
    }
    return collector.Count();
}

uint32_t FindAdapter(const tSockAddr& address) {
    ifaddrs* adapters = nullptr;
    if (getifaddrs(&adapters) != 0) return 0;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(adapters, freeifaddrs);
    for (const ifaddrs* adapter = adapters; adapter; adapter = adapter->ifa_next) {
        tSockAddr its;
        if (adapter->ifa_addr) tAddressCollector({&its, 1}, 0).Add(adapter->ifa_addr);
        if (SameHost(its, address)) return if_nametoindex(adapter->ifa_name);
    }
    // No interface has index 0, so it can stand for not found.
    return 0;
}

bool CreateUdpSocket(tSocket& socket, int family) {
    // The variable must hold kNoSocket or a socket of the caller's own, since whatever it holds is
    // closed first.
    CloseSocket(socket);
    socket = ::socket(family, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP);
    if (socket == kNoSocket) return false;
    // Without this an IPv6 socket may also take IPv4 traffic and so claim the same port for both
    // families.
    if (family == AF_INET6 && !SetOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 1)) {
        // CloseSocket makes system calls that may overwrite errno, so the cause of the failure is
        // kept for the caller.
        const int error = errno;
        CloseSocket(socket);
        errno = error;
        return false;
    }
    return true;
}

bool CloseSocket(tSocket& socket) {
    const tSocket closing = socket;
    // Cleared before anything can fail, so a second call finds kNoSocket and just returns true.
    socket = kNoSocket;
    if (closing == kNoSocket) return true;
    // A UDP socket without a peer is never connected, and says so.
    const bool down = shutdown(closing, SHUT_RDWR) == 0 || errno == ENOTCONN;
    return close(closing) == 0 && down;
}

bool BindSocket(tSocket socket, const tSockAddr& address) {
    return bind(socket, address.Get(), address.length) == 0;
}

bool GetSocketAddress(tSocket socket, tSockAddr& address) {
    // Goes in as the room available and comes back as the length of the address.
    address.length = sizeof address.storage;
    return getsockname(socket, address.Get(), &address.length) == 0;
}

// Connecting a UDP socket makes the kernel pick a route and a local address, which is then read
// back. The port in `source` belongs to the probe and means nothing once that is closed.
bool GetRouteSource(const tSockAddr& remote, tSockAddr& source) {
    tSocket probe = kNoSocket;
    if (!CreateUdpSocket(probe, remote.Family())) return false;
    // Sends nothing: it only chooses the way.
    const bool found =
        connect(probe, remote.Get(), remote.length) == 0 && GetSocketAddress(probe, source);
    CloseSocket(probe);
    return found;
}

// Linux doubles the size that is set, to cover its own bookkeeping, and reports the doubled one:
// 65536 reads back as 131072 if the system's limit allows it.
bool GetSendBufferSize(tSocket socket, int& size) {
    return GetOption(socket, SO_SNDBUF, size);
}
bool SetSendBufferSize(tSocket socket, int size) {
    return SetOption(socket, SOL_SOCKET, SO_SNDBUF, size);
}
bool GetReceiveBufferSize(tSocket socket, int& size) {
    return GetOption(socket, SO_RCVBUF, size);
}
bool SetReceiveBufferSize(tSocket socket, int size) {
    return SetOption(socket, SOL_SOCKET, SO_RCVBUF, size);
}
bool SetReuseAddress(tSocket socket, bool on) {
    return SetOption(socket, SOL_SOCKET, SO_REUSEADDR, on);
}

bool SetNonBlocking(tSocket socket, bool on) {
    const int flags = fcntl(socket, F_GETFL);
    if (flags == -1) return false;
    return fcntl(socket, F_SETFL, on ? flags | O_NONBLOCK : flags & ~O_NONBLOCK) == 0;
}

bool SetTypeOfService(tSocket socket, uint32_t tos) {
    // The caller passes no family, and the two have different options, so the socket is asked for
    // its own.
    int family = 0;
    if (!GetOption(socket, SO_DOMAIN, family)) return false;
    const int value = static_cast<int>(tos);
    return family == AF_INET6 ? SetOption(socket, IPPROTO_IPV6, IPV6_TCLASS, value)
                              : SetOption(socket, IPPROTO_IP, IP_TOS, value);
}

bool SetArrivalTimes(tSocket socket, bool on) {
    return SetOption(socket, SOL_SOCKET, SO_TIMESTAMP, on);
}

// False also when a non-blocking socket has no room at the moment; errno tells the cases apart.
bool SendTo(tSocket socket, std::span<const uint8_t> data, const tSockAddr& to) {
    return sendto(socket, data.data(), data.size(), MSG_NOSIGNAL, to.Get(), to.length) ==
           static_cast<ssize_t>(data.size());
}

ReceiveResult ReceiveFrom(tSocket socket, std::span<uint8_t> buffer, size_t& length,
                          tSockAddr& from, uint32_t* waitedMs) {
    iovec piece{buffer.data(), buffer.size()};
    alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(timeval))> control;
    msghdr message{};
    message.msg_name = from.Get();
    message.msg_namelen = sizeof from.storage;
    message.msg_iov = &piece;
    message.msg_iovlen = 1;
    message.msg_control = control.data();
    message.msg_controllen = control.size();
    // MSG_TRUNC makes the call return the datagram's full length even if the buffer is shorter.
    const ssize_t received = recvmsg(socket, &message, MSG_TRUNC);
    if (received < 0) {
        const bool nothing = errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR;
        return nothing ? ReceiveResult::Nothing : ReceiveResult::Error;
    }
    // 1500 bytes for a buffer of 1200 return 1500: the datagram is gone from the queue and
    // reported as Nothing, with `length` untouched. An empty datagram passes with length 0.
    if (static_cast<size_t>(received) > buffer.size()) return ReceiveResult::Nothing;
    length = static_cast<size_t>(received);
    from.length = message.msg_namelen;
    if (waitedMs) *waitedMs = WaitedMs(message);
    return ReceiveResult::Datagram;
}
