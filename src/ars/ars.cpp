/*
 * Paces the reports of a stream's participants and steers the stream's rate through the
 * controller. Process asks for the reports that are due and then steps the controller;
 * PushFeedback hands a record to its participant and steps the controller at once. OnReportReady
 * switches a participant to shorter waits, which NextReportPeriod uses up one by one before the
 * longer ones return.
 */
#include "ars/ars.h"

#include "base/log.h"

namespace {

constexpr uint32_t kFastReports = 3;

}  // namespace

tArs::tArs(uint32_t now, tLog* log, std::unique_ptr<tiArsProfile> profile,
           tiArsStreamControl& control)
    : log_(log),
      random_(now),
      stream_(now, std::move(profile), control),
      controller_(stream_, participants_, now, log) {
    for (const char* const text : {"New stream 1 is registered", "Stream 1 profile is set",
                                   "Stream 1 control is set", "State is switched on"}) {
        LogPrintfSafe(log_, kLogFull, "ARS: %s", text);
    }
}

void tArs::Process(uint32_t now) {
    participants_.ForEach(
        [&](uint32_t id, tArsParticipant& participant) { SendDueReport(now, id, participant); });
    RunController(now);
}

void tArs::RunController(uint32_t now) {
    // The parity step comes before the rate step, and only while analysis is on.
    if (analysis_) controller_.StepFec();
    controller_.Step(now);
}

void tArs::PushFeedback(uint32_t now, uint32_t participantId, const tArsFeedbackRecord& record) {
    tArsParticipant* const participant = participants_.Find(participantId);
    if (!participant) return;
    if (!stream_.profile->IsVideo()) {
        // Audio needs just the receive rate, while video needs all the loss flags together. A
        // record without them changes no participant, yet the controller still runs.
        if (record.flags & tArsFeedbackRecord::kReceiveRate) {
            participant->OnAudioFeedback(now, participantId, stream_, record,
                                         controller_.IsRising(), log_);
        }
    } else if ((record.flags & tArsFeedbackRecord::kLossFlags) == tArsFeedbackRecord::kLossFlags) {
        participant->OnVideoFeedback(now, stream_, record);
    }
    RunController(now);
}

void tArs::SetState(bool on) {
    if (stream_.on == on) return;
    LogPrintfSafe(log_, kLogFull, "ARS: Stream 1 state is %s", on ? "set" : "reset");
    stream_.on = on;
}

void tArs::SetProfile(uint32_t now, std::unique_ptr<tiArsProfile> profile) {
    LogPrintfSafe(log_, kLogFull, "ARS: Stream 1 profile is changed");
    stream_.profile = std::move(profile);
    if (stream_.on) Reevaluate(now);
}

void tArs::SetAnalysisEnabled(bool on) {
    if (on == analysis_) return;
    analysis_ = on;
    // Either way parity starts afresh.
    tArsMode mode;
    // A mode without parity, or one that can't be read, is left as it is.
    if (!stream_.profile->IsVideo() || !stream_.control.GetCurrentMode(mode) ||
        mode.video.fecData == 0 || mode.video.fecParity == 0) {
        return;
    }
    mode.video.fecData = 5;
    mode.video.fecParity = 0;
    stream_.control.ApplyMode(mode);
}

void tArs::SetRate(uint32_t now, uint32_t rate) {
    // This happens even when the rate turns out to be the current one and nothing else is done.
    controller_.ForgetLine();
    const uint32_t current = controller_.GetCurrentRate();
    LogPrintfSafe(log_, kLogFull, "ARS: New rate %u is set,%s current rate %u", rate,
                  rate == current ? ", but it's equal to" : "", current);
    if (rate == current) return;
    controller_.Reevaluate(now);
    controller_.ApplyRate(now, rate);
}

void tArs::Reevaluate(uint32_t now) {
    controller_.Reevaluate(now);
}

uint32_t tArs::RegisterParticipant(uint32_t now) {
    const uint32_t id = participants_.Add(now);
    tArsParticipant& participant = *participants_.Find(id);
    // Counting from now makes the first report wait a full period.
    participant.lastReport = now;
    participant.reportPeriod = NextReportPeriod(participant);
    LogPrintfSafe(log_, kLogFull, "ARS: New participant %u is registered", id);
    LogPrintfSafe(log_, kLogFull, "ARS: Participant %u control is set", id);
    return id;
}

void tArs::DeregisterParticipant(uint32_t now, uint32_t id) {
    participants_.Remove(now, id);
    LogPrintfSafe(log_, kLogFull, "ARS: Participant %u is deregistered", id);
}

uint32_t tArs::NextReportPeriod(tArsParticipant& participant) {
    if (participant.fastReports == 0) return random_.Between(250, 150);
    // Each draw of a short period uses up one fast report, so calling this has a cost beyond the
    // random number.
    --participant.fastReports;
    return random_.Between(50, 25);
}

void tArs::SendDueReport(uint32_t now, uint32_t id, tArsParticipant& participant) {
    // The unsigned difference stays right when the clock wraps. After a late call the next period
    // counts from now, so missed reports are not made up.
    if (now - participant.lastReport < participant.reportPeriod) return;
    participant.lastReport = now;
    // The next period is set before the callback, so a period changed from within it is not
    // overwritten.
    participant.reportPeriod = NextReportPeriod(participant);
    stream_.control.OnReportDue(now, id);
}

void tArs::OnReportReady(uint32_t now, uint32_t id) {
    tArsParticipant* const participant = participants_.Find(id);
    if (!participant || IsCrowdedBySound(now, *participant)) return;
    const bool resting = participant->fastReports == 0;
    participant->fastReports = kFastReports;
    // A resting participant gets a short period at once instead of sitting out its long one, which
    // leaves two of the three fast reports. One already in fast reports keeps its current wait and
    // is topped up to three. A period of 2000 or more, as SetReportPeriod can set, runs its course
    // first.
    if (resting && participant->reportPeriod < 2000) {
        participant->reportPeriod = NextReportPeriod(*participant);
    }
}

void tArs::SetReportPeriod(uint32_t ms) {
    // This holds for the current wait only, as the next due report draws a new period.
    // Participants registered later are not affected.
    participants_.ForEach([ms](uint32_t, tArsParticipant& p) { p.reportPeriod = ms; });
}
