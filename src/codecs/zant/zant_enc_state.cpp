/*
 * Takes one frame of sound through the encoder. zant_encode shifts the new samples in, picks the
 * frame type, finds filters and open-loop lags, and then codes the excitation, a description of
 * the noise, or nothing. The buffers must be shifted before any analysis reads them, and what each
 * frame leaves in the state is where the next one starts.
 */
#include "codecs/zant/zant_enc_state.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "codecs/zant/zant_kernels.h"

namespace {

template <size_t N>
void Shift(float (&buffer)[N], size_t keep, size_t by) {
    // The ranges may overlap: the copy runs forwards and its target lies before its source.
    std::copy_n(buffer + by, keep, buffer);
}

float ResidualLevel(const tZantEncState& state, const tZantLpcSets& lpc) {
    float energy = 0;
    for (int s = 0; s < kZantSubframes; ++s) {
        tZantVector residual;
        zant_fir_filter(state.Coded() + s * kZantSubframe, residual.data(), lpc[s], kZantSubframe);
        energy += zant_energy(residual.data(), kZantSubframe);
    }
    // The root mean square over the frame, after the filters have taken the spectrum out.
    return std::sqrt(energy / kZantFrame);
}

// Describes the noise by the average of the silent frames since the last SID.
void CodeSid(tZantDtxState& dtx, tZantFrameParams& frame) {
    tZantLsf lsf{};
    float energy = 0;
    for (int n = 0; n < dtx.count; ++n) {
        // The newest frame is at `index` and older ones follow, wrapping around: index 6 and count
        // 3 give slots 6, 7 and 0.
        const size_t slot = static_cast<size_t>(dtx.index + n) % dtx.lsf.size();
        for (int i = 0; i < kZantOrder; ++i)
            lsf[i] += dtx.lsf[slot][i] / static_cast<float>(dtx.count);
        energy += dtx.energy[slot] / static_cast<float>(dtx.count);
    }
    // Collecting starts again, so the next SID averages none of these frames.
    dtx.count = dtx.index = 0;
    frame.layers = frame.baseLayers = 1;
    frame.sidEnergy = zant_log_index(energy);
    frame.lsf = zant_lsf_quantise(lsf, zant_lsf_weights(zant_lsf_to_lpc(lsf), lsf));
}

// The layers above no longer ring on in the listener's ear once they are switched off.
void DropLayers(tZantEncState& state, int layers) {
    const int previous = std::exchange(state.previousLayers, layers);
    if (layers >= previous) return;
    for (int layer = layers - 1; layer < previous; ++layer)
        std::ranges::fill(state.layers[layer].synthesis, 0.f);
    if (previous < kZantModes) state.layers[previous].tilt = 0;
}

void CodeExcitation(tZantEncState& state, tZantFrameParams& frame, const tZantFilters& filters,
                    const tZantOpenLoopLags& lags) {
    zant_classify_pitch(state, lags, filters.isTone, frame);
    // The past goes too, so a later pitched frame can repeat only what was coded from here on.
    if (std::ranges::none_of(frame.pitch, [](uint32_t flag) { return flag; }))
        std::ranges::fill(state.excitation, 0.f);
    zant_set_layer_descs(frame);
    // The lag starts afresh in each frame, so none is coded against that of an earlier frame.
    // Within the frame each subframe hands its lag to the next, hence the fixed order.
    int previousLag = kZantMinLag;
    for (int s = 0; s < kZantSubframes; ++s)
        zant_code_subframe(state, frame, s, filters, lags, previousLag);
    DropLayers(state, frame.layers);
}

}  // namespace

