// Remote participants of a channel: who they are, how they arrive, what they report and press.

#include "engine/media_channel.h"
#include "engine/media_engine.h"
#include "engine/process_state.h"
#include "media/dtmf_events.h"

namespace {

constexpr uint32_t kOutputDelayMs = 40;  // from the decoder to the ear

uint32_t RemainingLost(const tPacketCounters& packets) {
    return packets.lost > packets.rebuilt ? packets.lost - packets.rebuilt : 0;
}

}  // namespace

void tMediaChannel::OnPeer(uint32_t peer, bool added) {
    const uint32_t ssrc = session_.GetPeerSSRC(peer);
    const uint32_t now = Clock::System().TickMs();
    if (audio_.IsOpen()) {
        if (added)
            audio_.AddParticipant(peer);
        else
            audio_.RemoveParticipant(peer);
    }
    if (added)
        engine_.GetArs().AddParticipant(now, handle_, ssrc);
    else
        engine_.GetArs().RemoveParticipant(now, handle_, ssrc);

    EngineEvents().Post(handle_, [callbacks = callbacks_, handle = handle_, peer, added] {
        tLockGuard guard(callbacks->lock);
        const tZelParticipantCallback client = callbacks->participant;
        guard.unlock();
        const tClientCallScope scope(ClientCall::Event);
        if (client.function) client.function(client.context, handle, peer, added);
    });
    auto& notifications = engine_.GetNotifications();
    notifications.PostChannelEvent(added ? kParticipantAdded : kParticipantRemoved, handle_, peer);
    if (added && !firstParticipantSeen_) {
        firstParticipantSeen_ = true;
        notifications.PostChannelEvent(kFirstParticipant, handle_, peer);
    }
}

uint32_t tMediaChannel::GetParticipantCount(uint32_t& count) {
    const tLockGuard guard(lock_);
    count = session_.GetPeerCount();
    return ZEL_OK;
}

uint32_t tMediaChannel::EnumParticipants(uint32_t& count, uint32_t* ids, uint32_t start) {
    const tLockGuard guard(lock_);
    if (ids) count = count ? session_.GetPeers(count, ids, start) : 0;
    return ZEL_OK;
}

uint32_t tMediaChannel::FindParticipant(uint32_t participant) {
    const tLockGuard guard(lock_);
    return session_.IsPeerRegistered(participant) ? ZEL_OK : ZEL_NO_PARTICIPANT;
}

uint32_t tMediaChannel::GetParticipantCallback(tZelParticipantCallback& callback) {
    const tLockGuard guard(callbacks_->lock);
    callback = callbacks_->participant;
    return ZEL_OK;
}

uint32_t tMediaChannel::SetParticipantCallback(const tZelParticipantCallback& callback) {
    const tLockGuard guard(callbacks_->lock);
    callbacks_->participant = callback;
    return ZEL_OK;
}

uint32_t tMediaChannel::GetStatistics(uint32_t participant, tZelAudioStatistics& out) {
    const tLockGuard guard(lock_);
    if (!session_.IsPeerRegistered(participant)) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::GetStatistics[audio]: participant %u isn't registered",
                   GetName(), participant);
        return ZEL_NO_PARTICIPANT;
    }
    tParticipantInfo info;
    if (!audio_.IsOpen() || audio_.Decoder().GetParticipantInfo(participant, info) != 0) {
        log_.Print(kLogErrors, "%s: tMediaChannel::GetStatistics[audio]: can't get decoder params",
                   GetName());
        return ZEL_FAILED;
    }
    tParticipantStatistics counts;
    tJitterStatistics jitter;
    if (!audio_.Decoder().GetStatistics(participant, counts) ||
        !audio_.Decoder().GetJitterStatistics(participant, jitter)) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::GetStatistics[audio]: can't get audio engine params",
                   GetName());
        return ZEL_FAILED;
    }
    out = {};
    if (info.payloadType != 255) FillRateStatistics(participant, info.payloadType, out);
    out.codec = audio_.Decoder().GetCodecList().GetName(info.codecType);
    out.payload_type = static_cast<uint8_t>(info.payloadType);
    out.media_rate = counts.mediaRate;
    out.total_rate = counts.overheadRate;
    out.time = counts.elapsedMs;
    out.received = counts.packets.received;
    out.lost = RemainingLost(counts.packets);
    out.rebuilt = counts.packets.rebuilt;
    out.target_delay = jitter.targetDelayMs;
    out.maximum_delay = jitter.maximumDelayMs;
    out.collapses = jitter.collapseCount;
    out.collapsed = jitter.collapsedFrames;
    out.silence = info.silenceMs;
    out.buffered = jitter.bufferedTicks / 8;
    return ZEL_OK;
}

