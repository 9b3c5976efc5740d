#pragma once

#include <string>

#include "platform/lock.h"
#include "rtp/owed_packets.h"
#include "rtp/transport.h"

// The client is the network. Its send callback runs later, in FinishSends, since sending happens
// under locks that the client may want.
class tAppTransport final : public tTransport {
public:
    tAppTransport(tiTransportOwner& owner, tiTransportErrorListener& errors);
    ~tAppTransport() override;

    void SendRTP(std::span<const uint8_t> data) override { Owe(0, data); }
    void SendRTCP(std::span<const uint8_t> data) override {
        if (rtcp_) Owe(1, data);
    }
    uint32_t Open(const tTransportParams& params, tPreUdpTransport* reserved) override;
    void Close() override;
    uint32_t SetTOS(uint32_t) override { return ZEL_NOT_ALLOWED; }
    void FinishSends() override;
    Event* GetOwedEvent() override { return &owed_.GetEvent(); }

private:
    void Owe(uint32_t kind, std::span<const uint8_t> data);

    tiTransportOwner& owner_;
    tiTransportErrorListener& errors_;
    const std::string name_;
    bool rtcp_ = false;

    tLock run_{LockRank::Packets, "application send"};  // held while the client sends
    bool running_ = false;
    std::function<void(uint32_t, std::span<const uint8_t>)> send_;
    std::function<void()> release_;
    tOwedPackets owed_;
};
