#pragma once

#include <atomic>
#include <memory>

#include "rtp/transport.h"

class tMediaChannel;

// A channel's way to the network: its transport, the ports that are reserved before a start, and
// the type of service. Called under the API lock unless a comment says otherwise. Answers are
// result codes.
class tChannelPorts final : private tiTransportErrorListener {
public:
    tChannelPorts(tMediaChannel& channel, tiTransportOwner& owner);

    uint32_t AllocUDPReceiver(const char* localAddress, bool hostKnown, uint16_t port, bool noRtcp,
                              bool owned, bool ipv6);
    uint32_t ReleaseUDPReceiver();
    uint32_t GetUDPReceiver(uint16_t* rtpPort, uint16_t* rtcpPort);  // null is fine
    uint32_t SetTOS(uint32_t tos);
    uint32_t GetTOS(uint32_t& tos);

    uint32_t Open(const tZelTransport& record, bool hostsKnown);  // channel lock
    void Close(bool afterCall);            // no channel lock, which the transport's thread takes
    void Release() { receiver_.reset(); }  // the reserved ports; channel lock
    // Without any lock: returns when the application transport has taken all packets sent so far.
    void FinishPackets();
    tTransport& Transport() { return *transport_; }  // on the channel's threads

private:
    void OnSendError(uint32_t code) override;
    void OnReceiveError(uint32_t code) override;
    void PostAlarm(uint32_t code, std::atomic<uint32_t>& lastPost);

    tMediaChannel& channel_;
    tiTransportOwner& owner_;
    tLog& log_;
    std::shared_ptr<tTransport> transport_;
    std::unique_ptr<tPreUdpTransport> receiver_;  // ports reserved before the start
    bool receiverOwned_ = false;                  // released by a stop
    uint32_t tos_ = 0;
    std::atomic<uint32_t> lastSendAlarm_{0};
    std::atomic<uint32_t> lastReceiveAlarm_{0};
};
