/*
 * Takes the echo of the far end out of the microphone's sound, block by block and in place.
 * CancelBlock() analyses both ends, follows the echo's delay, predicts the echo with two filters,
 * lets one of them learn, and passes what is left through noise suppression, residual suppression,
 * synthesis and a nonlinear stage. The steps share the spectra, the errors, the sums and the
 * detectors' verdicts, and some go by the verdict of the block before, so their order matters.
 * When the delay changes, the far end's past is analysed again, so that the filter can keep what
 * it has learned.
 */
#include "audio/solvane/echo_canceller.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

using slv::Complex16;
using slv::Complex32;
using Duplex = tAecPreset::Duplex;

namespace {

constexpr int32_t kFullStep = 29490;        // 0.9 in Q15
constexpr int32_t kStepBesideVoice = 9830;  // 0.3
constexpr int kMakeUpGain = 19274;          // 1.4 dB behind the noise suppression, Q14
constexpr float kNoiseFloor = 0.18f;
constexpr float kNoiseFloorLowered = 0.125f;
constexpr uint32_t kModeLogSamples = 32768;
constexpr int kPeakTapBlocks = 33;
constexpr int kPauseBlocks = 1000;
constexpr size_t kUsualPeak = 3;  // of the echo within the filter, in 4 ms
constexpr size_t kLatestPeak = 7;
constexpr size_t kKeepBlocks = 50;
constexpr int kSpectrumShift = 9;  // from 16.16 to what the synthesis takes

const char* GetName(SlvMode mode) {
    constexpr const char* kNames[] = {"FULL_DUPLEX",  "HALF_DUPLEX_FD",      "HALF_DUPLEX_TD",
                                      "SPEAKER_MUTE", "HEADSET_TRANSPARENT", "HEADSET"};
    return mode <= SlvMode::Headset ? kNames[static_cast<size_t>(mode)] : nullptr;
}

void Scale(std::span<int16_t> samples, double factor) {
    if (factor == 1) return;
    for (int16_t& sample : samples) {
        sample = static_cast<int16_t>(std::clamp(sample * factor, -32767.0, 32767.0));
    }
}

void Delay(std::span<int16_t> line, std::span<const int16_t> samples) {
    std::copy(line.begin() + samples.size(), line.end(), line.begin());
    std::ranges::copy(samples, line.end() - samples.size());
}

// The near end is in whole numbers and the echo in 16.16: 3 less an echo of 98304 (1.5) gives
// 196608 - 98304 = 98304. With opposite signs the difference can exceed 32 bits, hence the wider
// type before Sat32().
Complex32 Difference(Complex16 near, Complex32 echo) {
    return {slv::Sat32((int64_t{near.re} << 16) - echo.re),
            slv::Sat32((int64_t{near.im} << 16) - echo.im)};
}

Complex32 operator>>(Complex32 x, int shift) {
    return {x.re >> shift, x.im >> shift};
}

// The whole spectrum of a real sound, as the synthesis takes it.
std::array<Complex32, 128> Mirrored(std::span<const Complex32> half) {
    std::array<Complex32, 128> whole;
    for (size_t k = 0; k <= 64; ++k) {
        whole[k] = half[k] >> kSpectrumShift;
        if (k == 0 || k == 64) whole[k].im = 0;
        // Bins 0 and 64 are their own mirror images, and the modulo keeps 128 - 0 inside the
        // array. Their imaginary parts must be 0 by now, or the sound would not be real.
        whole[(128 - k) % 128] = {whole[k].re, -whole[k].im};
    }
    return whole;
}

int16_t MakeUp(int16_t x) {
    return slv::Sat16(x * kMakeUpGain >> 14);
}

}  // namespace

tEchoCanceller::tEchoCanceller(tSlvLog& log, SlvMode mode, uint32_t rate)
    : log_(log), mode_(mode), rate_(rate) {
    // The size comes first, as Reinit() derives stepShift_ from the filter's taps.
    filter_.Resize(GetTaps());
    Reinit(true);
}

// ---- settings

