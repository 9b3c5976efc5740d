#pragma once

#include <cstdint>
#include <memory>

#include "ars/ars_controller.h"
#include "ars/ars_participant.h"
#include "ars/ars_slots.h"
#include "ars/ars_stream.h"

// The adaptive rate of one sender, and the participants that report on what it sends. It knows
// nothing of channels. Participants go by numbers from 1 on; unknown ones are ignored.
// Not locked: its owner's lock guards it.
class tArs {
public:
    tArs(uint32_t now, tLog* log, std::unique_ptr<tiArsProfile> profile,
         tiArsStreamControl& control);

    // The time passes, or feedback came: sends due reports and changes modes.
    void Process(uint32_t now);
    void PushFeedback(uint32_t now, uint32_t participant, const tArsFeedbackRecord& record);

    // The line hardly takes more than the sound, which waits for whatever else is sent.
    bool IsCrowdedBySound(uint32_t now, const tArsParticipant& participant) const {
        const tLineMeter& line = participant.GetLine();
        return stream_.IsTooNarrow(now) && line.IsCurrent(now) && line.HasLongQueue();
    }

    void SetState(bool on);
    void SetProfile(uint32_t now, std::unique_ptr<tiArsProfile> profile);
    const tArsStream& GetStream() const { return stream_; }
    void SetAnalysisEnabled(bool on);  // of the FEC that video receivers want
    void SetRate(uint32_t now, uint32_t rate);
    void Reevaluate(uint32_t now);
    void NoteInterruption(uint32_t now) { controller_.NoteInterruption(now); }

    uint32_t RegisterParticipant(uint32_t now);
    void DeregisterParticipant(uint32_t now, uint32_t id);
    tArsParticipant* GetParticipant(uint32_t id) const { return participants_.Find(id); }
    // There is news for the participant: its next reports come soon.
    void OnReportReady(uint32_t now, uint32_t participant);
    void SetReportPeriod(uint32_t ms);  // of the next report to each

private:
    void RunController(uint32_t now);
    void SendDueReport(uint32_t now, uint32_t id, tArsParticipant& participant);
    uint32_t NextReportPeriod(tArsParticipant& participant);

    tLog* const log_;
    tArsRandom random_;
    tArsStream stream_;
    tArsSlots<tArsParticipant> participants_;
    bool analysis_ = false;
    tArsController controller_;
};
