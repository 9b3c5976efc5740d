#pragma once

#include "codecs/g729/basic_op.h"

// Line spectral pairs: the form in which the prediction filter is sent. LSPs are cosines (Q15),
// LSFs the angles (Q13).
namespace g729 {

// Residues of the last four frames, the newest first, from which the next LSFs are predicted.
using tLsfMemory = std::array<tLsp, 4>;
tLsfMemory InitialLsfMemory();

tLsp Lsf_lsp2(const tLsp& lsf);
tLsp Lsp_lsf2(const tLsp& lsp);
// LSFs in Q15, where 0.5 is half the sample rate.
tLsp Lsp_lsf(const tLsp& lsp);

// Drives neighbours that are nearer than `gap` apart, for the pairs that end at `from` to `to` - 1.
void Lsp_expand(tLsp& lsf, int16_t gap, int from = 1, int to = kOrder);

// `fg`, `fg_sum` and `fg_sum_inv` are the rows of one setting of the predictor.
tLsp Lsp_prev_compose(const tLsp& residue, const int16_t (&fg)[4][10], const int16_t (&fg_sum)[10],
                      const tLsfMemory& memory);
tLsp Lsp_prev_extract(const tLsp& lsf, const int16_t (&fg)[4][10], const int16_t (&fg_sum_inv)[10],
                      const tLsfMemory& memory);
void Lsp_prev_update(const tLsp& residue, tLsfMemory& memory);

// Sorts the LSFs, and keeps them apart and within their range.
void Lsp_stability(tLsp& lsf);

// The two parameters of a speech frame that hold its LSFs.
struct tLspIndexes {
    int16_t first;   // predictor (1 bit), first stage (7)
    int16_t second;  // lower half (5), upper half (5)
};

// The LSFs behind the indexes.
tLsp Lsp_get_quant(tLspIndexes indexes, tLsfMemory& memory);

// What comfort noise sends instead.
struct tSidLsfIndexes {
    int16_t predictor;
    int16_t first;
    int16_t second;
};
// LSFs of a frame of comfort noise from its residue.
tLsp ComposeNoiseLsf(tLsp residue, int predictor, tLsfMemory& memory);

// The prediction filters of both subframes, the first one halfway between the old and the new LSPs.
using tLpcPair = std::array<tLpc, 2>;
tLpcPair Int_qlpc(const tLsp& lspOld, const tLsp& lspNew);

}  // namespace g729
