/*
 * Judges the way to one receiver from its feedback. Records of sound and video both go through
 * MeasureRoundTrip first, which finds the matching sent packet and feeds the line meter and the
 * round trip analyzer. For sound the analyzers' verdicts are then joined in problem_, which the
 * controller reads and clears. For video the findings are left in the shared tArsStream for the
 * controller's next step.
 */
#include "ars/ars_participant.h"

#include <algorithm>
#include <array>
#include <utility>

// True only if a round trip was measured. After false the match may still be usable: an early one
// has already fed the line meter, and OnVideoFeedback looks at isEarly for that reason.
bool tArsParticipant::MeasureRoundTrip(uint32_t now, const tArsStream& stream,
                                       const tArsFeedbackRecord& record,
                                       tLossStatCollector::Match& match) {
    if (!stream.control.GetLossReport(record, match)) return false;
    MeasureLine(now, record, match);
    if (!stream.on || match.isEarly) return false;
    // Sent at 1000, held for 30 ms, report here at 1130: 100 ms. The difference is signed, so that
    // a hold time slightly too long gives 0 and not some four billion.
    const auto roundTrip = static_cast<int32_t>(now - record.holdTime - match.sendTime);
    roundTrip_.Push(static_cast<uint32_t>(std::max(roundTrip, 0)), record.reserved);
    return true;
}

void tArsParticipant::MeasureLine(uint32_t now, const tArsFeedbackRecord& record,
                                  const tLossStatCollector::Match& match) {
    // Without the receiver's clock the arrival is put at the report's arrival less the hold time,
    // so it also contains the report's own way back.
    const bool known = record.flags & tArsFeedbackRecord::kArrival;
    line_.Push({now, match.sendTime, known ? record.arrival : now - record.holdTime,
                match.sentBytes, record.lastSequence, record.lost, record.holdTime});
}

// What waits on a full line drains slowly.
bool tArsParticipant::QueueStays(uint32_t now) {
    constexpr uint32_t kCheckMs = 2000, kLongMs = 250;
    if (now - queueTime_ < kCheckMs) return false;
    queueTime_ = now;
    const uint32_t before = std::exchange(queue_, line_.GetQueue());
    // After 400 ms, a queue of 380 stays and one of 350 drains, as the limit is 360. At the first
    // look the earlier value is 0, so more than 250 ms is enough.
    return queue_ > kLongMs && queue_ > before / 10 * 9;
}

void tArsParticipant::OnAudioFeedback(uint32_t now, uint32_t id, const tArsStream& stream,
                                      const tArsFeedbackRecord& record, bool rising, tLog* log) {
    ++feedbackCount_;
    tLossStatCollector::Match match;
    const bool measured = MeasureRoundTrip(now, stream, record, match);

    const bool bursts = record.burstShare != 0;
    if (bursts && !inEpisode_) ++episodes_;
    // Records with bursts in a row count as one episode; the next begins only after a record
    // without any.
    inEpisode_ = bursts;

    // Begin stands first so that it runs for each record, even one that gave no round trip.
    if (rate_.Begin(now) && measured) {
        rate_.Check(record, match.sentRate, stream.profile->IsVideo(), rising, id, log);
    }
    if (rising) {
        jitter_.Check(record, id, log);
    } else {
        jitter_.Collect(record);
    }
    roundTrip_.Report(log, id);
    // Against losses by chance copies help, but not a lower rate: with longer packets each takes
    // more.
    constexpr std::array<tLineMeter::HeavyLoss, 2> kHeavyLosses{
        {{3000, 600, 0.33}, {8000, 600, 0.25}}};
    const bool full = std::ranges::any_of(
        kHeavyLosses, [&](const tLineMeter::HeavyLoss& loss) { return line_.IsFull(loss); });
    // Once set, this lasts until ClearProblems, even if the queue drains meanwhile. While the
    // stream is off no look is taken, and the time of the last one stays.
    queueStays_ |= stream.on && QueueStays(now);
    // A rate problem counts only together with heavy losses; each of the others is enough by
    // itself.
    problem_ = queueStays_ || (full && rate_.HasProblem()) || jitter_.HasProblem() ||
               roundTrip_.HasProblem();
}

void tArsParticipant::OnVideoFeedback(uint32_t now, tArsStream& stream,
                                      const tArsFeedbackRecord& record) {
    if (record.flags & tArsFeedbackRecord::kFecRequest) {
        fecRequest_ = {record.fecData, record.fecParity};
    }
    tLossStatCollector::Match match;
    const bool measured = MeasureRoundTrip(now, stream, record, match);
    // What was sent before the last change says nothing about the new rate.
    // By ages: the last change may be weeks ago, in another call.
    const auto isNews = [&](uint32_t change, uint32_t laterMs = 0) {
        // At 10000, with a change at 9000, a packet sent at 9200 is news: its age of 800 is below
        // 1000. With 300 ms on top it isn't.
        return now - match.sendTime + laterMs <= now - change;
    };
    // A queue takes a while to show.
    constexpr uint32_t kShowsMs = 300;
    if (!measured || isNews(stream.lastChange, kShowsMs)) ++stream.feedbackCount;
    if (measured) {
        if (const auto fitting = line_.GetFittingRate(stream.pausedAt))
            stream.fittingRate = fitting;
    }
    // An early match gives no round trip but does tell of the queue. The longest wait reported by
    // any participant is kept.
    if (measured || match.isEarly) stream.queue = std::max(stream.queue, line_.GetQueue());
    if (lastLost_) {
        // Half the old value and half the new: 200 and a round trip of 600 give (200 + 300) / 2 =
        // 250. The first record only sets lastLost_, since there is nothing to compare it with.
        stream.roundTripPeriod =
            measured ? (stream.roundTripPeriod + std::max(200u, roundTrip_.GetRoundTrip() / 2)) / 2
                     : 200;
        if (record.lost > *lastLost_) {
            stream.control.RequestRefresh();
            // Each new loss asks for a refresh, but only packets sent since the last cut may cause
            // another; otherwise one full queue would be paid for several times.
            if (measured && isNews(stream.lastCut)) stream.lossCut = true;
        }
    }
    lastLost_ = record.lost;
}

void tArsParticipant::ClearProblems() {
    // The analyzers must be cleared as well, or the next record of sound would raise problem_
    // again from their old verdicts.
    problem_ = queueStays_ = false;
    rate_.ClearProblem();
    jitter_.ClearProblem();
    roundTrip_.ClearProblem();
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
