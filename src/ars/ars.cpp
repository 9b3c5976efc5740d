#include "ars/ars.h"

#include "base/log.h"

namespace {

constexpr uint32_t kFastReports = 3;

const char* ChangeText(bool before, bool now) {
    if (!before) return " is set";
    return now ? " is changed" : " is reset";
}

}  // namespace

tArs::tArs(uint32_t now, tLog* log)
    : log_(log), random_(now), controller_(streams_, participants_, now, log) {}

void tArs::Process(uint32_t now) {
    participants_.ForEach(
        [&](uint32_t id, tArsParticipant& participant) { SendDueReport(now, id, participant); });
    RunController(now);
}

void tArs::RunController(uint32_t now) {
    if (analysis_) controller_.StepFec();
    if (on_) controller_.Step(now);
}

void tArs::PushFeedback(uint32_t now, uint32_t participantId, uint32_t streamId,
                        const tArsFeedbackRecord& record) {
    tArsParticipant* const participant = participants_.Find(participantId);
    if (!participant) return;
    tArsStream* const stream = streams_.Find(streamId);
    if (stream && stream->profile) {
        if (!stream->profile->IsVideo()) {
            if (record.flags & tArsFeedbackRecord::kReceiveRate) {
                participant->OnAudioFeedback(now, participantId, streamId, *stream, record,
                                             controller_.IsRising(), log_);
            }
        } else if ((record.flags & tArsFeedbackRecord::kLossFlags) ==
                   tArsFeedbackRecord::kLossFlags) {
            participant->OnVideoFeedback(now, streamId, *stream, record);
        }
    }
    RunController(now);
}

void tArs::SetState(bool on) {
    if (on == on_) return;
    on_ = on;
    LogPrintfSafe(log_, kLogFull, "ARS: State%s", on ? " is switched on" : " is switched off");
}

void tArs::SetAnalysisEnabled(bool on) {
    if (on == analysis_) return;
    analysis_ = on;
    // Either way parity starts afresh.
    streams_.ForEach([&](uint32_t, tArsStream& stream) {
        tArsMode mode;
        if (!stream.profile || !stream.profile->IsVideo() || !stream.control ||
            !stream.control->GetCurrentMode(mode) || mode.video.fecData == 0 ||
            mode.video.fecParity == 0) {
            return;
        }
        mode.video.fecData = 5;
        mode.video.fecParity = 0;
        stream.control->ApplyMode(mode);
    });
}

void tArs::SetRate(uint32_t now, uint32_t rate) {
    const uint32_t current = controller_.GetCurrentRate();
    LogPrintfSafe(log_, kLogFull, "ARS: New rate %u is set,%s current rate %u", rate,
                  rate == current ? ", but it's equal to" : "", current);
    if (!on_ || rate == current) return;
    controller_.Reevaluate(now);
    controller_.ApplyRate(now, rate);
}

void tArs::Reevaluate(uint32_t now) {
    if (on_) controller_.Reevaluate(now);
}

uint32_t tArs::RegisterStream(uint32_t now) {
    const uint32_t id = streams_.Add(now);
    LogPrintfSafe(log_, kLogFull, "ARS: New stream %u is registered", id);
    return id;
}

void tArs::SetStreamState(uint32_t id, bool on) {
    tArsStream* const stream = streams_.Find(id);
    if (!stream || stream->on == on) return;
    LogPrintfSafe(log_, kLogFull, "ARS: Stream %u state%s", id, ChangeText(stream->on, on));
    stream->on = on;
    if (on) controller_.ResetGrowth();
}

void tArs::SetStreamProfile(uint32_t now, uint32_t id, std::unique_ptr<tiArsProfile> profile) {
    tArsStream* const stream = streams_.Find(id);
    if (!stream) return;
    LogPrintfSafe(log_, kLogFull, "ARS: Stream %u profile%s", id,
                  ChangeText(stream->profile != nullptr, profile != nullptr));
    stream->profile = std::move(profile);
    if (stream->on) Reevaluate(now);
}

void tArs::SetStreamControl(uint32_t now, uint32_t id, tiArsStreamControl* control) {
    tArsStream* const stream = streams_.Find(id);
    if (!stream || stream->control == control) return;
    LogPrintfSafe(log_, kLogFull, "ARS: Stream %u control%s", id,
                  ChangeText(stream->control != nullptr, control != nullptr));
    stream->control = control;
    if (stream->on) Reevaluate(now);
}

uint32_t tArs::RegisterParticipant(uint32_t now) {
    const uint32_t id = participants_.Add(now);
    tArsParticipant& participant = *participants_.Find(id);
    participant.lastReport = now;
    participant.reportPeriod = NextReportPeriod(participant);
    LogPrintfSafe(log_, kLogFull, "ARS: New participant %u is registered", id);
    return id;
}

void tArs::DeregisterParticipant(uint32_t now, uint32_t id) {
    participants_.Remove(now, id);
    LogPrintfSafe(log_, kLogFull, "ARS: Participant %u is deregistered", id);
}

void tArs::SetParticipantControl(uint32_t id, tiArsParticipantControl* control) {
    tArsParticipant* const participant = participants_.Find(id);
    if (!participant || participant->control == control) return;
    LogPrintfSafe(log_, kLogFull, "ARS: Participant %u control%s", id,
                  ChangeText(participant->control != nullptr, control != nullptr));
    participant->control = control;
}

uint32_t tArs::NextReportPeriod(tArsParticipant& participant) {
    if (participant.fastReports == 0) return random_.Between(250, 150);
    --participant.fastReports;
    return random_.Between(50, 25);
}

void tArs::SendDueReport(uint32_t now, uint32_t id, tArsParticipant& participant) {
    if (!participant.control || now - participant.lastReport < participant.reportPeriod) return;
    participant.lastReport = now;
    participant.reportPeriod = NextReportPeriod(participant);
    participant.control->OnReportDue(now, id);
}

void tArs::OnReportReady(uint32_t id) {
    tArsParticipant* const participant = participants_.Find(id);
    if (!participant) return;
    const bool resting = participant->fastReports == 0;
    participant->fastReports = kFastReports;
    if (resting && participant->reportPeriod < 2000) {
        participant->reportPeriod = NextReportPeriod(*participant);
    }
}

void tArs::SetReportPeriod(uint32_t ms) {
    participants_.ForEach([ms](uint32_t, tArsParticipant& p) { p.reportPeriod = ms; });
}
