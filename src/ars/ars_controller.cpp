/*
 * Turns what participants report into changes of one sender's mode. Step first runs the handler of
 * the current state, which goes by the participants' problem flags, and then StepVideo, which goes
 * by the signals left in the shared stream_. Both fetch the current mode, let the profile change
 * it and hand it back through Apply. StepFec is a separate entry that changes just the FEC of
 * video. Times are 32-bit milliseconds compared by their difference, so a clock that wraps does no
 * harm.
 */
#include "ars/ars_controller.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "base/log.h"

namespace {

constexpr uint32_t kRateUpMs = 4000;
constexpr uint32_t kKeyPictureMs = 2000;
constexpr uint32_t kStepMs = 700;       // while all goes well
constexpr uint32_t kFreeStepMs = 1000;  // before the line was ever full
constexpr uint32_t kBlindStepMs = 400;
constexpr uint32_t kPausesApartMs = 3000;
constexpr uint32_t kFirstRoomMs = 500;  // until the full queue takes a key picture
constexpr uint32_t kInterruptionMs = 2000;
constexpr uint32_t kPatienceMs = 5000;  // with a rate that fits
constexpr uint32_t kMostQueueMs = 500;
constexpr uint32_t kDrainsSoonMs = 300;  // also beside a picture now and then
constexpr uint32_t kSlowStepMs = 2000;   // below the lowest mode reports are rare

}  // namespace

// The last interruption is set just far enough back that FitLine and ReduceAfterLoss may act at
// once. holdPeriod_ draws from random_, which has to stay declared before it.
tArsController::tArsController(tArsStream& stream, tArsSlots<tArsParticipant>& participants,
                               uint32_t now, tLog* log)
    : stream_(stream),
      participants_(participants),
      log_(log),
      random_(now),
      stateTime_(now),
      holdPeriod_(random_.Between(20000, 10000)),
      lastInterruption_(now - kInterruptionMs) {}

// A reference rate of 0 makes StepVideo take the current bitrate as the new one, and without
// lineKnown_ Grow goes by thirds again.
void tArsController::ForgetLine() {
    referenceRate_ = lastRaisedRate_ = growthSteps_ = goodRate_ = 0;
    referenceReady_ = lineKnown_ = false;
    stream_.tooMuchSince.reset();
    stream_.feedbackCount = 0;
}

// Entering the state that already holds counts too: it restarts the clock, and OnHold draws a new
// period. state_ is set first because IsRising reads it for the participants.
void tArsController::SetState(uint32_t now, State state) {
    state_ = state;
    stateTime_ = now;
    if (state == State::OnHold) holdPeriod_ = random_.Between(20000, 10000);
    participants_.ForEach([&](uint32_t, tArsParticipant& p) { p.OnStateChange(IsRising()); });
}

bool tArsController::GetAdapted(tArsMode& mode) const {
    return stream_.on && stream_.control.GetCurrentMode(mode);
}

void tArsController::Apply(const tArsMode& mode, bool log) {
    stream_.control.ApplyMode(mode);
    if (!log || !log_ || !log_->Wants(kLogFull)) return;
    std::array<char, 512> text;
    stream_.profile->Describe(mode, text);
    log_->Print(kLogFull, "ARS: Set New Params: %s", text.data());
}

// 0 when the rate isn't adapted. In StepOnHold, 0 - 1 then wraps to the highest value and lowers
// nothing, and 0 is within any recommendation, so no cut follows.
uint32_t tArsController::GetCurrentRate() const {
    tArsMode mode;
    return GetAdapted(mode) ? stream_.profile->BitrateOf(mode) : 0;
}

void tArsController::Reevaluate(uint32_t now) {
    tArsMode mode;
    if (GetAdapted(mode)) {
        stream_.profile->Normalise(mode);
        Apply(mode);
    }
    participants_.ForEach([&](uint32_t, tArsParticipant& p) { p.RestartRate(now); });
    SetState(now, State::OnHold);
}

void tArsController::ApplyRate(uint32_t now, uint32_t rate) {
    tArsMode mode;
    if (GetAdapted(mode)) {
        stream_.profile->SetRate(rate, mode);
        Apply(mode);
    }
    SetState(now, State::OnHold);
}

void tArsController::Step(uint32_t now) {
    if (IsRising()) {
        StepRateUp(now);
    } else {
        StepOnHold(now);
    }
    StepVideo(now);
}

