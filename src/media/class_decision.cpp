#include "media/class_decision.h"

namespace {

constexpr int32_t kFrameMs = 20;
constexpr float kLoudDb = 6;
constexpr int32_t kVoicedMs = 865;
constexpr int32_t kGapMs = 200;
constexpr int32_t kSpeechEndsGapMs = 80;

}  // namespace

void tClassDecision::Reset() {
    state_ = saved_ = State::Silence;
    stateMs_ = talkspurtMs_ = inHangoverMs_ = gapMs_ = creditMs_ = 0;
}

int32_t tClassDecision::Classify(bool firstHalf, bool secondHalf, float level) {
    const bool eager =
        state_ == State::Silence || state_ == State::Quiet || state_ == State::Normal;
    const bool speech = eager ? firstHalf || secondHalf : firstHalf && secondHalf;

    state_ = Step(speech, level - levels_.SpeechLevel());

    talkspurtMs_ = state_ == State::Silence ? 0 : talkspurtMs_ + kFrameMs;
    if (speech) creditMs_ += kFrameMs;
    if (creditMs_ >= kSpeechEndsGapMs || state_ == State::Silence)
        gapMs_ = 0;
    else if (gapMs_ != 0)
        gapMs_ += kFrameMs;
    levels_.UpdateRatio(state_ == State::Voiced || state_ == State::BecomingVoiced ||
                        state_ == State::VoicedHangover);
    return Output();
}

tClassDecision::State tClassDecision::Step(bool speech, float loudness) {
    const bool periodic = periodicity_.IsPeriodic(static_cast<size_t>(talkspurtMs_ / kFrameMs));
    switch (state_) {
        case State::Silence:
            creditMs_ = 0;
            return speech ? Start(loudness) : State::Silence;
        case State::Quiet:
            return StepQuiet(speech, loudness);
        case State::Normal:
        case State::Loud:
            return StepSpeech(speech, loudness, periodic);
        case State::Voiced:
            return speech ? State::Voiced : BeginHangover(true);
        case State::BecomingVoiced:
            if (!speech) return BeginHangover(periodic);
            stateMs_ += kFrameMs;
            return stateMs_ >= kVoicedMs ? State::Voiced : State::BecomingVoiced;
        case State::Hangover:
        case State::VoicedHangover:
            return StepHangover(speech);
    }
    return State::Silence;
}

tClassDecision::State tClassDecision::Start(float loudness) {
    stateMs_ = 0;
    if (loudness < 0) return State::Quiet;
    return loudness > kLoudDb ? State::Loud : State::Normal;
}

tClassDecision::State tClassDecision::StepQuiet(bool speech, float loudness) {
    if (speech && loudness >= 0) return Start(loudness);
    stateMs_ += kFrameMs;
    return speech ? State::Quiet : State::Silence;
}

tClassDecision::State tClassDecision::StepSpeech(bool speech, float loudness, bool periodic) {
    stateMs_ += kFrameMs;
    if (!speech) return BeginHangover(periodic);
    if (stateMs_ >= toVoicedMs_) {
        if (periodic) return State::BecomingVoiced;
        stateMs_ = 0;
        return State::Quiet;
    }
    return loudness > kLoudDb ? State::Loud : state_;
}

tClassDecision::State tClassDecision::BeginHangover(bool periodic) {
    saved_ = state_;
    inHangoverMs_ = 0;
    return periodic ? State::VoicedHangover : State::Hangover;
}

tClassDecision::State tClassDecision::StepHangover(bool speech) {
    inHangoverMs_ += kFrameMs;
    stateMs_ += kFrameMs;
    if (speech) {
        creditMs_ = 0;
        return saved_;
    }
    creditMs_ -= kFrameMs;
    if (state_ == State::VoicedHangover) return StepVoicedHangover();
    return creditMs_ <= 0 || inHangoverMs_ >= hangoverMs_ ? State::Silence : State::Hangover;
}

tClassDecision::State tClassDecision::StepVoicedHangover() {
    State next = State::VoicedHangover;
    if (inHangoverMs_ >= hangoverMs_) {
        next = State::Silence;
        if (saved_ == State::Voiced || saved_ == State::BecomingVoiced)
            levels_.EndOfTalkspurt(static_cast<size_t>(talkspurtMs_ / kFrameMs));
    }
    if (creditMs_ <= 0 && gapMs_ == 0) gapMs_ = inHangoverMs_;
    if (gapMs_ >= kGapMs && !periodicity_.IsPeriodic(kGapMs / kFrameMs)) next = State::Silence;
    return next;
}

int32_t tClassDecision::Output() const {
    State state = state_;
    if (state == State::Hangover || state == State::VoicedHangover) state = saved_;
    return static_cast<int32_t>(state == State::BecomingVoiced ? State::Voiced : state);
}
