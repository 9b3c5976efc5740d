/*
 * Carries RTP and RTCP over pairs of UDP sockets. Open sets up pair 0, and unless a local address
 * was named, the receive thread binds further pairs to the machine's own addresses. Datagrams go
 * from poll through ReceiveFromPair to the owner, and when it accepts one, Accepted may let that
 * pair do the sending. Senders on other threads read the remotes, the pairs and sending_ under
 * lock_, and the thread changes them under it. The thread itself reads the pairs without the lock,
 * as nobody else changes them while it runs, so Close must stop it before it releases them.
 */
#include "rtp/udp_transport.h"

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

namespace {

constexpr uint32_t kNetworkCheckMs = 1000;
constexpr uint32_t kMaxPairsOfBridges = 8;  // each has an IPv4 and a link-local address
// For so long the sending pair may go without an accepted datagram before another one takes over.
constexpr uint32_t kSilentPairMs = 3000;
constexpr int kWaitMs = 1000;  // the stop event ends it early
constexpr size_t kLongestDatagram = 8281;

const char* NameOf(int kind) {
    return kind == 0 ? "RTP" : "RTCP";
}

// IPv4 goes to host byte order and SetHost turns it back; the IPv6 bytes are copied as they stand.
// The interface of a link-local address gets lost here.
RTP_Address ToRtpAddress(const tSockAddr& address) {
    RTP_Address out;
    out.port = GetPort(address);
    if (address.Family() == AF_INET) {
        out.kind = RTP_Address::kIPv4;
        out.ipv4 = ntohl(address.V4().sin_addr.s_addr);
    } else {
        out.kind = RTP_Address::kIPv6;
        std::copy_n(address.V6().sin6_addr.s6_addr, 16, out.ipv6.begin());
    }
    return out;
}

// What an address doesn't say, such as the interface, stays as it was.
void SetHost(tSockAddr& address, const RTP_Address& host) {
    SetPort(address, host.port);
    // The branch follows the kind of `host`, not the family of `address`: the caller must see that
    // they match, as Redirect does.
    if (host.kind == RTP_Address::kIPv6) {
        std::ranges::copy(host.ipv6, address.V6().sin6_addr.s6_addr);
    } else {
        address.V4().sin_addr.s_addr = htonl(host.ipv4);
    }
}

bool IsLinkLocal(const tSockAddr& address) {
    return address.Family() == AF_INET6 && IN6_IS_ADDR_LINKLOCAL(&address.V6().sin6_addr);
}

// Two IPv6 addresses that differ only in their last 8 bytes are in one network. IPv4 is never the
// same here, so there any new source counts as a change. Only the family of `a` is looked at: both
// must have the same.
bool SameNetwork(const tSockAddr& a, const tSockAddr& b) {
    constexpr size_t kPrefix = 8;
    return a.Family() == AF_INET6 &&
           std::memcmp(&a.V6().sin6_addr, &b.V6().sin6_addr, kPrefix) == 0;
}

// The machine's own addresses, each once.
uint32_t ListLocalAddresses(int family, std::span<tSockAddr> out) {
    const uint32_t found = ListAdapterAddresses(out, 0, family, false);
    uint32_t count = 0;
    for (uint32_t i = 0; i < found; ++i) {
        const auto isSame = [&](const tSockAddr& known) { return SameHost(known, out[i]); };
        if (IsAnyAddress(out[i]) || std::ranges::any_of(out.first(count), isSame)) continue;
        // `count` never gets ahead of `i`, so no entry is overwritten before it was read.
        out[count++] = out[i];
    }
    return count;
}

}  // namespace

// The owner, the listener and the clock are kept by reference and must outlive this.
tUdpTransport::tUdpTransport(tiTransportOwner& owner, tiTransportErrorListener& errors,
                             const Clock& clock)
    : owner_(owner),
      errors_(errors),
      clock_(clock),
      log_(owner.GetLog()),
      name_(std::string(owner.GetName()) + ".udp") {}

tUdpTransport::~tUdpTransport() {
    Close();
}