// The lowest recommendation of those with problems decides. At 24000, one of 32000 merely restarts
// the hold; a participant that needs less makes it 23999, and SetBelowRate goes below that.
// Without problems the hold has to run out, and somebody must have sent more than two feedbacks,
// before the rate is raised.
void tArsController::StepOnHold(uint32_t now) {
    bool problem = false, heard = false;
    uint32_t recommended = 0xFFFFFFFF;
    participants_.ForEach([&](uint32_t, tArsParticipant& participant) {
        heard |= participant.GetFeedbackCount() > 2;
        if (!participant.HasProblem()) return;
        problem = true;
        recommended = std::min(recommended, participant.GetRecommendedRate());
        if (participant.NeedsLess()) recommended = std::min(recommended, GetCurrentRate() - 1);
        participant.ClearProblems();
    });
    if (problem) {
        if (GetCurrentRate() <= recommended) {
            LogPrintfSafe(log_, kLogFull, "ARS: OnHold -> Fault. Reset");
        } else {
            LogPrintfSafe(log_, kLogFull, "ARS: OnHold -> Fault. Recommended rate: %u",
                          recommended);
            tArsMode mode;
            if (GetAdapted(mode)) {
                stream_.profile->SetBelowRate(recommended, mode);
                Apply(mode);
            }
        }
        SetState(now, State::OnHold);
        return;
    }
    if (now - stateTime_ < holdPeriod_) return;
    if (heard) {
        SetState(now, RaiseRate(true) ? State::RateUp : State::OnHold);
        return;
    }
    LogPrintfSafe(
        log_, kLogFull,
        "ARS: OnHold -> Fault. All participants with small feedbacks count. Continue OnHold.");
    SetState(now, State::OnHold);
}

// A problem ends the climb at once, while success needs the full wait and some feedback. Without
// participants nobody can confirm the rate, so it goes back too.
void tArsController::StepRateUp(uint32_t now) {
    bool problem = false, heard = false, any = false;
    participants_.ForEach([&](uint32_t, tArsParticipant& participant) {
        any = true;
        problem |= participant.HasProblem();
        heard |= participant.GetFeedbackCount() != 0;
        participant.ClearProblems();
    });
    if (any && !problem) {
        if (now - stateTime_ < kRateUpMs) return;
        if (heard) {
            LogPrintfSafe(log_, kLogFull, "ARS: RateUp -> Hit");
            SetState(now, RaiseRate(false) ? State::RateUp : State::OnHold);
            return;
        }
        LogPrintfSafe(log_, kLogFull,
                      "ARS: RateUp -> Fault. All participants with small feedbacks count");
    } else {
        LogPrintfSafe(log_, kLogFull, "ARS: RateUp -> Fault");
    }
    RestoreMode();
    SetState(now, State::OnHold);
}

// The mode is saved at the first step of a climb and kept during the following ones. It is applied
// even when the rate can't rise, since RateUp may have changed other settings.
bool tArsController::RaiseRate(bool remember) {
    tArsMode mode;
    if (!GetAdapted(mode)) return false;
    if (remember) stream_.saved = mode;
    const bool raised = stream_.profile->RateUp(mode);
    Apply(mode, !remember);
    return raised;
}

void tArsController::RestoreMode() {
    tArsMode mode;
    if (!stream_.saved || !GetAdapted(mode)) return;
    stream_.profile->BackTo(*stream_.saved, mode);
    Apply(mode);
}