void tZantPreProcessor::Process(std::span<const int16_t, kZantFrame> in, float* out) {
    for (int i = 0; i < kZantFrame; ++i) {
        // Noise far below the last bit keeps the filters away from denormal numbers.
        const float noise = static_cast<float>(zant_lcg(dither)) / 32767.f - 0.5f;
        const float x = static_cast<float>(in[i]) + noise * 1e-5f;
        // A second-order high-pass. The weights of the three inputs add up to almost nothing (2 *
        // 0.97803 - 1.95606), so a constant offset dies away.
        const float y = static_cast<float>(0.9780305028 * (static_cast<double>(x) + x2) -
                                           1.956061006 * x1 + 1.955578208 * y1 - 0.956543684 * y2);
        x2 = std::exchange(x1, x);
        y2 = std::exchange(y1, y);
        out[i] = y;
    }
}

tZantFrameType tZantDtxState::Decide(bool dtx, bool speech) {
    const bool wasSpeech = std::exchange(previousSpeech, speech);
    // Any speech throws away what was collected; a SID thus describes one unbroken silence.
    if (!dtx || speech) {
        count = index = 0;
        hangover = silence = false;
        return dtx ? tZantFrameType::SpeechDtx : tZantFrameType::Speech;
    }
    silence = true;
    if (wasSpeech) hangover = true;
    // With one Store per silent frame, the first seven after speech are still coded as speech and
    // the eighth is the SID. CodeSid then sets the count to 0, so seven frames of type None follow
    // before the next SID.
    if (count == 7) {
        hangover = false;
        return tZantFrameType::Sid;
    }
    return hangover ? tZantFrameType::SpeechDtx : tZantFrameType::None;
}

void tZantDtxState::Store(const tZantLsf& frameLsf, float frameEnergy) {
    const int slots = static_cast<int>(lsf.size());
    // Steps backwards; adding slots - 1 keeps the sum from going negative, so with 8 slots 0 is
    // followed by 7.
    index = (index + slots - 1) % slots;
    count = std::min(count + 1, slots);
    lsf[index] = frameLsf;
    energy[index] = frameEnergy;
}

void zant_push_speech(tZantEncState& state, std::span<const int16_t, kZantFrame> in) {
    Shift(state.speech, kZantSpeechPast, kZantFrame);
    Shift(state.excitation, kZantExcitationPast, kZantFrame);
    // The decimated signal has half the rate, so it moves by half a frame.
    Shift(state.decimated, kZantDecimatedPast, kZantFrame / 2);
    // Coded() starts 80 samples before these, so the last 80 of them serve only as look-ahead
    // until the next call.
    state.preProcessor.Process(in, state.speech + kZantSpeechPast);
}

bool zant_encode(tZantEncState& state, std::span<const int16_t, kZantFrame> in,
                 const tZantModeRecord& mode, bool active, tZantBitWriter& out,
                 tZantFrameInfo& info) {
    info = {};
    // This comes before anything touches the state, which a bad mode must leave as it was.
    if (!mode.IsValid()) return false;
    tZantFrameParams frame(mode);
    const bool speech = active || !mode.dtx;
    zant_push_speech(state, in);
    frame.type = state.dtx.Decide(mode.dtx, speech);

    const tZantFilters filters = zant_code_spectrum(state, frame);
    const tZantOpenLoopLags lags = zant_open_loop_pitch(state, filters.weighted);
    // Hangover frames are stored as well, so the first SID has a full ring of 8 to average. The
    // current frame must be in before CodeSid runs.
    if (state.dtx.silence)
        state.dtx.Store(state.previousLsf, ResidualLevel(state, filters.quantised));

    if (frame.type == tZantFrameType::Sid) {
        CodeSid(state.dtx, frame);
    } else if (frame.type != tZantFrameType::None) {
        // Silent but still coded, a hangover frame: it starts without past excitation or
        // synthesis, and the worst-case errors go back to their initial 1.
        if (!speech) {
            std::ranges::fill(state.excitation, 0.f);
            state.taming.errors.fill(1);
            for (tZantLayerMemory& layer : state.layers) std::ranges::fill(layer.synthesis, 0.f);
        }
        CodeExcitation(state, frame, filters, lags);
    }
    info = zant_write_frame(frame, out);
    return true;
}
