#pragma once

#include <cstdint>

// Trained on recorded speech by tools/train_zant.cpp, which writes zant_tables.cpp.
// Both ends of a call must hold the same figures.

constexpr int kZantLsfClasses = 16;

// Length of an LSF index of each class.
constexpr uint8_t kZantLsfBits[kZantLsfClasses] = {47, 54, 40, 35, 50, 52, 44, 48,
                                                   51, 47, 48, 49, 47, 48, 51, 40};

// The spectra of speech in 16 classes, each with its own axes.
struct tZantLsfTables {
    // Scaled by 2^-17: half the range that the quantiser of an axis covers.
    int16_t deviation[kZantLsfClasses][20];
    // Scaled by 2^-15: rows are the axes, orthonormal, the widest first.
    int16_t transform[kZantLsfClasses][20][20];
    // Scaled by 2^-15.
    int16_t mean[kZantLsfClasses][20];
    // Levels on each axis. They follow from the deviations, but stand here since a logarithm near a
    // limit differs between math libraries.
    uint8_t radix[kZantLsfClasses][20];
};
extern const tZantLsfTables kZantLsfTables;

// Quantisers with 17 to 33 levels, one behind the other from index 1 on: of each the negative half,
// with levels and the thresholds between them in turn.
extern const float kZantMasterQuantiser[409];

// What spreads a pulse over the subframe without changing its spectrum: for noisy sounds, and for
// those in between.
extern const float kZantDispersion[2][80];