void tArsController::StepVideo(uint32_t now) {
    tArsMode mode;
    // Sound moves only with the state.
    if (!stream_.profile->IsVideo() || !GetAdapted(mode)) return;
    if (referenceRate_ == 0) referenceRate_ = stream_.profile->BitrateOf(mode);
    const uint32_t sinceChange = now - stream_.lastChange;
    // The signals are taken out whichever branch runs below, so that an old one can't cause a
    // second cut later. The branches go from the most urgent to growth, and one at most runs in a
    // call.
    const std::optional<uint32_t> fitting = std::exchange(stream_.fittingRate, std::nullopt);
    const bool lossCut = std::exchange(stream_.lossCut, false);
    const uint32_t queue = std::min(std::exchange(stream_.queue, 0), kMostQueueMs);
    if (stream_.keyPictureAt && static_cast<int32_t>(now - *stream_.keyPictureAt) >= 0) {
        stream_.keyPictureAt.reset();
        stream_.control.RequestKeyPicture();
    }
    // Reports can't confirm anything here, so the lowest mode is tried again every 400 ms at most.
    // A key picture is planned if the last such cut was over 3 s ago.
    if (sinceChange >= kBlindStepMs && IsBlind(now)) {
        if (now - stream_.pausedAt > kPausesApartMs) stream_.keyPictureAt = now + kFirstRoomMs;
        FitLine(now, mode, 0);
        stream_.lastChange = stream_.pausedAt = now;
    } else if (fitting || (queue != 0 && goodRate_ != 0)) {
        // After a step up that went wrong, the rate before, and less until the queue has drained.
        const uint32_t before = goodRate_ / 1000 * (1000 - queue);
        const uint32_t most = before != 0 ? before : 0xFFFFFFFF;
        FitLine(now, mode, std::min(fitting.value_or(most), most));
        stream_.lastChange = now;
    } else if (lossCut) {
        ReduceAfterLoss(now, mode);
        stream_.lastChange = now;
    } else if (mode.video.lowActivity) {
        if (sinceChange < stream_.changePeriod / 2) return;
        if (stream_.profile->Scale(9, 10, mode)) Apply(mode, true);
        stream_.lastChange = now;
    } else if (sinceChange >= stream_.changePeriod && stream_.feedbackCount != 0) {
        // The count starts again after each try, so the next growth needs new feedback.
        Grow(now, mode);
        stream_.feedbackCount = 0;
        stream_.lastChange = now;
    }
}

// Sending on would only lose the reports too.
bool tArsController::IsBlind(uint32_t now) const {
    bool blind = false;
    participants_.ForEach([&](uint32_t, const tArsParticipant& participant) {
        blind |= participant.GetLine().LosesReports(now);
    });
    return blind;
}

// Also true without participants.
bool tArsController::IsFullForAll() const {
    bool full = true;
    participants_.ForEach([&](uint32_t, const tArsParticipant& participant) {
        full &= participant.GetLine().GetQueue() >= kDrainsSoonMs;
    });
    return full;
}

void tArsController::Grow(uint32_t now, tArsMode& mode) {
    // Kept from before the step, so that StepVideo can return to it if a queue builds up.
    goodRate_ = mode.video.bitrate;
    // Where so little is left beside the voice, a step too far takes seconds to drain.
    constexpr uint32_t kScantRate = 16'000;
    const uint32_t step = goodRate_ / (goodRate_ < kScantRate ? 4 : 2);
    if (stream_.profile->SetRateBelowAll(goodRate_ + step, mode)) {
        Apply(mode, true);
        stream_.changePeriod = kSlowStepMs;
        return;
    }
    stream_.tooMuchSince.reset();
    bool grown = false;
    if (now - mode.video.lastKeyPicture >= kKeyPictureMs) {
        // Three paces: by a third until the line was full once, four places at a time after a full
        // line, and single places after losses.
        grown = !lineKnown_ ? stream_.profile->Scale(4, 3, mode)
                            : stream_.profile->Step(referenceReady_ ? 1 : 4, mode);
    }
    if (grown) Apply(mode, true);
    double rate = stream_.profile->BitrateOf(mode);
    if (mode.video.fecData != 0) {
        // Counts the parity as well: 100000 with 4+1 becomes 100000 * 1.25 * 1.15 = 143750. The
        // limit below keeps the conversion to 32 bits defined.
        rate = std::round(rate * (1 + double(mode.video.fecParity) / mode.video.fecData) * 1.15);
    }
    const auto wholeRate = static_cast<uint32_t>(std::min(rate, 4294967295.0));
    if (grown) {
        ++growthSteps_;
        lastRaisedRate_ = wholeRate;
    } else {
        goodRate_ = 0;  // no queue is to blame on a step
    }
    stream_.changePeriod = !lineKnown_       ? kFreeStepMs
                           : referenceReady_ ? NextPeriod(wholeRate)
                                             : kStepMs;
}

// The more the rate exceeds what went well before, the longer.
uint32_t tArsController::NextPeriod(uint32_t rate) {
    // The ratio is in 1/1024, and the period grows with its square. At half the reference, 512
    // gives 26 and so 2600 ms; at a third, 341 gives 11, and 1100 is taken as 1000. From about 78
    // percent on, the limit of 6500 holds. StepVideo sets a missing reference before Grow gets
    // here.
    const uint64_t ratio = std::min<uint64_t>(uint64_t{rate} * 1024 / referenceRate_, 1 << 16);
    const uint64_t period = (ratio * ratio * 106 >> 20) * 100;
    return random_.Between(
        period < 1150 ? 1000 : static_cast<uint32_t>(std::min<uint64_t>(period, 6500)), 500);
}

