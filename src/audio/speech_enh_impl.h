/*
 * Declares one object that serves as the engine's whole audio side, behind several interfaces at
 * once. The engine reaches the control interfaces through the public accessors, the device layer
 * delivers samples and changes through the sink callbacks, and the mixer asks for processed input
 * through the host callbacks. Simple getters read atomics or the log, and others pass the call to
 * path_, duplex_, devices_ or playback_. Starting, stopping and switching devices is kept in
 * private helpers that expect the control lock to be held.
 */
#pragma once

#include <atomic>
#include <memory>

#include "audio/audio_thread.h"
#include "audio/duplex_settings.h"
#include "audio/extio/extended_io_impl.h"
#include "audio/mic_boost.h"
#include "audio/playback_map.h"
#include "audio/sample_path.h"
#include "audio/speech_enh.h"
#include "audiodev/audio_interface.h"

// Owns all of the audio side, runs its thread and chooses its devices.
//
// Locks: control, held by whoever starts or stops the devices, then state, for settings, then the
// mixer's and the audio lock, for whatever sounds. What runs on the audio thread or inside the
// processor takes only the last.
class tSpeechEnhImpl final : public tiSpeechEnh,
                             private tiSpeechEnhControl,
                             private tiSysAudioControl,
                             private tiAudioInterfaceSink,
                             private tiMixerHost,
                             private tiAudioRunControl {
public:
    // The backend is shared and stays alive at least as long as this object, which keeps its own
    // reference in backend_.
    tSpeechEnhImpl(std::shared_ptr<AudioBackend> backend, tiNotificationPost* events,
                   tiTimers* timers, tMessageHub* messages, const Clock& clock = Clock::System());
    ~tSpeechEnhImpl() override;

    // The control interfaces are private bases, so outside code can't convert to them by itself.
    // This accessor and the next hand out the object under its other types, valid as long as the
    // object lives.
    tiSysAudioControl& GetSysAudioControl() override { return *this; }
    tiSpeechEnhControl& GetSpeechEnhControl() override { return *this; }
    tiExtendedIO& GetExtendedIO() override { return mixer_; }
    // This class has neither a microphone search nor a wizard: both accessors return null, and
    // callers must test for it.
    tiMicAutoDetect* GetMicAutoDetect() override { return nullptr; }
    tiAudioWizard* GetAudioWizard() override { return nullptr; }
    tAudioDataHook* GetAudioDataHook(uint32_t id) override;

private:
    // Lets one helper serve both directions: the name getters, setters and lists for input and
    // output differ only in this argument.
    enum class Side { Input, Output };

    // The error is kept in log_ for the whole object, not per interface, so a later call that sets
    // it replaces the earlier result.
    int32_t GetLastError() const override { return log_.GetError(); }
    uint32_t GetLogLevel() const override { return log_.GetLevel(); }
    bool SetLogLevel(uint32_t level) override { return log_.SetLevel(level); }

    bool SetSolvaneParams(const tSolvaneParams& params) override;
    bool GetSolvaneParams(tSolvaneParams& params) override;
    bool LoadCustomMode(std::span<const uint8_t> block) override;
    bool ResetCustomMode() override;
    bool Start(const tAudioStartParams& params) override;
    bool Stop() override;
    // Tells whether audio is wanted, which is not the same as an open device: a lost device leaves
    // it true. Being atomic, it is read without a lock.
    bool IsRunning() override { return wanted_; }
    void RunGainControl(bool run) override { duplex_.RunGainControl(run); }
    bool GetGainControl() override { return path_.GetGainControl(); }
    int32_t GetAudioStatus() override;
    bool IsSampleTraceOn() override;
    bool SetSampleTrace(bool on) override;
    bool GetAGCFreeze() override { return agcFreeze_; }
    bool SetAGCFreeze(bool freeze) override;
    uint16_t GetGainControlSens() override { return gainControlSens_; }
    void SetGainControlSens(uint16_t sens) override;
    void SetAECDisable(bool disable) override;
    uint64_t GetCapturedTime() override;
    float GetNearToFarDb() override;
    float GetNearToFarPercent() override;

    std::string GetInputDeviceName() override { return GetName(Side::Input); }
    // Input and output names both end in SwitchDevice, which belongs under the control lock, so a
    // caller may wait for a start or stop in progress.
    bool SetInputDeviceName(const std::string& name) override {
        return SwitchDevice(Side::Input, name);
    }
    std::string GetOutputDeviceName() override { return GetName(Side::Output); }
    bool SetOutputDeviceName(const std::string& name) override {
        return SwitchDevice(Side::Output, name);
    }
    std::vector<std::string> EnumInputDeviceNames() override { return EnumNames(Side::Input); }
    std::vector<std::string> EnumOutputDeviceNames() override { return EnumNames(Side::Output); }
    std::string GetDefaultInputDeviceName() override;
    std::string GetDefaultOutputDeviceName() override;
    int32_t GetDeviceCapabilities(uint32_t& flags) override;
    uint16_t GetMicLevel() override;
    uint16_t GetSpeakerLevel() override;
    uint16_t GetMicGain() override;
    bool SetMicGain(uint16_t gain) override;
    uint16_t GetSpeakerGain() override;
    bool SetSpeakerGain(uint16_t gain) override;
    bool GetSpeakerMute() override;
    bool SetSpeakerMute(bool mute) override;
    uint16_t GetClippingGain() override { return clippingGain_; }
    bool SetClippingGain(uint16_t gain) override;
    float GetResidualToNearDb() override;
    std::vector<uint32_t> EnumAudioInterfaceTypes() override;
    const char* GetAudioInterfaceTypeName(uint32_t type) override;
    bool GetAudioInterfaceType(uint32_t& type) override;
    int32_t SetAudioInterfaceType(uint32_t type) override;
    // Returns a rate code of the playback side, not a number in hertz, and 0 as long as no rate
    // has been set.
    uint32_t GetAudioDeviceSampleRate() override { return playbackRate_; }
    bool SetAudioDeviceSampleRate(uint32_t rateCode) override;
    uint32_t GetRecordingLine() override;
    bool SetRecordingLine(uint32_t line) override;
    bool GetStereoMixMode(bool& active) override;
    bool SetStereoMixMode(bool on) override;
    uint32_t GetAdvControlCount(uint32_t side) override {
        return devices_.GetAdvControlCount(side);
    }
    bool GetAdvControlName(uint32_t side, uint32_t index, std::string& name) override;
    bool GetAdvControlValue(uint32_t side, uint32_t index, uint32_t& value) override;
    bool SetAdvControlValue(uint32_t side, uint32_t index, uint32_t value) override;
    bool IsMicrophoneOpen() override;
    bool MicOpen() override;
    void MicClose() override;
    void GetMicBoost(bool& on, bool& off) override;
    bool SetMicBoost(bool on, bool off) override;

    // The two data callbacks run on the audio thread, so of the locks here they may take only the
    // audio lock. Waiting for the control lock could block for ever against a stop that waits for
    // the thread.
    int32_t OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) override;
    int32_t OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) override;
    void OnDefaultDeviceChange() override;
    void OnDeviceListChange() override;

    // The mixer pulls its input here. mixer_ is declared before path_ and playback_, so it is made
    // earlier and destroyed later: it must not call its host from its constructor or destructor.
    size_t ReadProcessed(std::span<int16_t> out, bool* speech) override {
        return path_.ReadProcessed(out, speech);
    }
    bool HasInputData() const override { return path_.HasInputData(); }
    void OnSpecialOutputs(int change) override { playback_.OnSpecialOutputs(change); }
    void OnLastEndpointGone() override { playback_.OnLastEndpointGone(); }

    // Playback can need the devices when the engine hasn't started them, hence a start and stop of
    // its own beside Start and Stop.
    void RunForPlayback() override;
    void StopAfterPlayback() override;

    // All these under the control lock.
    bool Restart();
    bool InternalStop();
    int32_t StartThread();
    void StopThread();
    bool SwitchDevice(Side side, const std::string& name);
    int32_t SelectDevice(Side side, const std::string& name);
    bool UpdateDeviceRates();
    void SetDeviceRates(uint32_t capture, uint32_t playback);

    std::string GetName(Side side);
    std::vector<std::string> EnumNames(Side side);

    // Members are made in this order and destroyed in reverse. Log and locks come first because
    // the parts below use them to their last moment; playback_ goes first at the end, then
    // thread_, while path_, devices_ and mixer_ still exist. Moving a line changes both orders.
    const std::shared_ptr<AudioBackend> backend_;
    tLog log_;
    tLock controlLock_{LockRank::AudioControl, "audio control"};
    tLock stateLock_{LockRank::AudioState, "audio state"};
    tLock audioLock_{LockRank::Audio, "audio"};
    tExtendedIOImpl mixer_;
    AudioInterface devices_;
    tSamplePath path_;
    tDuplexSettings duplex_;
    tMicBoost boost_;
    tAudioThread thread_;
    tPlaybackMap playback_;

    // Kept apart from wanted_, so that the end of playback can be told from a stop by the engine:
    // audio the engine started has to go on.
    bool started_ = false;  // by the engine
    // By anybody. Without its thread a device is lost, and is opened again when it comes back.
    std::atomic<bool> wanted_{false};
    CaptureMode captureMode_ = CaptureMode::Required;
    // These are atomic so that getters and the audio thread can read them without the control or
    // state lock. Each is consistent by itself only: a reader may see a new capture rate beside an
    // old playback rate.
    std::atomic<uint32_t> captureRate_{0};  // sample rate codes
    std::atomic<uint32_t> playbackRate_{0};
    std::atomic<bool> agcFreeze_{false};
    std::atomic<bool> aecDisabled_{false};
    std::atomic<uint16_t> gainControlSens_{124};
    // Starts at the largest value the type can hold.
    std::atomic<uint16_t> clippingGain_{65535};
};