// The thread comes last, as it uses the pairs and the remotes at once. When a step fails, Close
// undoes the earlier ones; it goes by the sockets and not by pairCount_, so it also releases a
// pair that was opened but not yet counted.
uint32_t tUdpTransport::Open(const tTransportParams& params, tPreUdpTransport* reserved) {
    uint32_t result =
        params.kind == ZEL_TRANSPORT_UDP_RECEIVER ? Attach(params, reserved) : OpenLocal(params);
    if (result == 0) result = OpenRemote(params);
    // Without a local port there is no thread, and so no further pairs and no check of the
    // network: pair 0 sends everything.
    if (result == 0 && params.localPort != 0 && !thread_.StartPolling()) {
        LogPrintfSafe(log_, kLogErrors, "%s: fail to start transport thread", name_.c_str());
        result = ZEL_NO_TRANSPORT;
    }
    if (result != 0) {
        Close();
        return result;
    }
    LogPrintfSafe(log_, kLogFull, "%s: opened; local=%s, remote=%s", name_.c_str(),
                  AddressToString(local_).c_str(), remotes_[kRtp].text.c_str());
    return 0;
}

uint32_t tUdpTransport::OpenLocal(const tTransportParams& params) {
    if (params.kind != ZEL_TRANSPORT_UDP) return ZEL_INVALID;
    if (params.localPort == 0 && params.remotePort == 0) return ZEL_INVALID;
    // Stays the any address when no host is given; the sockets then hear what comes to each local
    // address, and the thread follows the network.
    local_ = AnyAddress(params.ipv6 ? AF_INET6 : AF_INET);
    isLocalExplicit_ = params.localHost && *params.localHost;
    if (!Resolve(params.localHost, params.ipv6, "local", local_)) return ZEL_NO_HOST;
    SetPort(local_, params.localPort);

    Pair& pair = pairs_[0];
    pair.own = true;
    if (!pair.ports.Open(local_, !owner_.IsRtcpDisabled()) || !PreparePair(pair)) {
        return ZEL_NO_TRANSPORT;
    }
    pairCount_ = 1;
    return 0;
}

// Borrows the sockets of `reserved`. As the pair isn't its own, ReleasePair only forgets them, and
// they stay open for their holder.
uint32_t tUdpTransport::Attach(const tTransportParams& params, const tPreUdpTransport* reserved) {
    if (!reserved || params.remotePort == 0) return ZEL_INVALID;
    const tPortPair& ports = reserved->Ports();
    // The remote address takes its family from local_, so the lent sockets must have the one that
    // was asked for.
    if (ports.address.Family() != (params.ipv6 ? AF_INET6 : AF_INET)) return ZEL_INVALID;
    local_ = ports.address;
    isLocalExplicit_ = !IsAnyAddress(local_);

    Pair& pair = pairs_[0];
    pair.own = false;
    pair.ports = ports;
    if (!PreparePair(pair)) return ZEL_NO_TRANSPORT;
    pairCount_ = 1;
    if (const auto lastCall = reserved->GetLastCallEnd()) {
        // The other end went on until it heard of the end, and then said goodbye. Later it's in
        // this call, perhaps before us.
        constexpr uint32_t kPartingMs = 1000;
        // If the last call ended at tick 5000, this one begins at 5400 when attached at 5400, but
        // at 6000 when attached at 9000. It is never later than now, which the subtraction in
        // ReceiveFromPair relies on.
        callBegins_ = *lastCall + std::min(clock_.TickMs() - *lastCall, kPartingMs);
    }
    return 0;
}

uint32_t tUdpTransport::OpenRemote(const tTransportParams& params) {
    Remote& rtp = remotes_[kRtp];
    rtp.address = AnyAddress(local_.Family());
    if (!Resolve(params.remoteHost, params.ipv6, "remote", rtp.address)) return ZEL_NO_HOST;
    Remote& rtcp = remotes_[kRtcp];
    rtcp.address = rtp.address;
    SetPort(rtp.address, params.remotePort);
    // Port 5004 gives 5005 for RTCP. A 0 stays 0, so neither remote is known and Send drops what
    // it gets.
    SetPort(rtcp.address, static_cast<uint16_t>(params.remotePort ? params.remotePort + 1 : 0));
    for (Remote& remote : remotes_) {
        // Still the any address when no host was given: there is nobody to send to.
        remote.known = GetPort(remote.address) != 0 && !IsAnyAddress(remote.address);
        remote.text = AddressToString(remote.address);
    }
    if (!TryFirstSend()) return ZEL_NO_TRANSPORT;
    return 0;
}

