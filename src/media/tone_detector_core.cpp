/*
 * Cuts the sound into blocks of 100 samples, measures 20 frequencies in each and advances one
 * small state machine per key. A block can carry the tone of just one key, that of the strongest
 * row and the strongest column, but the other keys are advanced too, because they may be waiting
 * for their gap. Began is told with the first fitting block; unless Reset comes between, one Ended
 * or Broken follows it before the same key can begin again.
 */
#include "media/tone_detector_core.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// Rounded down from 12.5, so the minimum of 20 takes two blocks (24), for the tone as for the gap.
constexpr uint32_t kBlockMs = 12;
constexpr uint32_t kMinimumMs = 20;
constexpr float kMaxLevel = 32767;
constexpr float kMinimumLevel = 239;
constexpr float kMinimumFloor = 127;

// The first four are the rows and the next four the columns; EvaluateBlock and IsTone count on
// that order. The other twelve serve only to rule out sound that is no key.
constexpr std::array<float, 20> kFrequencies{697,  770,  852,  941,  1209, 1336, 1477,
                                             1633, 1406, 1555, 1711, 1279, 2418, 2672,
                                             2954, 3266, 1134, 1266, 617,  1030};

// For each filter what its level must be beside those of the row tone (6) and the column tone (7).
struct tKey {
    const char* mask;
    uint32_t event;
};

// By row, then by column.
constexpr std::array<tKey, 16> kKeyTable{{
    {"6c337333888b8888b9c3", 1},
    {"6c333733b88988883bc3", 2},
    {"6c333373bb83888833c3", 3},
    {"6c3333378bb3888833c3", 12},
    {"c6c37333888b8888b933", 4},
    {"c6c33733b88988883b33", 5},
    {"c6c33373bb8388883333", 6},
    {"c6c333378bb388883333", 13},
    {"3a6a7333888b8888b933", 7},
    {"3a6a3733b88988883d33", 8},
    {"3a6a3373bb8388883333", 9},
    {"3a6a33378bb388883333", 14},
    {"33a67333888d8888b93c", 10},
    {"33a63733b88988883d3c", 0},
    {"33a63373bb838888333a", 11},
    {"33a633378bb38888333a", 15},
}};

// A block of 100 samples resolves about 80 Hz, roughly the distance between the row tones, so
// neighbours of a tone may not be expected to be silent. With a row of 1000 and a column of 2000,
// '3' allows 850 and 'c' 343. The codes 6 and 7, the tones themselves, pass here.
bool Fits(char code, float level, float row, float column) {
    switch (code) {
        case '3':
            return level <= 0.425f * std::max(row, column);
        case '8':
            return level <= 0.707f * std::max(row, column);
        case '9':
            return level <= std::max(row, column);
        case 'a':
            return level <= 0.3f * row;
        case 'b':
            return level <= 0.88f * column;
        case 'c':
            return level <= 0.343f * row;
        case 'd':
            return level <= 0.92f * column;
        default:
            return true;
    }
}

}  // namespace

void tToneDetectorCore::Reset() {
    // Old samples in block_ need no clearing, as they are overwritten before the next evaluation.
    // Keys that had begun get no report.
    filled_ = 0;
    soundLevel_ = 0;
    keys_ = {};
}

void tToneDetectorCore::Process(std::span<const int16_t> samples) {
    if (samples.empty()) return;
    UpdateSoundLevel(samples);
    while (!samples.empty()) {
        const size_t count = std::min(samples.size(), kBlock - filled_);
        std::copy_n(samples.begin(), count, block_.begin() + filled_);
        samples = samples.subspan(count);
        filled_ += count;
        if (filled_ < kBlock) return;
        EvaluateBlock();
        filled_ = 0;
    }
}

void tToneDetectorCore::UpdateSoundLevel(std::span<const int16_t> samples) {
    float energy = 0;
    for (const int16_t sample : samples) energy += float(sample) * float(sample);
    // The factor 4 makes this comparable to the sum of the two tone levels: two tones of amplitude
    // 1000 have an effective value of 1000, hence 4000 here, and 2000 + 2000 from their filters.
    float level = 4 * std::sqrt(energy / float(samples.size()));
    if (soundLevel_ > 0) level = (level + soundLevel_) / 2;
    soundLevel_ = std::min(level, kMaxLevel);
}

