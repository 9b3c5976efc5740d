/*
 * Analyses a frame of speech and codes it either as speech or as a pause. The input is high-passed
 * into a sliding window, from which come the spectrum and the voice decision; speech then goes
 * through the pitch, pulse and gain searches subframe by subframe, and a pause through the noise
 * coder. Both paths leave behind the excitation and filter memories that the decoder will have or
 * the next search needs. Histories move by one frame at the very end.
 */
#include "codecs/g729/g729_encoder_state.h"

#include "codecs/g729/codebook.h"
#include "codecs/g729/gain_quantiser.h"
#include "codecs/g729/lsp_quantiser.h"
#include "codecs/g729/tables.h"

namespace g729 {

namespace {

constexpr int16_t kTamePitchGain = 15564;  // 0.95 in Q14

}  // namespace

// ap is the filter with gamma 24576 / 32768 = 0.75. ap1 is ap times 1 - 0.7 z^-1, cut off after
// the tenth order, and serves for the weighted speech in which the open-loop pitch is sought.
tG729EncoderState::tWeighting::tWeighting(const tLpc& a) : ap(Weight_Az(a, 24576)) {
    ap1[0] = 4096;
    for (int i = 1; i <= kOrder; ++i) ap1[i] = sub(ap[i], mult(ap[i - 1], 22938));  // 0.7
}

tFrameParams tG729EncoderState::Coder_ld8a(std::span<const int16_t, kFrame> in, int frame,
                                           bool vadEnable) {
    int16_t* newSpeech = &oldSpeech_[kWindow - kFrame];
    std::copy(in.begin(), in.end(), newSpeech);
    highPass_.Run(newSpeech, b140, a140, 3, 0);

    tAutocorrelation autocorrelation = Autocorr(oldSpeech_.data());
    // Lag_window changes its argument, while the noise coder needs the values from before it.
    const tAutocorrelation plain = autocorrelation;
    Lag_window(autocorrelation);
    int16_t energy = 0;
    Levinson(autocorrelation.r.data(), filter_, energy);
    const tLsp lsp = Az_lsp(filter_.a, lspOld_);

    // Detection and noise statistics run even with vadEnable off, so their memories are current
    // when it is switched on.
    const bool active = vad_.Detect({filter_.rc[1], Lsp_lsf(lsp), autocorrelation,
                                     oldSpeech_.data(), frame, pastVad_, ppastVad_});
    noise_.Update_cng(plain, active);

    tFrameParams params;
    if (!active && vadEnable) {
        CodePause(params);
    } else {
        params.type = kSpeech;
        CodeSpeech(lsp, params.speech);
    }
    // The older decision must be saved before the newer one replaces it.
    ppastVad_ = pastVad_;
    pastVad_ = active;
    Shift();
    return params;
}

// The memories follow the noise, so that they fit the decoder's when speech returns.
void tG729EncoderState::CodePause(tFrameParams& params) {
    const tLpcPair a =
        noise_.Cod_cng({filter_, lspOldQ_, freqPrev_, seed_, taming_}, pastVad_, Exc(0), params);
    for (int i = 0; i < 2; ++i) {
        const tWeighting weighting(a[i]);
        tSubframe rest;
        Residu(a[i], Speech(i), rest.data());
        Syn_filt_update(weighting.ap1, rest.data(), Wsp(i), memW_);
        // What remains is the residual less the excitation. Filtered by 1 / ap it is the weighted
        // coding error, which is what memW0_ holds after a speech subframe too.
        for (int k = 0; k < kSubframe; ++k) rest[k] = sub(rest[k], Exc(i)[k]);
        Syn_filt_update(weighting.ap, rest.data(), rest.data(), memW0_);
    }
    sharp_ = kMinSharpening;
}

void tG729EncoderState::CodeSpeech(const tLsp& lsp, tSpeechParams& params) {
    seed_ = kNoiseSeed;
    const tQuantisedLsp quantised = Qua_lsp(lsp, freqPrev_);
    params.lsp = quantised.indexes;
    // The filters come from the quantised spectrum, the one the decoder also has, and start from
    // the last quantised one, so lspOldQ_ is replaced afterwards.
    const tLpcPair a = Int_qlpc(lspOldQ_, quantised.lsp);
    lspOld_ = lsp;
    lspOldQ_ = quantised.lsp;

    const std::array<tWeighting, 2> weighting = {tWeighting(a[0]), tWeighting(a[1])};
    // The open-loop search looks at the whole frame, so both subframes need their weighted speech
    // first. Exc holds the residual until CodeSubframe replaces it.
    for (int i = 0; i < 2; ++i) {
        Residu(a[i], Speech(i), Exc(i));
        Syn_filt_update(weighting[i].ap1, Exc(i), Wsp(i), memW_);
    }

    tLagRange range = FirstLagRange(Pitch_ol_fast(Wsp(0)));
    for (int i = 0; i < 2; ++i) CodeSubframe(i, weighting[i].ap, range, params.subframes[i]);
    params.parity = Parity_Pitch(params.subframes[0].pitch);
}

// Each search leaves a rest for the next one: first the pitch, then the pulses.
void tG729EncoderState::CodeSubframe(int subframe, const tLpc& ap, tLagRange& range,
                                     tSubframeParams& params) {
    int16_t* exc = Exc(subframe);
    // 4096 is 1.0 in Q12: a single impulse through the filter with empty memory gives its
    // response.
    tSubframe h{4096}, xn, y1;
    Syn_filt(ap, h.data(), h.data(), kSubframe, {});
    Syn_filt(ap, exc, xn.data(), kSubframe, memW0_);

    const tLag lag = Pitch_fr3_fast(exc, xn, h, range, subframe);
    // The index is relative to the range just searched, so it is coded before range is narrowed
    // for the second subframe.
    params.pitch = Enc_lag3(lag, range.min, subframe);
    range = SecondLagRange(lag.lag);

    Syn_filt(ap, exc, y1.data(), kSubframe, {});
    tPitchGain pitch = G_pitch(xn, y1);
    const bool tame = taming_.test_err(lag);
    // The gain is held to 0.95 where the taming finds that errors could build up through the pitch
    // prediction.
    if (tame) pitch.gain = std::min(pitch.gain, kTamePitchGain);

    tSubframe xn2;
    for (int i = 0; i < kSubframe; ++i)
        xn2[i] = sub(xn[i], extract_h(L_shl(L_mult(y1[i], pitch.gain), 1)));
    // sharp_ still belongs to the previous subframe, as it does at this point in the decoder.
    const tPulseCode pulses = ACELP_Code_A(xn2, h, lag.lag, sharp_);
    params.positions = pulses.positions;
    params.signs = pulses.signs;

    const tQuantisedGains quantised =
        Qua_gain(pulses.code, Corr_xy2(pitch, xn, y1, pulses.filtered), tame, pastQuaEn_);
    params.gains = quantised.index;
    const tGains gains = quantised.gains;
    sharp_ = std::clamp(gains.pitch, kMinSharpening, kMaxSharpening);
    TotalExcitation(gains.pitch, gains.code, pulses.code, exc);
    taming_.update_exc_err(gains.pitch, lag.lag);

    // The end of the weighted error is the target less both filtered parts, so the memory is found
    // without another run of the filter. The shifts by 1 and 2 bring Q14 gain x Q0 and Q1 gain x
    // Q12, both doubled by L_mult, to Q16.
    for (int i = 0; i < kOrder; ++i) {
        const int k = kSubframe - kOrder + i;
        const int16_t adaptive = extract_h(L_shl(L_mult(y1[k], gains.pitch), 1));
        const int16_t fixed = extract_h(L_shl(L_mult(pulses.filtered[k], gains.code), 2));
        memW0_[i] = sub(xn[k], add(adaptive, fixed));
    }
}

// Moves the histories left by one frame. Copying forwards is right here, as the destination lies
// before the source.
void tG729EncoderState::Shift() {
    std::copy(oldSpeech_.begin() + kFrame, oldSpeech_.end(), oldSpeech_.begin());
    std::copy(oldWsp_.begin() + kFrame, oldWsp_.end(), oldWsp_.begin());
    std::copy(oldExc_.begin() + kFrame, oldExc_.end(), oldExc_.begin());
}

}  // namespace g729
