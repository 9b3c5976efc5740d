#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/message_hub.h"
#include "base/notification_control.h"
#include "media/extended_io.h"

class tAudioDataHook;

// The audio side of the engine, as the engine drives it: devices, duplex processor, mixer. Every
// call of the control interfaces comes from one thread at a time, under the caller's own lock. None
// of them may be made from a data callback.

// Duplex modes as the control interface numbers them.
enum tDuplexMode : uint32_t {
    kFullDuplex = 1,
    kSpeakerMute = 2,
    kHalfDuplexTd = 3,
    kHalfDuplexFd = 4,
    kHeadset = 5,             // no echo cancellation
    kHeadsetTransparent = 6,  // nothing at all
    kCustomDevice = 16,
};

struct tSolvaneParams {
    static constexpr uint32_t kAecOn = 0x1;
    static constexpr uint32_t kMode = 0x2;
    static constexpr uint32_t kEchoPath = 0x4;
    static constexpr uint32_t kAutoMode = 0x8;
    static constexpr uint32_t kNeVadThr = 0x10;
    static constexpr uint32_t kAecFreq = 0x20;
    static constexpr uint32_t kNlp = 0x40;
    static constexpr uint32_t kNoiseSupp = 0x80;
    static constexpr uint32_t kCng = 0x200;
    static constexpr uint32_t kGainControl = 0x400;

    uint32_t mask = 0;  // the fields to read or write
    uint32_t AecOn = 0;
    uint32_t Mode = 0;      // a tDuplexMode
    uint32_t EchoPath = 0;  // ms: 128 or 256
    uint16_t AutoMode = 0;
    uint16_t NeVadThr = 0;
    uint32_t AecFreq = 0;  // a sample rate code: 8000 or 16000 Hz
    uint8_t NLP = 0;
    uint8_t NoiseSupp = 0;
    uint8_t CNG = 0;
    // In headset mode this and NoiseSupp count whatever the mask says: both 0 make it transparent.
    uint8_t GainControl = 0;
};

struct tAudioStartParams {
    uint32_t micOpenMode = 0;  // 0 needs a microphone, 1 takes one, 2 does without
    uint32_t modif = 0;        // 1: the captured time goes on
    uint32_t time = 0;         // where it begins else, in half samples
};

// Errors are the internal codes that GetErrorText knows; 0 after success.
class tiComponentInfo {
public:
    virtual int32_t GetLastError() const = 0;
    virtual uint32_t GetLogLevel() const = 0;
    virtual bool SetLogLevel(uint32_t level) = 0;
    const char* GetErrorText(int32_t code) const { return ::GetErrorText(code); }
    const char* GetVersion() const { return GetEngineVersion(); }

protected:
    ~tiComponentInfo() = default;
};

class tiSpeechEnhControl : public tiComponentInfo {
public:
    virtual bool SetSolvaneParams(const tSolvaneParams& params) = 0;
    virtual bool GetSolvaneParams(tSolvaneParams& params) = 0;

    virtual bool LoadCustomMode(std::span<const uint8_t> block) = 0;
    virtual bool ResetCustomMode() = 0;

    // Opens the devices. When it fails, GetLastError says why.
    virtual bool Start(const tAudioStartParams& params = {}) = 0;
    // The audio goes on for players and recorders that are still registered.
    virtual bool Stop() = 0;
    virtual bool IsRunning() = 0;  // also while it waits for a lost device

    virtual void RunGainControl(bool run) = 0;
    virtual bool GetGainControl() = 0;
    virtual int32_t GetAudioStatus() = 0;  // not 0: a device is lost
    virtual bool IsSampleTraceOn() = 0;
    virtual bool SetSampleTrace(bool on) = 0;
    virtual bool GetAGCFreeze() = 0;
    virtual bool SetAGCFreeze(bool freeze) = 0;
    virtual uint16_t GetGainControlSens() = 0;
    virtual void SetGainControlSens(uint16_t sens) = 0;  // at most 124
    // Lets the microphone's sound pass as it is.
    virtual void SetAECDisable(bool disable) = 0;
    virtual uint64_t GetCapturedTime() = 0;  // in 1/8000 s
    virtual float GetNearToFarDb() = 0;
    virtual float GetNearToFarPercent() = 0;

protected:
    ~tiSpeechEnhControl() = default;
};

class tiSysAudioControl : public tiComponentInfo {
public:
    virtual std::string GetInputDeviceName() = 0;
    virtual bool SetInputDeviceName(const std::string& name) = 0;  // empty: the system's default
    virtual std::string GetOutputDeviceName() = 0;
    virtual bool SetOutputDeviceName(const std::string& name) = 0;
    virtual std::vector<std::string> EnumInputDeviceNames() = 0;
    virtual std::vector<std::string> EnumOutputDeviceNames() = 0;
    virtual std::string GetDefaultInputDeviceName() = 0;
    virtual std::string GetDefaultOutputDeviceName() = 0;
    virtual int32_t GetDeviceCapabilities(uint32_t& flags) = 0;  // 0 on success