// No host is a success: `address` keeps what the caller put there, which is the any address for
// both callers.
bool tUdpTransport::Resolve(const char* host, bool ipv6, const char* which, tSockAddr& address) {
    if (!host || !*host) return true;
    if (ResolveHost(host, {&address, 1}, 0, ipv6 ? AF_INET6 : AF_INET) != 0) return true;
    LogPrintfSafe(log_, kLogErrors, "%s: fail to get %s address; ipv6=%d, host=%s, err=%d",
                  name_.c_str(), which, ipv6, host, errno);
    return false;
}

// IPv6 routes are often missing: better to hear of it now than with each packet.
bool tUdpTransport::TryFirstSend() {
    const Remote& remote = remotes_[kRtp];
    if (local_.Family() != AF_INET6 || !remote.known) return true;
    // An empty datagram is enough to make the system look for a route. ReceiveFromPair drops such
    // ones at the other end.
    if (SendTo(pairs_[0].ports.rtp, {}, remote.address)) return true;
    // Kept before the log call, which may change errno.
    const int error = errno;
    LogPrintfSafe(log_, kLogErrors, "%s: RTP [%08X] preventive send(%s) failed, error=%d",
                  name_.c_str(), pairs_[0].ports.rtp, remote.text.c_str(), error);
    // Only a missing route fails the opening. Other errors may pass, and later sends report them
    // again if they don't.
    return error != EHOSTUNREACH && error != ENETUNREACH;
}

// Only a socket that can't be made non-blocking spoils the pair: Send holds lock_ while it sends,
// and the thread serves all sockets in turn, so one that blocks would hold up the others. Arrival
// times and larger buffers are merely tried for.
bool tUdpTransport::PreparePair(Pair& pair) {
    for (const Kind kind : {kRtp, kRtcp}) {
        const tSocket socket = pair.Socket(kind);
        if (socket == kNoSocket || SetNonBlocking(socket, true)) continue;
        LogPrintfSafe(log_, kLogErrors, "%s: fail set 'non block' to %s socket [%08X]; err=%d",
                      name_.c_str(), NameOf(kind), socket, errno);
        return false;
    }
    for (const Kind kind : {kRtp, kRtcp}) SetArrivalTimes(pair.Socket(kind), true);
    // Video comes in bursts.
    const bool isVideo = owner_.IsVideo();
    RaiseBuffer(pair, "send", isVideo ? 524288 : 32768, GetSendBufferSize, SetSendBufferSize);
    RaiseBuffer(pair, "recv", isVideo ? 1048576 : 65536, GetReceiveBufferSize,
                SetReceiveBufferSize);
    for (const Kind kind : {kRtp, kRtcp}) {
        if (pair.Socket(kind) == kNoSocket) continue;
        LogPrintfSafe(log_, kLogFull, "%s: %s socket [%08X] %s, addr=%s", name_.c_str(),
                      NameOf(kind), pair.Socket(kind), pair.own ? "opened" : "attached",
                      AddressToString(pair.ports.AddressOf(kind)).c_str());
    }
    return true;
}

// Only for the RTP socket, which carries the media. A buffer that is large enough already is left
// alone, as setting it would shrink it: with 200000 bytes, audio keeps them, while video asks for
// more. After a failure the call goes on with what there is.
void tUdpTransport::RaiseBuffer(const Pair& pair, const char* name, int size,
                                bool (*get)(tSocket, int&), bool (*set)(tSocket, int)) {
    int current = 0;
    if (get(pair.ports.rtp, current) && current >= size) return;
    if (set(pair.ports.rtp, size)) return;
    LogPrintfSafe(log_, kLogWarnings,
                  "%s: fail set %s buffer (size=%d) to RTP socket [%08X]; err=%d", name_.c_str(),
                  name, size, pair.ports.rtp, errno);
}

