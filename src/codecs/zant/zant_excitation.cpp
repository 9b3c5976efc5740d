/*
 * Turns the speech of one subframe into codes. A weighted target is formed, the adaptive codebook
 * takes its share, and each layer then places pulses against what is left. The excitation is
 * rebuilt from the quantised values and filtered as a decoder would, which leaves the ringing,
 * tilt and sharpening that the next subframe starts from; subframes must therefore be coded in
 * order. Layers above the base ones never touch the core's excitation.
 */
#include <algorithm>
#include <bitset>
#include <cfloat>
#include <cmath>

#include "codecs/zant/zant_enc_state.h"
#include "codecs/zant/zant_kernels.h"
#include "codecs/zant/zant_pulses.h"

// One subframe: the adaptive codebook, then the pulses of each layer against what is left.

namespace {

constexpr float kWeightingTilt = 0.75f;

using tPositions = std::bitset<kZantSubframe>;

// The response to a pulse, correlated with itself at each pair of positions. All layers share it.
struct tCorrelations {
    // rows[i][j] sums the products of two responses, one starting at i and one at j, up to the end
    // of the subframe. Late positions have less energy, as their tails are cut off.
    alignas(16) float rows[kZantSubframe][kZantSubframe];

    explicit tCorrelations(const tZantVector& h) {
        tZantVector reversed;
        std::reverse_copy(h.begin(), h.end(), reversed.begin());
        constexpr int kLast = kZantSubframe - 1;
        for (int j = 0; j < kZantSubframe; ++j) rows[kLast][j] = reversed[kLast] * reversed[j];
        // Each entry is its neighbour one step down the diagonal plus one product, so the last row
        // must exist first. With three samples and h = 1, 0.5, 0.25 the diagonal grows from 1 to
        // 1.25 to 1.3125.
        for (int i = kLast - 1; i >= 0; --i) {
            for (int j = 0; j < kLast; ++j)
                rows[i][j] = rows[i + 1][j + 1] + reversed[i] * reversed[j];
            // The last column has no neighbour further down the diagonal, so its single product is
            // the whole sum.
            rows[i][kLast] = reversed[i] * reversed[kLast];
        }
    }

    void Subtract(tZantVector& d, int position, float amplitude) const {
        for (int j = 0; j < kZantSubframe; ++j) d[j] -= amplitude * rows[position][j];
    }
};

void Correlate(const tZantVector& x, const tZantVector& h, tZantVector& d) {
    // d[n] tells how well a pulse at n would match x. The response starts at n and is cut at the
    // end of the subframe, hence the shrinking length.
    for (int n = 0; n < kZantSubframe; ++n)
        d[n] = zant_dot(h.data(), x.data() + n, kZantSubframe - n);
}

// Pulses against their surroundings: what follows one by the pitch's sharpening is part of it.
void Sharpen(tZantVector& x, float factor) {
    float start = 0;
    zant_tilt(x.data(), factor, start);
}

// What a filter still rings with, seen through the weighting.
void Ringing(const tZantLpc& lpc, const tZantLpc& weighted, const tZantLayerMemory& memory,
             tZantVector& out) {
    // Behind the copied memory x stays zero, so the synthesis filter gets no input and gives only
    // its dying past. The leading values are the history that the FIR filter needs before its
    // first sample.
    float x[kZantOrder + kZantSubframe] = {}, past[kZantOrder];
    std::copy_n(memory.ringing, kZantOrder, x);
    std::copy_n(memory.ringing, kZantOrder, past);
    zant_synth_filter(x + kZantOrder, x + kZantOrder, lpc, past, kZantSubframe, false);
    zant_fir_filter(x + kZantOrder, out.data(), weighted, kZantSubframe);
    // This is a copy, because the layer's memory may change only once the subframe has been coded.
    float tilt = memory.tilt;
    zant_first_order(out.data(), kWeightingTilt, tilt);
}

tZantVector ImpulseResponse(const tZantLpc& lpc, const tZantLpc& weighted) {
    // The FIR filter answers a unit pulse with 1 and then its coefficients, so these are written
    // down directly. The other two filters then run over them from silence.
    tZantVector h{1};
    std::ranges::copy(weighted, h.begin() + 1);
    float silence[kZantOrder] = {};
    zant_synth_filter(h.data(), h.data(), lpc, silence, kZantSubframe, false);
    float start = 0;
    zant_first_order(h.data(), kWeightingTilt, start);
    return h;
}

// What the core has to match: speech minus the ringing of the core, weighted.
tZantVector CoreTarget(const tZantVector& residual, const tZantLpc& lpc, const tZantLpc& weighted,
                       const tZantLayerMemory& memory) {
    float x[kZantOrder + kZantSubframe], past[kZantOrder];
    std::copy_n(memory.ringing, kZantOrder, x);
    std::copy_n(memory.ringing, kZantOrder, past);
    // The residual would give the speech back if the filter's past were speech. Here its past is
    // speech minus synthesis, which takes the core's ringing out in the same pass.
    zant_synth_filter(residual.data(), x + kZantOrder, lpc, past, kZantSubframe, false);
    tZantVector target;
    zant_fir_filter(x + kZantOrder, target.data(), weighted, kZantSubframe);
    float tilt = memory.tilt;
    zant_first_order(target.data(), kWeightingTilt, tilt);
    return target;
}

class tPulseSearch {
public:
    tPulseSearch(const tZantVector& target, const tZantVector& h, float sharpening)
        : x_(target), h_(Sharpened(h, sharpening)), correlations_(h_) {
        Correlate(x_, h_, d_);
    }

