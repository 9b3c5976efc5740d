/*
 * Keeps the channel's way to the network: the transport of a call and, if wanted, a UDP receiver
 * whose ports are reserved before it. AllocUDPReceiver works only while the channel is not
 * started; Open then builds the transport, on top of that receiver for ZEL_TRANSPORT_UDP_RECEIVER,
 * and hands it to the session. Close and FinishPackets fetch the transport under the channel lock
 * but call it after letting go of their guard. Errors that the transport reports reach the client
 * as events, at a limited rate.
 */
#include "engine/channel_ports.h"

#include "engine/media_engine.h"

namespace {

constexpr uint32_t kAlarmPauseMs = 2000;

// The kind decides which member of record.to is read; every kind but ZEL_TRANSPORT_APPLICATION is
// read as UDP. A client function that is null leaves its field in params at the default.
tTransportParams ToTransportParams(const tZelTransport& record, uint32_t handle) {
    tTransportParams params;
    params.kind = record.kind;
    if (record.kind == ZEL_TRANSPORT_APPLICATION) {
        const auto client = record.to.application;
        if (client.send) {
            // The client's functions and context are captured by value, so the record need not
            // outlive the call to Open.
            params.send = [client, handle](uint32_t kind, std::span<const uint8_t> data) {
                client.send(client.context, kind, data.data(), static_cast<uint32_t>(data.size()),
                            handle);
            };
        }
        if (client.release) {
            params.release = [client, handle] {
                const tClientCallScope scope(ClientCall::Event);
                client.release(client.context, handle);
            };
        }
    } else {
        const auto& udp = record.to.udp;
        params.remoteHost = udp.remote_host;
        params.remotePort = udp.remote_port;
        params.localHost = udp.local_host;
        params.localPort = udp.local_port;
        params.ipv6 = udp.ipv6 != 0;
    }
    return params;
}

}  // namespace

tChannelPorts::tChannelPorts(tMediaChannel& channel, tiTransportOwner& owner)
    : channel_(channel), owner_(owner), log_(*channel.GetLog()) {}

uint32_t tChannelPorts::AllocUDPReceiver(const char* localAddress, bool hostKnown, uint16_t port,
                                         bool noRtcp, bool owned, bool ipv6) {
    const tLogScope scope(
        &log_, kLogFull, "%s: tMediaChannel::AllocUDPReceiver(ip=%s,port=%u,rtcp=%d,ipv6=%d)",
        channel_.GetName(), localAddress ? localAddress : "none", port, !noRtcp, ipv6);
    if (channel_.IsStarted())
        return channel_.Fail(ZEL_NOT_ALLOWED, "AllocUDPReceiver: Channel is running");
    const tLockGuard guard(channel_.GetLock());
    // The old receiver goes before the new one is made, so that the same port can be taken again.
    // If that fails, the channel has no receiver at all, and nothing is marked as owned.
    receiverOwned_ = false;
    receiver_.reset();
    const uint32_t result =
        hostKnown ? CreatePreUdpTransport(receiver_, owner_, localAddress, port, !noRtcp, ipv6)
                  : uint32_t{ZEL_NO_HOST};
    if (!receiver_) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::AllocUDPReceiver: Failed to allocated port(s) %u at %s",
                   channel_.GetName(), port, localAddress ? localAddress : "none");
        // A missing receiver must not look like success, so a result of 0 is replaced by
        // ZEL_NOT_ALLOWED here.
        return result ? result : uint32_t{ZEL_NOT_ALLOWED};
    }
    uint16_t rtp = 0, rtcp = 0;
    // Only with port 0 does the caller not know the numbers in advance, so the ones that were
    // chosen go to the log.
    if (port == 0 && receiver_->GetPorts(&rtp, &rtcp)) {
        log_.Print(kLogFull, "Port %u is allocated for RTP", rtp);
        if (!noRtcp) log_.Print(kLogFull, "Port %u is allocated for RTCP", rtcp);
    }
    // An owned receiver is released by Close together with the transport; any other stays reserved
    // until ReleaseUDPReceiver or the next AllocUDPReceiver.
    receiverOwned_ = owned;
    return ZEL_OK;
}

uint32_t tChannelPorts::ReleaseUDPReceiver() {
    log_.Print(kLogFull, "%s: tMediaChannel::ReleaseUDPReceiver()", channel_.GetName());
    // Refused during a call, because the transport may have been opened on top of this receiver.
    if (channel_.IsStarted())
        return channel_.Fail(ZEL_NOT_ALLOWED, "ReleaseUDPReceiver: Channel is running");
    const tLockGuard guard(channel_.GetLock());
    if (!receiver_) return ZEL_INCOMPLETE;
    receiver_.reset();
    receiverOwned_ = false;
    return ZEL_OK;
}

uint32_t tChannelPorts::GetUDPReceiver(uint16_t* rtpPort, uint16_t* rtcpPort) {
    const tLockGuard guard(channel_.GetLock());
    return receiver_ && receiver_->GetPorts(rtpPort, rtcpPort) ? ZEL_OK : ZEL_INCOMPLETE;
}

