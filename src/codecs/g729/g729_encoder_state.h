#pragma once

#include "codecs/g729/gain.h"
#include "codecs/g729/noise_encoder.h"
#include "codecs/g729/pitch.h"
#include "codecs/g729/vad.h"

namespace g729 {

// Codes frame after frame; the codec's delay is half a frame. Copies freely.
class tG729EncoderState {
public:
    // `frame` counts from 1. With `vadEnable` pauses come out as SID and untransmitted frames.
    tFrameParams Coder_ld8a(std::span<const int16_t, kFrame> in, int frame, bool vadEnable);

private:
    // Weighted synthesis and the speech behind it, of one subframe.
    struct tWeighting {
        tLpc ap;   // A(z / 0.75)
        tLpc ap1;  // the same with a tilt, for the open-loop pitch
        explicit tWeighting(const tLpc& a);
    };

    void CodePause(tFrameParams& params);
    void CodeSpeech(const tLsp& lsp, tSpeechParams& params);
    void CodeSubframe(int subframe, const tLpc& ap, tLagRange& range, tSubframeParams& params);
    void Shift();

    int16_t* Speech(int subframe) { return &oldSpeech_[120 + subframe * kSubframe]; }
    int16_t* Wsp(int subframe) { return &oldWsp_[kMaxLag + subframe * kSubframe]; }
    int16_t* Exc(int subframe) { return &oldExc_[kExcHistory + subframe * kSubframe]; }

    // 120 samples of the past, the frame that is coded, and 40 samples to come.
    std::array<int16_t, kWindow> oldSpeech_{};
    std::array<int16_t, kMaxLag + kFrame> oldWsp_{};
    std::array<int16_t, kExcHistory + kFrame> oldExc_{};
    tHighPass highPass_;
    tFilterMemory memW0_{};
    tFilterMemory memW_{};

    tStableFilter filter_;
    tLsp lspOld_ = kInitialLsp;
    tLsp lspOldQ_ = kInitialLsp;
    tLsfMemory freqPrev_ = InitialLsfMemory();
    tGainMemory pastQuaEn_ = kInitialGainMemory;
    tTaming taming_;
    int16_t sharp_ = kMinSharpening;

    tVad vad_;
    tNoiseEncoder noise_;
    bool pastVad_ = true;
    bool ppastVad_ = true;
    int16_t seed_ = kNoiseSeed;
};

}  // namespace g729
