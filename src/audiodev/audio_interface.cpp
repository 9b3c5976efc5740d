/*
 * Opens, starts, switches and closes the capture and render devices, and raises events for lasting
 * failures and for changes of devices and mixer values. Calls that open, switch or close devices
 * take the switching lock first and the devices lock second, then drive the wrapper; a path with
 * the opposite order could deadlock. Pump takes neither lock here and goes straight to the
 * wrapper. Callbacks of the back end post to the hub: mixer messages are handled as they arrive,
 * while device changes wait for a timer whose handler rereads both lists and tells the sink and
 * the client.
 */
#include "audiodev/audio_interface.h"

#include <algorithm>
#include <cstdio>

#include "audiodev/device_names.h"
#include "audiodev/endpoint_volume_mixer.h"
#include "audiodev/session_volume_mixer.h"
#include "audiodev/wave_in_mixer.h"
#include "audiodev/wave_out_mixer.h"

namespace {

constexpr uint32_t kInputControls = 2;  // a kind of advanced controls

// Names the input device to other engines, in this process or another.
std::string InputLockName(const std::string& device) {
    std::string name;
    // Two hex digits per byte keep the lock name to 0-9 and A-F whatever the device is called: the
    // prefix alone gives 4E696D6272656C2E.
    for (const char c : "Nimbrel." + device) {
        char digits[3];
        // Where char is signed, byte C3 without the cast would print as FFFFFFC3 and be cut to FF,
        // so that different devices could get the same lock name.
        std::snprintf(digits, sizeof(digits), "%02X", static_cast<unsigned char>(c));
        name += digits;
    }
    return name;
}

std::unique_ptr<tInputMixer> CreateInputMixer(const AudioInterface::Services& services,
                                              AudioBackend& backend, tWaveDeviceEnum& inputs,
                                              tWaveDeviceEnum& outputs) {
    if (services.cardMixer)
        return std::make_unique<tWaveInMixer>(services.log, services.hub, backend, inputs, outputs);
    return std::make_unique<tEndpointVolumeMixer>(services.log, backend, inputs);
}

std::unique_ptr<tOutputMixer> CreateOutputMixer(const AudioInterface::Services& services,
                                                AudioBackend& backend, tWaveDeviceEnum& outputs) {
    if (services.cardMixer)
        return std::make_unique<tWaveOutMixer>(services.log, services.hub, outputs);
    return std::make_unique<tSessionVolumeMixer>(services.log, backend, outputs);
}

}  // namespace

// Members are built in the order the header declares them, not the order of this list. The
// enumerators must stay ahead of the mixers, and the mixers ahead of the route and the gain
// thread, because each is handed the earlier ones while it is built.
AudioInterface::AudioInterface(AudioBackend& backend, tiAudioInterfaceSink& sink,
                               const Services& services, const Clock& clock)
    : backend_(backend),
      sink_(sink),
      services_(services),
      log_(services.log),
      inputs_(backend, Dir::Capture),
      outputs_(backend, Dir::Render),
      inputMixer_(CreateInputMixer(services, backend, inputs_, outputs_)),
      outputMixer_(CreateOutputMixer(services, backend, outputs_)),
      route_(log_, *inputMixer_, *outputMixer_,
             [this](RecordingLine line) { RaiseControl(kRecordingLineValue, uint32_t(line)); }),
      advControls_(log_),
      gains_(log_, *inputMixer_, *outputMixer_),
      device_(log_, backend, inputs_, outputs_),
      wrapper_(log_, device_, sink, clock) {
    LoadAdvControls();
    bool changed;
    outputs_.Refresh();
    inputs_.Refresh();
    // What these two calls say about a change is not used, so the defaults found at construction
    // raise no event.
    const std::string output = outputs_.GetDefaultDeviceName(&changed);
    const std::string input = inputs_.GetDefaultDeviceName(&changed);
    LogPrintfSafe(log_, kLogFull, "AudioInterface: Default output device: %s", output.c_str());
    LogPrintfSafe(log_, kLogFull, "AudioInterface: Default input device: %s", input.c_str());
    // The callbacks of the back end use the hub without a null check, so without a hub the back
    // end must not be subscribed to either.
    if (!services_.hub) return;
    for (const uint32_t message : {kSoundServerChange, kDeviceChange, kMixerControlChange}) {
        services_.hub->Subscribe(*this, message);
    }
    backend_.Subscribe(*this);
}

