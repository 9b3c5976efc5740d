#include "audio/speech_enh.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/cached_file.h"
#include "base/rate_codes.h"

namespace {

constexpr int32_t kErrorParameter = -2;
constexpr uint32_t kWaveInterface = 1;
constexpr uint32_t kReferenceBytes = 320;

uint32_t BytesIn10Ms(uint32_t rateCode) {
    return GetSampleRateHz(rateCode) / 100 * sizeof(int16_t);
}

}  // namespace

tSpeechEnh::tSpeechEnh(std::shared_ptr<AudioBackend> backend, tiNotificationPost* events,
                       tiTimers* timers, tMessageHub* messages, const Clock& clock)
    : backend_(std::move(backend)),
      log_("Solvane.log", "Solvane  "),
      mixer_(log_, audioLock_, *this),
      devices_(*backend_, *this, {&log_, events, timers, messages, WantsCardMixer()}, clock),
      path_(log_, audioLock_, mixer_, devices_, clock),
      duplex_(log_, stateLock_, path_, mixer_, devices_),
      boost_(log_, devices_),
      thread_(log_, devices_, path_),
      playback_(log_, *this, *backend_),
      detection_(*this, *backend_, devices_, log_),
      wizard_(*this, log_, stateLock_) {
    const tLockGuard control(controlLock_);
    UpdateDeviceRates();
    duplex_.SetAecFreq(ZEL_RATE_16000);
    playback_.Start();
}

tSpeechEnh::~tSpeechEnh() {
    log_.Print(kLogWarnings, "Maximum file cache usage per file = %u", tCachedFile::LargestFill());
    log_.Print(kLogWarnings, "tSpeechEnh: DELETE");
    devices_.StopWatching();
    wizard_.StopWizard(false);
    detection_.Stop();
    playback_.Stop();
    playback_.BreakSnd(0);  // its outputs are deleted once, and not by the mixer
    {
        // Whatever endpoints are left: they end with the mixer.
        const tLockGuard control(controlLock_);
        started_ = false;
        InternalStop();
    }
    SetSampleTrace(false);
    mixer_.Cleanup();
    log_.SetLevel(kLogNone);
}

tAudioDataHook* tSpeechEnh::GetAudioDataHook(uint32_t id) {
    tAudioDataHook* const hook = path_.GetHook(id);
    log_.SetError(hook ? 0 : kErrorParameter);
    return hook;
}

// ---- running

bool tSpeechEnh::Start(CaptureMode microphone) {
    StopAssistants();
    return StartAudio(microphone);
}

// Without the control lock: their threads take it.
void tSpeechEnh::StopAssistants() {
    if (wizard_.IsRunning()) wizard_.StopWizard(false);
    if (detection_.IsRunning()) detection_.Stop();
}

bool tSpeechEnh::StartAudio(CaptureMode microphone) {
    const tLockGuard control(controlLock_);
    const tLogScope scope(&log_, kLogWarnings,
                          "tiSpeechEnhControl::Start(Modif=0; Time=0; MicOpenMode=%u)",
                          static_cast<uint32_t>(microphone));
    Stop();
    started_ = true;
    path_.SetBypass(false);
    path_.SetListening(true);
    // Players may have the devices already: what they play goes on.
    if (thread_.IsRunning()) {
        if (microphone == CaptureMode::None)
            MicClose();
        else if (!MicOpen() && microphone == CaptureMode::Required)
            StopThread();  // the start below tells why
    }
    captureMode_ = microphone;
    if (Restart()) return true;
    started_ = false;
    path_.SetListening(false);
    if (wanted_) {
        captureMode_ = CaptureMode::None;
        StartThread();
    }
    return false;
}

bool tSpeechEnh::Stop() {
    const tLockGuard control(controlLock_);
    const tLogScope scope(&log_, kLogWarnings, "tiSpeechEnhControl::Stop()");
    started_ = false;
    path_.SetListening(false);
    if (mixer_.HasEndpoints()) {
        // The last one to go ends the audio, see tPlaybackMap.
        path_.SetBypass(true);
        if (playback_.HasSpecialOutputs()) CloseForPlayers();
        return true;
    }
    return InternalStop();
}