void tUdpTransport::ReleasePair(Pair& pair) {
    for (const Kind kind : {kRtp, kRtcp}) {
        if (pair.Socket(kind) == kNoSocket) continue;
        LogPrintfSafe(log_, kLogFull, "%s: %s socket [%08X] %s", name_.c_str(), NameOf(kind),
                      pair.Socket(kind), pair.own ? "close" : "detach");
    }
    if (pair.own) pair.ports.Close();
    // An empty slot tells Close that there is nothing left to release.
    pair = {};
}

void tUdpTransport::Close() {
    // Before lock_ is taken: the thread takes it too, and waiting for the thread while holding it
    // would never end.
    thread_.Stop();
    const tLockGuard guard(lock_);
    // Closed already, or never opened. So the destructor may follow a Close, and Open may call it
    // after any failure.
    if (pairs_[0].ports.rtp == kNoSocket) return;
    for (Pair& pair : pairs_) ReleasePair(pair);
    pairCount_ = 0;
    sending_ = 0;
    routeSource_.reset();
    left_.clear();
    LogPrintfSafe(log_, kLogFull, "%s: closed", name_.c_str());
}

uint32_t tUdpTransport::SetTOS(uint32_t tos) {
    const tLockGuard guard(lock_);
    // Kept even if a socket refuses it, as AddPair applies it to later pairs.
    tos_ = tos;
    bool allSet = true;
    // No short cut with &&: the remaining pairs get the value even after one has failed.
    for (uint32_t i = 0; i < pairCount_; ++i) allSet &= ApplyTOS(pairs_[i]);
    if (!allSet) return ZEL_INCOMPLETE;
    return 0;
}

// Needs tos_ to be set, which both callers see to. Sockets that aren't there count as done.
bool tUdpTransport::ApplyTOS(const Pair& pair) {
    bool allSet = true;
    for (const Kind kind : {kRtp, kRtcp}) {
        const tSocket socket = pair.Socket(kind);
        if (socket == kNoSocket) continue;
        if (SetTypeOfService(socket, *tos_)) {
            LogPrintfSafe(log_, kLogFull, "%s: %s socket [%08X] set TOS=%u", name_.c_str(),
                          NameOf(kind), socket, *tos_);
        } else {
            LogPrintfSafe(log_, kLogErrors, "%s: %s socket [%08X] fail to set TOS=%u, error=%d",
                          name_.c_str(), NameOf(kind), socket, *tos_, errno);
            allSet = false;
        }
    }
    return allSet;
}

RTP_Address tUdpTransport::GetRemote() {
    const tLockGuard guard(lock_);
    return remotes_[kRtp].known ? ToRtpAddress(remotes_[kRtp].address) : RTP_Address();
}

void tUdpTransport::Redirect(const RTP_Address& rtp) {
    const tLockGuard guard(lock_);
    // The sockets can't send to the other family, so such an address is ignored.
    if (ToRtpAddress(remotes_[kRtp].address).kind != rtp.kind) return;
    for (const Kind kind : {kRtp, kRtcp}) {
        Remote& remote = remotes_[kind];
        RTP_Address to = rtp;
        if (kind == kRtcp) ++to.port;
        // The same address again changes nothing: routeSource_ stays, and CheckRoute still notices
        // a change of the network.
        if (ToRtpAddress(remote.address) == to) continue;
        SetHost(remote.address, to);
        remote.text = AddressToString(remote.address);
        routeSource_.reset();  // another way is no change of the network now
        LogPrintfSafe(log_, kLogFull, "%s: %s goes to %s from now on", name_.c_str(), NameOf(kind),
                      remote.text.c_str());
    }
}