    // Finds the pulses of the next layer, and what they sound like in `filtered`. Returns their
    // best gain.
    float Search(int count, tZantPulses& pulses, tZantVector& filtered) {
        // The search works on a copy, since its amplitudes are not quantised; d_ itself changes
        // only in Subtract, by the values finally coded.
        tZantVector d = d_;
        pulses.count = count;
        for (int i = 0; i < count; ++i) {
            const int position = Strongest(d);
            // The energy of a pulse at 0 stands for that of every position. This amplitude only
            // steers the choice of the next pulse: the layer keeps the sign, as its pulses share
            // one gain.
            const float amplitude = d[position] / correlations_.rows[0][0];
            // Positions stay taken for the layers above too, so no two pulses of a subframe fall
            // on the same sample.
            used_.set(position);
            pulses.positions[i] = static_cast<uint8_t>(position);
            pulses.amplitudes[i] = amplitude > 0 ? 1.f : -1.f;
            if (i + 1 < count) correlations_.Subtract(d, position, amplitude);
        }
        filtered.fill(0);
        for (int i = 0; i < count; ++i)
            for (int n = pulses.positions[i]; n < kZantSubframe; ++n)
                filtered[n] += pulses.amplitudes[i] * h_[n - pulses.positions[i]];
        // The gain with the least error is the correlation with the target over the energy: 6 over
        // 4 gives 1.5. FLT_MIN keeps an energy of 0 from being divided by.
        const float energy = zant_energy(filtered.data(), kZantSubframe);
        return std::fabs(zant_dot(x_.data(), filtered.data(), kZantSubframe) /
                         std::max(energy, FLT_MIN));
    }

    // Takes a layer that is quantised out of the target.
    void Subtract(const tZantPulses& pulses, const tZantVector& filtered) {
        // Target and correlations must change together, so that d_ still belongs to x_. Both
        // arguments must already carry the quantised gain, which QuantiseGain puts in.
        for (int n = 0; n < kZantSubframe; ++n) x_[n] -= filtered[n];
        for (int i = 0; i < pulses.count; ++i)
            correlations_.Subtract(d_, pulses.positions[i], pulses.amplitudes[i]);
    }

    void SubtractRinging(const tZantVector& ringing) {
        for (int n = 0; n < kZantSubframe; ++n) x_[n] -= ringing[n];
        // Ringing is no sum of pulses, so the rows cannot update d_ and it is computed anew.
        Correlate(x_, h_, d_);
    }

private:
    static tZantVector Sharpened(tZantVector h, float factor) {
        Sharpen(h, factor);
        return h;
    }

