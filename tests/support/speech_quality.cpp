/*
 * Compares speech as it was said with what was heard, both at 16 kHz. FindDelays() first lines the
 * two up piece by piece; then each frame that is no pause is turned into levels of 15 bands on
 * both sides. Correlate() compares how these levels move over 30 frames, and the mean of all its
 * results is the intelligibility. The delays also give the median and the long end, and frames
 * that are all but silent on arrival count as holes.
 */
#include "support/speech_quality.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

constexpr double kRate = 16000;
constexpr size_t kFrame = 410, kStep = 205;  // 25.6 ms, and half of it
constexpr size_t kSpectrum = 1024;
constexpr size_t kBands = 15;  // thirds of octaves, from 150 Hz on
// In frames: 29 steps of 205 samples and one frame of 410 make 6355 samples, about 0.4 s.
constexpr size_t kSegment = 30;
constexpr size_t kDecimation = 4;  // where only places are looked for
constexpr size_t kPiece = 6400;    // of speech that has one delay
// In samples, which makes 5 s; a kPiece is 0.4 s.
constexpr size_t kMostDelay = 80000;

using Spectrum = std::array<std::complex<double>, kSpectrum>;
using Bands = std::array<double, kBands>;

// A Fourier transform in place. The first loop puts the values in bit-reversed order, so that 1
// changes places with 512; the second joins halves of doubling length. This works only while
// kSpectrum is a power of two.
void Transform(Spectrum& x) {
    for (size_t i = 1, j = 0; i < kSpectrum; ++i) {
        size_t bit = kSpectrum >> 1;
        for (; j & bit; bit >>= 1) j ^= bit;
        j ^= bit;
        if (i < j) std::swap(x[i], x[j]);
    }
    for (size_t length = 2; length <= kSpectrum; length *= 2) {
        const auto turn = std::polar(1.0, -2 * std::numbers::pi / double(length));
        for (size_t from = 0; from < kSpectrum; from += length) {
            std::complex<double> w = 1;
            for (size_t i = from; i < from + length / 2; ++i, w *= turn) {
                const auto odd = x[i + length / 2] * w;
                x[i + length / 2] = x[i] - odd;
                x[i] += odd;
            }
        }
    }
}

// Reads kFrame samples, fades them in and out with a Hann window and leaves the rest of the
// spectrum's input zero, which gives bins 15.625 Hz apart.
Bands LevelsOf(const int16_t* frame) {
    Spectrum x{};
    for (size_t i = 0; i < kFrame; ++i) {
        x[i] = frame[i] *
               (0.5 - 0.5 * std::cos(2 * std::numbers::pi * double(i + 1) / double(kFrame + 1)));
    }
    Transform(x);
    Bands bands;
    for (size_t b = 0; b < kBands; ++b) {
        const double centre = 150 * std::pow(2, double(b) / 3);
        const auto bin = [](double hz) { return size_t(std::lround(hz * kSpectrum / kRate)); };
        double energy = 0;
        // A band ends before the bin where the next begins, so no bin counts twice. Band 0, around
        // 150 Hz, reaches from 133.6 to 168.4 Hz and takes bins 9 and 10.
        for (size_t i = bin(centre * std::pow(2, -1 / 6.0)); i < bin(centre * std::pow(2, 1 / 6.0));
             ++i) {
            energy += std::norm(x[i]);
        }
        bands[b] = std::sqrt(energy);
    }
    return bands;
}

double Energy(const int16_t* samples, size_t count) {
    double sum = 0;
    for (size_t i = 0; i < count; ++i) sum += double(samples[i]) * samples[i];
    return sum;
}

std::vector<float> Decimate(std::span<const int16_t> samples) {
    std::vector<float> out(samples.size() / kDecimation);
    for (size_t i = 0; i < out.size(); ++i) {
        // Sums without dividing, as Likeness() does not depend on loudness. Up to three samples at
        // the end are left out.
        for (size_t k = 0; k < kDecimation; ++k) out[i] += samples[i * kDecimation + k];
    }
    return out;
}

// How alike the pieces at a and b are, -1 to 1.
double Likeness(const float* a, const float* b, size_t count) {
    // Starting at 1 keeps silence from dividing by zero: its likeness is 0.
    float aa = 1, bb = 1, ab = 0;
    for (size_t i = 0; i < count; ++i) aa += a[i] * a[i], bb += b[i] * b[i], ab += a[i] * b[i];
    return ab / std::sqrt(double(aa) * bb);
}

