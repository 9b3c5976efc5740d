/*
 * Turns the frames of one stream into PCM, keeping what must outlast a frame in the caller's
 * state. zant_decode picks one of two paths: Speech builds an excitation per subframe from its
 * repeated past and new pulses, filters it and brings out the formants; ComfortNoise filters
 * random noise that glides towards the last level and spectrum sent. What a lost or cut frame
 * lacks is made up from recent values in the conceal state. Each path leaves starting values for
 * the other, so frames must come in stream order.
 */
#include "codecs/zant/zant_dec_state.h"

#include <algorithm>
#include <cmath>

#include "codecs/zant/zant_kernels.h"
#include "codecs/zant/zant_pulses.h"
#include "codecs/zant/zant_tables.h"

namespace {

// Both tables are indexed by conceal.losses, which Speech caps at kMaxLosses, hence seven entries.
constexpr float kPitchAttenuation[7] = {1.0f, 0.98f, 0.98f, 0.8f, 0.3f, 0.2f, 0.2f};
constexpr float kFixedAttenuation[7] = {1.0f, 0.5f, 0.25f, 0.25f, 0.25f, 0.15f, 0.01f};
constexpr int kMaxLosses = 6;

constexpr int kNoiseFrames = 15;  // lost frames that continue the noise, not speech
constexpr int kNoiseFreeze = 8;   // from here on lost frames no longer change it

// Far above what speech reaches. A crafted stream can make the excitation grow without end.
constexpr float kMaxSignal = 1e7f;

// What is known of one subframe's fields.
struct tMissing {
    bool lag = false, gain = false, pulses = false;
};

// Completeness minus one is the number of field classes that arrived. With 3, a pitched subframe
// knows its lag but neither gain nor pulses. With 5, an onset subframe has its pulses too, while
// other subframes need two classes more.
tMissing FindMissing(const tZantFrameParams& frame, int subframe, int completeness) {
    if (completeness == kZantComplete) return {};
    const int classes = completeness - 1;
    const bool pitch = frame.pitch[subframe] != 0;
    return {classes <= 0 || (pitch && classes <= 1), classes <= 0 || (pitch && classes <= 2),
            classes <= (frame.onset[subframe] ? 3 : 5)};
}

struct tLag {
    int lag;
    int fraction;
};

tLag DecodeLag(uint32_t rawCode, int previous, bool relative) {
    const int code = static_cast<int>(rawCode);
    tLag result;
    if (relative) {
        // The window of lags starts 10 below the previous one and is pushed back inside the limits
        // at either end. After a lag of 100 it starts at 90, and code 5 gives lag 91, fraction 0.
        int start = std::max(previous - 10, kZantMinLag);
        if (start + 20 > kZantMaxLag) start = kZantMaxLag - 20;
        const int thirds = (code - 1) / 3;
        result = {start + thirds, code - 3 * thirds - 2};
    } else if (code > 388) {
        result = {code - 220, 0};
    } else {
        // Codes step by thirds of a sample: 100 gives lag 73 and fraction -1, 101 gives 73 and 0.
        // Above 388 the steps are whole samples, so 389 gives 169.
        const int lag = (code + 119) / 3;
        result = {lag, code + 118 - 3 * lag};
    }
    result.lag = std::clamp(result.lag, kZantMinLag, kZantMaxLag);
    return result;
}

float LimitFixedLevel(tZantConcealState& conceal, tZantLayerPulses& layers) {
    float energy = 0;
    for (const tZantPulses& layer : layers)
        energy += layer.gain * layer.gain * static_cast<float>(layer.count);
    float level = std::sqrt(energy / kZantSubframe);
    // Right after a loss the memories are wrong, and a sudden rise is more likely an error.
    const float limit = 1.25f * conceal.lastLevel;
    // With a last level of 200, a level of 500 is cut to 250 by halving gains and amplitudes
    // alike. Levels up to 100 pass, so speech can start again from near silence. The cut level
    // becomes the next reference, which lets the limit grow by a quarter per subframe.
    if (conceal.previousIncomplete && level > limit && level > 100) {
        const float scale = limit / level;
        for (tZantPulses& layer : layers) {
            layer.gain *= scale;
            for (float& amplitude : layer.amplitudes) amplitude *= scale;
        }
        level = limit;
    }
    conceal.lastLevel = level;
    conceal.levels.Add(level);
    return level;
}

// Picks the row of kZantDispersion: 0 for unvoiced up to 2 for clearly voiced. A level more than
// twice the last one marks an onset, which raises the class by one in this subframe and the next.
// Otherwise the class moves one step at a time, so a gain of 0.9 after class 0 gives 1, unless
// more than two recent gains were low, which forces 0.
void ClassifyVoicing(tZantVoicingState& state, float gain, float level) {
    state.gains.Add(gain);
    int target = gain >= 0.6f ? 2 : 0;
    if (level > 2 * state.level)
        state.onset = 2;
    else if (state.onset > 0)
        --state.onset;

    if (state.onset > 0) {
        target = std::min(target + 1, 2);
    } else if (std::count_if(state.gains.values.begin(), state.gains.values.end(),
                             [](float g) { return g < 0.6f; }) > 2) {
        target = 0;
    } else {
        target = std::clamp(target, state.voicing - 1, state.voicing + 1);
    }
    state.voicing = target;
    state.level = level;
}

void DispersePulses(int voicing, std::span<const tZantPulses> layers, tZantVector& out) {
    for (const tZantPulses& layer : layers) {
        for (int i = 0; i < layer.count; ++i) {
            const int position = layer.positions[i];
            // The pulse shape wraps round to the start of the subframe, so nothing has to be
            // carried into the next one.
            for (int n = 0; n < kZantSubframe; ++n)
                out[(position + n) % kZantSubframe] +=
                    layer.amplitudes[i] * kZantDispersion[voicing][n];
        }
    }
}

// Noise of a given root mean square.
void Noise(uint32_t& seed, float level, float* out) {
    zant_noise80(seed, out);
    const float scale = level / std::sqrt(zant_energy(out, kZantSubframe) / kZantSubframe);
    for (int i = 0; i < kZantSubframe; ++i) out[i] *= scale;
}

tZantLpcSets DecodeLsf(tZantDecState& state, const tZantFrameParams& frame, bool missing) {
    tZantLsf lsf;
    if (missing) {
        // Each lost frame moves a tenth of the way to the initial spectrum, so a long loss loses
        // its formants gradually.
        for (int i = 0; i < kZantOrder; ++i)
            lsf[i] = 0.9f * state.previousLsf[i] + 0.1f * kZantInitialLsf[i];
    } else {
        lsf = zant_lsf_dequantise(frame.lsf.index);
    }
    if (!zant_lsf_stabilise(lsf)) lsf = state.previousLsf;
    // The interpolation runs from the last frame's spectrum to this one, so previousLsf may only
    // be replaced afterwards.
    const tZantLpcSets lpc = zant_lsf_interp_lpc(state.previousLsf, lsf, frame.pattern);
    state.previousLsf = lsf;
    return lpc;
}

// The speech of one frame, subframe by subframe.
class tSpeechSynthesis {
public:
    // An incomplete frame is decoded with its first layer alone, whatever number of layers its
    // mode has.
    tSpeechSynthesis(tZantDecState& state, tZantFrameParams& frame, int completeness)
        : state_(state),
          frame_(frame),
          completeness_(completeness),
          layers_(completeness == kZantComplete ? frame.layers : 1),
          baseLayers_(completeness == kZantComplete ? frame.baseLayers : 1) {}