bool tSpeechEnh::Restart() {
    log_.SetError(0);
    path_.Open();  // while players have the devices, the end of the last call may still be there
    if (thread_.IsRunning()) return true;
    const tLockGuard state(stateLock_);
    UpdateDeviceRates();
    const int32_t result = StartThread();
    if (result != 0) {
        log_.SetError(result);
        return false;
    }
    wanted_ = true;
    boost_.Apply();
    path_.SyncGains();
    return true;
}

bool tSpeechEnh::InternalStop() {
    const tLogScope scope(&log_, kLogWarnings, "tAudioThread::InternalStop()");
    if (!wanted_) return true;
    if (started_) return false;
    wanted_ = false;
    thread_.Stop();
    duplex_.RestoreForcedMode();
    {
        const tLockGuard state(stateLock_);
        boost_.Restore();
    }
    log_.Print(kLogWarnings, "Audio thread stopped");
    path_.Close();
    devices_.Close();
    mixer_.ResetInputs();
    return true;
}

int32_t tSpeechEnh::StartThread(CaptureMode microphone) {
    tAudioDeviceParams params;
    params.captureRate = GetSampleRateHz(captureRate_);
    params.renderRate = GetSampleRateHz(playbackRate_);
    params.captureBytes = BytesIn10Ms(captureRate_);
    params.renderBytes = BytesIn10Ms(playbackRate_);
    params.referenceBytes = kReferenceBytes;

    int32_t result = devices_.Open(params, microphone);
    if (result == kDeviceBusy || result == kDeviceOtherInstance) {
        log_.Print(kLogErrors,
                   "Unable to open device because it is already occupied by another application");
    }
    if (result == 0) result = devices_.Start();
    if (result == 0) {
        path_.WithProcessor([](tSlvProcessor& p) { p.Restart(); });
        mixer_.OnMicrophoneOpened();
        if (thread_.Start()) return 0;
        result = kDeviceFailed;
    }
    devices_.Close();
    return result;
}

void tSpeechEnh::StopThread() {
    thread_.Stop();
    devices_.Close();
}

void tSpeechEnh::RunForPlayback() {
    const tLockGuard control(controlLock_);
    if (!started_) CloseForPlayers();
    if (!thread_.IsRunning()) Restart();
    // During a call the echo of what is played has to go.
    if (!started_) path_.SetBypass(true);
}

// Players need no microphone, and nobody is to wonder why it is open. Recorders keep it from the
// last call on.
void tSpeechEnh::CloseForPlayers() {
    if (!thread_.IsRunning())
        captureMode_ = CaptureMode::None;
    else if (!mixer_.HasReaders())
        MicClose();
}

void tSpeechEnh::StopAfterPlayback() {
    const tLockGuard control(controlLock_);
    InternalStop();
    path_.SetBypass(false);
}

bool tSpeechEnh::IsInUse() {
    return wanted_ || playback_.HasSpecialOutputs() || wizard_.IsRunning() ||
           detection_.IsRunning();
}

bool tSpeechEnh::StartMeasuring() {
    {
        const tLockGuard state(stateLock_);
        micGain_ = devices_.GetMicGain();
        speakerGain_ = devices_.GetSpeakerGain();
        gainsTaken_ = true;
    }
    duplex_.BeginMeasuring();
    return StartAudio(CaptureMode::Required);
}

bool tSpeechEnh::StopMeasuring() {
    {
        const tLockGuard control(controlLock_);
        started_ = false;
        path_.SetListening(false);
        // Idle channels keep their endpoints, but only players need the devices.
        if (playback_.HasSpecialOutputs()) {
            path_.SetBypass(true);
            MicClose();
        } else {
            InternalStop();
        }
    }
    const bool undisturbed = ReturnGains();
    duplex_.EndMeasuring();
    return undisturbed;
}

bool tSpeechEnh::TryMicGain(uint16_t gain) {
    const tLockGuard state(stateLock_);
    if (gainsTaken_) path_.SetMicGain(gain);
    return gainsTaken_;
}

bool tSpeechEnh::TrySpeakerGain(uint16_t gain) {
    const tLockGuard state(stateLock_);
    if (gainsTaken_ && devices_.GetSpeakerGain() != gain) devices_.SetSpeakerGain(gain);
    return gainsTaken_;
}

