#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "audio/sample_path.h"

// Duplex modes as the settings number them.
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

// The duplex processor's settings, in the numbers of the control interface. One telephone
// forces a mode, which ends with it. The state lock guards it.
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

    // Between these two nothing is done to the sound, and devices force no mode. The end puts back
    // what was set before. Meanwhile clients see and set what holds afterwards.
    void BeginMeasuring();
    void EndMeasuring();

private:
    struct tForced {
        uint32_t mode;
        bool autoMode;
        bool gainControl;
    };
    bool IsCustomPhone();
    template <typename Call>
    void OutsideMeasuring(Call&& call);

    tLog& log_;
    tLock& stateLock_;
    tSamplePath& path_;
    tExtendedIOImpl& mixer_;
    AudioInterface& devices_;
    std::optional<tForced> saved_;  // what held before a mode was forced

    struct tMeasured {
        SlvMode mode;
        bool autoMode;
        bool gainControl;
        uint32_t rate;
        std::optional<tForced> saved;
        tSolvaneParams params;
    };
    std::optional<tMeasured> measured_;  // what held before a measurement
    std::vector<uint32_t> custom_;       // the last block of LoadCustomMode
};