// Just after an interruption nothing changes, as its queue says little about the line. Otherwise
// the old steps are forgotten: goodRate_ is cleared so that the same step isn't blamed twice, and
// growth waits for kPatienceMs.
void tArsController::FitLine(uint32_t now, tArsMode& mode, uint32_t rate) {
    if (now - lastInterruption_ < kInterruptionMs) return;
    const uint32_t before = mode.video.bitrate;
    stream_.profile->SetRate(rate, mode);
    lineKnown_ = true;
    goodRate_ = 0;
    referenceReady_ = false;
    growthSteps_ = 0;
    stream_.changePeriod = kPatienceMs;
    stream_.lastCut = now;
    if (rate < mode.video.bitrate) {
        // Pictures that don't get through only make the sound late.
        if (!stream_.tooMuchSince) stream_.tooMuchSince = now;
        // On a wider line the queue is gone by then, and only pictures bring reports that say so.
        constexpr uint32_t kWiderLineMs = 2000;
        // Asks as of 2 s ago, so a line that has just become too narrow doesn't count yet. The
        // rate 0 is kept for a queue that stays, which is why others get at least 1.
        const bool stays = stream_.IsTooNarrow(now - kWiderLineMs) && IsFullForAll();
        if (stream_.IsTooNarrow(now))
            stream_.profile->SetRateBelowAll(stays ? 0 : std::max(rate, 1u), mode);
    }
    if (mode.video.bitrate != before) Apply(mode, true);
}

void tArsController::ReduceAfterLoss(uint32_t now, tArsMode& mode) {
    if (now - lastInterruption_ < kInterruptionMs) return;
    const uint32_t data = mode.video.fecData, parity = mode.video.fecParity;
    const auto share = [](uint32_t d, uint32_t p) { return d + p ? double(p) / (d + p) : 0.0; };
    const bool moreFec = data != 0 && share(data, parity) > share(lastFec_.data, lastFec_.parity);
    // Losses reported within one round trip period of a cut may stem from the rate before it. A
    // greater share of parity is dealt with at once.
    if (!moreFec && now - stream_.lastCut < stream_.roundTripPeriod) return;

    if (growthSteps_ > 1) {
        // Moves the reference four fifths of the way to the last raised rate: 100000 and 150000
        // give 140000.
        referenceRate_ =
            static_cast<uint32_t>((referenceRate_ + uint64_t{lastRaisedRate_} * 4) * 2 / 10);
    }
    lineKnown_ = referenceReady_ = true;
    growthSteps_ = 0;
    uint32_t numerator = 7, denominator = 8;
    if (moreFec) {
        // New parity packets take their place from the picture.
        const uint32_t before = lastFec_.data ? lastFec_.parity * 115u / lastFec_.data + 115 : 100;
        denominator *= 10;
        // This replaces the cut by an eighth. Going from no FEC to 4+1, the cost rises from 100 to
        // 28 + 115 = 143, so the factor is 80 * 100 / 143 = 55 over 80.
        numerator = denominator * before / (parity * 115 / data + 115);
    }
    lastFec_ = {mode.video.fecData, mode.video.fecParity};
    if (stream_.profile->Scale(numerator, denominator, mode)) Apply(mode, true);
    stream_.lastCut = now;
}

// Compares parity per data by cross multiplication: 10+3 beats 5+1, since 3 * 5 is more than 1 *
// 10. If those who ask want no parity, FEC is turned off; if nobody asks, the mode stays. Unlike
// the rate, this doesn't depend on stream_.on.
void tArsController::StepFec() {
    if (!stream_.profile->IsVideo()) return;
    tArsParticipant::FecRequest strongest{5, 0};
    bool asked = false;
    participants_.ForEach([&](uint32_t, const tArsParticipant& participant) {
        const auto& request = participant.GetFecRequest();
        if (!request) return;
        asked = true;
        if (request->data != 0 &&
            request->parity * strongest.data > strongest.parity * request->data) {
            strongest = *request;
        }
    });
    tArsMode mode;
    if (!asked || !stream_.control.GetCurrentMode(mode)) return;
    if (mode.video.fecParity == strongest.parity &&
        (strongest.parity == 0 || mode.video.fecData == strongest.data)) {
        return;
    }
    mode.video.fecData = strongest.data;
    mode.video.fecParity = strongest.parity;
    Apply(mode);
}