void tEchoCanceller::SetMode(SlvMode mode) {
    mode_ = mode;
    if (filter_.GetTaps() != GetTaps()) filter_.Resize(GetTaps());
    Reinit(false);
}

void tEchoCanceller::SetRate(uint32_t rate) {
    rate_ = rate;
    filter_.Resize(GetTaps());
    Reinit(true);
}

void tEchoCanceller::SetParams(SlvMode mode, const tSlvAecParams& params) {
    presets_[GetAecPresetIndex(mode)].params = params;
    // Parameters such as nlp or comfortNoise are looked up while a block is worked on, so only a
    // changed number of taps makes the filter start over.
    if (filter_.GetTaps() == GetTaps()) return;
    filter_.Resize(GetTaps());
    Reinit(true);
}

void tEchoCanceller::SetCustom(const tCustom& custom) {
    tAecPreset& preset = presets_[GetAecPresetIndex(SlvMode::Custom)];
    preset.nearScale = custom.nearScale;
    preset.farScale = custom.farScale;
    preset.params.customComfortNoise = true;
    preset.params.customComfortNoiseLevel = custom.comfortNoiseLevel;
    preset.lowBins = std::min<uint16_t>(custom.lowBins, kBins - 1);
    // Weights of before never outlive a new setting. A list of any length but kBins counts as
    // none, and Predict() then leaves the far end as it is.
    farWeights_.reset();
    if (custom.farWeights.size() == kBins) {
        farWeights_.emplace();
        std::ranges::transform(custom.farWeights, farWeights_->begin(),
                               [](uint32_t word) { return static_cast<int16_t>(word); });
    }
    if (mode_ == SlvMode::Custom) Reinit(true);
}

void tEchoCanceller::Restart() {
    Reinit(true);
}

void tEchoCanceller::SoftReset() {
    detectors_.SoftReset();
    levels_.RestartEnergies();
}

// Sounds that are still on their way out stay, and so does what is known of the room's noise,
// unless `full`.
void tEchoCanceller::Reinit(bool full) {
    filter_.ClearHistory();
    filter_.ClearFilters();
    // The logarithm of the taps, rounded up: 12 and 16 both give 4. It sets how slowly farPower_
    // and the detectors' sums follow, and the scale in GetUpdateFactor(), which relies on the
    // range of 1 to 7.
    stepShift_ = std::clamp(static_cast<int>(std::bit_width(filter_.GetTaps() - 1)), 1, 7);
    farPower_ = {};
    analyser_.ClearFarEnd();
    synthesis_.ClearSecond();
    heardSynthesis_ = {};
    levels_ = {};
    jump_ = {};
    bound_ = {};
    nearVoice_ = {};
    detectors_ = {};
    checkCount_ = peakTapCount_ = peakTap_ = 0;
    gains_.Reset();
    comfort_ = {};
    generator_ = {};
    if (full) {
        reference_ = {};
        delay_ = tEchoDelay();
        earlyDelay_ = tEchoDelay(tEchoDelay::kMostEarly);
        hold_ = 0;
        noise_ = {};
        postFilter_ = {};
    }
    nonlinear_.Init(full && Preset().maySwitch);
    farSpeech_.Init(rate_, 0.7f, 20);
    outputSpeech_.Init(rate_, 0.3f, 20);
    outputVoicing_.Init(rate_, 500, 2);
    conditioner_.Init(rate_);
    hasOutputSpeech_ = false;
}

void tEchoCanceller::LogMode() {
    // This is also the clock by which HoldMicrophone(), FollowDelay() and FollowJump() count
    // blocks, so it must go on before CancelBlock() runs, whether or not anything is logged.
    samples_ += kBlock;
    if (loggedMode_ == mode_ && samples_ % kModeLogSamples != 0) return;
    loggedMode_ = mode_;
    if (const char* name = GetName(mode_)) log_.Write(kSlvModuleAec, "Aec mode:", name);
}

