// What is known of those who are seen in a channel, and how they are shown.
#include <algorithm>

#include "engine/channel_video.h"
#include "engine/media_engine.h"

namespace {

constexpr int32_t kFarthestLeadMs = 2000;

// Of a remote clock: 32.32 seconds.
uint64_t ToNtp(uint32_t seconds, uint32_t fraction) {
    return uint64_t{seconds} << 32 | fraction;
}

enum DecodeFlag : uint32_t { kDeblock = 1, kDering = 2, kHideKeyPictures = 4, kKeepState = 8 };

}  // namespace

uint32_t tChannelVideo::GetStatistics(uint32_t participant, tZelVideoStatistics& out) {
    const auto found = decoder_->GetParticipant(participant);
    if (!found)
        return channel_.Fail(ZEL_NO_PARTICIPANT,
                             "GetStatistics[video]: participant %u isn't registered", participant);
    const tVideoParticipantInfo info = found->GetInfo();
    const char* const codec = GetCodecName(info.codecType);
    if (!codec) return channel_.Fail(ZEL_FAILED, "GetStatistics[video]: can't get decoder info");
    const tVideoParticipantStats counts = found->GetStatistics();
    const tImageFormat format = found->GetParams().format.value_or(tImageFormat{});
    out = {};
    out.codec = codec;
    out.payload_type = info.payloadType;
    out.width = format.width;
    out.height = format.height;
    out.received = counts.totals.packets;
    out.lost = counts.repair.lost;
    out.rebuilt = counts.repair.rebuilt;
    out.retransmitted = counts.repair.resent;
    out.media_bytes = counts.totals.payloadBytes;
    out.total_bytes = counts.totals.bytes;
    out.pictures = counts.totals.pictures;
    out.key_pictures = counts.totals.keyPictures;
    out.media_rate = counts.rates.payloadBytes;
    out.total_rate = counts.rates.bytes;
    out.picture_rate = counts.rates.milliPictures;
    out.packet_rate = counts.rates.milliPackets;
    out.jitter = counts.jitter;
    out.hold = counts.retransmitHold;
    out.buffered = counts.bufferedSpan;
    out.restarts = counts.repair.restarts;
    return ZEL_OK;
}

void tChannelVideo::ResetStatistics(uint32_t participant) {
    if (const auto found = decoder_->GetParticipant(participant)) found->ResetStatistics();
}

void tChannelVideo::ApplyDecodeSettings(tParticipantSink& participant,
                                        const tZelDecodeSettings& settings) {
    tVideoParticipantParams params;
    const auto take = [&](uint32_t flag, std::optional<bool>& field) {
        if (settings.mask & flag) field = (settings.flags & flag) != 0;
    };
    take(kDeblock, params.deblock);
    take(kDering, params.dering);
    take(kHideKeyPictures, params.hideKeyPictures);
    take(kKeepState, params.keepState);
    participant.SetParams(params);
}

uint32_t tChannelVideo::SetDecodeSettings(uint32_t participant,
                                          const tZelDecodeSettings& settings) {
    const tLogScope scope(&log_, kLogFull,
                          "%s: tMediaChannel::SetVideoDecodeSettings(id=%u f=%08X fm=%08X)",
                          channel_.GetName(), participant, settings.flags, settings.mask);
    if (participant == 0) {
        const tLockGuard guard(channel_.GetLock());
        decodeSettings_.flags =
            (decodeSettings_.flags & ~settings.mask) | (settings.flags & settings.mask);
        decodeSettings_.mask |= settings.mask;
        return ZEL_OK;
    }
    const auto found = decoder_->GetParticipant(participant);
    if (!found) {
        log_.Print(kLogErrors, "Participant %u isn't registered", participant);
        return ZEL_NO_PARTICIPANT;
    }
    ApplyDecodeSettings(*found, settings);
    log_.Print(kLogFull, "Settings changed to f=%08X (mask=%08X)", settings.flags, settings.mask);
    return ZEL_OK;
}