    // Returns the energy of the subframe's excitation.
    float Subframe(int s, const tZantLpc& lpc, float* out) {
        const tMissing missing = FindMissing(frame_, s, completeness_);
        tLag lag;
        // Pitch has to come first: in a lost frame it decides frame_.pitch[s], which the steps
        // below read.
        const float gain = Pitch(s, missing, lag);

        tZantLayerPulses pulses;
        tZantVector fixed{};
        float level;
        if (missing.pulses) {
            // After one loss, a last level of 400 and a median of 300 give 150. Only the history
            // takes the new level; lastLevel stays at that of the last decoded pulses, against
            // which LimitFixedLevel measures the first good frame.
            level = std::min(state_.conceal.lastLevel, state_.conceal.levels.Median()) *
                    kFixedAttenuation[state_.conceal.losses];
            state_.conceal.levels.Add(level);
            Noise(state_.conceal.seed, level, fixed.data());
        } else {
            zant_decode_pulses({frame_.pulses[s].data(), static_cast<size_t>(layers_)}, pulses);
            level = LimitFixedLevel(state_.conceal, pulses);
        }

        // The new subframe lies directly behind the past excitation, which the adaptive vector
        // reads back into. Without pitch it stays zero and the pulses stand alone.
        float* excitation = state_.excitation + kZantExcitationPast;
        std::fill_n(excitation, kZantSubframe + 1, 0.f);
        if (frame_.pitch[s]) Adaptive(excitation, lag, gain);
        ClassifyVoicing(state_.voicing, frame_.pitch[s] ? gain : 0, level);

        if (!missing.pulses) {
            const std::span<const tZantPulses> all(pulses.data(), static_cast<size_t>(layers_));
            // Few pulses sound harsh unless the voice is strong, so they are spread out; three
            // layers or more are dense enough as they are.
            if (layers_ < 3 && state_.voicing.voicing < 2)
                DispersePulses(state_.voicing.voicing, all, fixed);
            else
                zant_sum_pulses(all, fixed);
        }
        // This is the tilt set by the previous subframe. It is kept in a local because the heard
        // pulses and the core must be sharpened alike.
        const float tilt = state_.tilt;
        Sharpen(fixed, tilt);
        for (int i = 0; i < kZantSubframe; ++i) fixed[i] += excitation[i];
        zant_synth_filter(fixed.data(), out, lpc, state_.synthesis, kZantSubframe, true);

        // Later subframes repeat what the encoder knows of the core, not what was heard.
        if (missing.pulses) {
            // There are no pulses to build a core from, so the past takes the noise that was
            // heard.
            std::copy_n(fixed.data(), kZantSubframe, excitation);
        } else {
            tZantVector core{};
            zant_sum_pulses({pulses.data(), static_cast<size_t>(baseLayers_)}, core);
            Sharpen(core, tilt);
            for (int i = 0; i < kZantSubframe; ++i) excitation[i] += core[i];
        }
        state_.tilt = frame_.pitch[s] ? 0.5f : 0.f;
        // Moves the past on by one subframe. The ranges may overlap, which a forward copy to a
        // lower address allows.
        std::copy(excitation + kZantSubframe - kZantExcitationPast, excitation + kZantSubframe,
                  state_.excitation);
        return zant_energy(fixed.data(), kZantSubframe);
    }

private:
    // Starts from zero memory on each call, so the heard pulses and the core don't disturb each
    // other.
    static void Sharpen(tZantVector& pulses, float tilt) {
        float start = 0;
        zant_tilt(pulses.data(), tilt, start);
    }

