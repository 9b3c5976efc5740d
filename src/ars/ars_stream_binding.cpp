/*
 * Joins one channel to its rate controller, ars_. Received packets go to a collector per
 * participant, from which OnReportDue builds the reports; sent packets go to sent_, where feedback
 * later finds its match. OnFeedback filters the records that come in and hands the measurable ones
 * to ars_, which in turn reads and sets the encoder's mode through this object. Participants have
 * two names: the SSRC towards the network and the id towards ars_. The count of running video
 * streams is shared with other bindings.
 */
#include "ars/ars_stream_binding.h"

#include <algorithm>

#include "base/codec_types.h"
#include "rtp/rtp_packet.h"

namespace {

constexpr uint32_t kPayloadTypes = 128;
constexpr uint32_t kReportPauseMs = 2000;
constexpr float kCallFrameRate = 30.0f;

constexpr uint32_t GetClockRate(uint32_t codecType) {
    return GetCodecKind(codecType) == CodecKind::Video ? 90000 : 8000;
}

// Parity packets and keys come and go: what arrives of them is no measure of the way, and feedback
// about them finds no match.
constexpr bool IsSteady(uint32_t codecType) {
    // DTMF is of the audio kind, but is sent only around key presses, so it has to be excluded by
    // name.
    const CodecKind kind = GetCodecKind(codecType);
    return (kind == CodecKind::Audio && codecType != CT_DTMF) || kind == CodecKind::Video;
}

// The camera's best rate up to 30 pictures a second, else the next one above.
float BestCaptureRate(tiArsChannel& channel) {
    std::array<float, 64> rates;
    const uint32_t count = channel.GetCaptureRates(rates);
    // 0 means that none was found yet. Offers of 15, 25 and 60 give 25; of 50 and 60, 50; no offer
    // gives 30.
    float below = 0, above = 0;
    for (uint32_t i = 0; i < std::min<size_t>(count, rates.size()); ++i) {
        if (rates[i] <= kCallFrameRate) {
            below = std::max(below, rates[i]);
        } else if (above == 0 || rates[i] < above) {
            above = rates[i];
        }
    }
    if (below > 0) return below;
    return above > 0 ? above : kCallFrameRate;
}

}  // namespace

tArsStreamBinding::tArsStreamBinding(uint32_t now, tiArsChannel& channel,
                                     std::atomic<uint32_t>& videosOn, tLog* log,
                                     std::unique_ptr<tiArsProfile> profile)
    : channel_(channel),
      videosOn_(videosOn),
      ars_(now, log, std::move(profile), *this),
      sent_(now) {}

// A video stream that is still on must give back its place in the shared count, or video would
// seem to be on for good.
tArsStreamBinding::~tArsStreamBinding() {
    if (IsVideo() && ars_.GetStream().on) --videosOn_;
}

// Null for sound. The cast relies on each profile that calls itself video being a
// tArsStreamProfile.
tArsStreamProfile* tArsStreamBinding::VideoProfile() const {
    return IsVideo() ? static_cast<tArsStreamProfile*>(&Profile()) : nullptr;
}

void tArsStreamBinding::SetOn(bool on) {
    if (IsVideo()) {
        channel_.OnVideoRateControl(on);
        // The count moves only when the state really changes, so switching on twice counts once.
        // That is why ars_ learns the new state last. Only the stream that takes the count from 0
        // to 1 sets the camera's rate.
        if (ars_.GetStream().on && !on) --videosOn_;
        if (!ars_.GetStream().on && on && ++videosOn_ == 1)
            channel_.SetCaptureRate(BestCaptureRate(channel_));
    }
    ars_.SetState(on);
}

void tArsStreamBinding::ChooseCaptureRate() {
    if (ars_.GetStream().on) channel_.SetCaptureRate(BestCaptureRate(channel_));
}

void tArsStreamBinding::SetRateRange(uint32_t now, uint32_t upper, uint32_t lower) {
    // Mind the order: this method takes the upper limit first, the profile the lower one.
    Profile().SetRateRange(lower, upper);
    ars_.Reevaluate(now);
}

void tArsStreamBinding::SetRate(uint32_t now, uint32_t rate) {
    // Process follows at once, so the new rate doesn't wait for the channel's next regular call.
    ars_.SetRate(now, rate);
    ars_.Process(now);
}