void tMediaChannel::FillRateStatistics(uint32_t participant, uint32_t payloadType,
                                       tZelAudioStatistics& out) {
    const tLockGuard session(session_.GetLock());
    tArsStatistics ars;
    if (!engine_.GetArs().GetStatistics(handle_, session_.GetPeerSSRC(participant),
                                        static_cast<uint8_t>(payloadType), ars)) {
        return;
    }
    out.round_trip = ars.roundTrip;
    out.report_trip = ars.reportTrip;
    out.bursts = ars.bursts[0];
    out.burst_interval = ars.bursts[1];
    out.burst_interval_min = ars.bursts[2];
    out.burst_interval_max = ars.bursts[3];
    out.burst_length = ars.bursts[4];
    out.burst_length_min = ars.bursts[5];
    out.burst_length_max = ars.bursts[6];
    out.burst_loss = ars.burstLoss;
    out.gap_loss = ars.gapLoss;
    out.loss_episodes = ars.lossEpisodes;
    out.rate_problems = ars.rateProblems;
}

uint32_t tMediaChannel::ResetStatistics(uint32_t participant) {
    const tLockGuard guard(lock_);
    if (!session_.IsPeerRegistered(participant)) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::ResetStatistics: participant %u isn't registered", GetName(),
                   participant);
        return ZEL_NO_PARTICIPANT;
    }
    if (audio_.IsOpen()) audio_.Decoder().ResetStatistics(participant);
    return ZEL_OK;
}

bool tMediaChannel::GetPlayoutInfo(uint32_t peer, std::array<uint32_t, 4>& values) {
    tParticipantStatistics counts;
    tJitterStatistics jitter;
    if (!audio_.IsOpen() || !audio_.Decoder().GetStatistics(peer, counts) ||
        !audio_.Decoder().GetJitterStatistics(peer, jitter)) {
        return false;
    }
    values = {counts.packets.received, counts.packets.rebuilt, RemainingLost(counts.packets),
              jitter.bufferedTicks / 8};
    return true;
}

uint32_t tMediaChannel::GetAudioPlayoutPosition(uint32_t participant, uint32_t& rtpTime,
                                                uint32_t& clockRate, uint32_t* ntpSeconds,
                                                uint32_t* ntpFraction) {
    if ((ntpSeconds == nullptr) != (ntpFraction == nullptr)) return ZEL_INVALID;
    const tLockGuard guard(lock_);
    if (!audio_.IsOpen()) return ZEL_NO_CHANNEL;
    if (!session_.IsPeerRegistered(participant)) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::GetAudioPlayoutPosition: participant %u isn't registered",
                   GetName(), participant);
        return ZEL_NO_PARTICIPANT;
    }
    tLastPacketInfo last;
    if (audio_.Decoder().GetLastPacketInfo(participant, last) != 0) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::GetAudioPlayoutPosition: Failed to get timestamp for "
                   "participant %u",
                   GetName(), participant);
        return ZEL_FAILED;
    }
    const uint32_t rate = last.payloadType == 255 ? 0 : GetClockRate(last.payloadType);
    if (rate != 8000 && rate != 16000) return ZEL_FAILED;
    clockRate = rate;
    rtpTime = static_cast<uint32_t>(last.rtpTimestamp) + last.playedSamples / (16000 / rate) -
              rate / 1000 * kOutputDelayMs;
    if (ntpSeconds) {
        uint64_t ntp = last.wallClock;
        if (ntp != 0) {
            ntp += (uint64_t{last.playedSamples} << 32) / 16000;
            ntp -= (uint64_t{kOutputDelayMs} << 32) / 1000;
        }
        *ntpSeconds = static_cast<uint32_t>(ntp >> 32);
        *ntpFraction = static_cast<uint32_t>(ntp);
    }
    return ZEL_OK;
}