// The delay of each piece, in samples.
std::vector<size_t> FindDelays(std::span<const int16_t> said, std::span<const int16_t> heard) {
    const std::vector<float> a = Decimate(said), b = Decimate(heard);
    constexpr size_t kCount = kPiece / kDecimation, kMost = kMostDelay / kDecimation;
    constexpr size_t kNear = 400;
    std::vector<size_t> delays;
    size_t last = 0;
    // Each piece begins half a piece after the one before. Speech shorter than one piece gives no
    // delays at all.
    for (size_t at = 0; at + kCount <= a.size(); at += kCount / 2) {
        size_t delay = last;
        const auto search = [&](size_t from, size_t to, double best) {
            for (size_t d = from; d < to && at + d + kCount <= b.size(); ++d) {
                const double alike = Likeness(&a[at], &b[at + d], kCount);
                if (alike > best) best = alike, delay = d;
            }
            return best;
        };
        constexpr double kAlike = 0.5, kSurelyAlike = 0.8;
        // Looks within 400 places, or 100 ms, of the last delay first, and takes the best above
        // 0.5. Only if that stays below 0.8 is the whole range searched, and a place found there
        // must be above 0.8. With no match the last delay stands. The min keeps the unsigned start
        // from going below zero.
        if (search(last - std::min(last, kNear), last + kNear, kAlike) < kSurelyAlike)
            search(0, kMost, kSurelyAlike);
        // `last` counts decimated places, the result samples: 250 becomes 1000, which is 62.5 ms.
        delays.push_back((last = delay) * kDecimation);
    }
    return delays;
}

// How alike a band rises and falls over a segment. What is far louder than it was counts only as
// noise of -15 dB.
double Correlate(const Bands* said, const Bands* heard, size_t band) {
    double saidEnergy = 0, heardEnergy = 1e-9;
    for (size_t i = 0; i < kSegment; ++i) {
        saidEnergy += said[i][band] * said[i][band];
        heardEnergy += heard[i][band] * heard[i][band];
    }
    // The gain evens out the loudness over the segment, so a quieter copy loses nothing. The limit
    // is about 6.62: where 100 was said, at most 662 counts as heard.
    const double gain = std::sqrt(saidEnergy / heardEnergy), limit = 1 + std::pow(10, 15 / 20.0);
    std::array<double, kSegment> x, y;
    double meanX = 0, meanY = 0;
    for (size_t i = 0; i < kSegment; ++i) {
        x[i] = said[i][band];
        y[i] = std::min(heard[i][band] * gain, x[i] * limit);
        meanX += x[i] / kSegment, meanY += y[i] / kSegment;
    }
    // The tiny start values avoid dividing by zero; a band in which nothing was heard gives 0.
    double xx = 1e-9, yy = 1e-9, xy = 0;
    for (size_t i = 0; i < kSegment; ++i) {
        x[i] -= meanX, y[i] -= meanY;
        xx += x[i] * x[i], yy += y[i] * y[i], xy += x[i] * y[i];
    }
    return xy / std::sqrt(xx * yy);
}

}  // namespace

// The result stays as SpeechQuality begins when the speech is shorter than one piece or has fewer
// than 30 frames that can be compared.
SpeechQuality MeasureSpeech(std::span<const int16_t> said, std::span<const int16_t> heard) {
    SpeechQuality quality;
    std::vector<size_t> delays = FindDelays(said, heard);
    if (delays.empty()) return quality;

    double loudest = 1;
    for (size_t at = 0; at + kFrame <= said.size(); at += kStep)
        loudest = std::max(loudest, Energy(&said[at], kFrame));

    std::vector<Bands> saidBands, heardBands;
    size_t silent = 0;
    for (size_t at = 0; at + kFrame <= said.size(); at += kStep) {
        const double energy = Energy(&said[at], kFrame);
        // That is 40 dB below the loudest frame. In pure silence loudest stays 1 and energy is 0,
        // so every frame is a pause.
        if (energy < loudest / 10000) continue;  // a pause
        // Picks the piece in whose middle half the frame begins: at 5000 this is (5000 - 1600) /
        // 3200 = 1, the piece from 3200 to 9600. Frames before 1600 take piece 0, as the
        // subtraction would wrap, and those past the end take the last.
        const size_t piece = at < kPiece / 4 ? 0 : (at - kPiece / 4) / (kPiece / 2);
        const size_t from = at + delays[std::min(piece, delays.size() - 1)];
        // From here on the recording is too short, so the rest is neither compared nor counted as
        // holes.
        if (from + kFrame > heard.size()) break;
        saidBands.push_back(LevelsOf(&said[at]));
        heardBands.push_back(LevelsOf(&heard[from]));
        silent += Energy(&heard[from], kFrame) < energy / 10000;
    }
    if (saidBands.size() < kSegment) return quality;

    double sum = 0;
    size_t count = 0;
    // Segments start one frame apart: 45 frames make 16 of them, and 240 results over the 15
    // bands. As pauses were left out, a segment may span one.
    for (size_t i = 0; i + kSegment <= saidBands.size(); ++i) {
        for (size_t band = 0; band < kBands; ++band, ++count)
            sum += Correlate(&saidBands[i], &heardBands[i], band);
    }
    quality.intelligibility = sum / double(count);
    quality.holes = double(silent) / double(saidBands.size());
    // Only now, since the loop above needed the delays in the order of the pieces.
    std::ranges::sort(delays);
    quality.delayMs = double(delays[delays.size() / 2]) / kRate * 1000;
    // Of 20 delays this takes index 19, the longest; of 100 it takes index 95.
    quality.longestMs = double(delays[delays.size() * 95 / 100]) / kRate * 1000;
    return quality;
}