tEchoCanceller::tStatus tEchoCanceller::GetStatus() const {
    return {.converged = detectors_.IsConverged(),
            .farActive = detectors_.IsFarActive(),
            .nearSpeech = detectors_.IsNearSpeech(),
            .outputSpeech = hasOutputSpeech_,
            .peakTap = peakTap_,
            .farEnergy = levels_.GetFarEnergy(),
            .nearEnergy = levels_.GetNearEnergy(),
            .residualEnergy = levels_.GetResidualEnergy()};
}

// ---- the work

void tEchoCanceller::Process(std::span<const int16_t, kBlock> farEnd,
                             std::span<int16_t, kBlock> nearEnd) {
    LogMode();
    if (mode_ == SlvMode::HeadsetTransparent) return;

    const bool wasConverged = detectors_.IsConverged();
    const bool wasDoubleTalk = detectors_.IsDoubleTalk();
    if (IsHalved()) {
        for (int16_t& sample : nearEnd) sample >>= 1;
    }
    CancelBlock(farEnd, nearEnd);
    if (IsHalved()) {
        for (int16_t& sample : nearEnd) {
            sample = static_cast<int16_t>(std::clamp(2 * sample, -32767, 32767));
        }
    }

    const auto log = [this](const char* state) { log_.Write(kSlvModuleAec, "ec state:", state); };
    if (detectors_.IsConverged() != wasConverged)
        log(wasConverged ? "EC Diverged" : "EC Converged");
    if (detectors_.IsDoubleTalk() != wasDoubleTalk) log(wasDoubleTalk ? "DT End" : "DT Start");
}

void tEchoCanceller::CancelBlock(std::span<const int16_t, kBlock> farEnd,
                                 std::span<int16_t, kBlock> nearEnd) {
    std::array<int16_t, kBlock> far;
    std::ranges::copy(farEnd, far.begin());
    Scale(far, Preset().farScale);
    Scale(nearEnd, Preset().nearScale);
    HoldMicrophone(nearEnd);
    Delay(nearDelay_, nearEnd);
    reference_.Push(far);
    analyser_.PushFarEnd(reference_.GetNew());
    analyser_.PushNearEnd(nearEnd);
    analyser_.Analyse(spectra_);
    reference_.SetSpectrum(spectra_.farEnd);
    FollowDelay();
    // The search for the delay takes the spectrum as it was analysed. The filter gets the one that
    // the reference hands out, which obeys a delay set just now.
    spectra_.farEnd = reference_.GetSpectrum();
    farSpeech_.Process(reference_.GetSound());

    // Saved before DetectEnds() judges this block: SuppressNoise() and LearnComfortNoise() want
    // the last block's verdict as well.
    farWasLoud_ = detectors_.IsFarLoud();
    Predict();
    bound_.Process(spectra_.farEnd, spectra_.nearEnd, errors_);
    ControlAdaptation();
    Adapt();
    // Where there is no echo, with a headset say, near speech makes the filter learn one.
    if (sums_.mainError > sums_.nearEnd) {
        // This comes after Adapt(), which needs the filter's true errors to learn from. From here
        // on the block goes through as if there were no echo.
        for (size_t k = 0; k < kBins; ++k) errors_[k] = Difference(spectra_.nearEnd[k], {});
    }
    SuppressNoise();
    detectors_.DetectEnds(levels_, farSpeech_.IsSpeech());
    CheckConvergence();
    SuppressResidual();

    tSounds sounds;
    Synthesise(sounds);
    Output(sounds, nearEnd);
    if (Preset().params.postFilter) postFilter_.Process(nearEnd);
    // The small addend keeps the quotient finite for a scale of 0.
    Scale(nearEnd, 1 / (Preset().nearScale + 1e-9));
}

void tEchoCanceller::HoldMicrophone(std::span<int16_t, kBlock> sound) {
    const size_t now = samples_ / kBlock;
    // Stored before the older block is read, so a hold of 0 gives back the new block itself. The
    // hold must stay below the ring's size, or it would wrap around to a newer block;
    // FollowDelay() limits it.
    std::ranges::copy(sound, microphone_[now % microphone_.size()].begin());
    const size_t hold = Is(Duplex::Headset) ? 0 : hold_;  // there is no echo to wait for
    std::ranges::copy(microphone_[(now - hold) % microphone_.size()], sound.begin());
}