// `otherPort` 0 means the usual port of this kind. With RTP going to port 5004, an RTCP copy for
// 5006 leaves by the RTCP socket, but one for 5004 by the RTP socket.
void tUdpTransport::Send(Kind kind, std::span<const uint8_t> data, uint16_t otherPort) {
    tSocket socket;
    int error;
    std::string to;
    {
        // Held while it sends, which never blocks: a pair may be closed at any time.
        const tLockGuard guard(lock_);
        // Relays may send media to wherever the last datagram to their RTP port came from.
        if (otherPort == GetPort(remotes_[kRtp].address)) kind = kRtp;
        const Remote& remote = remotes_[kind];
        if (!remote.known) return;
        // A copy, so that the other port holds for this datagram only.
        tSockAddr address = remote.address;
        if (otherPort != 0) SetPort(address, otherPort);
        socket = pairs_[sending_].Socket(kind);
        // Without an RTCP socket the packet is dropped without an error.
        if (socket == kNoSocket || SendTo(socket, data, address)) return;
        // The second try may overwrite errno; what gets reported is why the first one failed.
        error = errno;
        // The address that it is bound to may be gone.
        if (sending_ != 0 && SendTo(pairs_[0].Socket(kind), data, address)) {
            // If pair 3 was sending, pair 0 does from now on, and pair 3 is marked, so that
            // Accepted doesn't choose it again before CheckRoute finds the way leading from its
            // address.
            pairs_[std::exchange(sending_, 0)].offRoute = true;
            return;
        }
        to = AddressToString(address);
    }
    LogPrintfSafe(log_, kLogErrors, "%s: %s [%08X] sendto(%s, %zu) failed, error=%d", name_.c_str(),
                  NameOf(kind), socket, to.c_str(), data.size(), error);
    // After lock_ is released, so that the listener is free to call this transport. The socket may
    // be closed by now: here its number only serves the log.
    errors_.OnSendError(static_cast<uint32_t>(error));
}

void tUdpTransport::Receive(Event& stop) {
    tLogScope scope(log_, kLogFull, "%s: ThreadProc", name_.c_str());
    SetThreadPriority(ThreadPriority::AboveNormal);
    // With a named local address pair 0 is bound to it and remains the only one, so there is
    // nothing to scan or to follow.
    if (!isLocalExplicit_) {
        RescanAdapters();
        CheckRoute();
    }
    networkChecked_ = clock_.TickMs();
    for (bool goesOn = true; goesOn;) {
        TryStep([&] {
            goesOn = WaitAndReceive(stop);
            if (!isLocalExplicit_ && goesOn) FollowNetwork(clock_.TickMs());
        });
    }
}

void tUdpTransport::FollowNetwork(uint32_t now) {
    // Asked after each wait, which a busy call ends many times a second. The unsigned difference
    // stays right when the tick counter wraps.
    if (now - networkChecked_ < kNetworkCheckMs) return;
    networkChecked_ = now;
    // The route first: AddPair needs the new source and the addresses left behind to tell whether
    // a new pair may send.
    CheckRoute();
    RescanAdapters();
}

// When packets to the other end would leave from another address than until now, those that are
// bound to the old one get nowhere, as a rule.
void tUdpTransport::CheckRoute() {
    const tLockGuard guard(lock_);
    tSockAddr source;
    // Without a network the call waits for the next one.
    if (!remotes_[kRtp].known || !GetRouteSource(remotes_[kRtp].address, source)) return;
    // The usual case: the system still sends from the same address.
    if (routeSource_ && SameHost(*routeSource_, source)) return;
    // An adapter gets another IPv6 address each day, and keeps the old ones for a week.
    const uint32_t adapter = FindAdapter(source);
    // Both exchanges store the new values even if the change turns out not to matter, so that the
    // next check compares with the latest.
    const bool sameAdapter = std::exchange(routeAdapter_, adapter) == adapter;
    const auto before = std::exchange(routeSource_, source);
    // The first answer has nothing to be compared with. A new address in the same IPv6 network on
    // the same adapter is no move either: the old one still works, and its pair goes on sending.
    if (!before || (sameAdapter && SameNetwork(*before, source))) return;
    // Pair 0 is bound to no single address, so the system picks the source that fits the new way.
    sending_ = 0;
    Leave(*before);
    // Pair 0 is left out, as it is never off the route. A pair on the new source may send again,
    // even if an earlier change had ruled it out; the others may not.
    for (Pair& pair : std::span(pairs_).subspan(1, pairCount_ - 1)) {
        pair.offRoute = !SameHost(pair.ports.address, source);
        if (pair.offRoute) Leave(pair.ports.address);
    }
    LogPrintfSafe(log_, kLogFull, "%s: the way to %s leads from %s now", name_.c_str(),
                  remotes_[kRtp].text.c_str(), AddressToString(source).c_str());
}