    float Pitch(int s, const tMissing& missing, tLag& lag) {
        tZantConcealState& conceal = state_.conceal;
        const tZantPitchCode& code = frame_.pitchCode[s];
        if (frame_.pitch[s] && !missing.lag) {
            lag = DecodeLag(code.lagCode, previousLag_, frame_.HasRelativeLag(s));
            previousLag_ = lag.lag;
            smoothing_ = code.smoothing != 0;
        } else {
            // Without a decoded lag the last one is repeated in whole samples. previousLag_ is
            // left alone, so a later relative lag still counts from the last lag decoded in this
            // frame.
            lag = {std::clamp(conceal.lag, kZantMinLag, kZantMaxLag), 0};
            smoothing_ = conceal.smoothing;
        }

        float gain = 0;
        if (missing.gain) {
            // A median of 0.9 gives 0.88 after two losses but 0.27 after four. The result goes
            // into the history as well, so the median itself sinks during a long loss.
            gain = std::min(conceal.gains.Median(), 1.f) * kPitchAttenuation[conceal.losses];
            state_.gainLimitCounter = 0;
        } else if (frame_.pitch[s]) {
            uint32_t index = code.gainIndex;
            gain = kZantPitchGains[index];
            zant_limit_pitch_gain(index, gain, state_.gainLimitCounter);
        } else {
            state_.gainLimitCounter = 0;
        }
        // No pitch flag came with a lost frame, so the concealed gain decides: above 0.5 the past
        // is repeated, otherwise only noise is left.
        if (completeness_ == kZantLost) frame_.pitch[s] = gain > 0.5f;

        conceal.lag = lag.lag;
        conceal.smoothing = smoothing_;
        conceal.gains.Add(gain);
        return gain;
    }

    void Adaptive(float* excitation, const tLag& lag, float gain) const {
        zant_adaptive_vector(excitation, lag.lag, lag.fraction);
        if (smoothing_) {
            tZantVector smooth;
            zant_smooth_vector(excitation, smooth.data());
            std::copy(smooth.begin(), smooth.end(), excitation);
        }
        // The gain comes after the smoothing and touches only the new subframe, not the past it
        // was read from.
        for (int i = 0; i < kZantSubframe; ++i) excitation[i] *= gain;
    }