    // Peaks of 16-bit samples: what is sent, and what is played.
    virtual uint16_t GetMicLevel() = 0;
    virtual uint16_t GetSpeakerLevel() = 0;

    // Gains run from 0 to 65535.
    virtual uint16_t GetMicGain() = 0;
    virtual bool SetMicGain(uint16_t gain) = 0;
    virtual uint16_t GetSpeakerGain() = 0;
    virtual bool SetSpeakerGain(uint16_t gain) = 0;
    virtual bool GetSpeakerMute() = 0;
    virtual bool SetSpeakerMute(bool mute) = 0;
    virtual uint16_t GetClippingGain() = 0;
    virtual bool SetClippingGain(uint16_t gain) = 0;
    virtual float GetResidualToNearDb() = 0;

    virtual std::vector<uint32_t> EnumAudioInterfaceTypes() = 0;
    virtual const char* GetAudioInterfaceTypeName(uint32_t type) = 0;  // null: no such type
    virtual bool GetAudioInterfaceType(uint32_t& type) = 0;
    virtual int32_t SetAudioInterfaceType(uint32_t type) = 0;  // 0 on success
    virtual uint32_t GetAudioDeviceSampleRate() = 0;           // a rate code
    virtual bool SetAudioDeviceSampleRate(uint32_t rateCode) = 0;

    virtual uint32_t GetRecordingLine() = 0;
    virtual bool SetRecordingLine(uint32_t line) = 0;
    virtual bool GetStereoMixMode(bool& active) = 0;
    virtual bool SetStereoMixMode(bool on) = 0;

    // `side`: 1 input, 2 output.
    virtual uint32_t GetAdvControlCount(uint32_t side) = 0;
    virtual bool GetAdvControlName(uint32_t side, uint32_t index, std::string& name) = 0;
    virtual bool GetAdvControlValue(uint32_t side, uint32_t index, uint32_t& value) = 0;
    virtual bool SetAdvControlValue(uint32_t side, uint32_t index, uint32_t value) = 0;

    // While a device is lost, these three speak of what holds when it comes back.
    virtual bool IsMicrophoneOpen() = 0;
    virtual bool MicOpen() = 0;
    virtual void MicClose() = 0;

    virtual void GetMicBoost(bool& on, bool& off) = 0;
    virtual bool SetMicBoost(bool on, bool off) = 0;  // false when both are asked

protected:
    ~tiSysAudioControl() = default;
};

// Both are called on a thread of the audio side that holds no lock.
class tiAudioWizardCallback {
public:
    virtual void Finished(uint32_t status) = 0;
    virtual void Progress(uint32_t percent) = 0;

protected:
    ~tiAudioWizardCallback() = default;
};

class tiAudioWizard : public tiComponentInfo {
public:
    virtual bool StartWizard(tiAudioWizardCallback* callback) = 0;
    virtual void StopWizard(bool saveParams) = 0;
    virtual uint32_t GetResSize() = 0;
    virtual bool GetResData(std::span<uint8_t> out) = 0;

protected:
    ~tiAudioWizard() = default;
};

class tiMicDetectListener {
public:
    virtual void OnProgress(uint16_t percent) = 0;
    virtual void OnFinished() = 0;

protected:
    ~tiMicDetectListener() = default;
};

class tiMicAutoDetect : public tiComponentInfo {
public:
    virtual bool Start(tiMicDetectListener* listener) = 0;
    virtual void Stop() = 0;
    virtual bool IsRunning() = 0;
    virtual bool ApplyResult() = 0;
    virtual const char* GetResultDeviceName() = 0;  // null: nothing found
    virtual uint32_t GetResultLine() = 0;           // 1 microphone, 2 line in
    virtual uint32_t GetResults(uint32_t* pairs, uint32_t count, uint32_t start) = 0;

protected:
    ~tiMicAutoDetect() = default;
};

// The hub. What it hands out lives as long as the hub itself.
class tiSpeechEnh {
public:
    virtual ~tiSpeechEnh() = default;  // stops the audio

    virtual tiSysAudioControl& GetSysAudioControl() = 0;
    virtual tiSpeechEnhControl& GetSpeechEnhControl() = 0;
    virtual tiExtendedIO& GetExtendedIO() = 0;
    virtual tiMicAutoDetect* GetMicAutoDetect() = 0;            // null: not available
    virtual tiAudioWizard* GetAudioWizard() = 0;                // null: not available
    virtual tAudioDataHook* GetAudioDataHook(uint32_t id) = 0;  // 1 to 5, else null
};

// `events` gets device events (records beginning with a tNotification); `timers` and `messages`
// serve the tracking of devices. All three outlive the hub; each may be null.
std::unique_ptr<tiSpeechEnh> CreateSpeechEnh(tiNotificationPost* events, tiTimers* timers,
                                             tMessageHub* messages);
