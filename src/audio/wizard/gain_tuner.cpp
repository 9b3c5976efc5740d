#include "audio/wizard/gain_tuner.h"

#include <cmath>
#include <cstdlib>
#include <utility>

namespace {

constexpr uint16_t kGains[] = {65535, 58981, 45874, 32767, 19660};
constexpr double kLoudest = 65535;

constexpr int kRate = 16000;
constexpr double kAmplitude = 10000;  // of each tone
constexpr double kStep1 = 0.2748893571891069;
constexpr double kStep2 = 0.4363593656019883;

// In samples. A round is silence, the first tone, then both; the last of the speaker's gains is
// judged when it ends.
constexpr int32_t kSilence = 3200;
constexpr int32_t kFirstTone = 3200;
constexpr int32_t kRoundEnd = 35200;
constexpr int32_t kSpeakerStep = 6400;
constexpr int32_t kJudged = 3200;  // the second half of each step, when the gain has settled

constexpr int kAudible = 100;
constexpr int32_t kMaxWait = kRate;

}  // namespace

tGainTuner::tGainTuner()
    : played_(-kSilence),
      counter_(-kSilence),
      micGain_(kGains[0]),
      speakerGain_(0),
      meter_(700, 1111, kRate, 6),
      bestMicGain_(kGains[0]),
      bestSpeakerGain_(kGains[0]) {}

void tGainTuner::Generate(std::span<int16_t> out) {
    const uint32_t round = round_;
    if (std::exchange(playedRound_, round) != round) played_ = -kSilence;
    for (int16_t& sample : out) {
        ++played_;
        double sum = 0;
        if (!done_ && played_ >= 0 && played_ <= kRoundEnd) {
            sum = kAmplitude * std::sin(played_ * kStep1);
            if (played_ > kFirstTone) sum += kAmplitude * std::sin(played_ * kStep2);
        }
        sample = static_cast<int16_t>(sum);
    }
}

void tGainTuner::Listen(std::span<const int16_t> reference, std::span<const int16_t> microphone) {
    for (size_t i = 0; i < microphone.size() && !done_; ++i) {
        if (counter_ == 0 && !IsHeard(reference[i])) continue;
        ++counter_;
        if (counter_ == 0) speakerGain_ = kGains[0];
        if (counter_ <= kFirstTone) continue;
        const int32_t since = counter_ - kSpeakerStep * static_cast<int32_t>(speakerStep_ + 1);
        if (since >= 0) Collect(microphone[i]);
        if (since == kJudged) JudgeSpeakerGain();
    }
}

// The tones are on their way through buffers and devices for a while: a round that counted from
// their start would take the wrong gain for the one that it hears.
bool tGainTuner::IsHeard(int16_t reference) {
    return std::abs(reference) > kAudible || ++waited_ > kMaxWait;
}

void tGainTuner::Collect(int16_t sample) {
    block_.push_back(sample);
    if (block_.size() < meter_.BlockLength()) return;
    meter_.AddBlock(block_);
    block_.clear();
}

void tGainTuner::JudgeSpeakerGain() {
    const double figure = -meter_.GetDistortion() * (speakerGain_ * 0.5 / kLoudest + 0.5) *
                          (micGain_ * 0.3 / kLoudest + 0.7);
    if (figure > bestFigure_) {
        bestFigure_ = figure;
        bestMicGain_ = micGain_;
        bestSpeakerGain_ = speakerGain_;
    }
    meter_.Reset();
    block_.clear();
    if (++speakerStep_ < std::size(kGains))
        speakerGain_ = kGains[speakerStep_];
    else
        BeginRound();
}

void tGainTuner::BeginRound() {
    if (++micStep_ == std::size(kGains)) {
        micGain_ = bestMicGain_;
        speakerGain_ = bestSpeakerGain_;
        done_ = true;
        return;
    }
    micGain_ = kGains[micStep_];
    speakerGain_ = 0;
    speakerStep_ = 0;
    counter_ = -kSilence;
    waited_ = 0;
    ++round_;
}

uint32_t tGainTuner::GetProgress() const {
    return done_ ? 100 : 20 * static_cast<uint32_t>(micStep_ + 1);
}
