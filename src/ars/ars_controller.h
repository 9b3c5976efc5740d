#pragma once

#include <cstdint>

#include "ars/ars_participant.h"
#include "ars/ars_random.h"
#include "ars/ars_slots.h"
#include "ars/ars_stream.h"

// Decides on the rate of one sender. It holds a rate for 20 to 30 s and cuts it
// when a participant has problems; then it raises it, waits at least 4 s for what the participants
// say, and goes on or back. Video also moves in small steps between these decisions.
class tArsController {
public:
    tArsController(tArsStream& stream, tArsSlots<tArsParticipant>& participants, uint32_t now,
                   tLog* log);

    void Step(uint32_t now);
    // The packet FEC that video receivers ask for.
    void StepFec();
    // Begins with a coarse picture, and goes on with the rate that the line then seems to take.
    void BeginSending(uint32_t now);
    void StopOpening();  // with the rate that was meant
    // After the allowed range or an encoder changed.
    void Reevaluate(uint32_t now);
    void ApplyRate(uint32_t now, uint32_t rate);
    uint32_t GetCurrentRate() const;

    bool IsRising() const { return state_ == State::RateUp; }
    void NoteInterruption(uint32_t now) { lastInterruption_ = now; }
    void ResetGrowth();

private:
    enum class State { OnHold, RateUp };

    void SetState(uint32_t now, State state);
    void StepOnHold(uint32_t now);
    void StepRateUp(uint32_t now);
    void StepVideo(uint32_t now);
    void StepOpening(uint32_t now);
    void EndOpening(uint32_t now, uint32_t lineRate);
    bool IsBlind(uint32_t now) const;
    uint32_t GetLastQueue() const;  // ms, the longest that reports have told of
    void Grow(uint32_t now, tArsMode& mode);
    void FitLine(uint32_t now, tArsMode& mode, uint32_t rate, uint32_t queue);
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

    // Until the first, coarse picture has shown what the line takes.
    struct Opening {
        uint32_t rate;  // that is meant from then on
        uint32_t since;
        std::optional<uint32_t> repeatedAt{};
    };
    std::optional<Opening> opening_;
    uint32_t soonRate_ = 0;  // if nothing speaks against it, with the next step up

    // How the last losses came about; what is above the reference rate is tried more slowly.
    uint32_t referenceRate_ = 0;
    bool referenceReady_ = false;
    uint32_t lastRaisedRate_ = 0;
    uint32_t growthSteps_ = 0;
    bool lineKnown_ = false;  // it was full once
    bool hadNoRoom_ = false;  // beside the voice, says the last report
    uint32_t goodRate_ = 0;   // that went well before the last step up
    tArsParticipant::FecRequest lastFec_{0, 0};
};