bool tSpeechEnh::ReturnGains() {
    const tLockGuard state(stateLock_);
    TryMicGain(micGain_);
    TrySpeakerGain(speakerGain_);
    return gainsTaken_.exchange(false);
}

int32_t tSpeechEnh::OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) {
    path_.OnCaptureData(samples, reference);
    return 0;
}

int32_t tSpeechEnh::OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) {
    path_.OnRenderRequest(samples, reference);
    return 0;
}

int32_t tSpeechEnh::GetAudioStatus() {
    const tLockGuard control(controlLock_);
    return wanted_ && !thread_.IsRunning() ? kDeviceFailed : 0;
}

void tSpeechEnh::SetSampleTrace(bool on) {
    const tLogScope scope(&log_, kLogWarnings, "tiSpeechEnhControl::SetSampleTrace(IsTraceOn=%d)",
                          on);
    log_.SetError(0);
    // The old files first: the new ones have the same names.
    path_.SetTraces(nullptr);
    if (on) path_.SetTraces(tSampleTraces::Open(log_));
}

// ---- devices

std::string tSpeechEnh::GetName(Side side) {
    log_.SetError(0);
    return side == Side::Input ? devices_.GetInputDeviceName() : devices_.GetOutputDeviceName();
}

std::vector<std::string> tSpeechEnh::EnumNames(Side side) {
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::Enum%sDeviceNames()",
                          side == Side::Input ? "Input" : "Output");
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    const auto ask = [&](uint32_t count, char* const* names) {
        return side == Side::Input ? devices_.EnumInputDeviceNames(count, names, 0)
                                   : devices_.EnumOutputDeviceNames(count, names, 0);
    };
    std::vector<std::array<char, 256>> buffers(ask(0, nullptr));
    std::vector<char*> pointers;
    for (auto& buffer : buffers) pointers.push_back(buffer.data());
    const uint32_t filled =
        buffers.empty() ? 0 : ask(static_cast<uint32_t>(buffers.size()), pointers.data());

    std::vector<std::string> names(pointers.begin(),
                                   pointers.begin() + std::min<size_t>(filled, pointers.size()));
    for (const std::string& name : names) log_.Print(kLogWarnings, "\t%s", name.c_str());
    return names;
}

bool tSpeechEnh::SetInputDeviceName(const std::string& name) {
    StopAssistants();
    return SwitchDevice(Side::Input, name);
}

bool tSpeechEnh::SetOutputDeviceName(const std::string& name) {
    StopAssistants();
    return SwitchDevice(Side::Output, name);
}

bool tSpeechEnh::ListenTo(const std::string& inputDevice) {
    return SwitchDevice(Side::Input, inputDevice);
}

bool tSpeechEnh::SwitchDevice(Side side, const std::string& name) {
    const char* const sideName = side == Side::Input ? "Input" : "Output";
    const tLockGuard control(controlLock_);
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::Set%sDeviceName(name=%s)",
                          sideName, name.c_str());
    const tLockGuard state(stateLock_);
    if (wanted_) {
        boost_.Restore();
        StopThread();
    }
    const std::string before = GetName(side);
    const auto select = [&](const std::string& device) {
        const int32_t result = SelectDevice(side, device);
        if (result != 0 || !wanted_) return result;
        const bool mustOpen = side == Side::Input && captureMode_ != CaptureMode::None;
        return StartThread(mustOpen ? CaptureMode::Required : captureMode_);
    };
    const int32_t result = select(name);
    if (result != 0 && name != before) {
        const tLogScope rollback(&log_, kLogWarnings, "Rollback%sDevice(name=%s)", sideName,
                                 before.c_str());
        const int32_t back = select(before);
        if (back == 0) {
            log_.Print(kLogWarnings, "Old device restored");
        } else {
            log_.Print(kLogErrors, "Rollback %s device failed, error=%d",
                       side == Side::Input ? "input" : "output", back);
        }
    }
    // One side may still work.
    if (wanted_ && !thread_.IsRunning()) StartThread();
    if (wanted_) boost_.Apply();
    duplex_.ResetCustomMode();
    log_.SetError(result);
    return result == 0;
}

