#include "engine/lip_sync.h"

#include <algorithm>

#include "engine/media_engine.h"

namespace {

constexpr int32_t kFarthestLeadMs = 2000;

// Of a remote clock: 32.32 seconds.
uint64_t ToNtp(uint32_t seconds, uint32_t fraction) {
    return uint64_t{seconds} << 32 | fraction;
}

}  // namespace

uint32_t tLipSync::GetVoices(uint32_t& channel) const {
    channel = engine_.FindChannel(voices_) ? voices_.load() : 0;  // it may be gone
    return ZEL_OK;
}

uint32_t tLipSync::SetVoices(uint32_t channel) {
    voices_ = channel;
    return ZEL_OK;
}

void tLipSync::Adjust(tQLDecoderImpl& decoder) {
    const auto voices = engine_.FindChannel(voices_);
    const bool follow = voices && voices->Audio();
    for (const uint32_t id : decoder.GetParticipantList()) {
        const auto participant = decoder.GetParticipant(id);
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

std::optional<int32_t> tLipSync::GetLead(uint32_t id, const tVideoParticipantInfo& shown,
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