uint32_t tChannelVideo::GetDecodeSettings(uint32_t participant, tZelDecodeSettings& settings) {
    if (participant == 0) {
        const tLockGuard guard(channel_.GetLock());
        settings = decodeSettings_;
        return ZEL_OK;
    }
    const auto found = decoder_->GetParticipant(participant);
    if (!found)
        return channel_.Fail(ZEL_NO_PARTICIPANT,
                             "GetVideoDecodeSettings: participant %u isn't registered",
                             participant);
    const tVideoParticipantParams params = found->GetParams();
    const auto bit = [](uint32_t flag, const std::optional<bool>& field) {
        return field.value_or(false) ? flag : 0;
    };
    settings.flags = bit(kDeblock, params.deblock) | bit(kDering, params.dering) |
                     bit(kHideKeyPictures, params.hideKeyPictures) |
                     bit(kKeepState, params.keepState);
    settings.mask = kDeblock | kDering | kHideKeyPictures | kKeepState;
    return ZEL_OK;
}

uint32_t tChannelVideo::GetSyncAudioChannel(uint32_t& channel) {
    channel = engine_.FindChannel(syncChannel_) ? syncChannel_.load() : 0;  // it may be gone
    return ZEL_OK;
}

uint32_t tChannelVideo::SetSyncAudioChannel(uint32_t channel) {
    syncChannel_ = channel;
    return ZEL_OK;
}

void tChannelVideo::FollowVoices() {
    const auto voices = engine_.FindChannel(syncChannel_);
    const bool follow = voices && voices->Audio();
    for (const uint32_t id : decoder_->GetParticipantList()) {
        const auto participant = decoder_->GetParticipant(id);
        if (!participant) continue;
        const tVideoParticipantInfo shown = participant->GetInfo();
        tVideoParticipantParams params;
        if (!follow) {
            params.renderDelay = 0;
        } else if (const auto lead = GetLead(id, shown, *voices)) {
            // Not the present delay: without new pictures the lead stays, however long that grows.
            const auto delay = static_cast<int32_t>(shown.renderDelay);
            const bool usable = *lead < kFarthestLeadMs;
            params.renderDelay = usable ? std::max(delay + *lead, 0) : 0;
        }
        participant->SetParams(params);  // while nothing is known, the delay stays
    }
}

std::optional<int32_t> tChannelVideo::GetLead(uint32_t id, const tVideoParticipantInfo& shown,
                                              tMediaChannel& voices) {
    tZelSenderReport report{};
    tZelSdesInfo person{};
    person.mask = ZEL_INFO_CNAME;
    if (shown.shownAt == 0 || session_.GetPeerReports(id, nullptr, &report, nullptr) != ZEL_OK ||
        ToNtp(report.ntp_seconds, report.ntp_fraction) == 0 ||
        session_.GetPeerInfo(id, person) != ZEL_OK) {
        return std::nullopt;
    }
    uint32_t rtpTime = 0, clockRate = 0, seconds = 0, fraction = 0;
    const uint32_t speaker = voices.GetSession().FindMatchingPeer(person, report);
    if (speaker == 0 || voices.Audio()->GetAudioPlayoutPosition(speaker, rtpTime, clockRate,
                                                                &seconds, &fraction) != ZEL_OK) {
        return std::nullopt;
    }
    const uint64_t heard = ToNtp(seconds, fraction);
    if (heard == 0) return std::nullopt;

    // Signed: the report may be newer than the picture.
    const auto sinceReport = static_cast<int32_t>(shown.timestamp - report.rtp_time);
    const double age = Clock::System().TickMs() - shown.shownAt;
    const auto sinceHeard =
        static_cast<int64_t>(ToNtp(report.ntp_seconds, report.ntp_fraction) - heard);
    const double lead = double(sinceReport) / 90 + age + double(sinceHeard) * 1000 / 4294967296.0;
    return static_cast<int32_t>(std::clamp(lead, -60000.0, 60000.0));
}
