/*
 * Passes clients' requests about descriptions, reports, their own RTP and RTCP packets, encryption
 * and time-outs to the channel's session. The public calls take the channel lock here, while
 * ChooseCipher counts on its caller to hold it. Requests that need a running call are refused with
 * a result code before the session sees them. ChooseCipher takes the cipher from a start record
 * and remembers the secure mode, by which SetEncryption later decides whether that cipher may be
 * switched on again.
 */
#include "engine/channel_rtp.h"

#include "engine/media_channel.h"

namespace {

constexpr uint32_t kLargestAppRtcp = 1400;

}  // namespace

// The session and the handle are taken from the channel at once, so the channel must have both
// before it makes this object, and the session must outlive it.
tChannelRtp::tChannelRtp(tMediaChannel& channel)
    : channel_(channel), session_(channel.GetSession()), cipher_(channel.GetHandle()) {}

uint32_t tChannelRtp::App_AddPayloadHandler(uint32_t payloadType, tZelAppRtpCallback callback,
                                            void* context) {
    const tLockGuard guard(channel_.GetLock());
    return session_.RegisterAppPayload(payloadType, callback, context);
}

uint32_t tChannelRtp::App_RemovePayloadHandler(uint32_t payloadType) {
    const tLockGuard guard(channel_.GetLock());
    return session_.UnregisterAppPayload(payloadType);
}

uint32_t tChannelRtp::App_RTPSend(const tZelAppRtp& packet) {
    const tLockGuard guard(channel_.GetLock());
    if (!channel_.IsStarted())
        return channel_.Fail(ZEL_NOT_STARTED, "App_RTPSend: session is not started (state=%X)",
                             channel_.GetStateWord());
    return session_.AppRtpSend(packet);
}

uint32_t tChannelRtp::App_RTCPSetHandler(tZelAppRtcpCallback callback, void* context) {
    const tLockGuard guard(channel_.GetLock());
    session_.SetAppRtcpHandler(callback, context);
    return ZEL_OK;
}

uint32_t tChannelRtp::App_RTCPSend(const tZelAppRtcp& packet) {
    // The subtype of an RTCP APP packet has five bits, so 31 is the largest that fits, and RTCP
    // counts lengths in 32-bit words, so the data must fill whole words. A length of 0 or 1400
    // passes, 1404 is too long and 1398 is no multiple of four.
    if (packet.subtype >= 32 || packet.length > kLargestAppRtcp || packet.length % 4 != 0)
        return channel_.Fail(ZEL_INVALID, "App_RTCPSend: invalid arguments dt=%d ds=%u",
                             packet.subtype, packet.length);
    const tLockGuard guard(channel_.GetLock());
    if (!channel_.IsStarted())
        return channel_.Fail(ZEL_NOT_STARTED, "App_RTCPSend: session is not started (state=%X)",
                             channel_.GetStateWord());
    if (channel_.IsRtcpDisabled())
        return channel_.Fail(ZEL_RTCP_DISABLED, "App_RTCPSend: RTCP is disabled");
    return session_.AppRtcpSend(packet);
}

uint32_t tChannelRtp::RTP_GetChannelInfo(tZelSdesInfo& info) {
    const tLockGuard guard(channel_.GetLock());
    // Read before the session gets the record, because the mask is both the client's question and
    // the place for the answer.
    const bool wantsTime = (info.mask & ZEL_INFO_RTP_TIME) != 0;
    if (const uint32_t result = session_.GetChannelInfo(info))
        return channel_.Fail(result, "RTP_GetChannelInfo: can't get channel info");
    // The time comes from the media part, not from the session. The bit is set again only when the
    // part has filled rtp_time, so a client must look at the mask even after ZEL_OK.
    info.mask &= ~uint32_t{ZEL_INFO_RTP_TIME};
    if (wantsTime && channel_.Part().GetTimestamp(info.rtp_time)) info.mask |= ZEL_INFO_RTP_TIME;
    return ZEL_OK;
}

uint32_t tChannelRtp::RTP_SetChannelInfo(tZelSdesInfo& info) {
    const tLockGuard guard(channel_.GetLock());
    // The SSRC names this end's stream to its peers, so it stays fixed during a call. The other
    // items are still applied, and the cleared bit in the client's record shows that this one was
    // not.
    if (channel_.IsStarted()) info.mask &= ~uint32_t{ZEL_INFO_SSRC};
    if (const uint32_t result = session_.SetChannelInfo(info))
        return channel_.Fail(result, "RTP_SetChannelInfo: can't set channel info");
    return ZEL_OK;
}