// Twice the amplitude of a tone at a filter's frequency (Goertzel's algorithm).
tToneDetectorCore::tLevels tToneDetectorCore::MeasureBlock() const {
    static const tLevels factors = [] {
        tLevels result;
        for (size_t i = 0; i < kFilters; ++i)
            result[i] = float(2 * std::cos(2 * std::numbers::pi * double(kFrequencies[i]) / 8000));
        return result;
    }();
    tLevels last{}, beforeLast{};
    for (const int16_t sample : block_) {
        for (size_t i = 0; i < kFilters; ++i) {
            const float next = float(sample) + factors[i] * last[i] - beforeLast[i];
            beforeLast[i] = last[i];
            last[i] = next;
        }
    }
    tLevels levels;
    for (size_t i = 0; i < kFilters; ++i) {
        // Rounding can push this slightly below zero, which the square root would turn into NaN.
        const float power = last[i] * last[i] + beforeLast[i] * beforeLast[i] -
                            factors[i] * last[i] * beforeLast[i];
        levels[i] = std::min(4 * std::sqrt(std::max(power, 0.0f)) / kBlock, kMaxLevel);
    }
    return levels;
}

void tToneDetectorCore::EvaluateBlock() {
    const tLevels levels = MeasureBlock();
    const auto row = std::max_element(levels.begin(), levels.begin() + 4) - levels.begin();
    const auto column =
        std::max_element(levels.begin() + 4, levels.begin() + 8) - levels.begin() - 4;
    // The pattern is an index into kKeyTable: row 852 and column 1336 give 2 * 4 + 1 = 9, which is
    // event 8.
    for (size_t key = 0; key < kKeys; ++key) Evaluate(key, size_t(row * 4 + column), levels);
}

void tToneDetectorCore::Tell(size_t key, Report report) const {
    listener_(kKeyTable[key].event, report);
}

void tToneDetectorCore::Evaluate(size_t key, size_t pattern, const tLevels& levels) {
    tKeyState& state = keys_[key];
    const auto giveUp = [&] {
        state = {};
        Tell(key, Report::Broken);
    };

    // The first sound after a finished key frees it, and the same block may already begin its next
    // press.
    if (state.phase == Phase::Done && !IsGap(state, levels)) state = {};

    if (state.phase == Phase::Waiting || state.phase == Phase::Tone) {
        if (key == pattern && IsTone(key, levels)) {
            state.lengthMs += kBlockMs;
            if (state.phase == Phase::Waiting) Tell(key, Report::Began);
            state.phase = Phase::Tone;
            return;
        }
        if (state.phase == Phase::Waiting) return;
        // After a long enough tone the same block goes on to the gap test below, since it may be
        // silent already.
        if (state.lengthMs < kMinimumMs) return giveUp();
        state.phase = Phase::GapExpected;
        state.lengthMs = 0;
    }

    if (state.phase == Phase::Done) return;
    if (IsGap(state, levels)) {
        state.phase = Phase::Gap;
        state.lengthMs += kBlockMs;
        if (state.lengthMs < kMinimumMs) return;
        state.phase = Phase::Done;
        Tell(key, Report::Ended);
    } else if (state.phase == Phase::GapExpected && !state.missed) {
        // A tone seldom stops on a block's edge, so one mixed block is forgiven, but only before
        // the gap has started.
        state.missed = true;
    } else {
        giveUp();
    }
}

bool tToneDetectorCore::IsTone(size_t key, const tLevels& levels) {
    const float row = levels[key / 4], column = levels[4 + key % 4];
    const auto [weaker, stronger] = std::minmax(row, column);
    // The second test rejects sound of which the two tones are too small a part, such as speech
    // that happens to contain them.
    if (weaker < kMinimumLevel || 0.7f * soundLevel_ > row + column) return false;
    for (size_t i = 0; i < kFilters; ++i)
        if (!Fits(kKeyTable[key].mask[i], levels[i], row, column)) return false;
    if (weaker < 0.28f * stronger) return false;
    float& noiseFloor = keys_[key].noiseFloor;
    // Raised only by blocks that passed everything above. A stronger tone of 4000 sets it to 1000,
    // and IsGap then wants all 20 levels at or below that.
    noiseFloor = std::max({noiseFloor, 0.25f * stronger, kMinimumFloor});
    return true;
}

bool tToneDetectorCore::IsGap(const tKeyState& state, const tLevels& levels) const {
    return std::ranges::all_of(levels, [&](float level) { return level <= state.noiseFloor; });
}