// Holds the reference back when the loudspeaker plays later than it was said to, and the microphone
// when it plays earlier.
void tEchoCanceller::FollowDelay() {
    if (Is(Duplex::Headset)) return;
    FollowJump();
    const size_t step = rate_ / 8000;  // blocks in 4 ms
    if (samples_ / kBlock % step != 0) return;
    delay_.Process(spectra_.farEnd, spectra_.nearEnd);
    earlyDelay_.Process(spectra_.farEnd, spectra_.nearEnd);
    const int early = -earlyDelay_.Get();
    // What is no echo at all gathers at the end.
    if (earlyDelay_.IsBeyondDoubt() && early > 1 && early < int{tEchoDelay::kMostEarly}) {
        // The measured steps of 4 ms and two to spare: at 16 kHz, an early of 3 adds 2 * 5 = 10
        // blocks. Both searches start anew, since what they have gathered belongs to the old hold.
        hold_ = std::min(hold_ + step * static_cast<size_t>(early + 2), microphone_.size() - 1);
        delay_ = tEchoDelay();
        earlyDelay_ = tEchoDelay(tEchoDelay::kMostEarly);
    }
    if (!delay_.IsSuspected()) return;
    const size_t delay = static_cast<size_t>(delay_.Get()) * step;
    const size_t held = reference_.GetDelay() / kBlock;
    const size_t earliest = held + step;
    // At 16 kHz step is 2, so with nothing held, delays of 2 to 15 blocks fit the filter and
    // nothing moves. A delay of 20 asks for 20 - 6 = 14 held blocks, which puts the echo 6 blocks
    // into the filter.
    if (delay >= earliest && delay < earliest + kLatestPeak * step) return;
    const size_t wanted = delay - std::min(delay, kUsualPeak * step);
    if (wanted == held) return;
    bound_.Forget();  // until the filter knows it
    if (!delay_.IsKnown()) return;
    delay_.LookAgain();
    // The part of the delay below one block, which FollowJump() may have set, is kept. The echo
    // itself has not moved, hence the 0.
    HoldReference(reference_.GetDelay() % kBlock + wanted * kBlock, 0);
}

// Where a filter of before still fits, but at another time, it is put back, and the reference moves
// with the echo.
void tEchoCanceller::FollowJump() {
    if (detectors_.IsFilterRight()) {
        if (farWasLoud_ && samples_ / kBlock % kKeepBlocks == 0) filter_.Keep();
        return;
    }
    tSpectrum expected{};
    for (size_t k = tEchoJump::kFirstBin; k < tEchoJump::kEndBin; ++k) {
        // This block's far end enters the filter only in Predict(). The newest complete pair is
        // therefore the last block's: an estimate from one block back, and lastNearEnd_.
        expected[k] = filter_.Estimate(tEchoFilter::KeptBefore, k, 1);
    }
    if (!jump_.Process(lastNearEnd_, expected)) return;
    const double later = jump_.GetSamples();
    // The reference can move by whole samples only, and the rest becomes a turn of phase that
    // grows with the bin: of 37.3 samples, 37 go to HoldReference() and 0.3 to TurnAtOnce().
    const int whole = static_cast<int>(std::lround(later));
    int delay = static_cast<int>(reference_.GetDelay()) + whole;
    if (delay > int{tReference::kMostDelay}) return;
    while (delay < 0) delay += int{kBlock};  // the filter moves instead
    filter_.TakeBack();
    HoldReference(static_cast<size_t>(delay), whole);
    filter_.TurnAtOnce(2 * std::numbers::pi / tSpectrumAnalyser::kFrame * (later - whole));
    jump_ = {};
}