AudioInterface::~AudioInterface() {
    StopWatching();
    Close();
}

// A message may still start a timer: its source goes first.
void AudioInterface::StopWatching() {
    if (services_.hub) {
        backend_.Unsubscribe(*this);
        services_.hub->UnsubscribeAll(*this);
    }
    if (services_.timers) services_.timers->KillTimersOf(*this);
}

int32_t AudioInterface::Open(const tAudioDeviceParams& params, CaptureMode mode) {
    const tLockGuard switching(switchingLock_);
    const tLockGuard devices(devicesLock_);
    CloseDevices();
    params_ = params;
    captureMode_ = mode;
    // Capture comes first: if a required microphone fails, the render device is not opened at all.
    if (const int32_t result = OpenCapture()) return result;
    return OpenRender();
}

int32_t AudioInterface::Start() {
    const tLockGuard switching(switchingLock_);
    const tLockGuard devices(devicesLock_);
    // After Stop the devices are closed and are opened again here with the parameters and mode
    // kept from before. Straight after Open the render device is still open, and only the start is
    // left to do.
    if (!IsRenderOpen()) {
        CloseDevices();
        if (const int32_t result = OpenCapture()) return result;
        if (const int32_t result = OpenRender()) return result;
    }
    return StartDevices();
}

void AudioInterface::Stop() {
    const tLockGuard switching(switchingLock_);
    const tLockGuard devices(devicesLock_);
    CloseDevices();
}

void AudioInterface::Close() {
    const tLockGuard switching(switchingLock_);
    const tLockGuard devices(devicesLock_);
    CloseDevices();
    inputLock_.Release();
}

// Replaces whatever capture is open and leaves the new one silent. Only a Required microphone can
// make this fail: in Optional mode the result is kDeviceOk even without a device, so callers ask
// IsCaptureOpen before they use it.
int32_t AudioInterface::OpenCapture() {
    route_.OnCaptureStopping();
    wrapper_.StopCapture();
    if (captureMode_ == CaptureMode::None) return kDeviceOk;

    // Not being first does not prevent the attempt to open. It only serves to explain a failure
    // further down.
    const bool isFirst = TakeInputLock();
    int32_t result = wrapper_.OpenCapture(params_);
    if (result == kDeviceOk) {
        // A mixer that does not open costs only the volume control, so it is logged and the
        // capture stays open.
        if (const int32_t error = inputMixer_->Open()) {
            LogPrintfSafe(log_, kLogWarnings, "AudioDevWrap: can't open input mixer; err=%d",
                          error);
        }
        return kDeviceOk;
    }
    inputLock_.Release();
    // Example: the device is busy and another holder has the lock, so the caller gets
    // kDeviceOtherInstance. Had this process been first, kDeviceBusy would stay as it is. Other
    // errors are never reworded.
    if ((result == kDeviceFailed || result == kDeviceBusy) && !isFirst)
        result = kDeviceOtherInstance;
    return captureMode_ == CaptureMode::Optional ? kDeviceOk : result;
}

int32_t AudioInterface::OpenRender() {
    wrapper_.StopRender();
    if (const int32_t result = wrapper_.OpenRender(params_)) return result;
    if (const int32_t error = outputMixer_->Open()) {
        LogPrintfSafe(log_, kLogWarnings, "AudioDevWrap: can't open output mixer; err=%d", error);
    }
    return kDeviceOk;
}

int32_t AudioInterface::StartDevices() {
    std::string path;
    // Without a path the device counts as no radio and gets the ordinary lead.
    const bool isRadio = GetOutputDeviceInterfacePath(path) && StrContainsNoCase(path, "bluetooth");
    int32_t result = wrapper_.StartRenderDevice(params_, isRadio);
    if (!result && IsCaptureOpen()) result = wrapper_.StartCaptureDevice(params_);
    // All or nothing: when the microphone fails to start, the speaker that was just started is
    // closed too.
    if (result) {
        CloseDevices();
        return result;
    }
    if (IsCaptureOpen()) route_.OnCaptureStarted();
    LoadAdvControls();
    gains_.Start();
    return kDeviceOk;
}

