#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "audio/sample_path.h"
#include "audio/speech_enh.h"

// The duplex processor's settings, in the numbers of the control interface. Some pairs of devices
// force a mode; it ends with them. The state lock guards it.
class tDuplexSettings {
public:
    tDuplexSettings(tLog& log, tLock& stateLock, tSamplePath& path, tExtendedIOImpl& mixer,
                    AudioInterface& devices)
        : log_(log), stateLock_(stateLock), path_(path), mixer_(mixer), devices_(devices) {}

    void Set(const tSolvaneParams& params);
    void Get(tSolvaneParams& params);

    uint32_t GetMode();
    bool SetMode(uint32_t mode);
    uint32_t GetEchoPath();
    bool SetEchoPath(uint32_t ms);
    bool GetNoiseSupp();
    void SetNoiseSupp(bool on);
    bool GetNlp();
    void SetNlp(bool on);
    bool GetCng();
    void SetCng(bool on);
    bool GetAutoMode();
    void SetAutoMode(bool on);
    bool SetAecFreq(uint32_t rateCode);
    void RunGainControl(bool run);

    void LoadCustomMode(std::span<const uint8_t> block);
    void ResetCustomMode();

    // To be called when the devices have changed.
    void AdaptToDevices();
    void RestoreForcedMode();

private:
    struct tForced {
        uint32_t mode;
        bool autoMode;
        bool gainControl;
    };
    bool IsCustomPhone();

    tLog& log_;
    tLock& stateLock_;
    tSamplePath& path_;
    tExtendedIOImpl& mixer_;
    AudioInterface& devices_;
    std::optional<tForced> saved_;  // what held before a mode was forced
};