// Each address once, so that going back and forth between two networks doesn't make the list grow.
void tUdpTransport::Leave(const tSockAddr& address) {
    if (!HasLeft(address)) left_.push_back(address);
}

bool tUdpTransport::HasLeft(const tSockAddr& address) const {
    return std::ranges::any_of(left_, [&](const tSockAddr& l) { return SameHost(l, address); });
}

// False when the thread is to end.
bool tUdpTransport::WaitAndReceive(Event& stop) {
    std::array<pollfd, 1 + 2 * kMaxPairs> waits;  // the stop event, then RTP and RTCP by pair
    waits[0] = {stop.Descriptor(), POLLIN, 0};
    for (uint32_t i = 0; i < pairCount_; ++i) {  // poll passes over sockets that aren't there
        waits[1 + 2 * i] = {pairs_[i].ports.rtp, POLLIN, 0};
        waits[2 + 2 * i] = {pairs_[i].ports.rtcp, POLLIN, 0};
    }
    const nfds_t count = 1 + 2 * pairCount_;
    if (poll(waits.data(), count, kWaitMs) < 0) {
        // A signal broke off the wait, which is no error. Any other failure ends the thread.
        if (errno == EINTR) return true;
        const int error = errno;
        LogPrintfSafe(log_, kLogErrors, "select() error=%d", error);
        errors_.OnReceiveError(static_cast<uint32_t>(error));
        return false;
    }
    // The stop event comes before datagrams of the same wait, which are left unread.
    if (waits[0].revents != 0) return false;
    const uint32_t now = clock_.TickMs();
    for (nfds_t i = 1; i < count; ++i) {
        // Entry 5 is pair (5 - 1) / 2 = 2, and as (5 - 1) % 2 is 0, its RTP socket. Each socket
        // gives one datagram per round, so a busy one can't starve the others; poll reports the
        // rest at once. An error on a socket counts too, so that reading fetches it.
        if (waits[i].revents) ReceiveFromPair((i - 1) / 2, (i - 1) % 2 == 0 ? kRtp : kRtcp, now);
    }
    return true;
}

void tUdpTransport::ReceiveFromPair(uint32_t index, Kind kind, uint32_t now) {
    std::array<uint8_t, kLongestDatagram> buffer;
    size_t length = 0;
    tSockAddr from;
    uint32_t waitedMs = 0;
    switch (ReceiveFrom(pairs_[index].Socket(kind), buffer, length, from, &waitedMs)) {
        case ReceiveResult::Nothing:
            return;
        case ReceiveResult::Error:
            errors_.OnReceiveError(static_cast<uint32_t>(errno));
            return;
        case ReceiveResult::Datagram:
            break;
    }
    if (length == 0 || from.Family() != local_.Family()) return;
    // Drops what arrived before this call. If it began at 6000 and now is 7000, a datagram that
    // waited 1500 ms came at 5500 and goes, while one that waited 400 ms stays.
    if (callBegins_ && waitedMs > now - *callBegins_) return;
    const std::span data(buffer.data(), length);
    const RTP_Address sender = ToRtpAddress(from);
    // Without lock_, as the owner may send or redirect from in here, and both take it.
    if (kind == kRtp ? owner_.OnRtpPacket(sender, data, waitedMs)
                     : owner_.OnRtcpPacket(sender, data)) {
        Accepted(index, now);
    }
}

// What the other end's packets reach is where it knows us: the first pair with an address that
// hears something sends from then on, until it falls silent and another one hears the other end.
void tUdpTransport::Accepted(uint32_t index, uint32_t now) {
    const tLockGuard guard(lock_);
    pairs_[index].accepted = now;
    // Pair 0 sends only until a better one is found, so any pair may take over from it. If pair 2
    // sends and last accepted something at 10000, a datagram on pair 5 changes nothing at 12000,
    // but makes pair 5 the sender at 13001.
    const bool isFree = sending_ == 0 || now - pairs_[sending_].accepted > kSilentPairMs;
    if (isFree && !pairs_[index].offRoute) sending_ = index;
}

