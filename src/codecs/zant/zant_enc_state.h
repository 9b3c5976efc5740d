#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "codecs/zant/zant_dec_state.h"
#include "codecs/zant/zant_frame.h"
#include "codecs/zant/zant_lsf.h"

// From sound to the parameters of a frame. The frame being coded ends 5 ms before the newest
// sample.
//
// The core never depends on the enhancement layers, so that a receiver of the core alone stays in
// step; each enhancement layer codes what the layers below leave, with memories of its own.

constexpr int kZantLookAhead = 80;
constexpr int kZantSpeechPast = 368;
constexpr int kZantDecimatedPast = 143;

struct tZantLayerMemory {
    float synthesis[kZantOrder] = {};
    float ringing[kZantOrder] = {};  // core: speech - synthesis; else the layer's own share
    float tilt = 0;
};

// Follows the usual lowest and highest value, to say where in between one lies.
struct tZantRangeTracker {
    float low = 0, high = 0;

    void Update(float value);
    float Normalise(float value) const;
};

// Pitch gains near 1 would keep alive, or let grow, what a loss has put wrong in the decoder's
// excitation: a tone would become a roar. The encoder follows the worst case, and holds such gains
// back where it grows.
struct tZantTaming {
    std::array<float, 4> errors{1, 1, 1, 1};  // of the past subframes, the newest first
    int gainLimitCounter = 0;                 // never behind the decoder's

    uint32_t MaxGainIndex(int lag) const;
    // After each subframe; without pitch the gain is 0.
    void Update(int lag, uint32_t gainIndex);

private:
    float WorstError(int lag) const;
};

struct tZantPreProcessor {
    float x1 = 0, x2 = 0, y1 = 0, y2 = 0;
    uint32_t dither = 0;

    // Takes out what lies below the voice.
    void Process(std::span<const int16_t, kZantFrame> in, float* out);
};

struct tZantDtxState {
    tZantDtxState() { lsf.fill(kZantInitialLsf); }

    std::array<tZantLsf, 8> lsf;
    std::array<float, 8> energy{};
    int count = 0;  // silent frames collected for the next SID
    int index = 0;
    bool previousSpeech = true;
    bool hangover = false;  // silent, but still coded as speech
    bool silence = false;

    tZantFrameType Decide(bool dtx, bool speech);
    void Store(const tZantLsf& frameLsf, float frameEnergy);
};

struct tZantEncState {
    float speech[kZantSpeechPast + kZantFrame] = {};
    float excitation[kZantExcitationPast + kZantFrame + 1] = {};
    float decimated[kZantDecimatedPast + kZantFrame / 2] = {};
    tZantLsf previousLsf = kZantInitialLsf;
    tZantLsf previousQuantisedLsf = kZantInitialLsf;
    float weightingTilt = 0;
    float decimation[3] = {};
    std::array<tZantLayerMemory, kZantModes> layers;
    float sharpening = 0;  // 0.5 after a subframe with pitch
    int pitchHangover = 0;
    int previousLayers = 0;
    tZantTaming taming;
    tZantRangeTracker pitchRange;
    tZantPreProcessor preProcessor;
    tZantDtxState dtx;

    const float* Coded() const { return speech + kZantSpeechPast - kZantLookAhead; }
    float* Excitation() { return excitation + kZantExcitationPast; }
};

// Appends one frame to `out`. False for a bad mode, with nothing changed.
bool zant_encode(tZantEncState& state, std::span<const int16_t, kZantFrame> in,
                 const tZantModeRecord& mode, bool active, tZantBitWriter& out,
                 tZantFrameInfo& info);

// The stages, in their order.

void zant_push_speech(tZantEncState& state, std::span<const int16_t, kZantFrame> in);

struct tZantSpectrum {
    tZantLpc lpc;
    tZantLsf lsf;
    bool valid = false;  // whether the LSF were found
    bool isTone = false;
};
tZantSpectrum zant_analyse_middle(const tZantEncState& state);
tZantSpectrum zant_analyse_end(const tZantEncState& state);

// The filters of the coded frame: as the decoder will have them, and for the weighting of errors.
struct tZantFilters {
    tZantLpcSets quantised;
    tZantLpcSets weighted;
    bool isTone = false;
};
tZantFilters zant_code_spectrum(tZantEncState& state, tZantFrameParams& frame);

using tZantOpenLoopLags = std::array<int, 2>;  // of each half of the frame
tZantOpenLoopLags zant_open_loop_pitch(tZantEncState& state, const tZantLpcSets& weighted);

// Sets the pitch and onset flags.
void zant_classify_pitch(tZantEncState& state, const tZantOpenLoopLags& lags, bool isTone,
                         tZantFrameParams& frame);

// Searches lag and gain of a subframe. `excitation` holds the residual, and receives the chosen
// vector; its share is taken out of `target`. `previousLag` is of this frame.
void zant_search_adaptive(tZantFrameParams& frame, int subframe, int openLoopLag,
                          const tZantVector& response, float* excitation, tZantVector& target,
                          const tZantTaming& taming, int& previousLag);

// Codes one subframe: `lags` are the open-loop ones.
void zant_code_subframe(tZantEncState& state, tZantFrameParams& frame, int subframe,
                        const tZantFilters& filters, const tZantOpenLoopLags& lags,
                        int& previousLag);
