#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "platform/lock.h"
#include "platform/thread.h"
#include "rtp/transport.h"

// Sockets for each local address: the first pair takes what comes to any of them, and a thread adds
// one for each address of the machine, so that replies leave from the address that the other end
// knows. When the network changes under a call, it leaves the choice of the address to the system.
class tUdpTransport final : public tTransport {
public:
    tUdpTransport(tiTransportOwner& owner, tiTransportErrorListener& errors, const Clock& clock);
    ~tUdpTransport() override;

    void SendRTP(std::span<const uint8_t> data) override { Send(kRtp, data); }
    void SendRTCP(std::span<const uint8_t> data) override { Send(kRtcp, data); }
    void SendRTCPCopy(std::span<const uint8_t> data, uint16_t port) override {
        Send(kRtcp, data, port);
    }
    uint32_t Open(const tTransportParams& params, tPreUdpTransport* reserved) override;
    void Close() override;
    uint32_t SetTOS(uint32_t tos) override;
    RTP_Address GetRemote() override;
    void Redirect(const RTP_Address& rtp) override;

private:
    enum Kind { kRtp, kRtcp };
    static constexpr uint32_t kMaxPairs = 32;

    struct Pair {
        tPortPair ports;
        bool own = true;        // else only lent
        bool offRoute = false;  // what it sends no longer gets out
        uint32_t accepted = 0;  // tick of the last datagram

        tSocket Socket(Kind kind) const { return kind == kRtp ? ports.rtp : ports.rtcp; }
    };
    struct Remote {
        tSockAddr address;
        std::string text;
        bool known = false;
    };

    uint32_t OpenLocal(const tTransportParams& params);
    uint32_t Attach(const tTransportParams& params, const tPreUdpTransport* reserved);
    uint32_t OpenRemote(const tTransportParams& params);
    bool Resolve(const char* host, bool ipv6, const char* which, tSockAddr& address);
    bool TryFirstSend();

    bool PreparePair(Pair& pair);
    void RaiseBuffer(const Pair& pair, const char* name, int size, bool (*get)(tSocket, int&),
                     bool (*set)(tSocket, int));
    void ReleasePair(Pair& pair);

    void Send(Kind kind, std::span<const uint8_t> data, uint16_t otherPort = 0);
    void Receive(Event& stop);
    bool WaitAndReceive(Event& stop);
    void ReceiveFromPair(uint32_t index, Kind kind, uint32_t now);
    void Accepted(uint32_t index, uint32_t now);

    void FollowNetwork(uint32_t now);
    void CheckRoute();
    void Leave(const tSockAddr& address);
    bool HasLeft(const tSockAddr& address) const;
    void RescanAdapters();
    void KeepPairs(std::span<tSockAddr> addresses, uint32_t& count);
    void AddPair(const tSockAddr& address);
    static void AllowReuse(const Pair& pair, bool on);
    bool ApplyTOS(const Pair& pair);

    tiTransportOwner& owner_;
    tiTransportErrorListener& errors_;
    const Clock& clock_;
    tLog* const log_;
    const std::string name_;

    tSockAddr local_;
    bool isLocalExplicit_ = true;
    std::optional<uint32_t> callBegins_;  // what waits in the ports from before is of the last one

    tLock lock_{LockRank::Transport, "transport"};
    std::array<Remote, 2> remotes_;         // by kind
    std::optional<tSockAddr> routeSource_;  // from where the system sends to them
    uint32_t routeAdapter_ = 0;
    std::vector<tSockAddr> left_;  // where the way no longer leads from; they may come back
    uint32_t networkChecked_ = 0;
    // Only the thread changes the pairs.
    std::array<Pair, kMaxPairs> pairs_;
    uint32_t pairCount_ = 0;
    std::optional<uint32_t> tos_;  // for pairs to come
    uint32_t sending_ = 0;         // the pair that sends: both kinds, as ends expect one host

    tFunctionThread thread_{"zel-udp", LockRank::Channel, [this](Event& stop) { Receive(stop); }};
};
