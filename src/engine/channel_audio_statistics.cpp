// What is known of those who speak in a channel, and how they are played.
#include "engine/channel_audio.h"
#include "engine/media_engine.h"

namespace {

constexpr uint32_t kOutputDelayMs = 40;  // from the decoder to the ear

uint32_t RemainingLost(const tPacketCounters& packets) {
    return packets.lost > packets.rebuilt ? packets.lost - packets.rebuilt : 0;
}

}  // namespace

uint32_t tChannelAudio::GetStatistics(uint32_t participant, tZelAudioStatistics& out) {
    const tLockGuard guard(channel_.GetLock());
    if (!session_.IsPeerRegistered(participant))
        return channel_.Fail(ZEL_NO_PARTICIPANT,
                             "GetStatistics[audio]: participant %u isn't registered", participant);
    tParticipantInfo info;
    if (!decoder_->GetParticipantInfo(participant, info))
        return channel_.Fail(ZEL_FAILED, "GetStatistics[audio]: can't get decoder params");
    tParticipantStatistics counts;
    tJitterStatistics jitter;
    if (!decoder_->GetStatistics(participant, counts) ||
        !decoder_->GetJitterStatistics(participant, jitter))
        return channel_.Fail(ZEL_FAILED, "GetStatistics[audio]: can't get audio engine params");
    out = {};
    if (info.payloadType != 255) FillRateStatistics(participant, info.payloadType, out);
    out.codec = decoder_->GetCodecList().GetName(info.codecType);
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

void tChannelAudio::FillRateStatistics(uint32_t participant, uint32_t payloadType,
                                       tZelAudioStatistics& out) {
    const tLockGuard session(session_.GetLock());
    tArsStatistics ars;
    if (!rateControl_->GetStatistics(session_.GetPeerSSRC(participant),
                                     static_cast<uint8_t>(payloadType), ars)) {
        return;
    }
    out.round_trip = ars.roundTrip;
    out.report_trip = ars.reportTrip;
    out.bursts = ars.losses.bursts;
    out.burst_interval = ars.losses.interval;
    out.burst_interval_min = ars.losses.shortestInterval;
    out.burst_interval_max = ars.losses.longestInterval;
    out.burst_length = ars.losses.length;
    out.burst_length_min = ars.losses.shortestLength;
    out.burst_length_max = ars.losses.longestLength;
    out.burst_loss = static_cast<float>(ars.losses.burstLoss) / 256 * 100;
    out.gap_loss = static_cast<float>(ars.losses.gapLoss) / 256 * 100;
    out.loss_episodes = ars.lossEpisodes;
    out.rate_problems = ars.rateProblems;
}

bool tChannelAudio::GetPlayoutInfo(uint32_t peer, tPlayoutInfo& info) {
    tParticipantStatistics counts;
    tJitterStatistics jitter;
    if (!decoder_->GetStatistics(peer, counts) || !decoder_->GetJitterStatistics(peer, jitter)) {
        return false;
    }
    info = {counts.packets.received, RemainingLost(counts.packets), jitter.bufferedTicks / 8};
    return true;
}

uint32_t tChannelAudio::GetAudioPlayoutPosition(uint32_t participant, uint32_t& rtpTime,
                                                uint32_t& clockRate, uint32_t* ntpSeconds,
                                                uint32_t* ntpFraction) {
    if ((ntpSeconds == nullptr) != (ntpFraction == nullptr)) return ZEL_INVALID;
    const tLockGuard guard(channel_.GetLock());
    if (!session_.IsPeerRegistered(participant))
        return channel_.Fail(ZEL_NO_PARTICIPANT,
                             "GetAudioPlayoutPosition: participant %u isn't registered",
                             participant);
    tLastPacketInfo last;
    if (!decoder_->GetLastPacketInfo(participant, last))
        return channel_.Fail(ZEL_FAILED,
                             "GetAudioPlayoutPosition: Failed to get timestamp for participant %u",
                             participant);
    const uint32_t rate =
        last.payloadType == 255 ? 0 : channel_.Payloads().GetClockRate(last.payloadType);
    if (rate == 0) return ZEL_FAILED;
    clockRate = rate;
    rtpTime =
        static_cast<uint32_t>(last.rtpTimestamp + uint64_t{last.playedSamples} * rate / 16000 -
                              uint64_t{rate} * kOutputDelayMs / 1000);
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

void tChannelAudio::ResetStatistics(uint32_t participant) {
    decoder_->ResetStatistics(participant);
}

bool tChannelAudio::GetParticipantTimestamp(uint32_t participant, uint32_t& timestamp) {
    tClockInfo clock;
    const auto clockRef = decoder_->GetClockRef(participant);
    if (!clockRef || !clockRef->Invoke(clock)) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::RTP_GetParticipantInfo[audio]: can't get decoder params",
                   channel_.GetName());
        return false;
    }
    timestamp = clock.timestamp;
    return true;
}
