/*
 * Translates the control interface's settings into calls on the duplex processor and reads them
 * back from there. Set and Get go through the fields named in a mask by way of the single setters
 * and getters. Two states can lie over the client's settings: a mode forced by one telephone, with
 * the former values in saved_, and a measurement, with them in measured_. During a measurement Get
 * answers from measured_, while Set and LoadCustomMode end it, make their change and begin it
 * again. Methods holding the state lock call others that take it, so it must allow nesting.
 */
#include "audio/duplex_settings.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <string>

#include "base/big_endian.h"
#include "base/rate_codes.h"

namespace {

constexpr int32_t kErrorParameter = -2;
constexpr uint32_t kShortEchoPath = 128;  // ms; the processor counts 4 ms
constexpr uint32_t kLongEchoPath = 256;
// So 128 ms are 32 taps and 256 ms are 64.
constexpr uint32_t kMsPerTap = 4;
constexpr size_t kCustomBands = 10;  // words of a custom block before its bands

struct tModePair {
    uint32_t mode;
    SlvMode processor;
};
// SlvMode::Custom has no entry, so GetMode reports it as kFullDuplex and SetMode can't select it;
// LoadCustomMode does.
constexpr tModePair kModes[] = {
    {kFullDuplex, SlvMode::FullDuplex},     {kSpeakerMute, SlvMode::SpeakerMute},
    {kHalfDuplexTd, SlvMode::HalfDuplexTd}, {kHalfDuplexFd, SlvMode::HalfDuplexFd},
    {kHeadset, SlvMode::Headset},           {kHeadsetTransparent, SlvMode::HeadsetTransparent},
    {kCustomDevice, SlvMode::CustomDevice},
};

bool IsHeadset(uint32_t mode) {
    return mode == kHeadset || mode == kHeadsetTransparent;
}

}  // namespace

// A measurement goes on after the change, which it would else undo at its end.
template <typename Call>
void tDuplexSettings::OutsideMeasuring(Call&& call) {
    // This empties measured_, so the call, which enters the same method again, takes its normal
    // path. BeginMeasuring then remembers the new values as those to put back.
    EndMeasuring();
    call();
    BeginMeasuring();
}

void tDuplexSettings::Set(const tSolvaneParams& params) {
    const tLockGuard state(stateLock_);
    if (measured_) return OutsideMeasuring([&] { Set(params); });
    log_.SetError(0);
    const auto has = [&](uint32_t bit) { return (params.mask & bit) != 0; };

    // Switching echo cancellation off wins over a mode in the same request: AecOn 0 with Mode 1
    // ends in kHeadset. AecOn 1 by itself changes nothing.
    uint32_t mode = params.Mode;
    if (has(tSolvaneParams::kAecOn) && !params.AecOn) {
        mode = kHeadset;
        SetMode(mode);
    }
    if (has(tSolvaneParams::kGainControl)) RunGainControl(params.GainControl);
    if (has(tSolvaneParams::kMode)) {
        SetMode(mode);
        // The client has chosen anew, so RestoreForcedMode must not bring back the older values.
        saved_.reset();
    }
    // After the mode, because SetEchoPath writes to the parameters of whichever mode the processor
    // is in.
    if (has(tSolvaneParams::kEchoPath)) SetEchoPath(params.EchoPath);
    if (has(tSolvaneParams::kAutoMode)) {
        SetAutoMode(params.AutoMode);
        saved_.reset();
    }
    if (has(tSolvaneParams::kAecFreq)) SetAecFreq(params.AecFreq);
    if (has(tSolvaneParams::kNlp)) SetNlp(params.NLP);
    if (has(tSolvaneParams::kNoiseSupp)) SetNoiseSupp(params.NoiseSupp);
    if (has(tSolvaneParams::kCng)) SetCng(params.CNG);
    // Asks the processor, so this also reaches a headset mode set earlier: a request for kCng
    // alone, with NoiseSupp and GainControl left at 0, turns it transparent.
    if (GetMode() == kHeadset && !params.NoiseSupp && !params.GainControl)
        SetMode(kHeadsetTransparent);
}

