#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <fstream>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "audio/solvane/slv_types.h"

using Sound = std::vector<int16_t>;
inline constexpr size_t kSecond = 16000;

inline double Rms(std::span<const int16_t> samples) {
    double power = 0;
    for (const int16_t sample : samples) power += static_cast<double>(sample) * sample;
    return std::sqrt(power / static_cast<double>(std::max<size_t>(samples.size(), 1)));
}
inline double Decibels(double ratio) {
    return 20 * std::log10(ratio + 1e-9);
}

// The sound's seconds from `from` to `to`.
inline std::span<const int16_t> Part(const Sound& sound, double from, double to) {
    const auto at = [&](double t) {
        return std::min(static_cast<size_t>(t * kSecond), sound.size());
    };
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

// The rumble and the blades of a fan.
inline Sound MakeFan(double seconds, double rms, uint32_t seed) {
    Sound fan = MakeNoise(seconds, 8000, seed);
    double slow = 0;
    double fast = 0;
    for (size_t i = 0; i < fan.size(); ++i) {
        slow = 0.98 * slow + fan[i];
        fast = 0.7 * fast + fan[i];
        const double turn = 2 * M_PI * 117 * static_cast<double>(i) / kSecond;
        const double blades = 8000 * (std::sin(turn) + 0.7 * std::sin(2 * turn));
        fan[i] = static_cast<int16_t>((0.5 * slow + fast + blades) / 16);
    }
    const double gain = rms / Rms(fan);
    for (int16_t& sample : fan) sample = static_cast<int16_t>(std::lround(sample * gain));
    return fan;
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

// As a clock plays it that loses a sample in every `samplesPerSlip`, little by little.
inline Sound Drift(const Sound& sound, size_t samplesPerSlip) {
    Sound late(sound.size());
    for (size_t i = 0; i < sound.size(); ++i) {
        const double at = static_cast<double>(i) * (1 - 1.0 / static_cast<double>(samplesPerSlip));
        const auto whole = static_cast<size_t>(at);
        double sum = 0;
        for (int k = -15; k <= 16; ++k) {  // a windowed sinc
            const double distance = M_PI * (at - static_cast<double>(whole) - k);
            const size_t from = whole + static_cast<size_t>(k);
            if (from >= sound.size()) continue;
            const double sinc = distance == 0 ? 1 : std::sin(distance) / distance;
            sum += sound[from] * sinc * std::pow(std::cos(distance / 33), 2);
        }
        late[i] = static_cast<int16_t>(std::lround(std::clamp(sum, -32767.0, 32767.0)));
    }
    return late;
}

// What a loudspeaker puts into the microphone of the same room: reflections over 128 ms that fall
// by 50 dB, behind a slightly curved speaker.
class Room {
public:
    // `gain`: the energy of the response, as an amplitude.
    explicit Room(uint32_t seed, double gain = 0.5) {
        std::mt19937 random(seed);
        std::normal_distribution<double> strength;
        double power = 0;
        for (size_t delay = 40; delay < kLength; delay += 1 + random() % 15) {
            const double fall = std::pow(10, -50.0 / 20 * static_cast<double>(delay) / kLength);
            reflections_.push_back({delay, static_cast<float>(strength(random) * fall)});
            power += std::pow(reflections_.back().gain, 2);
        }
        for (Reflection& r : reflections_) r.gain *= static_cast<float>(gain / std::sqrt(power));
    }

    Sound Echo(const Sound& played) const {
        std::vector<float> sound(played.size());
        for (size_t i = 0; i < played.size(); ++i) {
            const float x = static_cast<float>(played[i]) / 32768;
            sound[i] = x - 0.02f * x * x * x;
        }
        std::vector<float> sum(played.size());
        for (const Reflection& r : reflections_) {
            const float* from = sound.data();
            float* to = sum.data() + r.delay;
            for (size_t i = 0; i < sum.size() - r.delay; ++i) to[i] += r.gain * from[i];
        }
        Sound echo(played.size());
        for (size_t i = 0; i < echo.size(); ++i) {
            echo[i] =
                static_cast<int16_t>(std::lround(std::clamp(sum[i] * 32768, -32767.0f, 32767.0f)));
        }
        return echo;
    }

private:
    static constexpr size_t kLength = 2048;
    struct Reflection {
        size_t delay;
        float gain;
    };

    std::vector<Reflection> reflections_;
};

// The processor's owner: a microphone whose gain the processor may turn.
class TestHost final : public tiSlvHost {
public:
    uint16_t GetMicGain() override { return micGain; }
    uint16_t SetMicGain(uint16_t gain) override { return micGain = gain; }
    bool IsMicGainAdjustable() override { return adjustable; }
    void WriteLog(const char* text) override { log += std::string(text) + "\n"; }
    void WriteTrace(std::span<const int16_t>, uint8_t) override {}

    bool Logged(const std::string& text) const { return log.find(text) != std::string::npos; }

    uint16_t micGain = 30000;
    bool adjustable = true;
    std::string log;
};