void AudioInterface::CloseDevices() {
    route_.OnCaptureStopping();
    // The gain thread stops before the devices close, the reverse of StartDevices, where it starts
    // once they run.
    gains_.Stop();
    wrapper_.StopRender();
    wrapper_.StopCapture();
}

bool AudioInterface::IsUpToDate(bool wantsMicrophone) {
    const tLockGuard switching(switchingLock_);
    const tLockGuard devices(devicesLock_);
    return device_.IsUpToDate(Dir::Render) &&
           (!wantsMicrophone || device_.IsUpToDate(Dir::Capture));
}

// Turns the mode to Optional, so a missing microphone is no error: true means that the speaker
// runs, and IsCaptureOpen tells whether a microphone came with it.
bool AudioInterface::OpenMicrophone() {
    const tLockGuard switching(switchingLock_);
    const tLockGuard devices(devicesLock_);
    captureMode_ = CaptureMode::Optional;
    int32_t result = OpenCapture();
    if (result == kDeviceOk && !IsRenderOpen()) result = OpenRender();
    if (result == kDeviceOk) result = StartDevices();  // the speaker just goes on
    if (result != kDeviceOk && log_) log_->SetError(result);
    return result == kDeviceOk;
}

void AudioInterface::CloseMicrophone() {
    const tLockGuard switching(switchingLock_);
    const tLockGuard devices(devicesLock_);
    route_.OnCaptureStopping();
    wrapper_.StopCapture();
    // Released only after the capture has stopped, so that the next holder does not meet a device
    // still open here.
    inputLock_.Release();
    captureMode_ = CaptureMode::Optional;
}

bool AudioInterface::TakeInputLock() {
    // A back end that locks no inputs counts as first, so OpenCapture then passes device errors on
    // unchanged.
    if (!backend_.LocksInputs()) return true;
    return inputLock_.Take(InputLockName(inputs_.GetResolvedName())) == DeviceLock::Result::First;
}

int32_t AudioInterface::SetInputDeviceName(const char* name) {
    return SwitchDevice([&] { return SelectInput(name); });
}

int32_t AudioInterface::SetOutputDeviceName(const char* name) {
    return SwitchDevice([&] { return SelectOutput(name); });
}

// Keeps the gain thread disabled during the whole change. It is enabled again only after the inner
// block has released the devices lock, and also when select fails, since the error is merely
// carried out in result.
template <class Select>
int32_t AudioInterface::SwitchDevice(Select select) {
    const tLockGuard switching(switchingLock_);
    gains_.Enable(false);
    int32_t result;
    {
        const tLockGuard devices(devicesLock_);
        route_.BeginDeviceChange();
        result = select();
        // Asked after select, because a reopen may have failed and left no capture.
        route_.EndDeviceChange(IsCaptureOpen());
    }
    gains_.Enable(true);
    return result;
}

// An unknown name is refused before anything else is touched. Otherwise the controls and the mixer
// follow the new device first, and the capture is reopened only if one was open; a closed one
// takes up the new name at its next open.
int32_t AudioInterface::SelectInput(const char* name) {
    if (!inputs_.SetDeviceName(name)) return kDeviceBadParameter;
    LoadAdvControls();
    // Unlike in OpenCapture, a mixer error is returned here, before the running capture is
    // replaced.
    if (const int32_t result = inputMixer_->Open()) return result;
    return IsCaptureOpen() ? OpenCapture() : kDeviceOk;
}

int32_t AudioInterface::SelectOutput(const char* name) {
    if (!outputs_.SetDeviceName(name)) return kDeviceBadParameter;
    if (const int32_t result = outputMixer_->Open()) return result;
    return IsRenderOpen() ? OpenRender() : kDeviceOk;
}