// ---- Keys ----

// The number for a character. `method` is for the log.
uint32_t tMediaChannel::FindKeyEvent(uint32_t key, const char* method, uint32_t& event) {
    if (!audio_.IsOpen()) {
        log_.Print(kLogErrors, "%s: tMediaChannel::%s: can't get DTMF encoder", GetName(), method);
        return ZEL_FAILED;
    }
    const auto found = DtmfEventFromCharacter(key, audio_.Encoder().IsInBandDTMFEnabled());
    if (!found) return ZEL_INVALID;
    event = *found;
    return ZEL_OK;
}

uint32_t tMediaChannel::PushDTMFEvent(uint32_t key, uint32_t duration) {
    uint32_t event = 0;
    if (const uint32_t result = FindKeyEvent(key, "PushDTMFEvent", event)) {
        if (result == ZEL_INVALID) {
            log_.Print(kLogErrors, "%s: tMediaChannel::PushDTMFEvent: invalid arguments",
                       GetName());
        }
        return result;
    }
    if (state_ & kHeld) {
        log_.Print(
            kLogErrors,
            "%s: tMediaChannel::PushDTMFEvent: can't push DTMF event due to hold mode (state=%X)",
            GetName(), state_.load());
        return ZEL_ON_HOLD;
    }
    if (audio_.Encoder().PushDTMF(event, duration) == 0) return ZEL_OK;
    log_.Print(kLogErrors, "%s: tMediaChannel::PushDTMFEvent: can't push DTMF event (duration=%u)",
               GetName(), duration & 0xFFFF);
    return ZEL_FAILED;
}

uint32_t tMediaChannel::PushDTMFString(const char* keys, uint32_t duration) {
    if (!*keys) {
        log_.Print(kLogErrors, "%s: tMediaChannel::PushDTMFString: invalid string", GetName());
        return ZEL_INVALID;
    }
    // All or nothing: the text is understood before the first key goes out.
    std::vector<uint32_t> events;
    for (const char* key = keys; *key; ++key) {
        uint32_t event = 0;
        if (const uint32_t result =
                FindKeyEvent(static_cast<uint8_t>(*key), "PushDTMFEvent", event)) {
            if (result != ZEL_INVALID) return result;
            log_.Print(kLogErrors,
                       "%s: tMediaChannel::PushDTMFString: get DTMF event fail (string=%s)",
                       GetName(), keys);
            return result;
        }
        events.push_back(event);
    }
    if (state_ & kHeld) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::PushDTMFString: channel in the hold mode (state=%X)",
                   GetName(), state_.load());
        return ZEL_ON_HOLD;
    }
    for (const uint32_t event : events) {
        if (audio_.Encoder().PushDTMF(event, duration) == 0) continue;
        log_.Print(
            kLogErrors,
            "%s: tMediaChannel::PushDTMFString: can't push DTMF event (event=%u duration=%u)",
            GetName(), event, duration);
        return ZEL_FAILED;
    }
    return ZEL_OK;
}

uint32_t tMediaChannel::StartDTMFEvent(uint32_t key) {
    uint32_t event = 0;
    if (const uint32_t result = FindKeyEvent(key, "StartDTMFEvent", event)) {
        if (result == ZEL_INVALID) {
            log_.Print(kLogErrors,
                       "%s: tMediaChannel::StartDTMFEvent: can't start DTMF event due to invalid "
                       "argument (%u)",
                       GetName(), key);
        }
        return result;
    }
    if (state_ & kHeld) {
        log_.Print(
            kLogErrors,
            "%s: tMediaChannel::StartDTMFEvent: start DTMF event due to hold mode (state=%X)",
            GetName(), state_.load());
        return ZEL_ON_HOLD;
    }
    if (audio_.Encoder().StartDTMF(event) == 0) return ZEL_OK;
    log_.Print(kLogErrors, "%s: tMediaChannel::StartDTMFEvent: fail to start DTMF event",
               GetName());
    return ZEL_FAILED;
}

