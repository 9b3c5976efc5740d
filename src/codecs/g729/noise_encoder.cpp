/*
 * Decides in each frame of a pause whether the background noise must be described again, and makes
 * the excitation and filters that stand for it. Update_cng goes first in a frame: it stores the
 * newest autocorrelation, from which Cod_cng solves filter and energy over the last two frames.
 * DescribeNoise runs for SID frames alone and sets the reference, LSPs and gain on which the
 * untransmitted frames after it go on. Every second frame, the sum of two frames joins the longer
 * past in sumAcf_.
 */
#include "codecs/g729/noise_encoder.h"

#include <cstdlib>

#include "codecs/g729/lsp_quantiser.h"
#include "codecs/g729/tables.h"

namespace g729 {

namespace {

constexpr int kLeastSidDistance = 3;  // frames

// 14.8 % more energy, about 0.6 dB; the one below is 9.6 %, about 0.4 dB.
constexpr int16_t kFilterChanged = 4855;  // Q15, of the energy
constexpr int16_t kFilterNew = 3161;

}  // namespace

void tNoiseEncoder::Update_cng(const tAutocorrelation& autocorrelation, bool active) {
    acf_[1] = acf_[0];
    acf_[0].shift = static_cast<int16_t>(-(16 + autocorrelation.exponent));
    for (int i = 0; i <= kOrder; ++i) acf_[0].r[i] = autocorrelation.r[i].hi;

    frCur_ = (frCur_ + 1) % 2;
    // In a pause the push waits until the end of Cod_cng, so that DescribeNoise sums a past
    // without the newest frame.
    if (frCur_ == 0 && active) PushSum();
}

tLpcPair tNoiseEncoder::Cod_cng(tShared shared, bool pastVad, int16_t* exc, tFrameParams& params) {
    const tSum current = Calc_sum_acf(acf_);
    ener_[1] = ener_[0];
    shEner_ = {current.shift, shEner_[0]};
    ener_[0] = SolveFilter(current, shared.filter, ener_[0]);
    // On silence SolveFilter leaves the filter untouched, so 4096, 1 in Q12, takes its place and
    // changes nothing. This has to be a copy, as DescribeNoise solves into the same shared.filter.
    const tLpc currentFilter = current.r[0] ? shared.filter.a : tLpc{4096};

    nbEner_ = pastVad ? 1 : std::min(nbEner_ + 1, 2);
    const size_t count = static_cast<size_t>(nbEner_);
    const tSidLevel level =
        Qua_Sidgain(std::span(ener_).first(count), std::span(shEner_).first(count));

    params.type = kUntransmitted;
    if (pastVad) {
        params.type = kSid;
    } else {
        // The flag holds until a SID goes out: a change in the first frame after one is kept back
        // and sent in the third.
        flagChang_ |= Cmp_filt(reference_, current, ener_[0], kFilterChanged);
        flagChang_ |= std::abs(prevEnergy_ - level.energy) > 2;
        countFr0_ = std::min(countFr0_ + 1, kLeastSidDistance);
        if (countFr0_ == kLeastSidDistance && flagChang_) params.type = kSid;
    }
    if (params.type == kSid) {
        countFr0_ = 0;
        flagChang_ = false;
        DescribeNoise(shared, current, currentFilter, level, params.sid);
    }

    // Comes after DescribeNoise, which may have set a new sidGain_. A pause starts right at that
    // level, later frames move towards it from the last gain.
    curGain_ = pastVad ? sidGain_ : SmoothNoiseGain(curGain_, sidGain_);
    Calc_exc_rand(curGain_, exc, shared.seed, &shared.taming);
    const tLpcPair filters = Int_qlpc(shared.lspOldQ, lspSidQ_);
    shared.lspOldQ = lspSidQ_;
    if (frCur_ == 0) PushSum();
    return filters;
}

void tNoiseEncoder::DescribeNoise(tShared shared, const tSum& current, const tLpc& currentFilter,
                                  tSidLevel level, tSidParams& sid) {
    // The filter of the longer past sounds steadier, as long as it still fits.
    const tSum past = Calc_sum_acf(sumAcf_);
    SolveFilter(past, shared.filter, 0);
    tLpc sent = past.r[0] ? shared.filter.a : tLpc{4096};
    reference_ = Calc_RCoeff(sent);
    if (Cmp_filt(reference_, current, ener_[0], kFilterNew)) {
        sent = currentFilter;
        reference_ = Calc_RCoeff(sent);
    }
    const tQuantisedNoiseLsp quantised = lsfq_noise(Az_lsp(sent, shared.lspOldQ), shared.freqPrev);
    lspSidQ_ = quantised.lsp;
    sid = {quantised.indexes, level.index};
    prevEnergy_ = level.energy;
    sidGain_ = tab_Sidgain[level.index];
}

void tNoiseEncoder::PushSum() {
    std::copy_backward(sumAcf_.begin(), sumAcf_.end() - 1, sumAcf_.end());
    sumAcf_[0] = Calc_sum_acf(acf_);
}

tNoiseEncoder::tSum tNoiseEncoder::Calc_sum_acf(std::span<const tSum> terms) {
    int common = terms[0].shift;
    for (const tSum& term : terms) common = std::min<int>(common, term.shift);
    // Entries not yet filled have a shift of 40, so they do not lower the minimum. 14 bits leave
    // room for three terms: 3 x 2^15 x 2^14 is below 2^31.
    common += 14;
    std::array<int32_t, kOrder + 1> sums{};
    for (const tSum& term : terms)
        for (int i = 0; i <= kOrder; ++i)
            sums[i] = L_add(sums[i], L_shl(term.r[i], common - term.shift));

    const int shift = norm_l(sums[0]);
    tSum result;
    // Two terms of 16384 with shift 0 add up to 2^29, move up one bit and come out as 16384 with
    // shift -1, which is 32768.
    result.shift = static_cast<int16_t>(common + shift - 16);
    for (int i = 0; i <= kOrder; ++i) result.r[i] = extract_h(L_shl(sums[i], shift));
    return result;
}

// Returns the energy that the filter leaves: 0 for silence, `energy` where no stable one is found.
int16_t tNoiseEncoder::SolveFilter(const tSum& sum, tStableFilter& filter, int16_t energy) {
    if (sum.r[0] == 0) return 0;
    std::array<tDouble, kOrder + 1> r;
    for (int i = 0; i <= kOrder; ++i) r[i] = {sum.r[i], 0};
    Levinson(r.data(), filter, energy);
    return energy;
}

// Autocorrelation of a filter's coefficients.
tNoiseEncoder::tSum tNoiseEncoder::Calc_RCoeff(const tLpc& a) {
    tSum result;
    for (int lag = 0; lag <= kOrder; ++lag) {
        int32_t sum = 0;
        for (int i = lag; i <= kOrder; ++i) sum = L_mac(sum, a[i], a[i - lag]);
        // Lag 0 is the largest, so its shift suits the others as well. The filter {4096} gives
        // 2^25, hence shift 5 and r[0] = 16384.
        if (lag == 0) result.shift = static_cast<int16_t>(norm_l(sum));
        result.r[lag] = L_round(L_shl(sum, result.shift));
    }
    return result;
}

// Whether the noise would leave the reference filter with much more than `energy`, which is what
// its own filter leaves.
bool tNoiseEncoder::Cmp_filt(const tSum& reference, const tSum& current, int16_t energy,
                             int16_t threshold) {
    std::array<int, 2> headroom{};  // of the reference and the current noise
    int64_t distance;
    // Lag 0 plus twice the other lags is the energy behind the reference filter. When a partial
    // sum leaves 32 bits, all is added again with one factor halved, the current noise first, then
    // in turns.
    for (int next = 1;; next = 1 - next) {
        const auto product = [&](int i) {
            return int64_t{reference.r[i] >> headroom[0]} * (current.r[i] >> headroom[1]);
        };
        distance = product(0);
        bool fits = true;
        for (int i = 1; i <= kOrder; ++i) {
            distance += 2 * product(i);
            fits &= distance == Sat32(distance);
        }
        if (fits) break;
        ++headroom[next];
    }
    const int32_t limit = energy + mult_r(energy, threshold);
    // For the filter {4096} the shift is 5 + 9 = 14 and the distance is current.r[0] x 2^14, so
    // the limit is held against r[0] itself.
    return distance > L_shl(limit, reference.shift + 9 - headroom[0] - headroom[1]);
}

}  // namespace g729
