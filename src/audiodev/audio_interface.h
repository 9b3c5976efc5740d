#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "audiodev/audio_adv_controls.h"
#include "audiodev/audio_device_params.h"
#include "audiodev/audio_device_wrapper.h"
#include "audiodev/audio_interface_sink.h"
#include "audiodev/audio_mixer.h"
#include "audiodev/gain_thread.h"
#include "audiodev/recording_route.h"
#include "audiodev/wave_audio_device_interface.h"
#include "audiodev/wave_device_enum.h"
#include "base/log.h"
#include "base/message_hub.h"
#include "base/notification_control.h"
#include "platform/audio/audio.h"
#include "platform/audio/device_lock.h"
#include "platform/clock.h"
#include "platform/periodic_timer.h"
#include "zelaudiolib.h"

// Goes to the client as it stands; head.size is 16 where kind and value say nothing.
struct tAudioDeviceEvent {
    tNotification head;
    uint32_t kind;
    uint32_t value;
};

// Kinds of ZEL_EVENT_AUDIO_CONTROL.
enum MixerValueKind : uint32_t {
    kRecordingLineValue = 1,
    kSpeakerMuteValue = 2,
    kSpeakerVolumeValue = 3,
    kMicVolumeValue = 4,
    kMicBoostValue = 5,
};

enum class CaptureMode : uint32_t {
    Required = 0,  // no microphone: the open fails
    Optional = 1,  // no microphone: play only
    None = 2,
};

// The audio engine's one door to the sound hardware. Any thread may call it; Pump belongs to the
// audio thread, and stopping may not be done from inside it.
class AudioInterface final : private tiMessageHandler, private tiTimerHandler, private AudioEvents {
public:
    // All may be null. The hub brings changes of devices and volumes here, the timers collect them.
    struct Services {
        tLog* log = nullptr;
        tiNotificationPost* events = nullptr;
        tiTimers* timers = nullptr;
        tMessageHub* hub = nullptr;
        bool cardMixer = false;  // the sound card's own mixer instead of the sound system's volumes
    };

    AudioInterface(AudioBackend& backend, tiAudioInterfaceSink& sink, const Services& services,
                   const Clock& clock = Clock::System());
    ~AudioInterface() override;
    AudioInterface(const AudioInterface&) = delete;
    AudioInterface& operator=(const AudioInterface&) = delete;

    // Afterwards the sink hears of no more changes. It calls this before it goes, without a lock.
    void StopWatching();

    // Open leaves both devices silent, Start sets them going, Stop and Close close them; only Close
    // gives the microphone free for other processes.
    int32_t Open(const tAudioDeviceParams& params, CaptureMode mode);
    int32_t Start();
    void Stop();
    void Close();
    bool IsRenderOpen() const { return device_.IsDeviceOpen(Dir::Render); }
    bool IsCaptureOpen() const { return device_.IsDeviceOpen(Dir::Capture); }
    bool IsDeviceOpen() const { return IsRenderOpen() || IsCaptureOpen(); }
    uint16_t GetDeviceState() const { return uint16_t(IsRenderOpen() | IsCaptureOpen() << 1); }

    // Whether a change of the device list leaves what is open as it is.
    bool IsUpToDate(bool wantsMicrophone);

    // Adds or takes away the microphone while the devices run.
    bool OpenMicrophone();
    void CloseMicrophone();

    // One tick of the devices, every 2 ms by GetTimerHandle. 0, kDeviceOutOfSync after the pairing
    // of microphone and reference was set anew, or kDeviceAudioStopped. Device errors are counted
    // and raised as events, never returned: the device may come back.
    int32_t Pump();
    PeriodicTimer& GetTimerHandle() { return timer_; }

    // 0 to 65535. Never waits for the sound system while the devices run.
    uint16_t GetMicGain() { return gains_.GetMicGain(); }
    void SetMicGain(uint32_t gain) { gains_.SetMicGain(gain); }
    uint16_t GetSpeakerGain() { return gains_.GetSpeakerGain(); }
    void SetSpeakerGain(uint32_t gain) { gains_.SetSpeakerGain(gain); }
    bool GetSpeakerMute() { return gains_.GetSpeakerMute(); }
    void SetSpeakerMute(bool mute) { gains_.SetSpeakerMute(mute); }

    // "Windows Default Device", null and "" select whatever the system prefers. A running device is
    // opened anew and left silent: Start follows.
    std::string GetInputDeviceName() const { return inputs_.GetDeviceName(); }
    std::string GetOutputDeviceName() const { return outputs_.GetDeviceName(); }
    int32_t SetInputDeviceName(const char* name);
    int32_t SetOutputDeviceName(const char* name);

    // The first one stands for the default device.
    std::vector<std::string> EnumDeviceNames(Dir side) const {
        return (side == Dir::Capture ? inputs_ : outputs_).EnumNames();
    }

