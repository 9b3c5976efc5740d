/*
 * Loops a fixed noise to the speaker while the listening side drops the first second, gathers five
 * seconds of reference and microphone side by side, and evaluates them once when both are full.
 * The evaluation first scales down a microphone that is too loud, then compares the bands of the
 * scaled recording with those of the reference. Generate and Listen may run on different threads
 * and share only the atomic done_, which silences the speaker and ends the listening.
 */
#include "audio/wizard/record_analyzer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <numeric>
#include <random>

namespace {

constexpr size_t kRate = 16000;
constexpr size_t kSkipped = kRate;
constexpr size_t kRecorded = 5 * kRate;

constexpr int16_t kUnity = 1023;  // of the bands
constexpr double kMutedLevel = 100;
constexpr double kWantedRatio = 0.7;  // of microphone to reference

// Ten seconds of noise with the slope of speech, which swells four times a second.
std::vector<int16_t> MakeSignal() {
    constexpr double kWantedRms = 4300;
    constexpr double kPeak = 25000;
    // The fixed seed gives the same noise on each run, so that two measurements can be compared.
    std::mt19937 random(1);
    std::vector<double> noise(10 * kRate);
    double low = 0;
    double power = 0;
    for (size_t i = 0; i < noise.size(); ++i) {
        // Four of a uniform generator: nearly normal, and the same everywhere.
        double white = 0;
        for (int n = 0; n < 4; ++n) white += double(random()) / 4294967296.0 - 0.5;
        low += 0.1 * (white - low);
        const double swell =
            1 + 0.5 * std::sin(2 * std::numbers::pi * 4 * double(i) / double(kRate));
        noise[i] = (low + 0.15 * white) * swell;
        power += noise[i] * noise[i];
    }
    const double gain = kWantedRms / std::sqrt(power / double(noise.size()));
    std::vector<int16_t> signal(noise.size());
    // Without the clamp a peak beyond 32767 would not fit the cast.
    std::ranges::transform(noise, signal.begin(), [&](double x) {
        return static_cast<int16_t>(std::clamp(gain * x, -kPeak, kPeak));
    });
    return signal;
}

double MeanLevel(std::span<const int16_t> samples) {
    const auto add = [](double sum, int16_t sample) { return sum + std::abs(sample); };
    return std::accumulate(samples.begin(), samples.end(), 0.0, add) / double(samples.size());
}

// How many of the lowest bands fall far behind the next ones.
uint32_t FindBandwidthIndex(std::span<const double> gains) {
    constexpr double kFarBehind = 0.4;
    // Three is tried first, so it wins where both would hold. Band 0 stays out of both sums.
    for (const uint32_t i : {3u, 2u}) {
        const auto first = gains.begin() + i;
        const double high = std::accumulate(first, gains.begin() + 4, 0.0) / (4 - i);
        const double low = std::accumulate(gains.begin() + 1, first, 0.0) / i;
        if (low < kFarBehind * high) return i;
    }
    return 0;
}

}  // namespace

tRecordAnalyzer::tRecordAnalyzer() : signal_(MakeSignal()) {
    reference_.reserve(kRecorded);
    microphone_.reserve(kRecorded);
    // These values remain the result when the microphone turns out to be muted.
    bands_.fill(kUnity);
}

void tRecordAnalyzer::Generate(std::span<int16_t> out) {
    for (int16_t& sample : out) {
        sample = done_ ? int16_t{0} : signal_[played_];
        played_ = (played_ + 1) % signal_.size();
    }
}

void tRecordAnalyzer::Listen(std::span<const int16_t> reference,
                             std::span<const int16_t> microphone) {
    if (done_) return;
    // A block may straddle the end of the skipped second: with 15900 samples skipped already, a
    // block of 160 gives a skip of 100 and a count of 60. What goes beyond five seconds is
    // dropped, so both records end at exactly 80000 samples.
    const size_t skip = std::min(kSkipped - skipped_, microphone.size());
    skipped_ += skip;
    const size_t count = std::min(microphone.size() - skip, kRecorded - microphone_.size());
    const auto append = [&](std::vector<int16_t>& record, std::span<const int16_t> samples) {
        const auto piece = samples.subspan(skip, count);
        record.insert(record.end(), piece.begin(), piece.end());
    };
    append(reference_, reference);
    append(microphone_, microphone);
    if (microphone_.size() < kRecorded) return;
    Analyse();
    // Set last, so that whoever sees IsDone finds the results complete.
    done_ = true;
}

uint32_t tRecordAnalyzer::GetProgress() const {
    // 16000 skipped and 80000 recorded samples make 100 at 960 for each percent.
    return done_ ? 100 : static_cast<uint32_t>((skipped_ + microphone_.size()) / 960);
}

void tRecordAnalyzer::Analyse() {
    const double heard = MeanLevel(microphone_);
    if (heard < kMutedLevel) return;  // it would only measure the noise
    const double played = MeanLevel(reference_);
    // With 3000 played and 4200 heard the scale is 0.7 * 3000 / 4200 = 0.5. A silent reference
    // leaves it at 1.
    if (played > 0) nearScale_ = std::min(1.0, kWantedRatio * played / heard);
    // This has to precede the bands, which describe the microphone after scaling.
    for (int16_t& sample : microphone_) sample = static_cast<int16_t>(sample * nearScale_);
    MeasureBands();
}

void tRecordAnalyzer::MeasureBands() {
    constexpr size_t kBlock = tSpectralGainMeter::kBlock;
    tSpectralGainMeter meter;
    for (size_t at = 0; at < kRecorded; at += kBlock) {
        meter.AddBlock(std::span(reference_).subspan(at).first<kBlock>(),
                       std::span(microphone_).subspan(at).first<kBlock>());
    }
    // The meter lets a gain rise towards 40, and 40 * 1023 = 40920 would not fit an int16_t.
    std::ranges::transform(meter.GetGains(), bands_.begin(), [](double gain) {
        return static_cast<int16_t>(std::min(gain * kUnity, 32767.0));
    });
    bandwidthIndex_ = FindBandwidthIndex(meter.GetGains());
}