uint32_t tMediaChannel::StopDTMFEvent() {
    if (!audio_.IsOpen()) {
        log_.Print(kLogErrors, "%s: tMediaChannel::StopDTMFEvent: can't get DTMF encoder",
                   GetName());
        return ZEL_FAILED;
    }
    audio_.Encoder().StopDTMF();
    return ZEL_OK;
}

uint32_t tMediaChannel::GetDTMFParams(tZelDtmfParams& params) {
    const tLockGuard guard(lock_);
    const uint32_t asked = params.mask;
    params = {};
    if (asked & ZEL_DTMF_CALLBACK) {
        const tLockGuard callbacks(callbacks_->lock);
        params.mask |= ZEL_DTMF_CALLBACK;
        params.callback = callbacks_->key;
        params.context = callbacks_->keyContext;
    }
    if (!audio_.IsOpen()) return ZEL_OK;
    params.mask = asked & (ZEL_DTMF_CALLBACK | ZEL_DTMF_REDUNDANT | ZEL_DTMF_SEND_TONES |
                           ZEL_DTMF_DETECT_TONES | ZEL_DTMF_SUPPRESS_TONES);
    if (asked & ZEL_DTMF_REDUNDANT) params.redundant = audio_.Encoder().IsRedundantDTMFEnabled();
    if (asked & ZEL_DTMF_SEND_TONES) params.send_tones = audio_.Encoder().IsInBandDTMFEnabled();
    if (asked & ZEL_DTMF_DETECT_TONES) {
        params.detect_tones = audio_.Decoder().IsInBandDetectionEnabled();
    }
    if (asked & ZEL_DTMF_SUPPRESS_TONES) {
        params.suppress_tones = audio_.Decoder().IsInBandSuppressionEnabled();
    }
    return ZEL_OK;
}

uint32_t tMediaChannel::SetDTMFParams(const tZelDtmfParams& params) {
    const tLockGuard guard(lock_);
    if (!audio_.IsOpen()) {
        log_.Print(kLogErrors, "%s: tMediaChannel::SetDTMFParams: can't get DTMF decoder",
                   GetName());
        return ZEL_FAILED;
    }
    if (params.mask & ZEL_DTMF_CALLBACK) {
        const tLockGuard callbacks(callbacks_->lock);
        callbacks_->key = params.callback;
        callbacks_->keyContext = params.context;
    }
    if (params.mask & ZEL_DTMF_REDUNDANT) {
        audio_.Encoder().SetRedundantDTMFEnabled(params.redundant != 0);
    }
    if (params.mask & ZEL_DTMF_SEND_TONES) {
        audio_.Encoder().SetInBandDTMFEnabled(params.send_tones != 0);
    }
    if (params.mask & ZEL_DTMF_DETECT_TONES) {
        audio_.Decoder().SetInBandDetectionEnabled(params.detect_tones != 0);
    }
    if (params.mask & ZEL_DTMF_SUPPRESS_TONES) {
        audio_.Decoder().SetInBandSuppressEnabled(params.suppress_tones != 0);
    }
    return ZEL_OK;
}

void tMediaChannel::OnDTMF(uint32_t participant, uint32_t event, uint32_t state) {
    const uint32_t key = DtmfCharacterFromEvent(event);
    EngineEvents().Post(handle_, [callbacks = callbacks_, participant, key, state] {
        tLockGuard guard(callbacks->lock);
        const auto function = callbacks->key;
        void* const context = callbacks->keyContext;
        guard.unlock();
        const tClientCallScope scope(ClientCall::Event);
        if (function) function(context, participant, key, state);
    });
}
