#include "audio/device_control.h"

#include <utility>

#include "base/rate_codes.h"

namespace {

constexpr int32_t kErrorParameter = -2;
constexpr uint32_t kReferenceBytes = 320;

uint32_t BytesIn10Ms(uint32_t rateCode) {
    return GetSampleRateHz(rateCode) / 100 * sizeof(int16_t);
}

}  // namespace

tDeviceControl::tDeviceControl(tLog& log, tLock& stateLock, tExtendedIOImpl& mixer,
                               AudioInterface& devices, tSamplePath& path, tDuplexSettings& duplex)
    : log_(log),
      stateLock_(stateLock),
      mixer_(mixer),
      devices_(devices),
      path_(path),
      duplex_(duplex),
      boost_(log, devices),
      thread_(log, devices, path) {
    const tLockGuard control(controlLock_);
    UpdateDeviceRates();
}

bool tDeviceControl::Start(CaptureMode microphone) {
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

bool tDeviceControl::Stop() {
    const tLockGuard control(controlLock_);
    const tLogScope scope(&log_, kLogWarnings, "tiSpeechEnhControl::Stop()");
    started_ = false;
    path_.SetListening(false);
    if (mixer_.HasEndpoints()) {
        // The last one to go ends the audio, see tPlaybackMap.
        path_.SetBypass(true);
        if (mixer_.HasPlayers()) CloseForPlayers();
        return true;
    }
    return InternalStop();
}

// Whatever endpoints are left: they end with the mixer.
void tDeviceControl::Close() {
    const tLockGuard control(controlLock_);
    started_ = false;
    InternalStop();
}

bool tDeviceControl::Restart() {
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

bool tDeviceControl::InternalStop() {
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

int32_t tDeviceControl::StartThread(CaptureMode microphone) {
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
        mixer_.SetMicrophoneOpen(devices_.IsCaptureOpen());
        if (thread_.Start()) return 0;
        result = kDeviceFailed;
    }
    devices_.Close();
    return result;
}

void tDeviceControl::StopThread() {
    thread_.Stop();
    devices_.Close();
}

int32_t tDeviceControl::GetStatus() {
    const tLockGuard control(controlLock_);
    return wanted_ && !thread_.IsRunning() ? kDeviceFailed : 0;
}

void tDeviceControl::RunForPlayback() {
    const tLockGuard control(controlLock_);
    if (!started_) CloseForPlayers();
    if (!thread_.IsRunning() && !Restart()) wanted_ = true;  // until there is a device
    // During a call the echo of what is played has to go.
    if (!started_) path_.SetBypass(true);
}

// Players need no microphone, and nobody is to wonder why it is open. Recorders keep it from the
// last call on.
void tDeviceControl::CloseForPlayers() {
    if (!thread_.IsRunning())
        captureMode_ = CaptureMode::None;
    else if (!mixer_.HasReaders())
        MicClose();
}

void tDeviceControl::StopAfterPlayback() {
    const tLockGuard control(controlLock_);
    InternalStop();
    path_.SetBypass(false);
}

bool tDeviceControl::StartMeasuring() {
    {
        const tLockGuard state(stateLock_);
        micGain_ = devices_.GetMicGain();
        speakerGain_ = devices_.GetSpeakerGain();
        gainsTaken_ = true;
    }
    duplex_.BeginMeasuring();
    return Start(CaptureMode::Required);
}

bool tDeviceControl::StopMeasuring() {
    {
        const tLockGuard control(controlLock_);
        started_ = false;
        path_.SetListening(false);
        // Idle channels keep their endpoints, but only players need the devices.
        if (mixer_.HasPlayers()) {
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

bool tDeviceControl::TryMicGain(uint16_t gain) {
    const tLockGuard state(stateLock_);
    if (gainsTaken_) path_.SetMicGain(gain);
    return gainsTaken_;
}

bool tDeviceControl::TrySpeakerGain(uint16_t gain) {
    const tLockGuard state(stateLock_);
    if (gainsTaken_ && devices_.GetSpeakerGain() != gain) devices_.SetSpeakerGain(gain);
    return gainsTaken_;
}

bool tDeviceControl::ReturnGains() {
    const tLockGuard state(stateLock_);
    TryMicGain(micGain_);
    TrySpeakerGain(speakerGain_);
    return gainsTaken_.exchange(false);
}

std::vector<std::string> tDeviceControl::EnumNames(Dir side) {
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::Enum%sDeviceNames()",
                          side == Dir::Capture ? "Input" : "Output");
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    std::vector<std::string> names = devices_.EnumDeviceNames(side);
    for (const std::string& name : names) log_.Print(kLogWarnings, "\t%s", name.c_str());
    return names;
}

bool tDeviceControl::SwitchDevice(Dir side, const std::string& name) {
    const char* const sideName = side == Dir::Capture ? "Input" : "Output";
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
        // A microphone that nobody hears stays closed, and doesn't answer for a lost speaker.
        const bool staysClosed = side == Dir::Capture && captureMode_ == CaptureMode::None;
        if (result != 0 || !wanted_ || staysClosed) return result;
        return StartThread(side == Dir::Capture ? CaptureMode::Required : captureMode_);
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
                       side == Dir::Capture ? "input" : "output", back);
        }
    }
    // One side may still work.
    if (wanted_ && !thread_.IsRunning()) StartThread();
    if (wanted_) boost_.Apply();
    // The search for a microphone only tries devices, and the client's comes back.
    if (!HasAssistant()) duplex_.ResetCustomMode();
    log_.SetError(result);
    return result == 0;
}

void tDeviceControl::PutBackInputDevice(const std::string& name) {
    const tLockGuard control(controlLock_);
    const tLockGuard state(stateLock_);
    if (wanted_) {
        boost_.Restore();
        StopThread();
    }
    SelectDevice(Dir::Capture, name);
    if (wanted_ && StartThread() == 0) boost_.Apply();
}

int32_t tDeviceControl::SelectDevice(Dir side, const std::string& name) {
    const int32_t result = side == Dir::Capture ? devices_.SetInputDeviceName(name.c_str())
                                                : devices_.SetOutputDeviceName(name.c_str());
    if (result == 0) UpdateDeviceRates();
    return result;
}

// The audio thread doesn't run.
bool tDeviceControl::UpdateDeviceRates() {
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

// Selecting the same names again resolves them anew: the default device may be another one now.
// Whose own devices aren't concerned notices nothing, wherever he has moved the sound.
void tDeviceControl::OnDeviceListChange() {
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
    SelectDevice(Dir::Capture, devices_.GetInputDeviceName());
    SelectDevice(Dir::Render, devices_.GetOutputDeviceName());
    duplex_.ResetCustomMode();
    if (!wanted_) return;
    // Who has lost the microphone still hears the others, and it opens when it comes back.
    if (captureMode_ == CaptureMode::Required) captureMode_ = CaptureMode::Optional;
    log_.SetError(StartThread());
    boost_.Apply();
}

bool tDeviceControl::IsMicrophoneOpen() {
    const tLockGuard control(controlLock_);
    return wanted_ && captureMode_ != CaptureMode::None;
}

// Both pause the thread for a moment, in which the speaker plays what it has.
bool tDeviceControl::MicOpen() {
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
    mixer_.SetMicrophoneOpen(opened);
    boost_.Apply();
    thread_.Start();
    path_.SyncGains();
    if (!opened) captureMode_ = before;  // else it would open when nobody expects it any more
    log_.SetError(opened ? 0 : kDeviceFailed);
    return opened;
}

void tDeviceControl::MicClose() {
    const tLockGuard control(controlLock_);
    const tLogScope scope(&log_, kLogWarnings, "tiSysAudioControl::MicClose()");
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    captureMode_ = CaptureMode::None;
    if (!devices_.IsCaptureOpen()) return;
    thread_.Stop();
    boost_.Restore();
    devices_.CloseMicrophone();
    mixer_.SetMicrophoneOpen(false);
    duplex_.RestoreForcedMode();
    if (wanted_) thread_.Start();
}

void tDeviceControl::SetMicGain(uint16_t gain) {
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

void tDeviceControl::SetSpeakerGain(uint16_t gain) {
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

void tDeviceControl::SetSpeakerMute(bool mute) {
    const tLogScope scope(&log_, kLogWarnings, "tiSpeechEnhControl::SetSpeakerMute(IsMute=%d)",
                          mute);
    log_.SetError(0);
    devices_.SetSpeakerMute(mute);
}

void tDeviceControl::GetMicBoost(bool& on, bool& off) {
    const tLockGuard state(stateLock_);
    on = boost_.WantsOn();
    off = boost_.WantsOff();
}

bool tDeviceControl::SetMicBoost(bool on, bool off) {
    if (on && off) return false;
    const tLockGuard state(stateLock_);
    if (on == boost_.WantsOn() && off == boost_.WantsOff()) return true;
    boost_.Restore();
    boost_.Request(on, off);
    if (thread_.IsRunning()) boost_.Apply();
    return true;
}