    int Strongest(const tZantVector& d) const {
        int best = 0;
        float strength = -1;
        for (int n = 0; n < kZantSubframe; ++n) {
            // Starting from -1, even a d of zeros yields a free position. Of equal values the
            // later one wins.
            if (used_[n] || std::fabs(d[n]) < strength) continue;
            best = n;
            strength = std::fabs(d[n]);
        }
        return best;
    }

    tZantVector x_;
    // The order of these members counts: correlations_ is built from h_, which must be initialised
    // before it.
    const tZantVector h_;
    const tCorrelations correlations_;
    tZantVector d_;
    tPositions used_;
};

void QuantiseGain(float gain, int layer, float below, tZantLayerCode& code, tZantPulses& pulses,
                  tZantVector& filtered) {
    if (layer == 0) {
        code.gainIndex = zant_log_index(gain);
        pulses.gain = zant_log_level(code.gainIndex);
    } else {
        const float steps = static_cast<float>((1 << code.desc.gainBits) - 1);
        // Gains above the first layer are coded as a ratio to the gain below, in even steps from
        // 0.4 to 1.4. With 2 bits there are 3 steps, and a ratio of 1 gives 0.6 * 3 + 0.5 = 2.3,
        // so index 2.
        const float position = (gain / below - 0.4f) * steps + 0.5f;
        // The clamp comes before the conversion, because a ratio below the range can make the
        // value negative, which an unsigned integer cannot hold.
        code.gainIndex = static_cast<uint32_t>(std::clamp(std::floor(position), 0.f, steps));
        pulses.gain = below * zant_relative_gain(code.gainIndex, code.desc.gainBits);
    }
    // Signs become amplitudes here, and the filtered pulses get the same factor.
    for (int i = 0; i < pulses.count; ++i) pulses.amplitudes[i] *= pulses.gain;
    for (float& value : filtered) value *= pulses.gain;
}

void SortPulses(tZantPulses& pulses) {
    // An insertion sort by position, each amplitude moving along with its pulse. The search finds
    // pulses by strength, not by place.
    for (int i = 1; i < pulses.count; ++i) {
        for (int j = i; j > 0 && pulses.positions[j - 1] > pulses.positions[j]; --j) {
            std::swap(pulses.positions[j - 1], pulses.positions[j]);
            std::swap(pulses.amplitudes[j - 1], pulses.amplitudes[j]);
        }
    }
}

// What the search of the pulses has found.
struct tCodedLayers {
    tZantLayerPulses pulses;
    std::array<tZantVector, kZantModes> filtered;  // what each layer sounds like, weighted
};

// Each layer codes what the layers below leave of `target`.
void SearchLayers(const tZantEncState& state, tZantFrameParams& frame, int subframe,
                  const tZantLpc& lpc, const tZantLpc& weighted, const tZantVector& h,
                  const tZantVector& target, tCodedLayers& found) {
    auto& codes = frame.pulses[subframe];
    auto& [pulses, filtered] = found;
    tPulseSearch search(target, h, state.sharpening);
    // The last layer that had pulses. Layers without any are skipped, and the next one takes its
    // target and gain from the layer before them.
    int below = 0;
    for (int layer = 0; layer < frame.layers; ++layer) {
        const int count = codes[layer].desc.pulses;
        if (count == 0) continue;
        if (layer > 0) {
            search.Subtract(pulses[below], filtered[below]);
            // The ringing of the base layers is already out of the target; a layer above has a
            // memory of its own, and its ringing must go before its search.
            if (layer >= frame.baseLayers) {
                tZantVector ringing;
                Ringing(lpc, weighted, state.layers[layer], ringing);
                search.SubtractRinging(ringing);
            }
        }
        const float gain = search.Search(count, pulses[layer], filtered[layer]);
        QuantiseGain(gain, layer, pulses[below].gain, codes[layer], pulses[layer], filtered[layer]);
        SortPulses(pulses[layer]);
        below = layer;
    }
    zant_encode_pulses({pulses.data(), static_cast<size_t>(frame.layers)}, codes);
}

// `excitation` is that of the core.
void UpdateCore(const float* speech, const float* excitation, const tZantLpc& lpc,
                tZantLayerMemory& memory) {
    tZantVector synthesis;
    zant_synth_filter(excitation, synthesis.data(), lpc, memory.synthesis, kZantSubframe, true);
    for (int i = 0; i < kZantOrder; ++i) {
        const int n = kZantSubframe - kZantOrder + i;
        // What the core still misses in the last samples becomes the past of the next CoreTarget.
        memory.ringing[i] = speech[n] - synthesis[n];
    }
}

void UpdateLayer(const tZantPulses& pulses, float sharpening, const tZantLpc& lpc,
                 tZantLayerMemory& memory) {
    tZantVector x{};
    zant_sum_pulses({&pulses, 1}, x);
    // This must be the same factor as in the search, or the memory would not match what was coded.
    Sharpen(x, sharpening);
    zant_synth_filter(x.data(), x.data(), lpc, memory.synthesis, kZantSubframe, true);
    // No speech is subtracted here: the layer's own output is what rings on.
    std::copy_n(memory.synthesis, kZantOrder, memory.ringing);
}

}  // namespace

