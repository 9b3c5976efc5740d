#include "ars/ars_participant.h"

#include <algorithm>

bool tArsParticipant::MeasureRoundTrip(uint32_t now, const tArsStream& stream,
                                       const tArsFeedbackRecord& record,
                                       tLossStatCollector::Match& match, uint32_t& roundTrip) {
    if (!stream.on || !stream.control || !stream.control->GetLossReport(record, match))
        return false;
    roundTrip = static_cast<uint32_t>(
        std::max(static_cast<int32_t>(now - record.holdTime - match.sendTime), 0));
    roundTrip_.Push(roundTrip, record.reserved);
    return true;
}

void tArsParticipant::OnAudioFeedback(uint32_t now, uint32_t id, uint32_t streamId,
                                      const tArsStream& stream, const tArsFeedbackRecord& record,
                                      bool rising, tLog* log) {
    ++feedbackCount_;
    tLossStatCollector::Match match;
    uint32_t roundTrip = 0;
    const bool measured = MeasureRoundTrip(now, stream, record, match, roundTrip);

    const bool bursts = record.burstShare != 0;
    if (bursts && !inEpisode_) ++episodes_;
    inEpisode_ = bursts;

    if (rate_.Begin(now) && measured) {
        rate_.Check(record, match.sentRate, stream.profile->IsVideo(), rising, streamId, id, log);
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
    tLossStatCollector::Match match;
    uint32_t roundTrip = 0;
    const bool measured = MeasureRoundTrip(now, stream, record, match, roundTrip);
    if (measured) {
        line_.Push({now, now - record.holdTime, roundTrip, match.sentBytes, record.lastSequence,
                    record.lost});
        if (const auto fitting = line_.GetFittingRate()) stream.fittingRate = fitting;
    }
    if (lastLost_) {
        stream.roundTripPeriod =
            measured ? (stream.roundTripPeriod + std::max(200u, roundTrip_.GetRoundTrip() / 2)) / 2
                     : 200;
        if (record.lost > *lastLost_) {
            if (stream.control) stream.control->RequestRefresh();
            // What was sent before the last cut says nothing about the new rate.
            if (measured && static_cast<int32_t>(match.sendTime - stream.lastCut) >= 0)
                stream.lossCut = true;
        }
    }
    lastLost_ = record.lost;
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
    } else {
        jitter_.ClearBaseline();
        roundTrip_.ClearBaseline();
    }
    feedbackCount_ = 0;
}