void tArsStreamBinding::SetFrameRateRange(uint32_t now, float lowest, float highest) {
    // The stream must be a video one here and in SetGoodPoint, since VideoProfile gives null for
    // sound.
    VideoProfile()->SetFrameRateRange(lowest, highest);
    ars_.Reevaluate(now);
}

void tArsStreamBinding::SetGoodPoint(uint32_t now, uint32_t rate, float frameRate) {
    // Without a frame rate the bitrate is dropped too, so that "didn't say" has one form: 0 and 0.
    VideoProfile()->SetGoodPoint({frameRate > 0 ? rate : 0, frameRate});
    ars_.Reevaluate(now);
}

void tArsStreamBinding::DelayReports() {
    ars_.SetReportPeriod(kReportPauseMs);
}

void tArsStreamBinding::OnEncoderChanged(uint32_t now) {
    ResetLossStats();
    ars_.Reevaluate(now);
}

void tArsStreamBinding::SetProfile(uint32_t now, std::unique_ptr<tiArsProfile> profile) {
    // The new profile hasn't been told a picture size. With 0 stored here, GetCurrentMode sees a
    // difference and passes the size on.
    width_ = height_ = 0;
    ars_.SetProfile(now, std::move(profile));
}

void tArsStreamBinding::SetCollectorParams(const tArsCollectorParams& params) {
    // Kept for participants who join later; AddParticipant gives it to their collectors.
    collectorParams_ = params;
    for (const Participant& participant : participants_) participant.received->SetParams(params);
}

// The pointer leads into the vector and holds only until a participant is added or removed.
const tArsStreamBinding::Participant* tArsStreamBinding::Find(uint32_t ssrc) const {
    const auto found = std::ranges::find(participants_, ssrc, &Participant::ssrc);
    return found == participants_.end() ? nullptr : &*found;
}

bool tArsStreamBinding::AddParticipant(uint32_t now, uint32_t ssrc) {
    // An SSRC that is already there keeps its id and its statistics.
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
    // The id is read before the erase, after which the pointer no longer leads to this
    // participant.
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
    // Notes only the arrival, ahead of the packet's use; PushPacket counts it later, in
    // OnPacketReceived. Either step can make a report ready, so both ask.
    participant->received->NoteArrival(GetClockRate(packet.codecType), packet);
    if (participant->received->TakeReportReady())
        ars_.OnReportReady(packet.arrivalTime, participant->id);
}

void tArsStreamBinding::OnPacketReceived(uint32_t arrival, const RTP_Packet& packet) {
    const Participant* const participant = Find(packet.participantKey);
    if (!participant) return;
    participant->received->PushPacket(arrival, GetClockRate(packet.codecType), packet);
    // For sound the usual reports are enough.
    if (participant->received->TakeReportReady() && IsVideo())
        ars_.OnReportReady(arrival, participant->id);
}

void tArsStreamBinding::OnPacketSent(uint32_t now, const RTP_Packet& packet) {
    if (packet.codecType == TAV_STAT) return;
    const bool measured = IsSteady(packet.codecType);
    // Feedback may still speak of a type that has since been replaced, so the last few are
    // remembered in a ring. Each change of type moves on by one place and overwrites the oldest
    // entry.
    if (packet.payloadType != sentTypes_[lastSentType_].payloadType) {
        lastSentType_ = (lastSentType_ + 1) % sentTypes_.size();
        sentTypes_[lastSentType_] = {packet.payloadType, measured};
    }
    // The same test decides here what is stored and in OnFeedback what is looked up, so feedback
    // about parity packets isn't searched for in vain.
    if (measured) sent_.PushPacket(now, packet);
}