void zant_code_subframe(tZantEncState& state, tZantFrameParams& frame, int subframe,
                        const tZantFilters& filters, const tZantOpenLoopLags& lags,
                        int& previousLag) {
    const tZantLpc& lpc = filters.quantised[subframe];
    const tZantLpc& weighted = filters.weighted[subframe];
    const float* speech = state.Coded() + subframe * kZantSubframe;
    float* excitation = state.Excitation() + subframe * kZantSubframe;

    tZantVector residual;
    zant_fir_filter(speech, residual.data(), lpc, kZantSubframe);
    const tZantVector h = ImpulseResponse(lpc, weighted);
    tZantVector target = CoreTarget(residual, lpc, weighted, state.layers[0]);

    if (frame.pitch[subframe]) {
        // Lags shorter than the subframe find a signal here.
        std::ranges::copy(residual, excitation);
        // Two subframes share an open-loop lag: 0 and 1 take the first, 2 and 3 the second.
        zant_search_adaptive(frame, subframe, lags[subframe / 2], h, excitation, target,
                             state.taming, previousLag);
        // A gain index of 0 counts as no pitch, which also switches the sharpening off for the
        // next subframe.
        if (frame.pitchCode[subframe].gainIndex == 0) frame.pitch[subframe] = 0;
    } else {
        std::fill_n(excitation, kZantSubframe, 0.f);
    }
    // This runs without pitch too, so that the errors keep step with the subframes, and after the
    // search, which still needs the old ones.
    state.taming.Update(previousLag, frame.pitchCode[subframe].gainIndex);

    tCodedLayers found;
    SearchLayers(state, frame, subframe, lpc, weighted, h, target, found);

    tZantVector core{};
    zant_sum_pulses({found.pulses.data(), static_cast<size_t>(frame.baseLayers)}, core);
    Sharpen(core, state.sharpening);
    // The pulses join the adaptive share already there, and the sum is the past that later lags
    // draw on.
    for (int n = 0; n < kZantSubframe; ++n) excitation[n] += core[n];

    UpdateCore(speech, excitation, lpc, state.layers[0]);
    state.layers[0].tilt = target.back() - found.filtered[0].back();
    for (int layer = frame.baseLayers; layer < frame.layers; ++layer) {
        if (found.pulses[layer].count == 0) continue;
        UpdateLayer(found.pulses[layer], state.sharpening, lpc, state.layers[layer]);
        // The last weighted sample is the memory with which the first-order filter starts in the
        // next subframe.
        state.layers[layer].tilt = found.filtered[layer].back();
    }
    // This comes last, as everything above must use the value left by the subframe before.
    state.sharpening = frame.pitch[subframe] ? 0.5f : 0.f;
}
