#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "base/log.h"
#include "platform/clock.h"
#include "platform/event.h"
#include "rtp/pre_udp_transport.h"
#include "rtp/rtp_address.h"
#include "zelaudiolib.h"

// What a transport sees of its channel.
class tiTransportOwner {
public:
    virtual const char* GetName() const = 0;
    virtual tLog* GetLog() = 0;  // may be null
    virtual bool IsVideo() const = 0;
    virtual bool IsRtcpDisabled() const = 0;

    // A datagram arrived, on the transport's thread and under none of its locks. The bytes may be
    // changed in place. True when it was accepted: replies then leave by the way it came.
    // `waitedMs`: since it arrived, as this process may have stood still.
    virtual bool OnRtpPacket(const RTP_Address& sender, std::span<uint8_t> data,
                             uint32_t waitedMs) = 0;
    virtual bool OnRtcpPacket(const RTP_Address& sender, std::span<uint8_t> data) = 0;

    // Queues a client callback behind the events of this channel, to be called without locks.
    virtual void OweEvent(std::function<void()> call) = 0;

protected:
    ~tiTransportOwner() = default;
};

// Called by whoever sends or by the transport's thread. The code is the system's own, for logs
// only.
class tiTransportErrorListener {
public:
    virtual void OnSendError(uint32_t code) = 0;
    virtual void OnReceiveError(uint32_t code) = 0;

protected:
    ~tiTransportErrorListener() = default;
};

struct tTransportParams {
    uint32_t kind = ZEL_TRANSPORT_APPLICATION;  // ZEL_TRANSPORT_...

    // The application's transport. `send` gets 0 for RTP or 1 for RTCP.
    std::function<void(uint32_t kind, std::span<const uint8_t> data)> send;
    std::function<void()> release;

    // UDP. Host texts may be null: nobody to send to, any local address.
    const char* remoteHost = nullptr;
    uint16_t remotePort = 0;  // 0: send nothing
    const char* localHost = nullptr;
    uint16_t localPort = 0;  // 0: receive nothing
    bool ipv6 = false;
};

// Carries a channel's packets. The destructor closes it.
class tTransport {
public:
    virtual ~tTransport() = default;

    // Any thread, under any lock but leaves. Errors go to the log and the error listener.
    virtual void SendRTP(std::span<const uint8_t> data) = 0;
    virtual void SendRTCP(std::span<const uint8_t> data) = 0;

    // ZEL_OK, ZEL_INVALID, ZEL_NO_TRANSPORT or ZEL_NO_HOST. `reserved`: only for reserved ports; it
    // must outlive this.
    virtual uint32_t Open(const tTransportParams& params, tPreUdpTransport* reserved) = 0;

    // Waits for the receive thread and for the client's send callback: hold neither the channel
    // lock nor a later one.
    virtual void Close() = 0;

    virtual uint32_t SetTOS(uint32_t tos) = 0;  // ZEL_INCOMPLETE: not on all sockets

    // Where RTP goes, and the way to send it elsewhere, and RTCP to the next port there. A client's
    // own transport knows its way itself.
    virtual RTP_Address GetRemote() { return {}; }
    virtual void Redirect(const RTP_Address& /*rtp*/) {}
    // To another port of the same host, too.
    virtual void SendRTCPCopy(std::span<const uint8_t> /*data*/, uint16_t /*port*/) {}

    // Calls the client's send callback for what was sent until now, and returns when it has seen
    // all of it. The send thread does this after each pass, and after an application's own send.
    // Hold neither the channel lock nor a later one. Sockets owe nothing.
    virtual void FinishSends() {}

    // Signalled while FinishSends has something to do. Null: never.
    virtual Event* GetOwedEvent() { return nullptr; }
};

// Null for an unknown kind.
std::unique_ptr<tTransport> CreateTransport(uint32_t kind, tiTransportOwner& owner,
                                            tiTransportErrorListener& errors,
                                            const Clock& clock = Clock::System());