void tDuplexSettings::Get(tSolvaneParams& params) {
    const tLockGuard state(stateLock_);
    if (measured_) {
        // All remembered fields are copied, also those not asked for; the caller's mask survives.
        const uint32_t mask = params.mask;
        params = measured_->params;
        params.mask = mask;
        return;
    }
    const auto has = [&](uint32_t bit) { return (params.mask & bit) != 0; };
    if (has(tSolvaneParams::kAecOn)) params.AecOn = !IsHeadset(GetMode());
    if (has(tSolvaneParams::kMode)) params.Mode = GetMode();
    if (has(tSolvaneParams::kEchoPath)) params.EchoPath = GetEchoPath();
    if (has(tSolvaneParams::kAutoMode)) params.AutoMode = GetAutoMode();
    if (has(tSolvaneParams::kNeVadThr)) params.NeVadThr = 0;
    if (has(tSolvaneParams::kAecFreq)) params.AecFreq = path_.GetProcessorRate();
    if (has(tSolvaneParams::kNlp)) params.NLP = GetNlp();
    if (has(tSolvaneParams::kNoiseSupp)) params.NoiseSupp = GetNoiseSupp();
    if (has(tSolvaneParams::kCng)) params.CNG = GetCng();
    params.GainControl = path_.GetGainControl();
}

uint32_t tDuplexSettings::GetMode() {
    const SlvMode mode = path_.WithProcessor([](tSlvProcessor& p) { return p.GetMode(); });
    const auto found = std::ranges::find(kModes, mode, &tModePair::processor);
    return found == std::end(kModes) ? kFullDuplex : found->mode;
}

bool tDuplexSettings::SetMode(uint32_t mode) {
    const tLogScope scope(&log_, kLogWarnings, "tiAECControl::SetMode(Mode=%u)", mode);
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (mode == GetMode()) return true;
    const auto found = std::ranges::find(kModes, mode, &tModePair::mode);
    if (found == std::end(kModes)) {
        log_.SetError(kErrorParameter);
        return false;
    }
    path_.WithProcessor([&](tSlvProcessor& p) { p.SetMode(found->processor); });
    return true;
}

uint32_t tDuplexSettings::GetEchoPath() {
    const uint32_t taps =
        path_.WithProcessor([](tSlvProcessor& p) { return p.GetAecParams(p.GetMode()).echoPath; });
    // Any other length reads as 128 ms: 64 taps give 256, but 48 taps, which are 192 ms, give 128.
    return taps * kMsPerTap == kLongEchoPath ? kLongEchoPath : kShortEchoPath;
}

bool tDuplexSettings::SetEchoPath(uint32_t ms) {
    const tLogScope scope(&log_, kLogWarnings, "tiAECControl::SetEchoPath(EchoPath=%u)", ms);
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (ms != kShortEchoPath && ms != kLongEchoPath) {
        log_.SetError(kErrorParameter);
        return false;
    }
    path_.WithProcessor([&](tSlvProcessor& p) {
        tSlvAecParams params = p.GetAecParams(p.GetMode());
        params.echoPath = ms / kMsPerTap;
        p.SetAecParams(p.GetMode(), params);
    });
    return true;
}

bool tDuplexSettings::GetNoiseSupp() {
    return path_.WithProcessor([](tSlvProcessor& p) { return p.GetNoiseSuppression(); });
}

void tDuplexSettings::SetNoiseSupp(bool on) {
    const tLogScope scope(&log_, kLogWarnings, "tiAECControl::SetNoiseSupp(SuppOn=%d)", on);
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (on == GetNoiseSupp()) return;
    path_.WithProcessor([on](tSlvProcessor& p) { p.SetNoiseSuppression(on); });
}

bool tDuplexSettings::GetNlp() {
    return path_.WithProcessor([](tSlvProcessor& p) { return p.GetNlp(); });
}