void tSpeechEnh::PutBackInputDevice(const std::string& name) {
    const tLockGuard control(controlLock_);
    const tLockGuard state(stateLock_);
    if (wanted_) {
        boost_.Restore();
        StopThread();
    }
    SelectDevice(Side::Input, name);
    if (wanted_ && StartThread() == 0) boost_.Apply();
}

int32_t tSpeechEnh::SelectDevice(Side side, const std::string& name) {
    const int32_t result = side == Side::Input ? devices_.SetInputDeviceName(name.c_str())
                                               : devices_.SetOutputDeviceName(name.c_str());
    if (result == 0) UpdateDeviceRates();
    return result;
}

// The audio thread doesn't run.
bool tSpeechEnh::UpdateDeviceRates() {
    uint32_t capture = 0;
    uint32_t playback = 0;
    if (devices_.GetDeviceMaxRates(capture, playback) != 0) {
        devices_.GetDeviceSampleRate(capture);
        playback = capture;
    }
    const tLogScope scope(&log_, kLogWarnings,
                          "tAudioThread::SetDevicesSampleRate     (nCaptureSamplingRate=%u) "
                          "(nPlayingSamplingRate=%u)",
                          capture, playback);
    if (!GetSampleRateCode(capture) || !GetSampleRateCode(playback)) {
        log_.SetError(kErrorParameter);
        return false;
    }
    log_.SetError(0);
    duplex_.AdaptToDevices();
    captureRate_ = GetSampleRateCode(capture);
    playbackRate_ = GetSampleRateCode(playback);
    mixer_.SetDeviceRate(playbackRate_);
    path_.SetDeviceRates(captureRate_, playbackRate_, devices_.IsOutputUsbOrBluetooth());
    return true;
}

void tSpeechEnh::OnDefaultDeviceChange() {
    const tLogScope scope(&log_, kLogWarnings, "tAudioThread::OnDefaultDeviceChange()");
    OnDeviceListChange();
}

// Selecting the same names again resolves them anew: the default device may be another one now.
// Whose own devices aren't concerned notices nothing, wherever he has moved the sound.
void tSpeechEnh::OnDeviceListChange() {
    const tLockGuard control(controlLock_);
    const tLogScope scope(&log_, kLogWarnings, "tAudioThread::OnDeviceListChange()");
    const tLockGuard state(stateLock_);
    const bool wantsMicrophone = captureMode_ != CaptureMode::None;
    if (thread_.IsRunning() && devices_.IsUpToDate(wantsMicrophone)) return;
    if (wanted_) {
        boost_.Restore();
        StopThread();
        ReturnGains();
    }
    SelectDevice(Side::Input, devices_.GetInputDeviceName());
    SelectDevice(Side::Output, devices_.GetOutputDeviceName());
    if (!wanted_) return;
    // Who has lost the microphone still hears the others, and it opens when it comes back.
    if (captureMode_ == CaptureMode::Required) captureMode_ = CaptureMode::Optional;
    log_.SetError(StartThread());
    boost_.Apply();
}

int32_t tSpeechEnh::GetDeviceCapabilities(uint32_t& flags) {
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::GetDeviceCapabilities()");
    const tLockGuard state(stateLock_);
    const int32_t result = devices_.GetDeviceCapabilities(flags);
    log_.SetError(result);
    log_.Print(kLogWarnings, "DeviceCapabilities = 0x%08X", flags);
    return result;
}

uint16_t tSpeechEnh::GetMicLevel() {
    log_.SetError(0);
    if (!devices_.IsCaptureOpen() || !path_.IsListening()) return 0;
    return path_.GetLevels().outputPeak;
}

uint16_t tSpeechEnh::GetSpeakerLevel() {
    log_.SetError(0);
    if (!devices_.IsRenderOpen()) return 0;
    return path_.GetLevels().farEndPeak;
}

void tSpeechEnh::SetMicGain(uint16_t gain) {
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::SetMicGain(Gain=%d)", gain);
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (gainsTaken_) {
        micGain_ = gain;
        return;
    }
    if (path_.GetGainControl()) {
        gain = path_.WithProcessor([gain](tSlvProcessor& p) { return p.CheckMicGain(gain); });
    }
    path_.SetMicGain(gain);
}