int32_t AudioInterface::Pump() {
    const tAudioDeviceWrapper::PumpResult result = wrapper_.Pump();
    if (captureFailures_.Count(result.capture)) Raise(ZEL_EVENT_CAPTURE_FAILS);
    if (renderFailures_.Count(result.render)) Raise(ZEL_EVENT_PLAYBACK_FAILS);
    // Any other code, such as kDeviceFailed, becomes kDeviceOk here; it has already been counted
    // through the service results above.
    const bool isForEngine = result.code == kDeviceOutOfSync || result.code == kDeviceAudioStopped;
    return isForEngine ? result.code : kDeviceOk;
}

// Returns true on the 10th failure in a row. Service::None neither adds to the run nor ends it;
// only Done does.
bool AudioInterface::Failures::Count(tAudioDeviceWrapper::Service service) {
    constexpr uint32_t kAlarm = 10;
    if (service == tAudioDeviceWrapper::Service::Done) count = 0;
    if (service != tAudioDeviceWrapper::Service::Failed) return false;
    // Keeps the count bounded and repeats the alarm: the 60000th failure sets it back to 9, the
    // next makes it 10 and returns true, so alarms lie 59991 failures apart.
    if (++count == 60000) count = kAlarm - 1;
    return count == kAlarm;
}

int32_t AudioInterface::GetDeviceCapabilities(uint32_t& flags) {
    constexpr uint32_t kTestRate = 44100;
    int32_t result = kDeviceOk;
    flags = 0;
    // The list begins with an entry for the default device, so it takes more than 2 entries before
    // there is a second real device.
    if (const size_t entries = EnumDeviceNames(Dir::Capture).size()) {
        flags |= ZEL_CAPS_INPUT;
        // An input already open here is not probed: the flags for taken, failing and other inputs
        // then stay clear, which says nothing about those conditions.
        if (!IsCaptureOpen()) {
            DeviceLock test;
            if (backend_.LocksInputs() &&
                test.Take(InputLockName(inputs_.GetResolvedName())) != DeviceLock::Result::First) {
                flags |= ZEL_CAPS_INPUT_TAKEN;
            }
            if (const auto device = inputs_.GetDeviceOrDefault()) {
                if (!backend_.Open(Dir::Capture, device->id, kTestRate))
                    flags |= ZEL_CAPS_INPUT_FAILS;
                if (entries > 2 && HasOtherUsableInput(device->id)) flags |= ZEL_CAPS_OTHER_INPUT;
            } else {
                LogPrintfSafe(log_, kLogWarnings, "AudioInterface: cannot find input device");
                // The function goes on after this, so the output and mixer flags are filled in
                // even when the result is an error.
                result = kDeviceFailed;
            }
        }
    }
    if (const size_t entries = EnumDeviceNames(Dir::Render).size()) {
        flags |= ZEL_CAPS_OUTPUT;
        if (entries > 2) flags |= ZEL_CAPS_OTHER_OUTPUT;
        if (flags & ZEL_CAPS_INPUT) flags |= ZEL_CAPS_DUPLEX;
    }
    flags |= GetMixerCapabilities(flags & ZEL_CAPS_INPUT, flags & ZEL_CAPS_OUTPUT);
    return result;
}

uint32_t AudioInterface::GetMixerCapabilities(bool hasInput, bool hasOutput) {
    const tLockGuard guard(devicesLock_);
    uint32_t flags = 0;
    const auto add = [&](uint32_t flag, bool holds) { flags |= holds ? flag : 0; };
    // A line counts as audible only if it has a playback line whose mute can be read and is 0. An
    // unreadable mute gives false.
    const auto isAudible = [&](RecordingLine line) {
        const tMixerLine* const played = outputMixer_->GetPlaybackLine(line);
        uint32_t mute;
        return played && played->mute.Get(mute) == kDeviceOk && !mute;
    };
    add(ZEL_CAPS_INPUT_VOLUME, hasInput && inputMixer_->HasVolumeControl());
    add(ZEL_CAPS_OUTPUT_VOLUME, hasOutput && outputMixer_->HasVolumeControl());
    add(ZEL_CAPS_MIC_AUDIBLE, hasInput && hasOutput && isAudible(RecordingLine::Microphone));
    add(ZEL_CAPS_LINE_AUDIBLE, hasInput && hasOutput && isAudible(RecordingLine::LineIn));
    add(ZEL_CAPS_LINE_IN, inputMixer_->GetLineIndex(RecordingLine::LineIn) >= 0);
    add(ZEL_CAPS_STEREO_MIX, inputMixer_->GetStereoMixIndex() >= 0);
    uint32_t boost;
    // ZEL_CAPS_BOOST without ZEL_CAPS_BOOST_ON means a boost that is switched off. If its value
    // cannot be read, neither flag is set.
    if (const auto index = advControls_.FindMicBoost();
        index && advControls_.GetValue(*index, boost)) {
        add(ZEL_CAPS_BOOST, true);
        add(ZEL_CAPS_BOOST_ON, boost != 0);
    }
    return flags;
}

