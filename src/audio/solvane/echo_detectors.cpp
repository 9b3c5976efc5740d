#include "audio/solvane/echo_detectors.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr float kFitSmoothing = 0.05f;        // over 40 ms
constexpr float kFitOfLateSmoothing = 0.01f;  // 200 ms: a near voice hardly moves it

}  // namespace

void tEchoDetectors::tFit::Follow(const tSums& sums, float rate) {
    removed += (static_cast<float>(sums.nearEnd - sums.mainError) - removed) * rate;
    estimated += (static_cast<float>(sums.echo) - estimated) * rate;
}

float tEchoDetectors::GetMisfit() const {
    const float share = ofLate_.removed / (ofLate_.estimated + 1);
    // Of an echo that has become louder, the filter takes away more than it estimates.
    return std::max(1 - share, (share - 1) * (share - 1) / 4);
}

bool tEchoDetectors::IsNearHeard(const tSums& sums, const tEchoLevels& levels,
                                 const tTuning& tuning) const {
    if (farLoud_) {
        const bool lowBand = !tuning.lowBandTest || sums.lowNearEnd / 2 > sums.lowEcho;
        return tuning.nearVoice && lowBand;
    }
    const double threshold = levels.GetDoubleTalkFloor() * (tuning.inputLowered ? 0.2 : 2.4);
    const bool unexplained =
        0.5882 * static_cast<double>(sums.nearEnd) > static_cast<double>(sums.echo);
    return unexplained && levels.GetResidual() > threshold;
}

void tEchoDetectors::DetectDoubleTalk(const tSums& sums, const tEchoLevels& levels,
                                      const tTuning& tuning) {
    // Once the second filter is ten times better, it was not a voice that misled the main one: the
    // room has changed, and the main filter must learn it.
    secondAllowed_ =
        firstStage_ && sums.nearEnd / 3 > sums.echo && sums.mainError / 10 < sums.secondError;

    if (IsNearHeard(sums, levels, tuning)) {
        HoldDoubleTalk(tuning.clearNearVoice);
    } else {
        ReleaseDoubleTalk();
    }
}

// Over the pauses between words, for the start of the next one would be lost.
void tEchoDetectors::HoldDoubleTalk(bool clearVoice) {
    const int blocks = clearVoice ? 300 : farLoud_ && !doubleTalk_ ? 78 : 156;
    doubleTalkHold_ = std::max(doubleTalkHold_, blocks);
    doubleTalk_ = true;
}

void tEchoDetectors::ReleaseDoubleTalk() {
    if (doubleTalkHold_ > 0) {
        --doubleTalkHold_;
    } else {
        doubleTalk_ = false;
    }
}

void tEchoDetectors::Smooth(const tSums& sums, int shift) {
    now_.Follow(sums, kFitSmoothing);
    ofLate_.Follow(sums, kFitOfLateSmoothing);
    if (doubleTalk_ || secondAllowed_) return;
    smoothNear_ -= (smoothNear_ - sums.nearEnd) >> shift;
    smoothEcho_ -= (smoothEcho_ - sums.echo) >> shift;
}

void tEchoDetectors::DetectEnds(const tEchoLevels& levels, bool farSpeech) {
    farLoud_.Update(levels.GetFar() > levels.GetFarFloor() * (converged_ ? 2 : 1), 120);
    farActive_.Update(levels.GetFar() > 2 * levels.GetFarSpeechFloor() && farSpeech, 30);
    nearSpeech_.Update(levels.GetResidual() > 1.5 * levels.GetNearFloor(), 30);
}

void tEchoDetectors::CheckConvergence(tEchoLevels& levels, bool clearEcho) {
    if (doubleTalk_) return;
    const int64_t difference = std::abs(smoothNear_ - smoothEcho_);
    const bool reduced = levels.GetResidualEnergy() < levels.GetNearEnergy() / 2;
    if (reduced) firstStage_ = true;
    // While both talk, most of the sound is left.
    const bool fits = clearEcho && IsFilterRight() && now_.removed < 1.5f * now_.estimated;
    const bool learnt = fits || (reduced && difference < smoothNear_ / 8);
    if (learnt && !converged_) {
        firstStage_ = true;
        converged_ = true;
        return;
    }

    const int64_t residual = levels.GetRoundedResidualEnergy();
    const bool louder = levels.GetNearEnergy() <= 2 * 21844 * residual &&
                        levels.GetFarEnergy() / 4 < levels.GetResidualEnergy() &&
                        levels.GetNear() > (levels.GetNearEnergy() + 0x8000) >> 16;
    if (!converged_ || !louder || difference <= smoothNear_ / 2) return;
    converged_ = secondAllowed_ = false;
    levels.Clear();
}

void tEchoDetectors::SoftReset() {
    converged_ = firstStage_ = doubleTalk_ = secondAllowed_ = false;
}