uint32_t tChannelPorts::SetTOS(uint32_t tos) {
    log_.Print(kLogFull, "%s: tMediaChannel::SetTOS(TOS=%u)", channel_.GetName(), tos);
    const tLockGuard guard(channel_.GetLock());
    // With a transport the value must be accepted there first, and a refusal keeps the old tos_.
    // Without one it is only remembered, and Open applies it.
    if (transport_) {
        if (const uint32_t result = transport_->SetTOS(tos)) return result;
    }
    tos_ = tos;
    return ZEL_OK;
}

uint32_t tChannelPorts::GetTOS(uint32_t& tos) {
    tos = tos_;
    return ZEL_OK;
}

uint32_t tChannelPorts::Open(const tZelTransport& record, bool hostsKnown) {
    if (record.kind == ZEL_TRANSPORT_UDP_RECEIVER) {
        if (!receiver_) {
            log_.Print(kLogErrors, "Local RTP/RTCP ports are not allocated");
            return ZEL_NO_PORTS;
        }
        uint16_t rtcpPort = 0;
        // The receiver and the channel must agree on RTCP: a receiver without an RTCP port reports
        // 0, which fits only a channel with RTCP disabled. The reverse, a port that the channel
        // would not use, is refused too.
        if (!receiver_->GetPorts(nullptr, &rtcpPort) ||
            (rtcpPort == 0) != channel_.IsRtcpDisabled()) {
            log_.Print(kLogErrors, "Mismatch RTCP modes in ts_trans_pre_alloc_udp mode");
            return ZEL_INVALID;
        }
    }
    transport_ = CreateTransport(record.kind, owner_, *this);
    if (!transport_) {
        log_.Print(kLogErrors, "Can't create transport, type=%X", record.kind);
        return ZEL_NO_MEMORY;
    }
    log_.Print(kLogFull, "New transport created, obj=%p", static_cast<void*>(transport_.get()));

    // A plain pointer, as the receiver stays the property of this object. It therefore has to
    // outlive the open transport, which the order in Close provides for.
    tPreUdpTransport* const reserved =
        record.kind == ZEL_TRANSPORT_UDP_RECEIVER ? receiver_.get() : nullptr;
    const uint32_t result =
        hostsKnown ? transport_->Open(ToTransportParams(record, channel_.GetHandle()), reserved)
                   : uint32_t{ZEL_NO_HOST};
    if (result != ZEL_OK) {
        log_.Print(kLogErrors, "can't open transport, err = %X", result);
        return result;
    }
    // The session learns of the transport only once it is open, so it is never given one that
    // failed to open.
    channel_.GetSession().SetTransport(transport_.get(), !channel_.IsRtcpDisabled());
    // A refused TOS does not fail the call; it is reset to 0, so that GetTOS does not report a
    // value that is not in force. With 0 the transport is not asked at all.
    if (tos_ != 0 && transport_->SetTOS(tos_) != 0) {
        log_.Print(kLogWarnings, "fail to set TOS value=%u", tos_);
        tos_ = 0;
    }
    return ZEL_OK;
}

// Moves the transport out under the lock, so that others find none from then on, and closes it
// after the guard is gone. A second call finds nothing left to close.
void tChannelPorts::Close(bool afterCall) {
    std::shared_ptr<tTransport> transport;
    {
        const tLockGuard guard(channel_.GetLock());
        transport.swap(transport_);
    }
    if (transport) transport->Close();
    // Only after the transport is closed: a receiver that is kept is told when the call ended, and
    // an owned one is released.
    if (receiver_ && afterCall) receiver_->OnCallEnd(Clock::System().TickMs());
    if (receiverOwned_) receiver_.reset();
}

void tChannelPorts::FinishPackets() {
    std::shared_ptr<tTransport> transport;
    {
        const tLockGuard guard(channel_.GetLock());
        // The copy keeps the transport alive through FinishSends, even if Close takes it out of
        // transport_ meanwhile.
        transport = transport_;
    }
    if (transport) transport->FinishSends();
}

void tChannelPorts::OnSendError(uint32_t) {
    PostAlarm(ZEL_EVENT_SEND_ERROR, lastSendAlarm_);
}
void tChannelPorts::OnReceiveError(uint32_t) {
    PostAlarm(ZEL_EVENT_RECEIVE_ERROR, lastReceiveAlarm_);
}

// Each kind of error has its own time, so send errors do not hide receive errors. Alarms within
// the pause are dropped, not delayed, and do not prolong it, so lasting trouble still gives an
// event about every two seconds.
void tChannelPorts::PostAlarm(uint32_t code, std::atomic<uint32_t>& lastPost) {
    const uint32_t now = Clock::System().TickMs();
    // Unsigned subtraction stays right when the tick counter wraps: with lastPost at 4294967000
    // and now at 1000 the difference is 1296, which is still within the pause.
    if (now - lastPost < kAlarmPauseMs) return;
    lastPost = now;
    channel_.GetEngine().GetNotifications().PostChannelEvent(code, channel_.GetHandle(), 0);
}
