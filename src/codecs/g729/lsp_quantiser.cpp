/*
 * Chooses the indexes for the LSFs of speech frames and of comfort noise. Both ways subtract the
 * prediction, look up the residue in a two-stage table and compare errors weighted by Get_wegt.
 * The searches only read the memory, so both predictors are judged on the same history; it changes
 * once, when the winner is rebuilt by Lsp_get_quant or ComposeNoiseLsf. What is returned is
 * therefore what the indexes decode to with the same memory.
 */
#include "codecs/g729/lsp_quantiser.h"

#include "codecs/g729/tables.h"

namespace g729 {

namespace {

tLsp Subtract(const tLsp& a, const int16_t* b) {
    tLsp difference;
    for (int i = 0; i < kOrder; ++i) difference[i] = sub(a[i], b[i]);
    return difference;
}

// Scans backwards: among equals the highest index is sent.
int Lsp_pre_select(const tLsp& residue) {
    int best = 0;
    int32_t least = INT32_MAX;
    for (int index = 127; index >= 0; --index) {
        // Ten squares can exceed 32 bits. The cast below is exact, since only a distance under
        // `least` gets that far.
        int64_t distance = 0;
        for (int i = 0; i < kOrder; ++i) {
            const int32_t d = sub(residue[i], lspcb1[index][i]);
            distance += 2 * int64_t{d * d};
        }
        if (distance >= least) continue;
        least = static_cast<int32_t>(distance);
        best = index;
    }
    return best;
}

// The second stage for coefficients `from` to `from` + 4.
int Lsp_select(const tLsp& rest, const tLsp& weights, int from) {
    int best = 0;
    int32_t least = INT32_MAX;
    for (int index = 31; index >= 0; --index) {
        int32_t distance = 0;
        for (int i = from; i < from + 5; ++i) {
            const int16_t d = sub(rest[i], lspcb2[index][i]);
            // Weighted, unlike the first stage, so closely spaced LSFs count for more here.
            distance = L_mac(distance, mult(weights[i], d), d);
        }
        if (distance >= least) continue;
        least = distance;
        best = index;
    }
    return best;
}

struct tCandidate {
    tLspIndexes indexes;
    int32_t distance;
};

// Best indexes for one predictor. The first stage is fixed before the second, and the halves are
// chosen apart: 128 + 32 + 32 trials instead of every combination.
tCandidate Search(const tLsp& lsf, const tLsp& weights, int predictor, const tLsfMemory& memory) {
    const tLsp wanted = Lsp_prev_extract(lsf, fg[predictor], fg_sum_inv[predictor], memory);
    const int first = Lsp_pre_select(wanted);
    const tLsp rest = Subtract(wanted, lspcb1[first]);
    const int lower = Lsp_select(rest, weights, 0), upper = Lsp_select(rest, weights, 5);

    tLsp found;
    for (int i = 0; i < kOrder; ++i)
        found[i] = add(lspcb1[first][i], lspcb2[i < 5 ? lower : upper][i]);
    // The two calls cover pairs 0-1 to 3-4 and then 4-5 to 8-9, the same sequence as one call over
    // all. `found` so equals the residue that Lsp_get_quant makes from these indexes.
    Lsp_expand(found, 10, 1, 5);
    Lsp_expand(found, 10, 5, kOrder);
    Lsp_expand(found, 5);

    int32_t distance = 0;
    for (int i = 0; i < kOrder; ++i) {
        // Scales the error of the residue to that of the LSF. Without this the distances of the
        // two predictors couldn't be compared.
        const int16_t d = mult(sub(found[i], wanted[i]), fg_sum[predictor][i]);
        distance = L_mac(distance, extract_h(L_shl(L_mult(weights[i], d), 4)), d);
    }
    return {{static_cast<int16_t>((predictor << 7) | first),
             static_cast<int16_t>((lower << 5) | upper)},
            distance};
}

// LSFs that a codec of noise can send: in order, and further apart than those of speech.
tLsp SpreadNoiseLsf(tLsp lsf) {
    lsf[0] = std::max<int16_t>(lsf[0], 40);
    for (int i = 1; i < kOrder; ++i) lsf[i] = std::max(lsf[i], add(lsf[i - 1], 642));
    lsf[9] = std::min<int16_t>(lsf[9], 25681);
    // Only the cap on the last LSF can cause this: with 26000 below 25681, the lower one drops to
    // 25360.
    if (lsf[9] < lsf[8]) lsf[8] = sub(lsf[9], 321);
    return lsf;
}

struct tNoiseCandidate {
    int predictor;
    int index;
    tLsp rest;
};

// The four best entries of the first stage, over both predictors.
std::array<tNoiseCandidate, 4> SelectNoise(const std::array<tLsp, 2>& wanted) {
    // Entries 0 to 31 belong to predictor 0 and 32 to 63 to predictor 1, so i / 32 and i % 32
    // recover both.
    std::array<int32_t, 64> distances;
    for (int i = 0; i < 64; ++i) {
        int32_t distance = 0;
        for (const int16_t d : Subtract(wanted[i / 32], lspcb1[PtrTab_1[i % 32]]))
            distance = L_mac(distance, d, d);
        // Mp scales each predictor's distances before they are ranked together. The result fits 16
        // bits, so INT32_MAX can mark an entry as taken in the loop below.
        distances[i] = mult(extract_h(distance), Mp[i / 32]);
    }
    std::array<tNoiseCandidate, 4> best;
    for (tNoiseCandidate& candidate : best) {
        const auto least = std::min_element(distances.begin(), distances.end());
        const int i = static_cast<int>(least - distances.begin());
        candidate = {i / 32, i % 32, Subtract(wanted[i / 32], lspcb1[PtrTab_1[i % 32]])};
        *least = INT32_MAX;
    }
    return best;
}

}  // namespace

tLsp Get_wegt(const tLsp& lsf) {
    tLsp excess;  // beyond a distance of 1 between the neighbours
    // The first and last LSF lack a neighbour; 1029 and 23677 take its place.
    excess[0] = sub(lsf[1], 1029 + 8192);
    for (int i = 1; i < 9; ++i) excess[i] = sub(sub(lsf[i + 1], lsf[i - 1]), 8192);
    excess[9] = sub(23677 - 8192, lsf[8]);

    tLsp weights;  // Q11
    for (int i = 0; i < kOrder; ++i) {
        weights[i] = 2048;
        if (excess[i] > 0) continue;
        // The weight is 1 + 10 excess^2 for neighbours nearer than 1. At a distance of 0.5 the
        // excess is -4096, the square 2048 and the weight 5120 + 2048 = 7168, or 3.5.
        const int16_t square = extract_h(L_shl(L_mult(excess[i], excess[i]), 2));
        weights[i] = add(extract_h(L_shl(L_mult(square, 20480), 2)), 2048);  // 10
    }
    for (int i = 4; i <= 5; ++i)
        weights[i] = extract_h(L_shl(L_mult(weights[i], 19661), 1));  // 1.2

    // One shift for all ten uses the full 16 bits and keeps their ratios, on which the choice
    // depends.
    const int shift = norm_s(*std::max_element(weights.begin(), weights.end()));
    for (int16_t& weight : weights) weight = shl(weight, shift);
    return weights;
}

tQuantisedLsp Qua_lsp(const tLsp& lsp, tLsfMemory& memory) {
    const tLsp lsf = Lsp_lsf2(lsp), weights = Get_wegt(lsf);
    const tCandidate a = Search(lsf, weights, 0, memory), b = Search(lsf, weights, 1, memory);
    // Predictor 0 wins a tie.
    const tLspIndexes indexes = b.distance < a.distance ? b.indexes : a.indexes;
    return {indexes, Lsf_lsp2(Lsp_get_quant(indexes, memory))};
}

tQuantisedNoiseLsp lsfq_noise(const tLsp& lsp, tLsfMemory& memory) {
    const tLsp lsf = SpreadNoiseLsf(Lsp_lsf2(lsp)), weights = Get_wegt(lsf);
    std::array<tLsp, 2> wanted;
    for (int i = 0; i < 2; ++i)
        wanted[i] = Lsp_prev_extract(lsf, noise_fg[i], noise_fg_sum_inv[i], memory);

    int64_t least = INT64_MAX;
    tSidLsfIndexes indexes{};
    tLsp residue{};
    for (const tNoiseCandidate& candidate : SelectNoise(wanted)) {
        const int16_t* sum = noise_fg_sum[candidate.predictor];
        for (int second = 0; second < 16; ++second) {
            tLsp step;
            int64_t distance = 0;
            for (int i = 0; i < kOrder; ++i) {
                // One index chooses both halves, through a separate row of PtrTab_2 for each.
                step[i] = lspcb2[PtrTab_2[i >= 5][second]][i];
                const int64_t d = sub(candidate.rest[i], step[i]);
                // The weight of the residue enters squared, as the error does, so candidates of
                // both predictors compare as LSFs.
                distance += mult(weights[i], mult(sum[i], sum[i])) * d * d;
            }
            if (distance >= least) continue;
            least = distance;
            indexes = {static_cast<int16_t>(candidate.predictor),
                       static_cast<int16_t>(candidate.index), static_cast<int16_t>(second)};
            // Kept before any spreading, which ComposeNoiseLsf does itself.
            for (int i = 0; i < kOrder; ++i)
                residue[i] = add(lspcb1[PtrTab_1[candidate.index]][i], step[i]);
        }
    }
    return {indexes, Lsf_lsp2(ComposeNoiseLsf(residue, indexes.predictor, memory))};
}

}  // namespace g729
