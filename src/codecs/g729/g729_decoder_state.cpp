/*
 * Turns the parameters of a frame into sound: an excitation is built in oldExc_, run through the
 * synthesis filter into synth_, and then post-filtered and high-passed. Speech, noise and lost
 * frames share the excitation history, the spectrum and the filter memory, which lets one follow
 * another without a break. Frames must come in order, since almost every step starts from what the
 * last one left.
 */
#include "codecs/g729/g729_decoder_state.h"

#include "codecs/g729/comfort_noise.h"
#include "codecs/g729/tables.h"

namespace g729 {

namespace {

// Three bits place each pulse on its track, and bit 9 moves the last pulse from track 3 to track
// 4. Positions 0x1FFF give samples 35, 36, 37 and 39. The tracks differ modulo 5, so no pulse
// overwrites another.
tSubframe Decod_ACELP(int positions, int signs) {
    const std::array<int, 4> position = {5 * (positions & 7), 5 * ((positions >> 3) & 7) + 1,
                                         5 * ((positions >> 6) & 7) + 2,
                                         5 * ((positions >> 10) & 7) + 3 + ((positions >> 9) & 1)};
    tSubframe code{};
    for (int i = 0; i < 4; ++i) code[position[i]] = (signs >> i) & 1 ? 8191 : -8192;
    return code;
}

// `previous` is the first subframe's lag when the second is decoded.
tLag Dec_lag3(int index, int subframe, int previous) {
    if (subframe == 0) {
        // Below 197 the lag goes in thirds: index 0 is 19 1/3 and index 196 is 84 2/3. From 197 on
        // it is whole, from 85 up to 143 for index 255.
        if (index >= 197) return {static_cast<int16_t>(index - 112), 0};
        const int lag = (index + 2) / 3 + 19;
        return {static_cast<int16_t>(lag), static_cast<int16_t>(index - 3 * lag + 58)};
    }
    // The second lag is sent relative to the first. After a lag of 60 the shortest is 55, and
    // index 17 gives step 5 and fraction 0, which is 60 again. The clamp keeps the window inside
    // the range of lags.
    const int shortest = std::clamp(previous - 5, kMinLag, kMaxLag - 9);
    const int step = (index + 2) / 3 - 1;
    return {static_cast<int16_t>(shortest + step), static_cast<int16_t>(index - 2 - 3 * step)};
}

tLsp DecodeSidLsf(const tSidLsfIndexes& indexes, tLsfMemory& memory) {
    const int16_t* first = lspcb1[PtrTab_1[indexes.first]];
    tLsp residue;
    for (int i = 0; i < kOrder; ++i)
        residue[i] = add(first[i], lspcb2[PtrTab_2[i >= 5][indexes.second]][i]);
    return ComposeNoiseLsf(residue, indexes.predictor, memory);
}

}  // namespace

void tG729DecoderState::Decode(const tFrameParams* params, std::span<int16_t, kFrame> out) {
    // A lost frame is more of what came before.
    const tFrameType type =
        params ? params->type : (pastType_ == kSpeech ? kSpeech : kUntransmitted);
    if (type == kSpeech) {
        DecodeSpeech(params ? &params->speech : nullptr);
        // The energy must be taken before the history moves below. Concealed frames do not count.
        if (params) KeepEnergy();
    } else {
        DecodeNoise(type == kSid ? &params->sid : nullptr);
    }
    std::copy(oldExc_.begin() + kFrame, oldExc_.end(), oldExc_.begin());
    pastType_ = type;

    postFilter_.Run(&synth_[kOrder], a_, lags_, type == kSpeech, out.data());
    std::copy(synth_.end() - kOrder, synth_.end(), synth_.begin());
    highPass_.Run(out.data(), b100, a100, 2, 1);
}

void tG729DecoderState::DecodeSpeech(const tSpeechParams* params) {
    // The encoder does the same in its speech frames, so both start the next pause from one seed.
    seed_ = kNoiseSeed;
    if (params) {
        prevLsf_ = Lsp_get_quant(params->lsp, freqPrev_);
        prevPredictor_ = (params->lsp.first >> 7) & 1;
    } else {
        // The last spectrum is kept, and the residue that would have led to it goes into the
        // predictor memory, so that the next frame received has something fitting to predict from.
        const tLsp residue =
            Lsp_prev_extract(prevLsf_, fg[prevPredictor_], fg_sum_inv[prevPredictor_], freqPrev_);
        Lsp_prev_update(residue, freqPrev_);
    }
    const tLsp lsp = Lsf_lsp2(prevLsf_);
    // Interpolation needs the previous frame's LSP, so lspOld_ is replaced only afterwards.
    a_ = Int_qlpc(lspOld_, lsp);
    lspOld_ = lsp;

    for (int i = 0; i < 2; ++i) {
        const tLag lag = DecodeLag(i, params, lags_[0]);
        lags_[i] = lag.lag;
        Pred_lt_3(Exc(i), lag);

        tSubframe code;
        if (params) {
            code = Decod_ACELP(params->subframes[i].positions, params->subframes[i].signs);
        } else {
            const int positions = Random(seedLost_) & 0x1FFF, signs = Random(seedLost_) & 0xF;
            code = Decod_ACELP(positions, signs);
        }
        // This uses the gain of the previous subframe; sharp_ is renewed further down, in the same
        // order as in the encoder.
        SharpenPitch(sharp_, lag.lag, code);

        if (params) {
            const int index = params->subframes[i].gains;
            gains_ = ComposeGains(imap1[index >> 4], imap2[index & 15],
                                  Gain_predict(pastQuaEn_, code), pastQuaEn_);
        } else {
            // With no gains received, the last ones fade out from subframe to subframe.
            gains_ = {mult(gains_.pitch, 29491), mult(gains_.code, 32111)};  // 0.9, 0.98
            Gain_update_erasure(pastQuaEn_);
        }
        sharp_ = std::clamp(gains_.pitch, kMinSharpening, kMaxSharpening);
        TotalExcitation(gains_.pitch, gains_.code, code, Exc(i));
        Synthesise(i);
    }
}

tLag tG729DecoderState::DecodeLag(int subframe, const tSpeechParams* params, int16_t previous) {
    // Only the first pitch is covered by the parity bit. If it fails, or the frame is lost, the
    // last lag is used again and grows by one sample each time up to kMaxLag.
    const bool usable =
        params && (subframe == 1 || Parity_Pitch(params->subframes[0].pitch) == params->parity);
    if (!usable) {
        const tLag lag = {oldLag_, 0};
        oldLag_ = std::min<int16_t>(oldLag_ + 1, kMaxLag);
        return lag;
    }
    const tLag lag = Dec_lag3(params->subframes[subframe].pitch, subframe, previous);
    oldLag_ = lag.lag;
    return lag;
}

void tG729DecoderState::DecodeNoise(const tSidParams* sid) {
    if (sid) {
        sidGain_ = tab_Sidgain[sid->energy];
        lspSid_ = Lsf_lsp2(DecodeSidLsf(sid->lsf, freqPrev_));
    } else if (pastType_ == kSpeech) {
        // The SID frame that should open the pause is missing, so the level comes from the last
        // speech frame received.
        sidGain_ = tab_Sidgain[Qua_Sidgain(sidSav_, shSidSav_).index];
    }
    // The first frame of a pause takes the level at once, later ones approach it by an eighth.
    curGain_ = pastType_ == kSpeech ? sidGain_ : SmoothNoiseGain(curGain_, sidGain_);
    Calc_exc_rand(curGain_, Exc(0), seed_, nullptr);
    a_ = Int_qlpc(lspOld_, lspSid_);
    lspOld_ = lspSid_;
    for (int i = 0; i < 2; ++i) {
        Synthesise(i);
        lags_[i] = oldLag_;
    }
    sharp_ = kMinSharpening;
}

void tG729DecoderState::Synthesise(int subframe) {
    int16_t* out = &synth_[kOrder + subframe * kSubframe];
    // An excitation too loud for the filter is made quieter, with its past, and tried again.
    if (Syn_filt(a_[subframe], Exc(subframe), out, kSubframe, memSyn_)) {
        for (int16_t& sample : oldExc_) sample >>= 2;
        // The first try left memSyn_ as it was, so the second starts from the same state.
        Syn_filt(a_[subframe], Exc(subframe), out, kSubframe, memSyn_);
    }
    std::copy_n(out + kSubframe - kOrder, kOrder, memSyn_.begin());
}

void tG729DecoderState::KeepEnergy() {
    int32_t energy = 0;
    for (int i = 0; i < kFrame; ++i) energy = L_mac(energy, Exc(0)[i], Exc(0)[i]);
    // The energy is kept as sidSav_ x 2^shSidSav_: 2^20 has a shift of 10 and is stored as 16384
    // and 6.
    const int shift = norm_l(energy);
    sidSav_ = L_round(energy << shift);
    shSidSav_ = 16 - shift;
}

}  // namespace g729