// What the filter has learned stays right: its coefficients move along, and so does the past.
// `echoLater`: by how many samples the echo itself has moved.
void tEchoCanceller::HoldReference(size_t samples, int echoLater) {
    const int later = static_cast<int>(samples) - static_cast<int>(reference_.GetDelay());
    // Both callers make this a whole number of blocks, so the division loses nothing. A reference
    // held 14 blocks longer for an unmoved echo gives -14; one that moves exactly with the echo
    // gives 0, and the coefficients stay where they are.
    filter_.Move((echoLater - later) / int{kBlock});
    reference_.Delay(samples);
    const size_t past = filter_.GetTaps() + 1;
    // Starts further back than the filter reaches, as the analyser's frame must first fill with
    // sound at the new delay. The order is oldest first and ends with age 0, so the analyser is
    // left with the present block as its newest.
    for (size_t age = past + samples / kBlock + tSpectrumAnalyser::kFrame / kBlock; age-- > 0;) {
        analyser_.PushFarEnd(reference_.GetNew(age));
        analyser_.Analyse(spectra_);
        reference_.SetSpectrum(spectra_.farEnd, age);
    }
    filter_.ClearHistory();
    // Stops at age 1, because Predict() pushes the present block itself. Pushing it here too would
    // put it into the history twice.
    for (size_t age = past; age > 0; --age) {
        const tReference::tSpectrum& spectrum = reference_.GetSpectrum(age);
        for (size_t k = 0; k < kBins; ++k) filter_.Push(k, spectrum[k]);
        filter_.Advance();
    }
}

// What each filter leaves of the microphone's spectrum.
void tEchoCanceller::Predict() {
    if (mode_ == SlvMode::Custom && farWeights_) {
        for (size_t k = 0; k < kBins; ++k) {
            Complex16& far = spectra_.farEnd[k];
            far = {slv::MulQ15(far.re, (*farWeights_)[k]), slv::MulQ15(far.im, (*farWeights_)[k])};
        }
    }
    sums_ = {};
    for (size_t k = 0; k < kBins; ++k) {
        const Complex16 near = spectra_.nearEnd[k];
        const int64_t nearPower = slv::Power(near);
        const int64_t farPower = slv::Power(spectra_.farEnd[k]);
        sums_.nearEnd += nearPower;
        sums_.farEnd += farPower;
        if (Is(Duplex::Headset)) {
            errors_[k] = Difference(near, {});
            continue;
        }
        filter_.Push(k, spectra_.farEnd[k]);
        echoes_[k] = filter_.Estimate(tEchoFilter::Main, k);
        errors_[k] = Difference(near, echoes_[k]);
        secondErrors_[k] = Difference(near, filter_.Estimate(tEchoFilter::Second, k));

        const int64_t echoPower = slv::Power(slv::Round16(echoes_[k]));
        sums_.echo += echoPower;
        sums_.mainError += slv::Power(slv::Round16(errors_[k]));
        sums_.secondError += slv::Power(slv::Round16(secondErrors_[k]));
        if (k >= 1 && k <= Preset().lowBins) {
            sums_.lowNearEnd += nearPower;
            sums_.lowEcho += echoPower;
        }
        const int64_t newPower = slv::Sat32(slv::Power(filter_.GetNews(k)));
        // Follows by 1/2^stepShift_ of the distance. GetNews() is asked after Push(), so that this
        // block counts already when Adapt() divides by the power.
        farPower_[k] -= static_cast<int32_t>((farPower_[k] - newPower) >> stepShift_);
    }
}

void tEchoCanceller::ControlAdaptation() {
    if (Is(Duplex::Strong)) fineComfort_.TrackOnset(sums_.nearEnd);
    const bool voice = bound_.IsNearClear();
    const bool onlyEcho = !voice && (!detectors_.IsDoubleTalk() || !detectors_.IsFilterRight());
    reverberation_.Process(filter_);
    nearVoice_.Process(errors_, echoes_, reverberation_.Get(), bound_.GetNewEchoes(), noise_,
                       onlyEcho, voice ? 0 : detectors_.GetMisfit());
    // Read before DetectDoubleTalk() may change it: the two copies below hang on the change, not
    // on the state.
    const bool adaptedSecond = detectors_.MayAdaptSecond();
    if (detectors_.IsConverged()) {
        detectors_.DetectDoubleTalk(sums_, levels_,
                                    {.inputLowered = inputLowered_,
                                     .lowBandTest = Preset().lowBins > 0,
                                     .nearVoice = nearVoice_.IsHeard() || voice,
                                     .clearNearVoice = nearVoice_.IsClear()});
    }
    // Adapt() teaches only one filter at a time. The second begins as a copy of the main one,
    // which then stays a fallback that the voice cannot spoil. At the end the second replaces it
    // only with a tenth of its error or less: against 5000, 500 wins and 501 does not.
    if (detectors_.MayAdaptSecond() && !adaptedSecond) filter_.CopyMainToSecond();
    const bool secondWon = sums_.secondError <= sums_.mainError / 10;
    if (!detectors_.MayAdaptSecond() && adaptedSecond && secondWon) filter_.CopySecondToMain();
    detectors_.Smooth(sums_, stepShift_);
}