    // The system's default device now. A change seen here is also raised as an event soon after.
    std::string CheckDefaultInputDevice() { return CheckDefaultDevice(inputs_, "input"); }
    std::string CheckDefaultOutputDevice() { return CheckDefaultDevice(outputs_, "output"); }

    int32_t GetDeviceCapabilities(uint32_t& flags);  // ZEL_CAPS_...

    // The devices' own rates, at most 48000 Hz. Without a microphone or a speaker it fails: then
    // GetDeviceSampleRate has one that every device takes.
    int32_t GetDeviceMaxRates(uint32_t& captureRate, uint32_t& renderRate) {
        return device_.GetMaxKsRate(captureRate, renderRate);
    }
    int32_t GetDeviceSampleRate(uint32_t& rate) {
        rate = 48000;  // the sound system converts
        return kDeviceOk;
    }

    bool IsInputUsbOrBluetooth() { return inputs_.IsUsbOrBluetooth(); }
    bool IsOutputUsbOrBluetooth() { return outputs_.IsUsbOrBluetooth(); }
    bool GetInputDeviceInterfacePath(std::string& path) {
        return inputs_.GetDeviceInterfacePath(path);
    }
    bool GetOutputDeviceInterfacePath(std::string& path) {
        return outputs_.GetDeviceInterfacePath(path);
    }

    // There is one kind of device interface, 1.
    uint32_t GetInterfaceType() const { return 1; }

    // What the input device records: 0 another line, 1 the microphone, 2 line in; and whether it
    // records what the speaker plays instead. Only card mixers have a choice.
    uint32_t GetRecordingLine();
    bool SetRecordingLine(uint32_t type);
    bool GetStereoMixMode(bool& active);  // false without a stereo mix
    bool SetStereoMixMode(bool enable);

    // Further switches of the microphone, which only card mixers have. Kind 2 is the input side;
    // the output side, 1, has none.
    uint32_t GetAdvControlCount(uint32_t kind) const;
    uint32_t GetAdvControlName(uint32_t kind, uint32_t index, char* buffer, uint32_t size) const;
    bool GetAdvControlValue(uint32_t kind, uint32_t index, uint32_t* value) const;
    bool SetAdvControlValue(uint32_t kind, uint32_t index, uint32_t value);
    bool FindMicBoostControl(uint32_t* kind, uint32_t* index) const;

private:
    // Raises its event once when a side has failed 10 times in a row, and again much later.
    struct Failures {
        uint32_t count = 0;
        bool Count(tAudioDeviceWrapper::Service service);
    };

    int32_t OpenCapture();
    int32_t OpenRender();
    int32_t StartDevices();
    void CloseDevices();
    template <class Select>
    int32_t SwitchDevice(Select select);
    int32_t SelectInput(const char* name);
    int32_t SelectOutput(const char* name);
    bool TakeInputLock();
    bool HasOtherUsableInput(const std::string& thisId);

    void LoadAdvControls();
    uint32_t GetMixerCapabilities(bool hasInput, bool hasOutput);
    std::string CheckDefaultDevice(tWaveDeviceEnum& devices, const char* direction);
    void CheckDeviceLists();
    void CheckLater(uint32_t delayMs);
    void Raise(uint32_t code);
    void RaiseControl(MixerValueKind kind, uint32_t value);

    void OnMessage(uint32_t message, uintptr_t token, uintptr_t control) override;
    bool OnTimer(uint32_t id) override;
    void DeviceListChanged() override;
    void DefaultDeviceChanged() override;
    void VolumeChanged(const VolumeTarget& target) override;

    AudioBackend& backend_;
    tiAudioInterfaceSink& sink_;
    const Services services_;
    tLog* const log_;

    tLock switchingLock_{LockRank::DeviceSwitching, "switching of devices"};
    mutable tLock devicesLock_{LockRank::Devices, "devices"};
    tAudioDeviceParams params_;
    CaptureMode captureMode_ = CaptureMode::Required;
    DeviceLock inputLock_;
    Failures captureFailures_;  // the audio thread's
    Failures renderFailures_;

    std::atomic<uint32_t> checkTimer_{0};
    std::atomic<bool> listChangeSeen_{false};     // by the back end, and not yet reported
    std::atomic<bool> defaultChangeSeen_{false};  // by CheckDefaultDevice, likewise

    tWaveDeviceEnum inputs_;
    tWaveDeviceEnum outputs_;
    const std::unique_ptr<tInputMixer> inputMixer_;
    const std::unique_ptr<tOutputMixer> outputMixer_;
    tRecordingRoute route_;
    AudioAdvControls advControls_;
    tGainThread gains_;
    tiWaveAudioDeviceInterface device_;
    tAudioDeviceWrapper wrapper_;
    PeriodicTimer timer_{2};
};
