#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "audio/solvane/auto_mode.h"
#include "audio/solvane/echo_canceller.h"
#include "audio/solvane/gain_control.h"
#include "audio/solvane/near_end_tracker.h"
#include "audio/solvane/re_init.h"
#include "audio/solvane/slv_log.h"
#include "audio/solvane/slv_types.h"

// Where the processor's signals can be traced; bits.
enum SlvTracePoint : uint8_t {
    kSlvTraceEcho = 0x02,     // pairs: near-end sample, microphone gain / 2
    kSlvTraceResult = 0x04,   // what is sent
    kSlvTraceAecEcho = 0x10,  // near end before echo cancellation
    kSlvTraceAecRef = 0x20,   // far end
    kSlvTraceAecRes = 0x40,   // near end after echo cancellation
    kSlvTraceAll = 0x76,
};

enum class SlvError { None, Invalid };

struct tSlvLevels {
    uint16_t outputPeak = 0;
    bool nearEndSpeech = false;
    double residualToNear = 0;  // energies; 0 while the divisor is 0
    double nearToFar = 0;
};

// The duplex processor: turns the microphone's sound, beside what the speaker plays, into what is
// sent. Gain control, echo cancellation with noise suppression and comfort noise, and the choice of
// the duplex mode. Its owner's lock guards it. Process allocates nothing.
class tSlvProcessor {
public:
    static constexpr size_t kBlock = kSlvBlock;

    struct tConfig {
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

    tSlvLevels GetLevels() const;

    void ReSynch();  // near and far end were paired anew
    void Restart();
    void MicGainChanged(uint16_t gain);
    uint16_t CheckMicGain(uint16_t gain) const;  // brought into its limits
    uint16_t CheckSpkGain(uint16_t gain) const;

    SlvMode GetMode() const { return mode_; }
    // `custom`: the words of the client's block, for mode Custom. One that isn't complete is
    // ignored.
    void SetMode(SlvMode mode, std::span<const uint32_t> custom = {});

    bool GetNoiseSuppression() const { return noiseSuppression_; }
    void SetNoiseSuppression(bool on);
    bool GetNlp() const { return nlp_; }
    void SetNlp(bool on);
    bool GetComfortNoise() const { return comfortNoise_; }
    void SetComfortNoise(bool on);

    bool SetMicRate(uint32_t hz);

    void SetLogging(uint32_t level, uint32_t module);
    void SetTracePoints(uint8_t points);

    // The switches that were asked for; the mode may override them.
    bool IsModuleEnabled(uint32_t module) const;
    void EnableModule(uint32_t module, bool on);

    tSlvAecParams GetAecParams(SlvMode mode) const { return canceller_.GetParams(mode); }
    void SetAecParams(SlvMode mode, const tSlvAecParams& params) {
        canceller_.SetParams(mode, params);
    }

private:
    tSlvProcessor(const tConfig& config, tiSlvHost& host);

    void LogMessage(const char* name) { log_.Write(kSlvModuleGen, "Msg:", name); }
    void ApplyCustom(std::span<const uint32_t> words);
    void SetAllAecParams();
    // Whether a module is asked for and the mode lets it run.
    bool Runs(SlvModule module) const;

    void ReInitialise();
    void ProcessBlock(std::span<int16_t, kBlock> nearEnd, std::span<const int16_t, kBlock> farEnd);
    void TraceWithGain(std::span<const int16_t, kBlock> nearEnd);
    void Trace(std::span<const int16_t> samples, uint8_t point) {
        host_.WriteTrace(samples, point & tracePoints_);
    }
    void ChooseMode();

    tiSlvHost& host_;
    tSlvLog log_;
    SlvMode mode_;
    uint8_t tracePoints_;
    std::array<bool, kSlvModuleCount> enabled_;
    bool noiseSuppression_ = true;
    bool nlp_ = true;
    bool comfortNoise_ = true;
    uint16_t micCeiling_ = 65535;
    uint16_t speakerCeiling_ = 65535;

    // For the next call.
    std::optional<uint16_t> newMicGain_;
    bool outOfSync_ = false;

    tReInit reInit_;
    tEchoCanceller canceller_;
    tGainControl gain_;
    tNearEndTracker nearEnd_;
    tAutoMode autoMode_;
    uint16_t outputPeak_ = 0;
};