bool AudioInterface::HasOtherUsableInput(const std::string& thisId) {
    // Stops at the first device that opens, so further ones are not tried.
    return std::ranges::any_of(backend_.Devices(Dir::Capture), [&](const AudioDevice& device) {
        return device.id != thisId && backend_.Open(Dir::Capture, device.id, 44100);
    });
}

uint32_t AudioInterface::GetRecordingLine() {
    const tLockGuard guard(devicesLock_);
    return uint32_t(route_.GetRecordingLine());
}

bool AudioInterface::SetRecordingLine(uint32_t type) {
    const tLockGuard guard(devicesLock_);
    return route_.SetRecordingLine(RecordingLine(type));
}

bool AudioInterface::GetStereoMixMode(bool& active) {
    const tLockGuard guard(devicesLock_);
    return route_.GetStereoMixMode(active);
}

bool AudioInterface::SetStereoMixMode(bool enable) {
    const tLockGuard guard(devicesLock_);
    return route_.SetStereoMixMode(enable);
}

// Runs at construction, at each start and when an input is selected, since the input may by then
// belong to another card.
void AudioInterface::LoadAdvControls() {
    if (!services_.cardMixer) return;
    const auto device = inputs_.GetDeviceOrDefault();
    advControls_.Load(device ? device->card : "");
}

uint32_t AudioInterface::GetAdvControlCount(uint32_t kind) const {
    return kind == kInputControls ? advControls_.GetCount() : 0;
}

uint32_t AudioInterface::GetAdvControlName(uint32_t kind, uint32_t index, char* buffer,
                                           uint32_t size) const {
    return kind == kInputControls ? advControls_.GetName(index, buffer, size) : 0;
}

// The pointer is used without a check once the kind matches, so it must not be null for the input
// side.
bool AudioInterface::GetAdvControlValue(uint32_t kind, uint32_t index, uint32_t* value) const {
    return kind == kInputControls && advControls_.GetValue(index, *value);
}

bool AudioInterface::SetAdvControlValue(uint32_t kind, uint32_t index, uint32_t value) {
    return kind == kInputControls && advControls_.SetValue(index, value);
}

// Both outputs are left untouched when there is no boost.
bool AudioInterface::FindMicBoostControl(uint32_t* kind, uint32_t* index) const {
    const auto found = advControls_.FindMicBoost();
    if (!found) return false;
    *kind = kInputControls;
    *index = *found;
    return true;
}

void AudioInterface::Raise(uint32_t code) {
    if (services_.events) services_.events->PostRecord({sizeof(tNotification), code, 0});
}

void AudioInterface::RaiseControl(MixerValueKind kind, uint32_t value) {
    // The size covers the whole record, so kind and value, which lie behind head, belong to it
    // although only head is passed on.
    const tAudioDeviceEvent event{
        {sizeof(tAudioDeviceEvent), ZEL_EVENT_AUDIO_CONTROL, 0}, kind, value};
    if (services_.events) services_.events->PostRecord(event.head);
}

void AudioInterface::DeviceListChanged() {
    // Set before the message goes out: the check that follows must find it, and reports a change
    // even if the refreshed list looks the same.
    listChangeSeen_ = true;
    services_.hub->Post(kDeviceChange);
}
// No flag is set here, so the later check reports this only if its own query finds another
// default.
void AudioInterface::DefaultDeviceChanged() {
    services_.hub->Post(kSoundServerChange);
}

