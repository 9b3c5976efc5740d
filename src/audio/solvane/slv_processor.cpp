/*
 * Takes the near end through gain control, echo cancellation and gain control again, block by
 * block and in place, so that each stage works on what the one before left. Most setters change
 * the stages at once, while a new pairing or microphone gain is just noted and weighed at the
 * start of the next Process. The mode and the switches together decide which stages run. The mode
 * changes from outside or, at the end of a block, by the automatic choice, both through SetMode.
 */
#include "audio/solvane/slv_processor.h"

#include <algorithm>
#include <utility>

#include "audio/solvane/fixed_point.h"

namespace {

// Numbers 0 and 1 share one text because EnableModule takes either of them for the whole set.
constexpr const char* kModuleNames[kSlvModuleCount] = {"SLV_MODULE_FULL SLV_MODULE_GEN",
                                                       "SLV_MODULE_FULL SLV_MODULE_GEN",
                                                       "SLV_MODULE_PCM_TRACING",
                                                       "SLV_MODULE_AEC",
                                                       "SLV_MODULE_AGC",
                                                       "SLV_MODULE_AUTO_MODE",
                                                       "SLV_MODULE_REINIT"};

// The client's block: ten words, the last of which counts those that follow.
struct tCustomBlock {
    static constexpr size_t kWords = 10;

    // Word 9 is either 0, for no weights, or exactly the canceller's number of bins with at least
    // as many words behind it. The size is checked first, so the subtraction can't wrap. Ten words
    // with a last one of 0 are complete.
    static bool IsComplete(std::span<const uint32_t> words) {
        if (words.size() < kWords) return false;
        const uint32_t table = words[9];
        return table == 0 || (table == tEchoCanceller::kBins && words.size() - kWords >= table);
    }
};

// True for modules 2 to 6. The rest, 0 and 1 as well as numbers from 7 on, stand for the whole set
// in the callers.
bool IsOwnSwitch(uint32_t module) {
    return module >= kSlvModulePcmTracing && module < kSlvModuleCount;
}

}  // namespace

std::unique_ptr<tSlvProcessor> tSlvProcessor::Create(const tConfig& config, tiSlvHost& host) {
    if (!tEchoCanceller::IsRateSupported(config.micRate)) return nullptr;
    return std::unique_ptr<tSlvProcessor>(new tSlvProcessor(config, host));
}

// Members are built in the order of their declaration, so log_ has to stay declared before
// reInit_, canceller_ and gain_, which are given it here.
tSlvProcessor::tSlvProcessor(const tConfig& config, tiSlvHost& host)
    : host_(host),
      log_(host, config.logLevel),
      mode_(config.mode),
      tracePoints_(config.tracePoints),
      reInit_(log_, host.GetMicGain()),
      canceller_(log_, config.mode, config.micRate),
      gain_(host, log_, config.mode, config.micRate),
      autoMode_(config.micRate, config.mode) {
    enabled_.fill(true);
    // Runs isn't asked about this one; it counts only in IsModuleEnabled, whose answer for the
    // whole set stays false until EnableModule has switched on the whole set.
    enabled_[kSlvModuleGen] = false;
    nearEnd_.Init(config.micRate);
}

tSlvProcessor::~tSlvProcessor() = default;

// ---- the work

SlvError tSlvProcessor::Process(std::span<int16_t> nearEnd, std::span<const int16_t> farEnd) {
    // A longer far end is accepted and its surplus isn't read. A shorter one is refused before
    // anything changes, so pending notices wait for the next call.
    if (farEnd.size() < nearEnd.size()) return SlvError::Invalid;
    ReInitialise();
    canceller_.SetInputLowered(gain_.IsInputLowered());
    // With 80 samples, two blocks of 32 are processed and the last 16 make the result Invalid.
    while (nearEnd.size() >= kBlock) {
        ProcessBlock(nearEnd.first<kBlock>(), farEnd.first<kBlock>());
        nearEnd = nearEnd.subspan(kBlock);
        farEnd = farEnd.subspan(kBlock);
    }
    return nearEnd.empty() ? SlvError::None : SlvError::Invalid;
}

// Runs once for each accepted call, before its blocks, and uses up what ReSynch and MicGainChanged
// left. Of several gains reported between two calls, only the last is seen.
void tSlvProcessor::ReInitialise() {
    const tAnalogGain::tClipping clipping = gain_.TakeClipping();
    const tReInit::tOrder order = reInit_.Decide({.clipping = clipping.seen,
                                                  .clipFraction = clipping.fraction,
                                                  .micGainChanged = newMicGain_.has_value(),
                                                  .micGain = newMicGain_.value_or(0),
                                                  .outOfSync = std::exchange(outOfSync_, false),
                                                  .converged = canceller_.GetStatus().converged});
    newMicGain_.reset();
    if (order.gainControl) gain_.Reset();
    if (order.echoCanceller) canceller_.SoftReset();
}

