#pragma once

#include <cstdint>

// The figures that every G.729 device shares.
namespace g729 {

// Quantisers of the LSFs (Q13): first stage, second stage.
extern const int16_t lspcb1[128][10];
extern const int16_t lspcb2[32][10];

// Moving-average prediction of the LSFs for both settings of its switch (Q15), what the four
// weights leave of 1, and the reciprocal of that (Q12).
extern const int16_t fg[2][4][10];
extern const int16_t fg_sum[2][10];
extern const int16_t fg_sum_inv[2][10];

// LSFs of a flat spectrum (Q13).
extern const int16_t freq_prev_reset[10];

// Spectrum of comfort noise: its own prediction, and the entries of the quantisers that it uses.
extern const int16_t noise_fg[2][4][10];
extern const int16_t noise_fg_sum[2][10];
extern const int16_t noise_fg_sum_inv[2][10];
extern const uint8_t PtrTab_1[32];
extern const uint8_t PtrTab_2[2][16];
extern const int16_t Mp[2];

// Gains in two stages: pitch gain (Q14) and code gain correction (Q13). The maps go from the order
// of the search to that of the wire, the inverse maps back.
extern const int16_t gbk1[8][2];
extern const int16_t gbk2[16][2];
extern const uint8_t map1[8];
extern const uint8_t map2[16];
extern const uint8_t imap1[8];
extern const uint8_t imap2[16];

// Which part of the gain quantisers is worth a search.
extern const int16_t thr1[4];
extern const int16_t thr2[8];
extern const int16_t coef[2][2];
extern const int32_t L_coef[2][2];

// Prediction of the code gain from the last four (Q13).
extern const int16_t pred[4];

// Fractional delays in steps of 1/3 (Q15).
extern const int16_t inter_3l[31];

// Linear prediction: window (Q15), lag window, and where the LSPs are looked for (Q15).
extern const int16_t hamwindow[240];
extern const int16_t lag_h[12];
extern const int16_t lag_l[12];
extern const int16_t grid[51];

// Cosine (Q15) and its slopes both ways.
extern const int16_t table2[64];
extern const int16_t slope_cos[64];
extern const int16_t slope_acos[64];

// 2^x (Q14), log2(1 + x) (Q15), 1 / sqrt(x) (Q15).
extern const int16_t tabpow[33];
extern const int16_t tablog[33];
extern const int16_t tabsqr[49];

// Filters against hum at the ends of the codec, the encoder's with half its gain.
extern const int16_t b100[3];
extern const int16_t a100[3];
extern const int16_t b140[3];
extern const int16_t a140[3];

// Zones of the excitation in which errors may build up, by lag.
extern const uint8_t tab_zone[153];

// Level of comfort noise (Q3), and the average of none, one or two energies (Q15) with its
// headroom.
extern const int16_t tab_Sidgain[32];
extern const int16_t fact[3];
extern const uint8_t marg[3];

// Voice detection: low-band filter (Q15), means over the first frames, weights of the running
// means (old and new value of energies, zero crossings and LSFs), and the limits between speech and
// noise: five factors each, read by MakeDec.
extern const int16_t lbf_corr[13];
extern const int16_t factor_fx[33];
extern const uint8_t shift_fx[33];
extern const int16_t vad_update[6][6];
extern const int32_t makedec[14][5];

}  // namespace g729