// Beside a near voice a fast filter would take parts of the voice for echo. One that explains too
// little must learn fast all the same.
int32_t tEchoCanceller::GetStep() const {
    const bool explains = sums_.echo >= sums_.nearEnd / 3;
    const bool nearTalks = detectors_.IsDoubleTalk() && nearVoice_.IsHeard();  // not in a pause
    return nearTalks && explains ? kStepBesideVoice : kFullStep;
}

// Normalised by the far end's power; conjugated.
Complex16 tEchoCanceller::GetUpdateFactor(size_t bin, Complex32 error) const {
    // For a stepShift_ of 4 this is 4095. A bin whose far power is 0 then gets the full step, one
    // with a power of 4095 half of it, and louder ones less in proportion. The divisor is never 0,
    // and the quotient stays below 2^30, so its product with a 32-bit error fits into 64 bits.
    const int32_t regularisation = INT32_MAX >> (stepShift_ + 15);
    const int64_t step = int64_t{GetStep()} * regularisation << (16 - stepShift_);
    const int64_t normalised = step / (int64_t{farPower_[bin]} + regularisation);
    // One shift at the end: small errors must not vanish before.
    const auto scale = [&](int64_t part) {
        return slv::Round16(slv::Sat32(part * normalised >> (31 - 15 - stepShift_)));
    };
    return {scale(error.re), scale(-int64_t{error.im})};
}

void tEchoCanceller::Adapt() {
    if (Is(Duplex::Headset)) return;
    const auto which = detectors_.MayAdaptSecond() ? tEchoFilter::Second : tEchoFilter::Main;
    const tSpectrum& errors = which == tEchoFilter::Second ? secondErrors_ : errors_;
    for (size_t k = 0; k < kBins; ++k) {
        // The last block's error is worked out anew, as the coefficients have changed since. It
        // must come from the filter that is about to learn, like the error beside it.
        const Complex32 last = Difference(lastNearEnd_[k], filter_.Estimate(which, k, 1));
        const Complex16 factor = GetUpdateFactor(k, tEchoFilter::GetNews(errors[k], last, k));
        if (factor != Complex16{}) filter_.Learn(which, k, factor);
    }
    // The drift is always heard in the main filter's errors, even while the second one learns.
    drift_.Process(errors_, echoes_);
    filter_.Turn(drift_.GetTurn());
    lastNearEnd_ = spectra_.nearEnd;
    filter_.Advance();
}

void tEchoCanceller::SuppressNoise() {
    if (!Preset().params.noiseSuppression) {
        output_ = heard_ = errors_;
        return;
    }
    const bool nearTalks = detectors_.IsDoubleTalk();
    const tNoiseSuppressor::tState state = {
        .floor = inputLowered_ ? kNoiseFloorLowered : kNoiseFloor,
        .learn = !farWasLoud_,
        // Also between the words of the near voice.
        .echoIsLeft = farWasLoud_ && !(nearTalks && nearVoice_.IsHeard()),
        .nearTalks = nearTalks,
        .nearHeard = nearVoice_.IsHeard()};
    const bool onlyEcho = detectors_.IsSettled() &&
                          levels_.GetResidual() <= levels_.GetNear() / 4 &&
                          !Is(Duplex::HalfByFilter);
    for (size_t k = 0; k < kBins; ++k) {
        const tNoiseSuppressor::tOutput values =
            noise_.Process(k, errors_[k], reverberation_.Get()[k], state);
        output_[k] = onlyEcho ? values.fast : values.slow;
        // This spectrum is not played. It becomes sounds.heard, from which Output() feeds levels_,
        // and so the detectors judge the echo that is left by it.
        heard_[k] = nearTalks ? values.fast : output_[k];
    }
}

