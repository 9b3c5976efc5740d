/*
 * Finds the frames of a voice in a recording of it. FindStart places the voice roughly by
 * comparing loudness curves; MatchVoice then searches around that place with the samples
 * themselves, frame by frame, and lets the place follow each match so that a drifting delay is
 * tracked.
 */
#include "support/voice_match.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {

constexpr size_t kFrame = 320;
constexpr size_t kStep = 160;          // of the levels that place the voice
// 1500 steps of 160 samples are 240000 samples, 15 s at 16 kHz.
constexpr size_t kLongestLead = 1500;  // steps
constexpr double kAlike = 0.7;         // correlation of a frame with its copy
constexpr int kWander = 1600;          // samples that a frame may lie off the frame before it
constexpr double kSilence = 200;       // root mean square

double Level(std::span<const int16_t> samples) {
    double sum = 0;
    for (const int16_t s : samples) sum += double(s) * s;
    return std::sqrt(sum / double(samples.size()));
}

std::vector<double> Levels(std::span<const int16_t> samples) {
    std::vector<double> levels;
    for (size_t at = 0; at + kStep <= samples.size(); at += kStep) {
        // Adding 1 keeps digital silence at 0 instead of minus infinity. In logarithms a gain is
        // roughly a constant offset, which Correlation removes with the mean.
        levels.push_back(std::log(1 + Level(samples.subspan(at, kStep))));
    }
    return levels;
}

double Correlation(const double* a, const double* b, size_t count) {
    double aa = 0, bb = 0, ab = 0, meanA = 0, meanB = 0;
    for (size_t i = 0; i < count; ++i) meanA += a[i], meanB += b[i];
    meanA /= double(count), meanB /= double(count);
    for (size_t i = 0; i < count; ++i) {
        const double x = a[i] - meanA, y = b[i] - meanB;
        aa += x * x, bb += y * y, ab += x * y;
    }
    return aa > 0 && bb > 0 ? ab / std::sqrt(aa * bb) : 0;
}

// Where the recording's loudness follows the voice's best, in samples.
size_t FindStart(std::span<const int16_t> voice, std::span<const int16_t> recording) {
    const auto a = Levels(voice);
    const auto b = Levels(recording);
    size_t best = 0;
    // Below any correlation, so the first lead is taken at least.
    double highest = -2;
    for (size_t lead = 0; lead < std::min(kLongestLead, b.size()); ++lead) {
        const size_t count = std::min(a.size(), b.size() - lead);
        // With less than half of the voice overlapping, a high correlation could be chance.
        if (count < a.size() / 2) break;
        const double c = Correlation(a.data(), b.data() + lead, count);
        if (c > highest) highest = c, best = lead;
    }
    return best * kStep;
}

// Dividing by both energies makes gain irrelevant; a silent side gives 0.
double Likeness(std::span<const int16_t> a, const int16_t* b) {
    double aa = 0, bb = 0, ab = 0;
    for (size_t i = 0; i < a.size(); ++i) {
        aa += double(a[i]) * a[i], bb += double(b[i]) * b[i], ab += double(a[i]) * b[i];
    }
    return aa > 0 && bb > 0 ? ab / std::sqrt(aa * bb) : 0;
}

}  // namespace

VoiceMatch MatchVoice(std::span<const int16_t> voice, std::span<const int16_t> recording) {
    VoiceMatch match;
    auto offset = static_cast<long>(FindStart(voice, recording));
    for (size_t at = 0; at + kFrame <= voice.size(); at += kFrame) {
        const auto frame = voice.subspan(at, kFrame);
        if (Level(frame) < kSilence) continue;
        ++match.frames;
        // Starts at 0, so an inverted copy, whose likeness is negative, is never taken.
        double best = 0;
        long place = offset;
        for (long shift = offset - kWander; shift <= offset + kWander; ++shift) {
            const long from = static_cast<long>(at) + shift;
            if (from < 0 || from + long{kFrame} > static_cast<long>(recording.size())) continue;
            const double c = Likeness(frame, recording.data() + from);
            if (c > best) best = c, place = shift;
        }
        // An unmatched frame leaves offset alone: the next one is searched around the last place
        // that matched.
        if (best < kAlike) continue;
        ++match.found;
        offset = place;
    }
    return match;
}