void tDuplexSettings::SetNlp(bool on) {
    const tLogScope scope(&log_, kLogWarnings, "tiAECControl::SetNLP(NLPOn=%d)", on);
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (on == GetNlp()) return;
    path_.WithProcessor([on](tSlvProcessor& p) { p.SetNlp(on); });
}

bool tDuplexSettings::GetCng() {
    return path_.WithProcessor([](tSlvProcessor& p) { return p.GetComfortNoise(); });
}

void tDuplexSettings::SetCng(bool on) {
    const tLogScope scope(&log_, kLogWarnings, "tiAECControl::SetCNG(CNG=%d)", on);
    path_.WithProcessor([on](tSlvProcessor& p) { p.SetComfortNoise(on); });
}

bool tDuplexSettings::GetAutoMode() {
    return path_.WithProcessor(
        [](tSlvProcessor& p) { return p.IsModuleEnabled(kSlvModuleAutoMode); });
}

void tDuplexSettings::SetAutoMode(bool on) {
    const tLogScope scope(&log_, kLogWarnings, "tiAECControl::SetAutoMode(IsAuto=%d)", on);
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    path_.WithProcessor([on](tSlvProcessor& p) { p.EnableModule(kSlvModuleAutoMode, on); });
}

bool tDuplexSettings::SetAecFreq(uint32_t rateCode) {
    const tLogScope scope(&log_, kLogErrors, "tAudioThread::SetAecFreq|freq: %u", rateCode);
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (rateCode != ZEL_RATE_8000 && rateCode != ZEL_RATE_16000) {
        log_.SetError(kErrorParameter);
        return false;
    }
    if (rateCode != path_.GetProcessorRate()) {
        // Read before the rate changes and set again after it, so the echo path holds whatever
        // SetMicRate does to it.
        const uint32_t echoPath = GetEchoPath();
        path_.WithProcessor([&](tSlvProcessor& p) { p.SetMicRate(GetSampleRateHz(rateCode)); });
        SetEchoPath(echoPath);
    }
    path_.SetProcessorRate(rateCode);
    mixer_.SetMicRate(rateCode);
    return true;
}

void tDuplexSettings::RunGainControl(bool run) {
    const tLogScope scope(&log_, kLogWarnings, "tiSpeechEnhControl::RunGainControl(Run=%d)", run);
    const tLockGuard state(stateLock_);
    // Get, AdaptToDevices and BeginMeasuring read this flag, not the processor's module, so both
    // must change together.
    path_.SetGainControl(run);
    path_.WithProcessor([run](tSlvProcessor& p) { p.EnableModule(kSlvModuleAgc, run); });
    // The microphone may stand where the gain control doesn't want it.
    if (run) path_.SyncGains();
}

// The block's words come with the highest byte first.
void tDuplexSettings::LoadCustomMode(std::span<const uint8_t> block) {
    const tLockGuard state(stateLock_);
    if (measured_) return OutsideMeasuring([&] { LoadCustomMode(block); });
    // Up to three odd bytes at the end are dropped: 10 bytes make 2 words.
    custom_.resize(block.size() / 4);
    for (size_t i = 0; i < custom_.size(); ++i) custom_[i] = ReadBig32(&block[4 * i]);
    // The block counts the bands in 1/1023, the processor in 1/32768.
    for (size_t i = kCustomBands; i < custom_.size(); ++i) {
        // 1023 becomes 32736, and anything from 1024 up ends as 32767. The inner limit comes
        // before the product, which could else overflow.
        custom_[i] = std::min(32 * std::min(custom_[i], 1024u), 32767u);
    }
    // The block stays in custom_ because EndMeasuring hands it to the processor again.
    path_.WithProcessor([&](tSlvProcessor& p) { p.SetMode(SlvMode::Custom, custom_); });
}

