#pragma once

#include <cstdint>

#include "ars/ars_participant.h"
#include "ars/ars_random.h"
#include "ars/ars_slots.h"
#include "ars/ars_stream.h"

// Decides on the rate of one sender. It holds a rate for 20 to 30 s and cuts it when a participant
// has problems; then it raises it, waits at least 4 s for what the participants say, and goes on or
// back. The rate of video also moves in between, as the worst line to a participant has it:
//
// - It falls when packets queue up or many are lost (tLineMeter): to what comes through, and lower
//   while the queue drains. If a step up was too much, it falls to the rate before at least. Single
//   losses that nothing repairs take an eighth, and a scene that needs less takes a tenth.
// - It falls to the lowest mode when reports stay out behind a queue: pictures would lose them too.
// - It pauses where the lowest mode was too much for 4 s: pictures come more slowly than in any
//   mode, and while the queue to everybody stays, one in 10 s.
// - It rises while reports come and none of this happens: by a third each second until the line was
//   full or lost something; then in small steps, the first one 5 s after a full line, and after
//   losses the more slowly the higher the rate is above what went well.
class tArsController {
public:
    tArsController(tArsStream& stream, tArsSlots<tArsParticipant>& participants, uint32_t now,
                   tLog* log);

    void Step(uint32_t now);
    // The packet FEC that video receivers ask for.
    void StepFec();
    // After the allowed range or an encoder changed.
    void Reevaluate(uint32_t now);
    void ApplyRate(uint32_t now, uint32_t rate);
    uint32_t GetCurrentRate() const;

    bool IsRising() const { return state_ == State::RateUp; }
    void NoteInterruption(uint32_t now) { lastInterruption_ = now; }
    void ForgetLine();  // for a rate that somebody sets, and a new call

private:
    enum class State { OnHold, RateUp };

    void SetState(uint32_t now, State state);
    void StepOnHold(uint32_t now);
    void StepRateUp(uint32_t now);
    void StepVideo(uint32_t now);
    bool IsBlind(uint32_t now) const;
    bool IsFullForAll() const;  // a long queue stands on the way to everybody
    void Grow(uint32_t now, tArsMode& mode);
    void FitLine(uint32_t now, tArsMode& mode, uint32_t rate);
    void ReduceAfterLoss(uint32_t now, tArsMode& mode);

    bool RaiseRate(bool remember);
    void RestoreMode();
    bool GetAdapted(tArsMode& mode) const;  // false: it isn't ours to change
    void Apply(const tArsMode& mode, bool log = false);
    uint32_t NextPeriod(uint32_t rate);

    tArsStream& stream_;
    tArsSlots<tArsParticipant>& participants_;
    tLog* const log_;
    tArsRandom random_;

    State state_ = State::OnHold;
    uint32_t stateTime_;
    uint32_t holdPeriod_;
    uint32_t lastInterruption_;

    // How the last losses came about; what is above the reference rate is tried more slowly.
    uint32_t referenceRate_ = 0;
    bool referenceReady_ = false;
    uint32_t lastRaisedRate_ = 0;
    uint32_t growthSteps_ = 0;
    bool lineKnown_ = false;  // it was full once
    uint32_t goodRate_ = 0;   // that went well before the last step up
    tArsParticipant::FecRequest lastFec_{0, 0};
};