// Called by ars_ with its own id, not an SSRC. Nothing is sent while reports are switched off or
// when the collector has no records.
void tArsStreamBinding::OnReportDue(uint32_t now, uint32_t id) {
    const auto participant = std::ranges::find(participants_, id, &Participant::id);
    if (!active_ || participant == participants_.end()) return;

    std::array<tArsFeedbackRecord, kPayloadTypes> records;
    const uint32_t count = participant->received->BuildRecords(now, records);
    if (count == 0) return;
    if (channel_.NeedsIntraFrame(participant->ssrc)) {
        // One mark per report is enough: OnFeedback asks the encoder for a picture at each record
        // that carries it.
        records[0].flags |= tArsFeedbackRecord::kWantsIntra;
    }
    std::array<uint8_t, kMaxArsReport + 3> report;  // padding needs room too
    const std::span<uint8_t> usable(report.data(), kMaxArsReport);
    uint32_t size = 0;
    for (uint32_t i = 0; i < count; ++i) {
        tArsFeedbackRecord& record = records[i];
        record.flags |= tArsFeedbackRecord::kSent;
        // The other side compares this with its own SSRC and ignores records about anyone else's
        // stream.
        record.source = participant->ssrc;
        record.reserved = 0;
        uint32_t added = PackArsFeedbackRecord(record, usable, size);
        // 34 records take 2 + 34 * 40 = 1362 bytes, and one more would pass 1400. The full report
        // goes out and the same record opens the next, where it surely fits.
        if (added == 0) {
            channel_.SendArsPacket(usable.first(size));
            size = 0;
            added = PackArsFeedbackRecord(record, usable, 0);
        }
        size += added;
    }
    // There was at least one record, so the last report is never empty.
    channel_.SendArsPacket(usable.first(size));
}

const tArsStreamBinding::SentType* tArsStreamBinding::FindSentType(uint8_t payloadType) const {
    const auto found = std::ranges::find(sentTypes_, payloadType, &SentType::payloadType);
    return found == sentTypes_.end() ? nullptr : &*found;
}

void tArsStreamBinding::OnFeedback(uint32_t now, uint32_t ssrc, const tArsFeedbackRecord& record) {
    const Participant* const participant = Find(ssrc);
    // Null if the type isn't among those sent lately; such a record is dropped, together with any
    // request in it.
    const SentType* const type = FindSentType(record.payloadType);
    // One channel may hear reports about another's stream.
    if (!participant || !type || channel_.GetLocalSSRC() != record.source) return;
    // The request stands in a report's first record, whatever that is about.
    if (record.flags & tArsFeedbackRecord::kWantsIntra) channel_.RequestIntraFrame();
    // The request above is served first, because the record that carries it may be about a type
    // that isn't measured.
    if (type->measured) ars_.PushFeedback(now, participant->id, record);
}

bool tArsStreamBinding::IsLineFull() const {
    // One receiver with a long queue is enough; without participants the answer is false. The id
    // always finds its counterpart in ars_, as both lists are filled and emptied together.
    return std::ranges::any_of(participants_, [&](const Participant& participant) {
        return ars_.GetParticipant(participant.id)->GetLine().HasLongQueue();
    });
}

bool tArsStreamBinding::IsCrowdedBySound(uint32_t now) const {
    return std::ranges::any_of(participants_, [&](const Participant& participant) {
        return ars_.IsCrowdedBySound(now, *ars_.GetParticipant(participant.id));
    });
}

bool tArsStreamBinding::ApplyMode(const tArsMode& mode) {
    return IsVideo() ? channel_.SetVideoMode(mode.video) : channel_.SetAudioMode(mode.audio);
}

// More than a query: when the picture's size has changed, the video profile learns it here, before
// the caller works with the mode. If the channel refuses, the stored size stays as it was.
bool tArsStreamBinding::GetCurrentMode(tArsMode& mode) {
    tArsStreamProfile* const video = VideoProfile();
    if (!video) return channel_.GetAudioMode(mode.audio);
    if (!channel_.GetVideoMode(mode.video)) return false;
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
    // The milder request: where lost packets are sent again, no new picture is needed. One that a
    // receiver asks for itself goes through RequestIntraFrame.
    channel_.RequestIntraFrameAfterLoss();
}

bool tArsStreamBinding::GetStatistics(uint32_t ssrc, uint8_t payloadType,
                                      tArsStatistics& statistics) const {
    const Participant* const participant = Find(ssrc);
    if (!participant) return false;
    // Only the losses are those of the given payload type; the values below are the participant's
    // as a whole.
    participant->received->GetStatistics(payloadType, statistics.losses);
    const tArsParticipant::State state = ars_.GetParticipant(participant->id)->GetState();
    statistics.roundTrip = state.roundTrip;
    statistics.reportTrip = state.reportTrip;
    statistics.lossEpisodes = state.episodes;
    statistics.rateProblems = state.rateProblems;
    return true;
}