    tZantDecState& state_;
    tZantFrameParams& frame_;
    const int completeness_;
    const int layers_, baseLayers_;
    int previousLag_ = kZantMinLag;
    bool smoothing_ = false;
};

// Brings the formants out a little, and keeps the level.
void PostFilter(tZantPostFilterState& state, const tZantLpcSets& lpc, float* frame) {
    constexpr int kResponse = 44;
    float speech[kZantOrder + kZantFrame];
    std::copy_n(state.past, kZantOrder, speech);
    std::copy_n(frame, kZantFrame, speech + kZantOrder);
    std::copy_n(speech + kZantFrame, kZantOrder, state.past);

    for (int s = 0; s < kZantSubframes; ++s) {
        const float* x = speech + kZantOrder + s * kZantSubframe;
        float* y = frame + s * kZantSubframe;
        tZantLpc numerator, denominator;
        float n = 1, d = 1;
        for (int k = 0; k < kZantOrder; ++k) {
            numerator[k] = lpc[s][k] * (n *= 0.93f);
            denominator[k] = lpc[s][k] * (d *= 0.95f);
        }

        // The first 44 samples of the filter pair's impulse response show how far it tilts the
        // spectrum. With r0 = 2 and r1 = 1 the correction is 0.4; a negative r1 gets none. A
        // separate zero memory keeps this trial out of state.memory.
        float response[kResponse] = {1}, silence[kZantOrder] = {};
        std::copy(numerator.begin(), numerator.end(), response + 1);
        zant_synth_filter(response, response, denominator, silence, kResponse, false);
        const float r0 = zant_energy(response, kResponse);
        const float r1 = zant_dot(response, response + 1, kResponse - 1);

        zant_fir_filter(x, y, numerator, kZantSubframe);
        zant_tilt(y, r1 > 0 ? 0.8f * r1 / r0 : 0, state.tilt);
        zant_synth_filter(y, y, denominator, state.memory, kZantSubframe, true);

        const float after = zant_energy(y, kZantSubframe);
        // A silent subframe has no usable ratio, so the gain restarts at 0 and climbs again over
        // the samples that follow.
        if (after <= 1e-7f) {
            state.gain = 0;
            continue;
        }
        const float before = zant_energy(x, kZantSubframe);
        const float step = before > 1e-7f ? 0.1f * std::sqrt(before / (after + 1e-5f)) : 0;
        for (int i = 0; i < kZantSubframe; ++i) {
            // The gain settles at the square root of before / after: for a ratio of 4, steps of
            // 0.2 lead to 2. Smoothing it per sample avoids jumps at subframe borders.
            state.gain = 0.9f * state.gain + step;
            y[i] *= state.gain;
        }
    }
}

void Speech(tZantDecState& state, tZantFrameParams& frame, int completeness, float* out) {
    tZantConcealState& conceal = state.conceal;
    state.cng.counter = 0;
    // A complete frame halves the count instead of clearing it, as in 5, 2, 1, 0, so losses in
    // quick succession fade faster.
    conceal.losses = completeness == kZantComplete ? conceal.losses / 2
                                                   : std::min(conceal.losses + 1, kMaxLosses);

    const tZantLpcSets lpc = DecodeLsf(state, frame, completeness == kZantLost);
    // A complete frame without any pitch doesn't need the old excitation; clearing it ends the
    // effect of earlier losses on later pitch.
    if (completeness == kZantComplete &&
        std::ranges::none_of(frame.pitch, [](uint32_t flag) { return flag; }))
        std::ranges::fill(state.excitation, 0.f);

    tSpeechSynthesis synthesis(state, frame, completeness);
    float energy = 0;
    for (int s = 0; s < kZantSubframes; ++s)
        energy += synthesis.Subframe(s, lpc[s], out + s * kZantSubframe);

    // Set only after the subframes, since LimitFixedLevel must see how the previous frame fared.
    conceal.previousIncomplete = completeness != kZantComplete;
    // The mean energy and spectrum of this frame are where a noise ramp starts if a pause follows.
    state.cng.targetEnergy = energy / kZantFrame;
    state.cng.targetLsf = state.previousLsf;
    PostFilter(state.postFilter, lpc, out);
}

void StartNoiseRamp(tZantCngState& cng, const tZantFrameParams& sid) {
    const float level = zant_log_level(sid.sidEnergy), energy = level * level;
    tZantLsf lsf = zant_lsf_dequantise(sid.lsf.index);
    if (!zant_lsf_stabilise(lsf)) lsf = cng.targetLsf;

    // The ramp lasts as long as the time since the last Sid, or 8 frames after speech. From energy
    // 100 to 900 in 8 frames the step is 100; it starts at the old target even if that wasn't
    // reached.
    cng.rampLeft = cng.counter ? cng.counter : 8;
    const float steps = static_cast<float>(cng.rampLeft);
    cng.energyStep = (energy - cng.targetEnergy) / steps;
    for (int i = 0; i < kZantOrder; ++i) cng.lsfStep[i] = (lsf[i] - cng.targetLsf[i]) / steps;
    cng.energy = cng.targetEnergy;
    cng.lsf = cng.targetLsf;
    cng.targetEnergy = energy;
    cng.targetLsf = lsf;
    cng.counter = 0;
}

// Ends at its target: silence may last longer than the ramp, and energy must not fall below 0.
void StepNoiseRamp(tZantCngState& cng) {
    if (cng.rampLeft == 0) return;
    if (--cng.rampLeft == 0) {
        // The last step assigns the target, so rounding errors of the additions don't remain.
        cng.energy = cng.targetEnergy;
        cng.lsf = cng.targetLsf;
        return;
    }
    cng.energy += cng.energyStep;
    for (int i = 0; i < kZantOrder; ++i) cng.lsf[i] += cng.lsfStep[i];
}

void ComfortNoise(tZantDecState& state, const tZantFrameParams& frame, float* out) {
    tZantCngState& cng = state.cng;
    // The counter is 0 only in the first noise frame after speech, so the old pitch can't return
    // when speech resumes.
    if (cng.counter == 0) std::ranges::fill(state.excitation, 0.f);
    if (frame.type == tZantFrameType::Sid)
        StartNoiseRamp(cng, frame);
    else
        StepNoiseRamp(cng);
    ++cng.counter;

    const tZantLpcSets lpc = zant_lsf_interp_lpc(state.previousLsf, cng.lsf, 0);
    for (int s = 0; s < kZantSubframes; ++s) {
        float* subframe = out + s * kZantSubframe;
        Noise(cng.seed, std::sqrt(std::max(cng.energy, 0.f)), subframe);
        // Uses the same filter memory as speech, so the change between the two makes no click.
        zant_synth_filter(subframe, subframe, lpc[s], state.synthesis, kZantSubframe, true);
    }
    state.previousLsf = cng.lsf;

    state.conceal.losses /= 2;
    state.conceal.levels.Add(cng.energy);
    // Prepares concealment for the next speech: zero gains pull the median down, so a loss soon
    // after the pause isn't filled with a strong pitch from before it.
    state.conceal.gains.Add(0);
    state.conceal.lag = 80;
    state.conceal.smoothing = false;
}

bool IsSound(const float* x, size_t n) {
    // The comparison is also false for NaN, so that counts as no sound.
    return std::all_of(x, x + n, [](float value) { return std::fabs(value) < kMaxSignal; });
}

}  // namespace

