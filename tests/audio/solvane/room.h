#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <fstream>
#include <random>
#include <span>
#include <string>
#include <vector>

using Sound = std::vector<int16_t>;
inline constexpr size_t kSecond = 16000;

inline double Rms(std::span<const int16_t> samples) {
    double power = 0;
    for (const int16_t sample : samples) power += static_cast<double>(sample) * sample;
    return std::sqrt(power / static_cast<double>(std::max<size_t>(samples.size(), 1)));
}
inline double Decibels(double ratio) { return 20 * std::log10(ratio + 1e-9); }

// The sound's seconds from `from` to `to`.
inline std::span<const int16_t> Part(const Sound& sound, double from, double to) {
    const auto at = [&](double t) { return std::min(static_cast<size_t>(t * kSecond), sound.size()); };
    return std::span(sound).subspan(at(from), at(to) - at(from));
}

inline Sound MakeNoise(double seconds, double rms, uint32_t seed) {
    std::mt19937 random(seed);
    std::normal_distribution<double> level(0, rms);
    Sound noise(static_cast<size_t>(seconds * kSecond));
    for (int16_t& sample : noise) {
        sample = static_cast<int16_t>(std::lround(std::clamp(level(random), -32767.0, 32767.0)));
    }
    return noise;
}

// The spoken fixture, again and again, from `start` seconds on.
inline Sound MakeSpeech(double seconds, double rms, double start = 0) {
    std::ifstream file(ZEL_TEST_DATA "/speech_16k.raw", std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    Sound fixture(bytes.size() / 2);
    std::copy_n(bytes.data(), fixture.size() * 2, reinterpret_cast<char*>(fixture.data()));
    const double gain = rms / Rms(fixture);
    Sound speech(static_cast<size_t>(seconds * kSecond));
    const size_t offset = static_cast<size_t>(start * kSecond);
    for (size_t i = 0; i < speech.size(); ++i) {
        const double sample = gain * fixture.at((i + offset) % fixture.size());
        speech[i] = static_cast<int16_t>(std::lround(std::clamp(sample, -32767.0, 32767.0)));
    }
    return speech;
}

// Silences `sound` outside of [from, to) seconds.
inline Sound Between(Sound sound, double from, double to) {
    for (size_t i = 0; i < sound.size(); ++i) {
        const double t = static_cast<double>(i) / kSecond;
        if (t < from || t >= to) sound[i] = 0;
    }
    return sound;
}

inline Sound Sum(const Sound& a, const Sound& b) {
    Sound sum(std::max(a.size(), b.size()));
    for (size_t i = 0; i < sum.size(); ++i) {
        const int value = (i < a.size() ? a[i] : 0) + (i < b.size() ? b[i] : 0);
        sum[i] = static_cast<int16_t>(std::clamp(value, -32768, 32767));
    }
    return sum;
}

// What a loudspeaker puts into the microphone of the same room: 128 ms of reverberation that falls by
// 50 dB, behind a slightly curved speaker.
class Room {
public:
    // `gain`: the energy of the response, as an amplitude.
    explicit Room(uint32_t seed, double gain = 0.5) : response_(2048) {
        std::mt19937 random(seed);
        std::normal_distribution<double> reflection;
        double power = 0;
        for (size_t i = 40; i < response_.size(); ++i) {
            const double h = reflection(random) * std::pow(10, -50.0 / 20 * static_cast<double>(i) / 2048);
            response_[i] = static_cast<float>(h);
            power += h * h;
        }
        for (float& h : response_) h *= static_cast<float>(gain / std::sqrt(power));
    }

    Sound Echo(const Sound& played) const {
        std::vector<float> sound(played.size() + response_.size());
        for (size_t i = 0; i < played.size(); ++i) {
            const float x = static_cast<float>(played[i]) / 32768;
            sound[i + response_.size()] = x - 0.02f * x * x * x;
        }
        Sound echo(played.size());
        const std::vector<float> reversed(response_.rbegin(), response_.rend());
        for (size_t i = 0; i < echo.size(); ++i) {
            float sums[8] = {};
            for (size_t k = 0; k < reversed.size(); k += 8) {
                for (size_t j = 0; j < 8; ++j) sums[j] += reversed[k + j] * sound[i + 1 + k + j];
            }
            float sum = 0;
            for (const float part : sums) sum += part;
            echo[i] = static_cast<int16_t>(std::lround(std::clamp(sum * 32768, -32767.0f, 32767.0f)));
        }
        return echo;
    }

private:
    std::vector<float> response_;
};
