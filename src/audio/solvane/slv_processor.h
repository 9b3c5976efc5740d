#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

// Processor modes. Headset modes do without echo cancellation.
enum class SlvMode : uint32_t {
    FullDuplex = 0,
    HalfDuplexFd = 1,
    HalfDuplexTd = 2,
    SpeakerMute = 3,
    HeadsetTransparent = 4,
    Headset = 5,
    Custom = 6,  // with a block of the client's
    CustomDevice = 7,
};

enum SlvModule : uint32_t {
    kSlvModuleFull = 0,  // stands for all
    kSlvModuleGen = 1,
    kSlvModulePcmTracing = 2,
    kSlvModuleAec = 3,
    kSlvModuleAgc = 4,
    kSlvModuleAutoMode = 5,
    kSlvModuleReInit = 6,
    kSlvModuleCount = 7,
};

// Where the processor's signals can be traced; bits.
enum SlvTracePoint : uint8_t {
    kSlvTraceEcho = 0x02,      // pairs: near-end sample, microphone gain / 2
    kSlvTraceResult = 0x04,    // what is sent
    kSlvTraceAecEcho = 0x10,   // near end before echo cancellation
    kSlvTraceAecRef = 0x20,    // far end
    kSlvTraceAecRes = 0x40,    // near end after echo cancellation
    kSlvTraceAll = 0x76,
};

enum class SlvError { None, OutOfMemory, Invalid };

// What the processor asks of its owner, from inside its calls.
class tiSlvHost {
public:
    virtual uint16_t GetMicGain() = 0;
    virtual uint16_t SetMicGain(uint16_t gain) = 0;  // returns the gain that holds now
    virtual bool IsMicGainAdjustable() = 0;
    virtual void WriteLog(const char* text) = 0;
    virtual void WriteTrace(std::span<const int16_t> samples, uint8_t points) = 0;

protected:
    ~tiSlvHost() = default;
};

// The echo canceller's settings in one mode.
struct tSlvAecParams {
    uint32_t echoPath = 32;  // taps at 8 kHz, 4 ms each: 32 or 64
    bool noiseSuppression = true;
    bool nlp = true;
    bool comfortNoise = true;
    bool residualSuppression = true;
    bool postFilter = false;
    bool customComfortNoise = false;
    uint16_t customComfortNoiseLevel = 0;
};

struct tSlvLevels {
    uint16_t outputPeak = 0;
    uint16_t farEndPeak = 0;
    bool nearEndSpeech = false;
    double residualToNear = 0;  // energies; 0 while the divisor is 0
    double nearToFar = 0;
};

// The duplex processor: turns the microphone's sound, beside what the speaker plays, into what is
// sent. Its owner's lock guards it. Process allocates nothing.
//
// For now it lets the sound pass: it keeps every setting and measures the peaks.
class tSlvProcessor {
public:
    static constexpr size_t kBlock = 32;

    struct tConfig {
        uint32_t speakerRate = 16000;
        uint32_t micRate = 16000;  // Hz: 8000 or 16000
        SlvMode mode = SlvMode::FullDuplex;
        uint32_t logLevel = 3;
        uint8_t tracePoints = kSlvTraceAll;
    };

    // Null when the microphone's rate is none of the two.
    static std::unique_ptr<tSlvProcessor> Create(const tConfig& config, tiSlvHost& host);
    ~tSlvProcessor();

    // In place, in whole blocks; what is left over stays as it is and makes the call Invalid.
    SlvError Process(std::span<int16_t> nearEnd, std::span<const int16_t> farEnd);

    tSlvLevels GetLevels() const { return levels_; }

    void ReSynch();  // near and far end were paired anew
    void Restart();
    void MicGainChanged(uint16_t gain);
    uint16_t CheckMicGain(uint16_t gain) const;  // brought into its limits
    uint16_t CheckSpkGain(uint16_t gain) const;

    SlvMode GetMode() const { return mode_; }
    // `custom`: the words of the client's block, for mode Custom. One that isn't complete is ignored.
    void SetMode(SlvMode mode, std::span<const uint32_t> custom = {});

    bool GetNoiseSuppression() const { return noiseSuppression_; }
    void SetNoiseSuppression(bool on);
    bool GetNlp() const { return nlp_; }
    void SetNlp(bool on);
    bool GetComfortNoise() const { return comfortNoise_; }
    void SetComfortNoise(bool on);

    uint32_t GetMicRate() const { return micRate_; }
    bool SetMicRate(uint32_t hz);
    uint32_t GetSpeakerRate() const { return speakerRate_; }
    void SetSpeakerRate(uint32_t hz);

    void SetLogging(uint32_t level, uint32_t module);
    uint8_t GetTracePoints() const { return tracePoints_; }
    void SetTracePoints(uint8_t points);

    // The switches that were asked for; the mode may override them.
    bool IsModuleEnabled(uint32_t module) const;
    void EnableModule(uint32_t module, bool on);

    tSlvAecParams GetAecParams(SlvMode mode) const;
    void SetAecParams(SlvMode mode, const tSlvAecParams& params);

private:
    tSlvProcessor(const tConfig& config, tiSlvHost& host);
    size_t PresetIndex(SlvMode mode) const;
    void LogMessage(const char* name);
    void MeasurePeaks(std::span<const int16_t> nearEnd, std::span<const int16_t> farEnd);

    tiSlvHost& host_;
    uint32_t speakerRate_;
    uint32_t micRate_;
    SlvMode mode_;
    uint8_t tracePoints_;
    std::array<uint32_t, kSlvModuleCount> logLevels_;
    std::array<bool, kSlvModuleCount> enabled_;
    bool noiseSuppression_ = true;
    bool nlp_ = true;
    bool comfortNoise_ = true;
    std::array<tSlvAecParams, 8> presets_;  // by mode
    uint16_t micCeiling_ = 65535;
    uint16_t speakerCeiling_ = 65535;
    uint32_t samples_ = 0;  // the clock of the log
    tSlvLevels levels_;
};