void tZantHistory::Add(float value) {
    std::copy(values.begin() + 1, values.end(), values.begin());
    values.back() = value;
}

// Sorts a copy, as the order of values is their age. A single outlier hardly moves the result.
float tZantHistory::Median() const {
    auto sorted = values;
    std::ranges::sort(sorted);
    return sorted[sorted.size() / 2];
}

// Decodes one frame; with kZantLost, mode and in are ignored and the frame is made up. False means
// the mode or the fields were unusable, and state and out are then untouched, so the caller may
// still conceal the frame.
bool zant_decode(tZantDecState& state, std::span<int16_t, kZantFrame> out,
                 const tZantModeRecord& mode, int completeness, tZantBitReader& in) {
    tZantFrameParams frame;
    if (completeness != kZantLost) {
        if (!mode.IsValid()) return false;
        frame = tZantFrameParams(mode);
        const int classes = completeness == kZantComplete ? kZantWholeFrame : completeness - 1;
        // The counter also includes noise frames that did arrive, so they use up the same
        // allowance. Once it is past kNoiseFrames, a lost frame is concealed as speech.
        if (!zant_read_frame(frame, classes, in)) return false;
    } else if (state.cng.counter > 0 && state.cng.counter <= kNoiseFrames) {
        frame.type = tZantFrameType::None;
        // With no steps left the noise stays at the level and spectrum it has reached, short of
        // the target if need be.
        if (state.cng.counter >= kNoiseFreeze) state.cng.rampLeft = 0;
    }

    float speech[kZantFrame];
    if (frame.type == tZantFrameType::Sid || frame.type == tZantFrameType::None)
        ComfortNoise(state, frame, speech);
    else
        Speech(state, frame, completeness, speech);

    // The excitation is checked as well, since it can run away before the output shows it.
    if (!IsSound(speech, kZantFrame) || !IsSound(state.excitation, std::size(state.excitation))) {
        // Start over, or the memories would keep every later frame from being heard.
        state = {};
        std::ranges::fill(speech, 0.f);
    }
    zant_float_to_pcm(speech, out);
    return true;
}
