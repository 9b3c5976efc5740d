#include "ars/ars_stream_binding.h"

#include <algorithm>

#include "base/codec_types.h"
#include "rtp/rtp_packet.h"

namespace {

constexpr uint32_t kPayloadTypes = 128;

constexpr uint32_t GetClockRate(uint32_t codecType) {
    return GetCodecKind(codecType) == CodecKind::Video ? 90000 : 8000;
}

// Parity packets and keys come and go: what arrives of them is no measure of the way, and feedback
// about them finds no match.
constexpr bool IsSteady(uint32_t codecType) {
    const CodecKind kind = GetCodecKind(codecType);
    return (kind == CodecKind::Audio && codecType != CT_DTMF) || kind == CodecKind::Video;
}

}  // namespace

tArsStreamBinding::tArsStreamBinding(uint32_t now, uint32_t handle,
                                     const tArsChannelFinder& channels, tLog* log,
                                     std::unique_ptr<tiArsProfile> profile)
    : handle_(handle), channels_(channels), ars_(now, log, std::move(profile), *this), sent_(now) {}

bool tArsStreamBinding::IsVideo() const {
    return Profile().IsVideo();
}

tArsStreamProfile* tArsStreamBinding::VideoProfile() const {
    return IsVideo() ? static_cast<tArsStreamProfile*>(&Profile()) : nullptr;
}

void tArsStreamBinding::SetProfile(uint32_t now, std::unique_ptr<tiArsProfile> profile) {
    width_ = height_ = 0;
    ars_.SetProfile(now, std::move(profile));
}

void tArsStreamBinding::SetCollectorParams(const tArsCollectorParams& params) {
    collectorParams_ = params;
    for (const Participant& participant : participants_) participant.received->SetParams(params);
}

const tArsStreamBinding::Participant* tArsStreamBinding::Find(uint32_t ssrc) const {
    const auto found = std::ranges::find(participants_, ssrc, &Participant::ssrc);
    return found == participants_.end() ? nullptr : &*found;
}

bool tArsStreamBinding::AddParticipant(uint32_t now, uint32_t ssrc) {
    if (Find(ssrc)) return false;
    const uint32_t id = ars_.RegisterParticipant(now);
    auto received = std::make_unique<tStreamStatCollector>(now);
    received->SetParams(collectorParams_);
    participants_.push_back({ssrc, id, std::move(received)});
    return true;
}

bool tArsStreamBinding::RemoveParticipant(uint32_t now, uint32_t ssrc) {
    const Participant* const participant = Find(ssrc);
    if (!participant) return false;
    ars_.DeregisterParticipant(now, participant->id);
    participants_.erase(participants_.begin() + (participant - participants_.data()));
    return true;
}

void tArsStreamBinding::ResetParticipantStats(uint32_t ssrc) {
    if (const Participant* const participant = Find(ssrc)) participant->received->Clear();
}

void tArsStreamBinding::ResetAllParticipantStats() {
    for (const Participant& participant : participants_) participant.received->Clear();
}

void tArsStreamBinding::OnVideoArrived(const RTP_Packet& packet) {
    const Participant* const participant = Find(packet.participantKey);
    if (!participant) return;
    participant->received->NoteArrival(packet);
    if (participant->received->TakeReportReady()) ars_.OnReportReady(participant->id);
}

void tArsStreamBinding::OnPacketReceived(uint32_t arrival, const RTP_Packet& packet) {
    const Participant* const participant = Find(packet.participantKey);
    if (!participant) return;
    participant->received->PushPacket(arrival, GetClockRate(packet.codecType), packet);
    // For sound the usual reports are enough.
    if (participant->received->TakeReportReady() && IsVideo()) ars_.OnReportReady(participant->id);
}

void tArsStreamBinding::OnPacketSent(uint32_t now, const RTP_Packet& packet) {
    if (packet.codecType == TAV_STAT) return;
    const bool measured = IsSteady(packet.codecType);
    if (packet.payloadType != sentTypes_[lastSentType_].payloadType) {
        lastSentType_ = (lastSentType_ + 1) % sentTypes_.size();
        sentTypes_[lastSentType_] = {packet.payloadType, measured};
    }
    if (measured) sent_.PushPacket(now, packet);
}