void tUdpTransport::RescanAdapters() {
    std::array<tSockAddr, 64> addresses;
    uint32_t count = ListLocalAddresses(local_.Family(), addresses);
    if (count == 0) return;  // they couldn't be listed: there is always one
    // Leaves only addresses without a pair in the first `count` entries.
    KeepPairs(addresses, count);
    for (uint32_t i = 0; i < count; ++i) {
        const bool mayBeBridge = local_.Family() == AF_INET || IsLinkLocal(addresses[i]);
        // The limits count all pairs, pair 0 included: at 8 an IPv4 or link-local address is
        // passed over, other IPv6 addresses only at 32. So the loop goes on, as one of those may
        // still follow.
        if (pairCount_ >= (mayBeBridge ? kMaxPairsOfBridges : kMaxPairs)) continue;
        // The same port as pair 0. The system prefers the socket bound to the very address, so
        // what comes to it arrives at this pair and shows where the other end knows us.
        SetPort(addresses[i], GetPort(local_));
        AddPair(addresses[i]);
    }
}

// Drops the pairs whose address is gone, and strikes those addresses out that have one. The first
// pair stays whatever happens.
void tUdpTransport::KeepPairs(std::span<tSockAddr> addresses, uint32_t& count) {
    // Held for the whole pass: Send must not meet a closed socket or a sending_ that points to a
    // moved pair.
    const tLockGuard guard(lock_);
    uint32_t kept = 1;
    // Dropped pairs keep their 0, which hands the sending back to pair 0.
    std::array<uint32_t, kMaxPairs> movedTo{};
    for (uint32_t i = 1; i < pairCount_; ++i) {
        // Shrinks with each match, as the last address then takes the place of the one found.
        const auto end = addresses.begin() + count;
        const auto found = std::find_if(addresses.begin(), end, [&](const tSockAddr& address) {
            return SameHost(address, pairs_[i].ports.address);
        });
        if (found == end) {
            ReleasePair(pairs_[i]);
            continue;
        }
        *found = addresses[--count];
        movedTo[i] = kept;
        // Closes the gap and empties the old slot. Otherwise two slots would hold the same
        // sockets, and Close would close them twice.
        if (kept != i) pairs_[kept] = std::exchange(pairs_[i], {});
        ++kept;
    }
    pairCount_ = kept;
    // With pairs 0 to 3 and the address of pair 1 gone, pair 3 moves to slot 2, and sending_
    // follows from 3 to 2. Had pair 1 been sending, it becomes 0.
    sending_ = movedTo[sending_];
}

void tUdpTransport::AddPair(const tSockAddr& address) {
    Pair pair;
    // Only while it binds: nobody else may get at these ports.
    AllowReuse(pairs_[0], true);
    // Has an RTCP socket only if pair 0 has one.
    const bool opened = pair.ports.Open(address, pairs_[0].ports.rtcp != kNoSocket, true);
    AllowReuse(pairs_[0], false);
    // Pair 0 still hears this address. As it has no pair, the next scan tries it again.
    if (!opened) return;
    AllowReuse(pair, false);
    if (!PreparePair(pair)) {
        ReleasePair(pair);
        return;
    }
    // Only now, when the sockets are ready: senders needn't wait while they are opened and bound.
    const tLockGuard guard(lock_);
    if (tos_) ApplyTOS(pair);
    const bool isRoute = routeSource_ && SameHost(address, *routeSource_);
    // The address that the way leads from may send, even if it was left before. Any other one that
    // was left starts off the route.
    pair.offRoute = !isRoute && HasLeft(address);
    // RescanAdapters has made sure that there is a free slot.
    pairs_[pairCount_++] = pair;
}

void tUdpTransport::AllowReuse(const Pair& pair, bool on) {
    for (const Kind kind : {kRtp, kRtcp}) {
        if (pair.Socket(kind) != kNoSocket) SetReuseAddress(pair.Socket(kind), on);
    }
}