void tSlvProcessor::ProcessBlock(std::span<int16_t, kBlock> nearEnd,
                                 std::span<const int16_t, kBlock> farEnd) {
    // Asked once, so that ProcessInput and ProcessOutput run as a pair within a block.
    const bool hasGainControl = Runs(kSlvModuleAgc);
    TraceWithGain(nearEnd);
    nearEnd_.Process(nearEnd);
    // The canceller hasn't had this block yet, so its status still describes an earlier one.
    if (hasGainControl) gain_.ProcessInput(farEnd, nearEnd, canceller_.GetStatus().outputSpeech);
    Trace(nearEnd, kSlvTraceAecEcho);
    Trace(farEnd, kSlvTraceAecRef);
    if (Runs(kSlvModuleAec)) canceller_.Process(farEnd, nearEnd);
    Trace(nearEnd, kSlvTraceAecRes);
    if (hasGainControl) gain_.ProcessOutput(nearEnd);
    outputPeak_ = slv::FollowPeak(outputPeak_, nearEnd);
    Trace(nearEnd, kSlvTraceResult);
    // Comes last, so that a new mode holds from the next block and all stages of this one ran in
    // the same mode.
    if (Runs(kSlvModuleAutoMode)) ChooseMode();
    // Lines logged within a block carry the clock of its start.
    log_.Advance(kBlock);
}

void tSlvProcessor::TraceWithGain(std::span<const int16_t, kBlock> nearEnd) {
    std::array<int16_t, 2 * kBlock> pairs;
    // Halving brings the 16-bit unsigned gain into the range of a sample: 65535 becomes 32767.
    const auto gain = static_cast<int16_t>(host_.GetMicGain() / 2);
    for (size_t i = 0; i < kBlock; ++i) {
        pairs[2 * i] = nearEnd[i];
        pairs[2 * i + 1] = gain;
    }
    Trace(pairs, kSlvTraceEcho);
}

void tSlvProcessor::ChooseMode() {
    const tEchoCanceller::tStatus status = canceller_.GetStatus();
    const SlvMode mode = autoMode_.Decide({.nearEnergy = status.nearEnergy,
                                           .farEnergy = status.farEnergy,
                                           .peakTap = status.peakTap,
                                           .farActive = status.farActive,
                                           .speech = nearEnd_.IsSpeech(),
                                           .noise = nearEnd_.GetNoise()});
    // SetMode passes the mode to the stages, switches modules back on and logs, which must not
    // happen in every block.
    if (mode == mode_) return;
    SetMode(mode);
    log_.Write(kSlvModuleGen, "Mode:", static_cast<int>(mode));
}

tSlvLevels tSlvProcessor::GetLevels() const {
    const tEchoCanceller::tStatus status = canceller_.GetStatus();
    const auto ratio = [](double a, double b) { return b != 0 ? a / b : 0; };
    return {.outputPeak = outputPeak_,
            .nearEndSpeech = status.nearSpeech,
            .residualToNear = ratio(status.residualEnergy, status.nearEnergy),
            .nearToFar = ratio(status.nearEnergy, status.farEnergy)};
}

// ---- messages

void tSlvProcessor::ReSynch() {
    outOfSync_ = true;
    LogMessage("SLV_MSG_RE_SYNCH");
}

// Unlike ReSynch, this acts at once rather than at the next Process.
void tSlvProcessor::Restart() {
    gain_.Reset();
    canceller_.Restart();
    LogMessage("SLV_MSG_RESTART");
}

void tSlvProcessor::MicGainChanged(uint16_t gain) {
    newMicGain_ = gain;
    LogMessage("SLV_MSG_MIC_GAIN_CHANGED");
}

uint16_t tSlvProcessor::CheckMicGain(uint16_t gain) const {
    // The lower limit is applied last and so wins over the ceiling: with an adjustable microphone
    // and a ceiling of 5000, a request for 60000 gives 6553.
    return std::max(std::min(gain, micCeiling_), GetLowestMicGain(host_));
}

uint16_t tSlvProcessor::CheckSpkGain(uint16_t gain) const {
    return std::min(gain, speakerCeiling_);
}

void tSlvProcessor::SetMode(SlvMode mode, std::span<const uint32_t> custom) {
    mode_ = mode;
    // Each change of mode, the automatic one too, turns these two back on, whatever EnableModule
    // set before; the other switches keep their state.
    enabled_[kSlvModulePcmTracing] = enabled_[kSlvModuleReInit] = true;
    gain_.SetMode(mode);
    canceller_.SetMode(mode);
    autoMode_.SetMode(mode);
    // Any mode but Custom lifts both ceilings. An incomplete block leaves the ceilings as they
    // were.
    if (mode != SlvMode::Custom) {
        micCeiling_ = speakerCeiling_ = 65535;
    } else if (tCustomBlock::IsComplete(custom)) {
        ApplyCustom(custom);
    }
    // Must follow the branches above, which settle the ceiling.
    gain_.SetMicCeiling(micCeiling_);
    LogMessage("SLV_MSG_MODE_SET");
}