void tSpeechEnh::SetSpeakerGain(uint16_t gain) {
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::SetSpeakerGain(Gain=%d)", gain);
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (gainsTaken_) {
        speakerGain_ = gain;
        return;
    }
    devices_.SetSpeakerGain(
        path_.WithProcessor([gain](tSlvProcessor& p) { return p.CheckSpkGain(gain); }));
}

void tSpeechEnh::SetSpeakerMute(bool mute) {
    const tLogScope scope(&log_, kLogWarnings, "tiSpeechEnhControl::SetSpeakerMute(IsMute=%d)",
                          mute);
    log_.SetError(0);
    devices_.SetSpeakerMute(mute);
}

std::vector<uint32_t> tSpeechEnh::EnumAudioInterfaceTypes() {
    return {kWaveInterface};
}

int32_t tSpeechEnh::SetAudioInterfaceType(uint32_t type) {
    if (type == devices_.GetInterfaceType()) return 0;
    const tLogScope scope(&log_, kLogWarnings,
                          "tAudioThread::SetAudioInterfaceType(Type=%u) (is not supported)", type);
    return kErrorParameter;
}

uint32_t tSpeechEnh::GetRecordingLine() {
    const tLockGuard state(stateLock_);
    return devices_.GetRecordingLine();
}

bool tSpeechEnh::SetRecordingLine(uint32_t line) {
    const tLockGuard state(stateLock_);
    return devices_.SetRecordingLine(line);
}

bool tSpeechEnh::GetStereoMixMode(bool& active) {
    const tLockGuard state(stateLock_);
    return devices_.GetStereoMixMode(active);
}

bool tSpeechEnh::SetStereoMixMode(bool on) {
    const tLockGuard state(stateLock_);
    return devices_.SetStereoMixMode(on);
}

bool tSpeechEnh::GetAdvControlName(uint32_t side, uint32_t index, std::string& name) {
    char buffer[256] = "";
    if (!devices_.GetAdvControlName(side, index, buffer, sizeof buffer)) return false;
    name = buffer;
    return true;
}

bool tSpeechEnh::IsMicrophoneOpen() {
    const tLockGuard control(controlLock_);
    return wanted_ && captureMode_ != CaptureMode::None;
}

// Both pause the thread for a moment, in which the speaker plays what it has.
bool tSpeechEnh::MicOpen() {
    const tLockGuard control(controlLock_);
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::MicOpen()");
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (devices_.IsCaptureOpen()) return true;
    const CaptureMode before = std::exchange(captureMode_, CaptureMode::Optional);
    if (!thread_.IsRunning()) return true;
    thread_.Stop();
    devices_.OpenMicrophone();
    const bool opened = devices_.IsCaptureOpen();
    path_.WithProcessor([](tSlvProcessor& p) { p.Restart(); });
    mixer_.OnMicrophoneOpened();
    boost_.Apply();
    thread_.Start();
    path_.SyncGains();
    if (!opened) captureMode_ = before;  // else it would open when nobody expects it any more
    log_.SetError(opened ? 0 : kDeviceFailed);
    return opened;
}

void tSpeechEnh::MicClose() {
    const tLockGuard control(controlLock_);
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::MicClose()");
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    captureMode_ = CaptureMode::None;
    if (!devices_.IsCaptureOpen()) return;
    thread_.Stop();
    boost_.Restore();
    devices_.CloseMicrophone();
    duplex_.RestoreForcedMode();
    if (wanted_) thread_.Start();
}

void tSpeechEnh::GetMicBoost(bool& on, bool& off) {
    const tLockGuard state(stateLock_);
    on = boost_.WantsOn();
    off = boost_.WantsOff();
}

bool tSpeechEnh::SetMicBoost(bool on, bool off) {
    if (on && off) return false;
    const tLockGuard state(stateLock_);
    if (on == boost_.WantsOn() && off == boost_.WantsOff()) return true;
    boost_.Restore();
    boost_.Request(on, off);
    if (thread_.IsRunning()) boost_.Apply();
    return true;
}