// The target does not say whether volume or mute has changed, so both are announced; OnMessage
// drops tokens that belong to neither mixer.
void AudioInterface::VolumeChanged(const VolumeTarget& target) {
    const uint32_t token = GetMixerToken(target);
    services_.hub->Post(kMixerControlChange, token, kVolumeControl);
    services_.hub->Post(kMixerControlChange, token, kMuteControl);
}

void AudioInterface::OnMessage(uint32_t message, uintptr_t token, uintptr_t control) {
    // Changes come in bursts: the lists are read when nothing more has come for a while.
    if (message != kMixerControlChange) return CheckLater(500);

    const tLockGuard guard(devicesLock_);
    if (token == inputMixer_->GetHandle()) {
        route_.Follow();
        uint16_t volume;
        uint32_t boost;
        // The mixer is asked first; only a change that is not its volume is tried as a boost.
        if (inputMixer_->OnControlChange(uint32_t(control), volume)) {
            RaiseControl(kMicVolumeValue, volume);
        } else if (advControls_.IsBoostChange(uint32_t(control), boost)) {
            RaiseControl(kMicBoostValue, boost);
        }
    } else if (token == outputMixer_->GetHandle()) {
        uint32_t value = 0;
        const auto change = outputMixer_->OnControlChange(uint32_t(control), value);
        if (change == tOutputMixer::Change::Volume) RaiseControl(kSpeakerVolumeValue, value);
        if (change == tOutputMixer::Change::Mute) RaiseControl(kSpeakerMuteValue, value);
    }
}

// Handler and caller may want each other's locks: an old timer is dropped, never waited for.
void AudioInterface::CheckLater(uint32_t delayMs) {
    if (!services_.timers) return;
    // Each call puts the check off: messages at 0, 100 and 400 ms lead to one check at 900 ms. The
    // exchange gives every caller a different old timer to drop, even when two threads come at
    // once. The id is not cleared when a timer fires, so the one dropped may already have run; 0
    // means there was none yet.
    const uint32_t before = checkTimer_.exchange(services_.timers->AddTimer(*this, 0, delayMs));
    if (before) services_.timers->DropTimer(before);
}

bool AudioInterface::OnTimer(uint32_t) {
    CheckDeviceLists();
    return false;
}

void AudioInterface::CheckDeviceLists() {
    // Also when all is as before: a device that was away for a moment has lost its sound.
    bool listChanged = listChangeSeen_.exchange(false);
    // The flags are cleared before the lists are read, so a change that arrives meanwhile sets
    // them again for the next check.
    bool defaultChanged = defaultChangeSeen_.exchange(false);
    struct Side {
        tWaveDeviceEnum& devices;
        const char* list;
        const char* name;
    };
    // Both sides are read before anything is reported: if speaker and microphone vanish together,
    // the sink and the client each hear of one list change, not two.
    for (const Side& side : {Side{outputs_, "Output", "output"}, Side{inputs_, "Input", "input"}}) {
        if (side.devices.Refresh()) {
            listChanged = true;
            LogPrintfSafe(log_, kLogFull, "AudioInterface: %s devices list changed", side.list);
        }
        bool changed;
        const std::string name = side.devices.GetDefaultDeviceName(&changed);
        if (!changed) continue;
        defaultChanged = true;
        LogPrintfSafe(log_, kLogFull, "AudioInterface: Default %s device changed: %s", side.name,
                      name.c_str());
    }
    if (listChanged) {
        sink_.OnDeviceListChange();
        Raise(ZEL_EVENT_AUDIO_DEVICES);
    }
    if (defaultChanged) {
        sink_.OnDefaultDeviceChange();
        Raise(ZEL_EVENT_AUDIO_DEFAULT);
    }
}

std::string AudioInterface::CheckDefaultDevice(tWaveDeviceEnum& devices, const char* direction) {
    bool changed;
    const std::string name = devices.GetDefaultDeviceName(&changed);
    if (!changed) return name;
    LogPrintfSafe(log_, kLogFull, "AudioInterface: Default %s device changed: %s", direction,
                  name.c_str());
    // Carries the change over to the timer, which then reports it even if its own query finds
    // nothing new. The caller gets the name at once, and the sink is not called from the caller's
    // thread here.
    defaultChangeSeen_ = true;
    CheckLater(100);
    return name;
}