// Expects a block that passed IsComplete, since it reads up to word 9 and takes as many weights as
// that word says; 0 gives an empty span. Words 0, 1 and 4 aren't used.
void tSlvProcessor::ApplyCustom(std::span<const uint32_t> words) {
    micCeiling_ = static_cast<uint16_t>(words[2]);
    speakerCeiling_ = static_cast<uint16_t>(words[3]);
    // The scales are fractions of 2^31 - 1: the word 2147483647 gives 1.0 and 1073741824 about
    // 0.5.
    canceller_.SetCustom({.nearScale = words[6] / 2147483647.0,
                          .farScale = words[7] / 2147483647.0,
                          .comfortNoiseLevel = static_cast<uint16_t>(words[5]),
                          .lowBins = static_cast<uint16_t>(words[8]),
                          .farWeights = words.subspan(tCustomBlock::kWords, words[9])});
}

// With a headset there is no echo to process, but there is noise.
void tSlvProcessor::SetAllAecParams() {
    // Writes the three switches into the settings of all eight modes, so that they still hold
    // after a change of mode. The other settings are read and put back unchanged, but values for
    // these three that came through SetAecParams are replaced. HeadsetTransparent needs no
    // exception, because Runs keeps the canceller out of it.
    for (uint32_t i = 0; i <= static_cast<uint32_t>(SlvMode::CustomDevice); ++i) {
        const auto mode = static_cast<SlvMode>(i);
        tSlvAecParams params = canceller_.GetParams(mode);
        params.noiseSuppression = noiseSuppression_;
        params.nlp = nlp_ && mode != SlvMode::Headset;
        params.comfortNoise = comfortNoise_ && mode != SlvMode::Headset;
        canceller_.SetParams(mode, params);
    }
}

void tSlvProcessor::SetNoiseSuppression(bool on) {
    noiseSuppression_ = on;
    SetAllAecParams();
    LogMessage("SLV_MSG_NS_SET");
}

void tSlvProcessor::SetNlp(bool on) {
    nlp_ = on;
    SetAllAecParams();
    LogMessage("SLV_MSG_NLP_SET");
}

void tSlvProcessor::SetComfortNoise(bool on) {
    comfortNoise_ = on;
    SetAllAecParams();
    LogMessage("SLV_MSG_CNG_SET");
}

bool tSlvProcessor::SetMicRate(uint32_t hz) {
    // Checked before anything is touched, so a refused rate leaves the stages at the old one.
    if (!tEchoCanceller::IsRateSupported(hz)) return false;
    canceller_.SetRate(hz);
    gain_.SetRate(hz);
    nearEnd_.Init(hz);
    LogMessage("SLV_MSG_MIC_SAMPLING_RATE_SET");
    return true;
}

void tSlvProcessor::SetLogging(uint32_t level, uint32_t module) {
    // The new level already applies to the message below: once SLV_MODULE_GEN is at 0, the message
    // doesn't appear.
    log_.SetLevel(module, level);
    LogMessage("SLV_MSG_LOGGING_SET");
}

void tSlvProcessor::SetTracePoints(uint8_t points) {
    tracePoints_ = points;
    LogMessage("SLV_MSG_PCM_TRACING_SET");
}

// ---- switches

bool tSlvProcessor::Runs(SlvModule module) const {
    if (mode_ == SlvMode::HeadsetTransparent) return false;
    // Relies on the order of SlvMode: the automatic choice runs in modes 0 to 3 only, so it can't
    // leave a headset or custom mode by itself.
    if (module == kSlvModuleAutoMode && mode_ > SlvMode::SpeakerMute) return false;
    return enabled_[module];
}

bool tSlvProcessor::IsModuleEnabled(uint32_t module) const {
    if (IsOwnSwitch(module)) return enabled_[module];
    // The answer for the whole set depends on the mode as well: in Headset it is false even with
    // every switch on, as the automatic choice doesn't run there.
    return enabled_[kSlvModuleGen] && enabled_[kSlvModulePcmTracing] &&
           enabled_[kSlvModuleReInit] && Runs(kSlvModuleAec) && Runs(kSlvModuleAgc) &&
           Runs(kSlvModuleAutoMode);
}

void tSlvProcessor::EnableModule(uint32_t module, bool on) {
    if (IsOwnSwitch(module)) {
        enabled_[module] = on;
    } else {
        enabled_.fill(on);
    }
    LogMessage("SLV_MSG_MODULE_ENABLE_SET");
    // The module comes from the client, so it is checked before it serves as an index.
    if (module < kSlvModuleCount) LogMessage(kModuleNames[module]);
    log_.Write(kSlvModuleGen, "Msg Module Enbl:", int{on});
}
