/*
 * Wires the parts of the audio side together and passes calls between them. Device callbacks carry
 * samples straight to path_, while starts and device choices go to control_ once the wizard and
 * the microphone search have stopped. Results of several calls are left in log_, from which
 * GetLastError reads them. The order in which parts are made and shut down matters, since they
 * hold references to each other.
 */
#include "audio/speech_enh.h"

#include <utility>

#include "base/cached_file.h"

namespace {

constexpr int32_t kErrorParameter = -2;

// Before anything else is made: the devices name themselves then.
tLog& OpenAt(uint32_t level, tLog& log) {
    log.SetLevel(level);
    return log;
}

}  // namespace

// The members are made in the order of the class, so log_ and both locks exist before the parts
// that receive them. mixer_ and devices_ get *this while later members don't exist yet: a callback
// from their constructors would reach path_ or playback_ too early.
tSpeechEnh::tSpeechEnh(std::shared_ptr<AudioBackend> backend, tiNotificationPost* events,
                       tiTimers* timers, tMessageHub* messages, uint32_t logLevel,
                       const Clock& clock)
    : backend_(std::move(backend)),
      log_("Solvane.log", "Solvane  "),
      mixer_(OpenAt(logLevel, log_), audioLock_, *this),
      devices_(*backend_, *this, {&log_, events, timers, messages, WantsCardMixer()}, clock),
      path_(log_, audioLock_, mixer_, devices_, clock),
      duplex_(log_, stateLock_, path_, mixer_, devices_),
      control_(log_, stateLock_, mixer_, devices_, path_, duplex_),
      playback_(log_, control_, mixer_, *backend_),
      detection_(control_, duplex_, *backend_, devices_, log_),
      wizard_(control_, mixer_, path_, log_, stateLock_) {
    duplex_.SetAecFreq(ZEL_RATE_16000);
    playback_.Start();
}

// Shuts down from the outside in: first the watching of devices, then the users of control_
// (wizard, search, playback), then control_ itself. Traces and the mixer follow once these have
// ended. The log is silenced last, so that the steps before it can still write.
tSpeechEnh::~tSpeechEnh() {
    log_.Print(kLogWarnings, "Maximum file cache usage per file = %u", tCachedFile::LargestFill());
    log_.Print(kLogWarnings, "tSpeechEnh: DELETE");
    devices_.StopWatching();
    wizard_.StopWizard(false);
    detection_.Stop();
    playback_.Stop();
    playback_.BreakSnd(0);  // its outputs are deleted once, and not by the mixer
    control_.Close();
    SetSampleTrace(false);
    mixer_.Cleanup();
    log_.SetLevel(kLogNone);
}

tAudioDataHook* tSpeechEnh::GetAudioDataHook(uint32_t id) {
    tAudioDataHook* const hook = path_.GetHook(id);
    log_.SetError(hook ? 0 : kErrorParameter);
    return hook;
}

// The assistants were given control_ too, so they end before it starts the devices for the caller.
bool tSpeechEnh::Start(CaptureMode microphone) {
    StopAssistants();
    return control_.Start(microphone);
}

// Without the control lock: their threads take it.
void tSpeechEnh::StopAssistants() {
    if (wizard_.IsRunning()) wizard_.StopWizard(false);
    if (detection_.IsRunning()) detection_.Stop();
}

int32_t tSpeechEnh::OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) {
    path_.OnCaptureData(samples, reference);
    return 0;
}

int32_t tSpeechEnh::OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) {
    path_.OnRenderRequest(samples, reference);
    return 0;
}

void tSpeechEnh::SetSampleTrace(bool on) {
    const tLogScope scope(&log_, kLogWarnings, "tiSpeechEnhControl::SetSampleTrace(IsTraceOn=%d)",
                          on);
    log_.SetError(0);
    // The old files first: the new ones have the same names.
    path_.SetTraces(nullptr);
    if (on) path_.SetTraces(tSampleTraces::Open(log_));
}

bool tSpeechEnh::SelectDevice(Dir side, const std::string& name) {
    StopAssistants();
    return control_.SwitchDevice(side, name);
}

void tSpeechEnh::OnDefaultDeviceChange() {
    const tLogScope scope(&log_, kLogWarnings, "tAudioThread::OnDefaultDeviceChange()");
    control_.OnDeviceListChange();
}

int32_t tSpeechEnh::GetDeviceCapabilities(uint32_t& flags) {
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::GetDeviceCapabilities()");
    // Held until the result and the flags are logged, so other holders of the state lock wait for
    // the whole query.
    const tLockGuard state(stateLock_);
    const int32_t result = devices_.GetDeviceCapabilities(flags);
    log_.SetError(result);
    log_.Print(kLogWarnings, "DeviceCapabilities = 0x%08X", flags);
    return result;
}

uint16_t tSpeechEnh::GetMicLevel() {
    // A closed device or a path that isn't listening counts as level 0, not as an error.
    log_.SetError(0);
    if (!devices_.IsCaptureOpen() || !path_.IsListening()) return 0;
    return path_.GetLevels().outputPeak;
}

uint16_t tSpeechEnh::GetSpeakerLevel() {
    log_.SetError(0);
    if (!devices_.IsRenderOpen()) return 0;
    return path_.GetSpeakerLevel();
}

// Nothing is ever switched: asking for the type in use succeeds, and another type is logged and
// refused with -2.
int32_t tSpeechEnh::SetAudioInterfaceType(uint32_t type) {
    if (type == devices_.GetInterfaceType()) return 0;
    const tLogScope scope(&log_, kLogWarnings,
                          "tAudioThread::SetAudioInterfaceType(Type=%u) (is not supported)", type);
    return kErrorParameter;
}
