#include "ars/ars_participant.h"

#include <algorithm>

namespace {

constexpr uint32_t kRampCutMs = 225;

}  // namespace

bool tArsParticipant::MeasureRoundTrip(uint32_t now, const tArsStream& stream,
                                       const tArsFeedbackRecord& record, uint32_t& sentRate) {
    tLossStatCollector::Match match;
    if (!stream.on || !stream.control || !stream.control->GetLossReport(record, match))
        return false;
    const auto roundTrip = static_cast<int32_t>(now - record.holdTime - match.sendTime);
    roundTrip_.Push(static_cast<uint32_t>(std::max(roundTrip, 0)), record.reserved);
    sentRate = match.sentRate;
    return true;
}

void tArsParticipant::OnAudioFeedback(uint32_t now, uint32_t id, uint32_t streamId,
                                      const tArsStream& stream, const tArsFeedbackRecord& record,
                                      bool rising, tLog* log) {
    ++feedbackCount_;
    uint32_t sentRate = 0;
    const bool measured = MeasureRoundTrip(now, stream, record, sentRate);

    const bool bursts = record.burstShare != 0;
    if (bursts && !inEpisode_) ++episodes_;
    inEpisode_ = bursts;

    if (rate_.Begin(now) && measured) {
        rate_.Check(record, sentRate, stream.profile->IsVideo(), rising, streamId, id, log);
    }
    if (rising) {
        jitter_.Check(record, streamId, id, log);
    } else {
        jitter_.Collect(record);
    }
    roundTrip_.Report(log, id);
    problem_ = rate_.HasProblem() || jitter_.HasProblem() || roundTrip_.HasProblem();
}

void tArsParticipant::OnVideoFeedback(uint32_t now, uint32_t streamId, tArsStream& stream,
                                      const tArsFeedbackRecord& record) {
    if (record.flags & tArsFeedbackRecord::kFecRequest) {
        fecRequests_[streamId] = {record.fecData, record.fecParity};
    }
    ++stream.feedbackCount;
    if (stream.feedbackSeen) {
        uint32_t sentRate = 0;
        const bool measured = MeasureRoundTrip(now, stream, record, sentRate);
        if (measured && record.lastSequence != stream.lastSequence) {
            roundTrip_.CheckRamp(now, streamId - 1);
        }
        stream.roundTripPeriod =
            measured ? (stream.roundTripPeriod + std::max(200u, roundTrip_.GetRoundTrip() / 2)) / 2
                     : 200;
        if (record.lost > stream.lastLost) {
            OnLoss(stream, measured);
        } else {
            OnNoLoss(now, stream);
        }
    }
    stream.feedbackSeen = true;
    stream.lastSequence = record.lastSequence;
    stream.lastLost = record.lost;
}

void tArsParticipant::OnLoss(tArsStream& stream, bool measured) {
    if (stream.control) stream.control->RequestRefresh();
    if (measured) stream.reduction = {7, 8};
}

void tArsParticipant::OnNoLoss(uint32_t now, tArsStream& stream) {
    const uint32_t factor = roundTrip_.GetRampFactor();
    if (!roundTrip_.HasProblem() || factor >= tRoundTripAnalyzer::kFullRate || factor == 0) return;
    if (now - stream.lastRampCut < kRampCutMs) return;
    stream.reduction = {factor, tRoundTripAnalyzer::kFullRate};
    stream.lastRampCut = now;
}

void tArsParticipant::ClearProblems() {
    problem_ = false;
    rate_.ClearProblem();
    jitter_.ClearProblem();
    roundTrip_.ClearProblem();
}

const tArsParticipant::FecRequest* tArsParticipant::GetFecRequest(uint32_t streamId) const {
    const auto found = fecRequests_.find(streamId);
    return found == fecRequests_.end() ? nullptr : &found->second;
}

tArsParticipant::State tArsParticipant::GetState() const {
    return {roundTrip_.GetRoundTrip(), roundTrip_.GetReportTrip(), episodes_,
            rate_.GetProblemCount()};
}

void tArsParticipant::OnStateChange(bool rising) {
    if (rising) {
        jitter_.FixThresholds();
        roundTrip_.FixThresholds();
    } else {
        jitter_.ClearBaseline();
        roundTrip_.ClearBaseline();
    }
    feedbackCount_ = 0;
}