void tEchoCanceller::CheckConvergence() {
    detectors_.CheckConvergence(levels_, delay_.IsSure());
    // With enough sound at both ends, every eighth such block is checked a second time, so the
    // verdict comes sooner. Quiet blocks in between do not clear the count.
    if (levels_.GetFarEnergy() >> 16 > 89 && levels_.GetNearEnergy() >> 16 > 44 &&
        ++checkCount_ == 8) {
        checkCount_ = 0;
        detectors_.CheckConvergence(levels_, delay_.IsSure());
    }
    if (++peakTapCount_ == kPeakTapBlocks) {
        peakTapCount_ = 0;
        peakTap_ = filter_.FindPeakTap();
        filter_.WeighParts();
        reverberation_.Measure(filter_);
    }
}

void tEchoCanceller::SuppressResidual() {
    const tSlvAecParams& params = Preset().params;
    const bool strong = Is(Duplex::Strong);
    const bool fine = strong && params.comfortNoise;
    // Learns before the gains are renewed and applied: output_ is still unsuppressed, and the
    // gains are the last block's. AddTo() below gets the new gains, the same that have just
    // emptied the bins, and its noise is never learnt within the same block.
    if (fine) fineComfort_.Learn(output_, gains_.Get(), noise_.SumSlowRatios());

    if (params.residualSuppression && strong) {
        gains_.UpdateStrong(errors_, echoes_, sums_.farEnd, detectors_.IsFarActive(),
                            Preset().eagerSuppression);
    } else if (params.residualSuppression && detectors_.IsConverged() &&
               (Is(Duplex::Full) || Is(Duplex::HalfByFilter))) {
        if (detectors_.IsDoubleTalk()) {
            gains_.UpdateBesideVoice(nearVoice_.GetShares());
        } else {
            gains_.Update(errors_, echoes_);
        }
    } else {
        gains_.Reset();
    }
    // Outside the strong mode the gains go on being updated while the far end is quiet, but touch
    // the output only when it is loud.
    if (strong || detectors_.IsFarLoud()) {
        for (size_t k = 0; k < kBins; ++k) {
            const double gain = gains_.Get()[k];
            output_[k] = {static_cast<int32_t>(output_[k].re * gain),
                          static_cast<int32_t>(output_[k].im * gain)};
        }
    }
    if (fine) fineComfort_.AddTo(output_, gains_.Get(), generator_);
}

void tEchoCanceller::LearnComfortNoise(std::span<const Complex32> main) {
    const bool farLoud = detectors_.IsFarLoud();
    const bool permitted = detectors_.IsConverged()
                               ? !detectors_.IsDoubleTalk()
                               : !farLoud && levels_.GetNear() < 2 * levels_.GetNearFloor();
    // Stands before the return below, so that the pause is tracked through blocks in which nothing
    // may be learnt.
    farPaused_.Update(levels_.GetFar() < levels_.GetFarPeak() / 8, kPauseBlocks);
    if (!permitted) return;
    for (size_t k = 0; k < kBins; ++k) {
        if (noise_.GetPeak(k) >= 1) continue;
        if (farLoud) {
            if (!farPaused_) continue;  // what is left of a steady sound looks like noise
            // Its power is doubled, and of values that are smaller by 2^7. Less than the
            // whole level, as some echo is in it.
            const float level = 90 * kNoiseFloor;
            // Mirrored() takes 9 of the 16 fraction bits away, which leaves values 128 times the
            // plain ones; 90 instead of 128 is about 70 % of the level.
            comfort_.Guess(k, noise_.GetNoise(k) / 2 * level * level);
        } else {
            // The first block after a loud far end may still hold echo, so it moves the level by
            // only 1/131072 of the distance, later ones by 1/64.
            comfort_.Learn(k, main[k], farWasLoud_ ? 17 : 6);
        }
    }
}

