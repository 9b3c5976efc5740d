// What the client does with the channel's RTP session directly.
#include "engine/media_channel.h"

namespace {

constexpr uint32_t kLargestAppRtcp = 1400;

}  // namespace

uint32_t tMediaChannel::App_AddPayloadHandler(uint32_t payloadType, tZelAppRtpCallback callback,
                                              void* context) {
    const tLockGuard guard(lock_);
    return session_.RegisterAppPayload(payloadType, callback, context);
}

uint32_t tMediaChannel::App_RemovePayloadHandler(uint32_t payloadType) {
    const tLockGuard guard(lock_);
    return session_.UnregisterAppPayload(payloadType);
}

uint32_t tMediaChannel::App_RTPSend(const tZelAppRtp& packet) {
    const tLockGuard guard(lock_);
    if (!IsStarted()) {
        log_.Print(kLogErrors, "%s: tMediaChannel::App_RTPSend: session is not started (state=%X)",
                   GetName(), GetStateWord());
        return ZEL_NOT_STARTED;
    }
    return session_.AppRtpSend(packet);
}

uint32_t tMediaChannel::App_RTCPSetHandler(tZelAppRtcpCallback callback, void* context) {
    const tLockGuard guard(lock_);
    session_.SetAppRtcpHandler(callback, context);
    return ZEL_OK;
}

uint32_t tMediaChannel::App_RTCPSend(const tZelAppRtcp& packet) {
    if (packet.subtype >= 32 || packet.length > kLargestAppRtcp || packet.length % 4 != 0) {
        log_.Print(kLogErrors, "%s: tMediaChannel::App_RTCPSend: invalid arguments dt=%d ds=%u",
                   GetName(), packet.subtype, packet.length);
        return ZEL_INVALID;
    }
    const tLockGuard guard(lock_);
    if (!IsStarted()) {
        log_.Print(kLogErrors, "%s: tMediaChannel::App_RTCPSend: session is not started (state=%X)",
                   GetName(), GetStateWord());
        return ZEL_NOT_STARTED;
    }
    if (noRtcp_) {
        log_.Print(kLogErrors, "%s: tMediaChannel::App_RTCPSend: RTCP is disabled", GetName());
        return ZEL_RTCP_DISABLED;
    }
    return session_.AppRtcpSend(packet);
}

uint32_t tMediaChannel::RTP_GetChannelInfo(tZelSdesInfo& info) {
    const tLockGuard guard(lock_);
    const bool wantsTime = (info.mask & ZEL_INFO_RTP_TIME) != 0;
    if (const uint32_t result = session_.GetChannelInfo(info)) {
        log_.Print(kLogErrors, "%s: tMediaChannel::RTP_GetChannelInfo: can't get channel info",
                   GetName());
        return result;
    }
    info.mask &= ~uint32_t{ZEL_INFO_RTP_TIME};
    if (wantsTime && part_.GetTimestamp(info.rtp_time)) info.mask |= ZEL_INFO_RTP_TIME;
    return ZEL_OK;
}

uint32_t tMediaChannel::RTP_SetChannelInfo(tZelSdesInfo& info) {
    const tLockGuard guard(lock_);
    if (IsStarted()) info.mask &= ~uint32_t{ZEL_INFO_SSRC};
    const uint32_t result = session_.SetChannelInfo(info);
    if (result != ZEL_OK) {
        log_.Print(kLogErrors, "%s: tMediaChannel::RTP_SetChannelInfo: can't set channel info",
                   GetName());
    }
    return result;
}

uint32_t tMediaChannel::RTP_GetParticipantInfo(uint32_t participant, tZelSdesInfo& info) {
    const tLockGuard guard(lock_);
    if (!IsStarted()) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::RTP_GetParticipantInfo: session isn't started (state=%X)",
                   GetName(), GetStateWord());
        return ZEL_NOT_STARTED;
    }
    const bool wantsTime = (info.mask & ZEL_INFO_RTP_TIME) != 0;
    if (const uint32_t result = session_.GetPeerInfo(participant, info)) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::RTP_GetParticipantInfo: can't get participant info",
                   GetName());
        return result;
    }
    info.mask &= ~uint32_t{ZEL_INFO_RTP_TIME};
    if (wantsTime && part_.GetParticipantTimestamp(participant, info.rtp_time)) {
        info.mask |= ZEL_INFO_RTP_TIME;
    }
    return ZEL_OK;
}

uint32_t tMediaChannel::RTCP_GetChannelReport(tZelSenderReport& report) {
    const tLockGuard guard(lock_);
    return session_.GetLastSenderReport(report);
}

uint32_t tMediaChannel::RTCP_GetParticipantReports(uint32_t participant,
                                                   tZelReceiverReport* aboutParticipant,
                                                   tZelSenderReport* sent,
                                                   tZelReceiverReport* aboutChannel) {
    const tLockGuard guard(lock_);
    if (!IsStarted()) {
        log_.Print(
            kLogErrors,
            "%s: tMediaChannel::RTCP_GetParticipantReports: session isn't started (state=%X)",
            GetName(), GetStateWord());
        return ZEL_NOT_STARTED;
    }
    return session_.GetPeerReports(participant, aboutParticipant, sent, aboutChannel);
}

uint32_t tMediaChannel::SetEncryption(bool on) {
    log_.Print(kLogFull, "%s: tMediaChannel::SetEncryption(enc=%d)", GetName(), on);
    const tLockGuard guard(lock_);
    if (!IsStarted()) return ZEL_NOT_STARTED;
    if (on && secureMode_ != ZEL_SECURE_CALLBACKS) return ZEL_NO_CIPHER;
    session_.SetEncryption(on ? &cipher_ : nullptr);
    return ZEL_OK;
}

uint32_t tMediaChannel::GetEncryption(uint8_t& on) {
    const tLockGuard guard(lock_);
    if (!IsStarted()) return ZEL_NOT_STARTED;
    on = session_.GetEncryption() != nullptr;
    return ZEL_OK;
}

uint32_t tMediaChannel::GetAliveTimeouts(tZelAliveTimeouts& timeouts) {
    const tLockGuard guard(lock_);
    const tPeerAlarmThresholds limits = session_.GetAlarmThresholds();
    timeouts = {};
    const auto take = [&](uint32_t bit, uint32_t limit, uint32_t& field) {
        if (limit == tPeerAlarmThresholds::kOff) return;
        timeouts.mask |= bit;
        field = limit;
    };
    take(1, limits.silenceMs, timeouts.silence);
    take(2, limits.lossPerMille, timeouts.loss);
    take(4, limits.waitingMs, timeouts.delay);
    return ZEL_OK;
}

uint32_t tMediaChannel::SetAliveTimeouts(const tZelAliveTimeouts& timeouts) {
    tPeerAlarmThresholds limits;
    if (timeouts.mask & 1) limits.silenceMs = timeouts.silence;
    if (timeouts.mask & 2) limits.lossPerMille = timeouts.loss;
    if (timeouts.mask & 4) limits.waitingMs = timeouts.delay;
    const tLockGuard guard(lock_);
    session_.SetAlarmThresholds(limits);
    return ZEL_OK;
}