void tDuplexSettings::ResetCustomMode() {
    const tLockGuard state(stateLock_);
    // Else EndMeasuring would bring the custom mode back. The remembered params need no change,
    // since GetMode already reported it as kFullDuplex.
    if (measured_ && measured_->mode == SlvMode::Custom) measured_->mode = SlvMode::FullDuplex;
    path_.WithProcessor([](tSlvProcessor& p) {
        if (p.GetMode() == SlvMode::Custom) p.SetMode(SlvMode::FullDuplex);
    });
}

// ---- forced modes

// Microphones and speakers with clocks of their own need none: the device layer follows their
// drift.
void tDuplexSettings::AdaptToDevices() {
    const tLockGuard state(stateLock_);
    if (measured_) return;
    const tForced before{GetMode(), GetAutoMode(), path_.GetGainControl()};
    // In a headset mode nothing is forced, even with the phone. Without the phone, what was forced
    // for it is undone.
    if (IsHeadset(before.mode) || !IsCustomPhone()) return RestoreForcedMode();

    const tLogScope scope(&log_, kLogWarnings, "SetMode(AM_CUSTOM_CYPRESS) for Cypress USB Phone");
    SetAutoMode(false);
    SetMode(kCustomDevice);
    RunGainControl(false);
    devices_.SetMicGain(65535);
    // Kept from the first time: when the devices change again with the phone still there, before
    // holds kCustomDevice and would replace the client's mode.
    if (!saved_) saved_ = before;
}

// Both sides must be that phone; a path that can't be read counts as no.
bool tDuplexSettings::IsCustomPhone() {
    std::string input;
    std::string output;
    if (!devices_.GetInputDeviceInterfacePath(input) ||
        !devices_.GetOutputDeviceInterfacePath(output)) {
        return false;
    }
    return std::ranges::all_of(std::array{&input, &output}, [](std::string* path) {
        // The text sought is in lower case, so this lets VID_04B4&PID_0306 match too.
        std::ranges::transform(*path, path->begin(),
                               [](unsigned char c) { return std::tolower(c); });
        return path->find("vid_04b4&pid_0306") != path->npos;
    });
}

void tDuplexSettings::RestoreForcedMode() {
    const tLockGuard state(stateLock_);
    // During a measurement the forced mode waits in measured_, and EndMeasuring puts saved_ back.
    if (!saved_ || measured_) return;
    const tForced saved = *saved_;
    saved_.reset();
    SetMode(saved.mode);
    SetAutoMode(saved.autoMode);
    RunGainControl(saved.gainControl);
}

// ---- measuring

void tDuplexSettings::BeginMeasuring() {
    const tLockGuard state(stateLock_);
    // Kept as the processor's own mode, as GetMode would turn Custom into kFullDuplex.
    const SlvMode mode = path_.WithProcessor([](tSlvProcessor& p) { return p.GetMode(); });
    tSolvaneParams params{.mask = ~0u};
    // Must come before measured_ is set, or Get would answer from that.
    Get(params);
    measured_ = {mode,   GetAutoMode(), path_.GetGainControl(), path_.GetProcessorRate(),
                 saved_, params};
    SetAutoMode(false);
    RunGainControl(false);
    // Done while the old mode still holds, because SetAecFreq carries the echo path over for the
    // current mode. EndMeasuring likewise restores the mode before the rate.
    SetAecFreq(ZEL_RATE_16000);
    SetMode(kHeadsetTransparent);
}

void tDuplexSettings::EndMeasuring() {
    const tLockGuard state(stateLock_);
    // Needs a BeginMeasuring before it, as measured_ is read without a check.
    const tMeasured before = *measured_;
    measured_.reset();
    saved_ = before.saved;
    // Goes straight to the processor, since SetMode has no number for Custom, which also needs its
    // block again.
    path_.WithProcessor([&](tSlvProcessor& p) { p.SetMode(before.mode, custom_); });
    SetAecFreq(before.rate);
    SetAutoMode(before.autoMode);
    RunGainControl(before.gainControl);
}
