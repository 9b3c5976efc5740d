#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "audio/solvane/aec_presets.h"
#include "audio/solvane/clock_drift.h"
#include "audio/solvane/comfort_noise.h"
#include "audio/solvane/echo_bound.h"
#include "audio/solvane/echo_delay.h"
#include "audio/solvane/echo_detectors.h"
#include "audio/solvane/echo_filter.h"
#include "audio/solvane/echo_jump.h"
#include "audio/solvane/echo_levels.h"
#include "audio/solvane/near_voice.h"
#include "audio/solvane/noise_suppressor.h"
#include "audio/solvane/nonlinear_processor.h"
#include "audio/solvane/post_filter.h"
#include "audio/solvane/reference.h"
#include "audio/solvane/residual_gains.h"
#include "audio/solvane/reverberation.h"
#include "audio/solvane/slv_log.h"
#include "audio/solvane/spectrum_analyser.h"
#include "audio/solvane/speech_conditioner.h"
#include "audio/solvane/speech_detector.h"
#include "audio/solvane/voicing_detector.h"

// Takes out of the microphone's sound what the loudspeaker put into it, and the room's noise with
// it. The output is 6 ms late at 16 kHz.
class tEchoCanceller {
public:
    static constexpr size_t kBlock = kSlvBlock;
    static constexpr size_t kBins = 65;

    // What it knows of both ends, for the other modules.
    struct tStatus {
        bool converged = false;
        bool farActive = false;
        bool nearSpeech = false;    // something is left beside the echo
        bool outputSpeech = false;  // and it is a voice
        int peakTap = 0;
        int32_t farEnergy = 0;  // smoothed levels, 16.16
        int32_t nearEnergy = 0;
        int32_t residualEnergy = 0;
    };

    // The part of the client's block that is for the canceller.
    struct tCustom {
        double nearScale = 1;
        double farScale = 1;
        uint16_t comfortNoiseLevel = 0;
        uint16_t lowBins = 0;
        std::span<const uint32_t> farWeights;  // none or one for each bin, Q15
    };

    tEchoCanceller(tSlvLog& log, SlvMode mode, uint32_t rate);

    static bool IsRateSupported(uint32_t rate) { return rate == 8000 || rate == 16000; }

    // One block, in place.
    void Process(std::span<const int16_t, kBlock> farEnd, std::span<int16_t, kBlock> nearEnd);
    tStatus GetStatus() const;

    void SetMode(SlvMode mode);  // starts anew
    void SetRate(uint32_t rate);
    void SetInputLowered(bool lowered) { inputLowered_ = lowered; }  // by the gain control
    void SetCustom(const tCustom& custom);

    void Restart();
    void SoftReset();  // keeps the filter, but trusts it no more

    tSlvAecParams GetParams(SlvMode mode) const { return presets_[GetAecPresetIndex(mode)].params; }
    void SetParams(SlvMode mode, const tSlvAecParams& params);

private:
    using tSpectrum = std::array<slv::Complex32, kBins>;
    using tBlock = std::array<int16_t, kBlock>;
    struct tSounds {
        tBlock main;
        tBlock noise;  // comfort noise, to be mixed in
        tBlock heard;  // what the detectors listen to
    };

    const tAecPreset& Preset() const { return presets_[GetAecPresetIndex(mode_)]; }
    size_t GetTaps() const { return Preset().params.echoPath * rate_ / 8000; }
    bool Is(tAecPreset::Duplex duplex) const { return Preset().duplex == duplex; }
    // Half the level leaves room for the filter to overshoot.
    bool IsHalved() const { return mode_ != SlvMode::HalfDuplexFd; }
    void Reinit(bool full);
    void LogMode();

    void CancelBlock(std::span<const int16_t, kBlock> farEnd, std::span<int16_t, kBlock> nearEnd);
    void FollowDelay();
    void HoldMicrophone(std::span<int16_t, kBlock> sound);
    void FollowJump();
    void HoldReference(size_t samples, int echoLater);
    void Predict();
    void ControlAdaptation();
    void Adapt();
    int32_t GetStep() const;
    slv::Complex16 GetUpdateFactor(size_t bin, slv::Complex32 error) const;
    void SuppressNoise();
    void CheckConvergence();
    void SuppressResidual();
    void LearnComfortNoise(std::span<const slv::Complex32> combined);
    void Synthesise(tSounds& sounds);
    void Output(const tSounds& sounds, std::span<int16_t, kBlock> out);
    void DetectSpeech(std::span<const int16_t> output);
    tNonlinearProcessor::Kind ChooseNonlinear() const;

    tSlvLog& log_;
    tAecPresets presets_ = MakeAecPresets();
    SlvMode mode_;
    uint32_t rate_;
    std::optional<SlvMode> loggedMode_;
    uint32_t samples_ = 0;
    bool inputLowered_ = false;
    std::optional<std::array<int16_t, kBins>> farWeights_;

    tSpectrumAnalyser analyser_;
    tSpectrumAnalyser::tSpectra spectra_;
    std::array<slv::Complex16, kBins> lastNearEnd_{};
    tReference reference_;
    tEchoDelay delay_;
    tEchoDelay earlyDelay_{tEchoDelay::kMostEarly};
    std::array<tBlock, 32> microphone_{};  // its latest sound, a ring
    size_t hold_ = 0;                      // by so many blocks is it held back
    tEchoFilter filter_;
    tClockDrift drift_;
    tEchoJump jump_;
    tReverberation reverberation_;
    int stepShift_ = 6;  // log2 of the taps
    std::array<int32_t, kBins> farPower_{};
    tSpectrum errors_{};
    tSpectrum secondErrors_{};
    tSpectrum echoes_{};
    tSpectrum output_{};
    tSpectrum heard_{};  // the output before the residual echo is suppressed, which would hide the
                         // near voice
    tEchoDetectors::tSums sums_;

    // The raw sound that belongs to the output.
    std::array<int16_t, tSpectrumAnalyser::kFrame> nearDelay_{};

    tEchoLevels levels_;
    tEchoBound bound_;
    tNearVoice nearVoice_;
    tEchoDetectors detectors_;
    bool farWasLoud_ = false;
    tHeldFlag farPaused_;  // of late, for a moment
    int checkCount_ = 0;
    int peakTapCount_ = 0;
    int peakTap_ = 0;

    tNoiseSuppressor noise_;
    tResidualGains gains_;
    tComfortNoise comfort_;
    tFineComfortNoise fineComfort_;
    tNoiseGenerator generator_;
    tSpectrumSynthesis synthesis_;
    tSpectrumSynthesis heardSynthesis_;
    tNonlinearProcessor nonlinear_;
    tPostFilter postFilter_;

    tSpeechDetector farSpeech_;
    tSpeechConditioner conditioner_;
    tSpeechDetector outputSpeech_;
    tVoicingDetector outputVoicing_;
    bool hasOutputSpeech_ = false;
};
