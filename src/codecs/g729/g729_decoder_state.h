#pragma once

#include "codecs/g729/frame.h"
#include "codecs/g729/gain.h"
#include "codecs/g729/post_filter.h"

namespace g729 {

// Decodes frame after frame, and fills in for those that are missing. Copies freely.
class tG729DecoderState {
public:
    // Without `params` the frame is lost.
    void Decode(const tFrameParams* params, std::span<int16_t, kFrame> out);

private:
    void DecodeSpeech(const tSpeechParams* params);
    void DecodeNoise(const tSidParams* sid);
    tLag DecodeLag(int subframe, const tSpeechParams* params, int16_t previous);
    void Synthesise(int subframe);
    void KeepEnergy();

    int16_t* Exc(int subframe) { return &oldExc_[kExcHistory + subframe * kSubframe]; }

    std::array<int16_t, kExcHistory + kFrame> oldExc_{};
    std::array<int16_t, kOrder + kFrame> synth_{};
    tFilterMemory memSyn_{};
    tLpcPair a_{};

    tLsp lspOld_ = kInitialLsp;
    tLsfMemory freqPrev_ = InitialLsfMemory();
    tLsp prevLsf_ = freqPrev_[0];
    int prevPredictor_ = 0;

    tGainMemory pastQuaEn_ = kInitialGainMemory;
    tGains gains_;
    int16_t sharp_ = kMinSharpening;
    int16_t oldLag_ = 60;
    std::array<int16_t, 2> lags_{};  // for the post-filter
    int16_t seedLost_ = 21845;

    tFrameType pastType_ = kSpeech;
    int16_t seed_ = kNoiseSeed;
    tLsp lspSid_ = freqPrev_[0];
    int16_t sidGain_ = 2;
    int16_t curGain_ = 0;
    // Energy of the last speech frame's excitation: the level of noise when its SID frame is lost.
    int16_t sidSav_ = 0;
    int shSidSav_ = 1;

    tPostFilter postFilter_;
    tHighPass highPass_;
};

}  // namespace g729