uint32_t tChannelRtp::RTP_GetParticipantInfo(uint32_t participant, tZelSdesInfo& info) {
    const tLockGuard guard(channel_.GetLock());
    if (!channel_.IsStarted())
        return channel_.Fail(ZEL_NOT_STARTED,
                             "RTP_GetParticipantInfo: session isn't started (state=%X)",
                             channel_.GetStateWord());
    const bool wantsTime = (info.mask & ZEL_INFO_RTP_TIME) != 0;
    if (const uint32_t result = session_.GetPeerInfo(participant, info))
        return channel_.Fail(result, "RTP_GetParticipantInfo: can't get participant info");
    info.mask &= ~uint32_t{ZEL_INFO_RTP_TIME};
    // A participant that the media part doesn't know costs only the time: the call still succeeds
    // with the session's items.
    if (wantsTime && channel_.Part().GetParticipantTimestamp(participant, info.rtp_time)) {
        info.mask |= ZEL_INFO_RTP_TIME;
    }
    return ZEL_OK;
}

uint32_t tChannelRtp::RTCP_GetChannelReport(tZelSenderReport& report) {
    const tLockGuard guard(channel_.GetLock());
    return session_.GetLastSenderReport(report);
}

uint32_t tChannelRtp::RTCP_GetParticipantReports(uint32_t participant,
                                                 tZelReceiverReport* aboutParticipant,
                                                 tZelSenderReport* sent,
                                                 tZelReceiverReport* aboutChannel) {
    const tLockGuard guard(channel_.GetLock());
    if (!channel_.IsStarted())
        return channel_.Fail(ZEL_NOT_STARTED,
                             "RTCP_GetParticipantReports: session isn't started (state=%X)",
                             channel_.GetStateWord());
    return session_.GetPeerReports(participant, aboutParticipant, sent, aboutChannel);
}

uint32_t tChannelRtp::ChooseCipher(const tZelAudioStart& start) {
    if (start.secure_mode > ZEL_SECURE_CALLBACKS) return ZEL_INVALID;
    if (start.secure_mode == ZEL_SECURE_CALLBACKS) {
        // Checked before anything is changed, so a refused record leaves the earlier cipher and
        // mode in place.
        if (!start.encrypt || !start.decrypt) return ZEL_NO_CIPHER;
        cipher_.Set(start.encrypt, start.decrypt, start.cipher_context);
        session_.SetEncryption(&cipher_);
    }
    secureMode_ = start.secure_mode;
    return ZEL_OK;
}

uint32_t tChannelRtp::SetEncryption(bool on) {
    channel_.GetLog()->Print(kLogFull, "%s: tMediaChannel::SetEncryption(enc=%d)",
                             channel_.GetName(), on);
    const tLockGuard guard(channel_.GetLock());
    if (!channel_.IsStarted()) return ZEL_NOT_STARTED;
    // Only the callback mode gives the adapter its functions, so no other mode may switch it on.
    // Switching off is allowed in each mode.
    if (on && secureMode_ != ZEL_SECURE_CALLBACKS) return ZEL_NO_CIPHER;
    // The adapter keeps its callbacks while the session has none, so encryption can be switched on
    // again without a new start.
    session_.SetEncryption(on ? &cipher_ : nullptr);
    return ZEL_OK;
}

uint32_t tChannelRtp::GetEncryption(uint8_t& on) {
    const tLockGuard guard(channel_.GetLock());
    if (!channel_.IsStarted()) return ZEL_NOT_STARTED;
    on = session_.GetEncryption() != nullptr;
    return ZEL_OK;
}

uint32_t tChannelRtp::GetAliveTimeouts(tZelAliveTimeouts& timeouts) {
    const tLockGuard guard(channel_.GetLock());
    const tPeerAlarmThresholds limits = session_.GetAlarmThresholds();
    // A limit that is off reads as 0 with its bit clear. With only a loss limit of 50 set, the
    // client gets mask 2, loss 50 and zeros elsewhere.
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

uint32_t tChannelRtp::SetAliveTimeouts(const tZelAliveTimeouts& timeouts) {
    // Replaces all three limits: one whose bit is clear goes back to its default and doesn't keep
    // its current value.
    tPeerAlarmThresholds limits;
    if (timeouts.mask & 1) limits.silenceMs = timeouts.silence;
    if (timeouts.mask & 2) limits.lossPerMille = timeouts.loss;
    if (timeouts.mask & 4) limits.waitingMs = timeouts.delay;
    const tLockGuard guard(channel_.GetLock());
    session_.SetAlarmThresholds(limits);
    return ZEL_OK;
}