void tArsStreamBinding::OnReportDue(uint32_t now, uint32_t id) {
    const auto channel = FindChannel();
    const auto participant = std::ranges::find(participants_, id, &Participant::id);
    if (!active_ || !channel || participant == participants_.end()) return;

    std::array<tArsFeedbackRecord, kPayloadTypes> records;
    const uint32_t count = participant->received->BuildRecords(now, records);
    if (count == 0) return;
    if (channel->NeedsIntraFrame(participant->ssrc)) {
        records[0].flags |= tArsFeedbackRecord::kWantsIntra;
    }
    std::array<uint8_t, kMaxArsReport + 3> report;  // padding needs room too
    const std::span<uint8_t> usable(report.data(), kMaxArsReport);
    uint32_t size = 0;
    for (uint32_t i = 0; i < count; ++i) {
        tArsFeedbackRecord& record = records[i];
        record.flags |= tArsFeedbackRecord::kSent;
        record.source = participant->ssrc;
        record.reserved = 0;
        uint32_t added = PackArsFeedbackRecord(record, usable, size);
        if (added == 0) {
            channel->SendArsPacket(usable.first(size));
            size = 0;
            added = PackArsFeedbackRecord(record, usable, 0);
        }
        size += added;
    }
    channel->SendArsPacket(usable.first(size));
}

const tArsStreamBinding::SentType* tArsStreamBinding::FindSentType(uint8_t payloadType) const {
    const auto found = std::ranges::find(sentTypes_, payloadType, &SentType::payloadType);
    return found == sentTypes_.end() ? nullptr : &*found;
}

void tArsStreamBinding::OnFeedback(uint32_t now, uint32_t ssrc, const tArsFeedbackRecord& record) {
    const Participant* const participant = Find(ssrc);
    const auto channel = FindChannel();
    const SentType* const type = FindSentType(record.payloadType);
    // One channel may hear reports about another's stream.
    if (!participant || !channel || !type || channel->GetLocalSSRC() != record.source) return;
    // The request stands in a report's first record, whatever that is about.
    if (record.flags & tArsFeedbackRecord::kWantsIntra) channel->RequestIntraFrame();
    if (type->measured) ars_.PushFeedback(now, participant->id, record);
}

bool tArsStreamBinding::ApplyMode(const tArsMode& mode) {
    const auto channel = FindChannel();
    if (!channel) return false;
    return IsVideo() ? channel->SetVideoMode(mode.video) : channel->SetAudioMode(mode.audio);
}

bool tArsStreamBinding::GetCurrentMode(tArsMode& mode) {
    const auto channel = FindChannel();
    if (!channel) return false;
    tArsStreamProfile* const video = VideoProfile();
    if (!video) return channel->GetAudioMode(mode.audio);
    if (!channel->GetVideoMode(mode.video)) return false;
    if (mode.video.width != width_ || mode.video.height != height_) {
        width_ = mode.video.width;
        height_ = mode.video.height;
        video->SetImageSize(width_, height_);
    }
    return true;
}

bool tArsStreamBinding::GetLossReport(const tArsFeedbackRecord& record,
                                      tLossStatCollector::Match& match) {
    return sent_.FindMatch(record, match);
}

void tArsStreamBinding::RequestRefresh() {
    if (const auto channel = FindChannel()) channel->RequestIntraFrameAfterLoss();
}

bool tArsStreamBinding::GetStatistics(uint32_t ssrc, uint8_t payloadType,
                                      tArsStatistics& statistics) const {
    const Participant* const participant = Find(ssrc);
    if (!participant) return false;
    participant->received->GetStatistics(payloadType, statistics.losses);
    const tArsParticipant::State state = ars_.GetParticipant(participant->id)->GetState();
    statistics.roundTrip = state.roundTrip;
    statistics.reportTrip = state.reportTrip;
    statistics.lossEpisodes = state.episodes;
    statistics.rateProblems = state.rateProblems;
    return true;
}