void tEchoCanceller::Synthesise(tSounds& sounds) {
    const tSlvAecParams& params = Preset().params;
    std::array<Complex32, 128> combined = Mirrored(output_);
    if (params.comfortNoise && !Is(Duplex::Strong)) {
        // Learning comes before AddTo(), or the noise would learn from itself. One transform then
        // serves two sounds: the output is its real half, the noise its imaginary one.
        LearnComfortNoise(combined);
        comfort_.AddTo(combined, generator_);
    }
    synthesis_.Process(combined, sounds.main, sounds.noise);

    combined = Mirrored(heard_);
    std::array<int16_t, kBlock> nothing;
    // Has a synthesis of its own, since the overlap of one sound must not run into the other.
    heardSynthesis_.Process(combined, sounds.heard, nothing);
}

tNonlinearProcessor::Kind tEchoCanceller::ChooseNonlinear() const {
    using Kind = tNonlinearProcessor::Kind;
    // The order counts: the switched and the strong mode decide regardless of convergence, and the
    // nlp parameter matters only once the filter has converged.
    if (Is(Duplex::Switched)) return Kind::Switch;
    if (Is(Duplex::Strong)) return Kind::Pass;
    if (!detectors_.IsConverged()) return Preset().maySwitch ? Kind::Switch : Kind::Pass;
    if (!Preset().params.nlp) return Kind::Pass;
    return detectors_.IsDoubleTalk() ? Kind::Release : Kind::Attenuate;
}

void tEchoCanceller::Output(const tSounds& sounds, std::span<int16_t, kBlock> out) {
    const tSlvAecParams& params = Preset().params;
    const bool converged = detectors_.IsConverged();
    const bool doubleTalk = detectors_.IsDoubleTalk();
    const tNonlinearProcessor::tState state = {
        .kind = ChooseNonlinear(),
        .converged = converged,
        .doubleTalk = converged ? doubleTalk : bound_.IsNearHeard(),
        .farLoud = detectors_.IsFarLoud(),
        .comfortNoise = params.comfortNoise,
        .floor = Preset().nlpFloor};
    // The synthesis gives out sound that is older than the newest block, so the levels are
    // compared with a far end from as many blocks back.
    const tReference::tSound past = reference_.GetSound(tSpectrumAnalyser::kFrame / kBlock - 1);
    for (size_t i = 0; i < kBlock; ++i) {
        int16_t main = sounds.main[i];
        int16_t noise = sounds.noise[i];
        int16_t heard = sounds.heard[i];
        if (params.noiseSuppression) {
            main = MakeUp(main);
            noise = MakeUp(noise);
            heard = MakeUp(heard);
        }
        // Comes before nonlinear_.Process(), which is given these levels for the same sample.
        levels_.OnSample({.farEnd = slv::Magnitude(past[i]),
                          .nearEnd = slv::Magnitude(nearDelay_[i]),
                          .residual = slv::Magnitude(heard),
                          .second = slv::Magnitude(converged ? heard : noise)},
                         doubleTalk);
        out[i] = nonlinear_.Process(main, noise, state, levels_);
    }
    levels_.EndBlock({.settled = detectors_.IsSettled(),
                      .farLoud = detectors_.IsFarLoud(),
                      .farActive = detectors_.IsFarActive(),
                      .farSpeech = farSpeech_.IsSpeech()});
    // Gets the sound from before the make-up gain and the nonlinear stage, so their changes in
    // loudness do not look like speech or its end.
    DetectSpeech(sounds.main);
}

void tEchoCanceller::DetectSpeech(std::span<const int16_t> output) {
    std::array<int16_t, kBlock> even;
    conditioner_.Process(output, even);
    const bool sounds = outputSpeech_.Process(even);
    // The voicing detector stands first because && would otherwise skip it in blocks without
    // speech, and it would miss part of the sound.
    hasOutputSpeech_ = outputVoicing_.Process(even) && sounds;
}
