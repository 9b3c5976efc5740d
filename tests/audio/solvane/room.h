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

// The share of a voice's time in which it is down by more than 12 dB behind the processor.
inline double ShareCut(const Sound& voice, const Sound& out, double from, double to) {
    constexpr double kFrame = 0.02;
    constexpr double kDelay = 0.006;
    const double usual = Rms(voice);
    int spoken = 0;
    int cut = 0;
    for (double t = from; t + kFrame + kDelay <= to; t += kFrame) {
        const std::span<const int16_t> before = Part(voice, t, t + kFrame);
        const std::span<const int16_t> behind = Part(out, t + kDelay, t + kFrame + kDelay);
        if (Rms(before) < usual * 0.1) continue;
        double common = 0;
        for (size_t i = 0; i < before.size() && i < behind.size(); ++i) {
            common += static_cast<double>(before[i]) * behind[i];
        }
        ++spoken;
        cut += common < 0.25 * std::pow(Rms(before), 2) * static_cast<double>(before.size());
    }
    return static_cast<double>(cut) / std::max(spoken, 1);
}

// In which an echo is heard: less than 20 dB of it are gone, and what is left is above -30 dB of
// its usual level.
inline double AudibleSeconds(const Sound& echo, const Sound& out, double from, double to) {
    constexpr double kFrame = 0.1;
    constexpr double kDelay = 0.006;
    const double usual = Rms(echo);
    int audible = 0;
    for (double t = from; t + kFrame + kDelay <= to; t += kFrame) {
        const double left = Rms(Part(out, t + kDelay, t + kDelay + kFrame));
        const double before = Rms(Part(echo, t, t + kFrame));
        audible += before > 0 && left > 0.1 * before && left > 0.0316 * usual;
    }
    return audible * kFrame;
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

// What a loudspeaker puts into the microphone of the same room, behind a slightly curved speaker.
class Room {
public:
    // `gain`: the energy of the response, as an amplitude. Reflections over 128 ms that fall by
    // 50 dB.
    explicit Room(uint32_t seed, double gain = 0.5) {
        Reflect(seed, kShort, -50.0 / kShort);
        Scale(0, SIZE_MAX, gain);
    }

    // `rt60`: seconds in which the sound falls by 60 dB. `late`: what comes after 24 ms, in dB
    // against what comes before.
    static Room Reverberant(uint32_t seed, double rt60, double late, double gain = 0.5) {
        constexpr size_t kLate = kSecond * 24 / 1000;
        Room room;
        const double length = rt60 * kSecond;
        room.Reflect(seed, static_cast<size_t>(length), -60 / length);
        room.Scale(0, kLate, 1);
        room.Scale(kLate, SIZE_MAX, std::pow(10, late / 20));
        room.Scale(0, SIZE_MAX, gain);
        return room;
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
    static constexpr size_t kShort = 2048;
    struct Reflection {
        size_t delay;
        float gain;
    };

    Room() = default;

    // `slope`: in dB for each sample.
    void Reflect(uint32_t seed, size_t length, double slope) {
        std::mt19937 random(seed);
        std::normal_distribution<double> strength;
        for (size_t delay = 40; delay < length; delay += 1 + random() % 15) {
            const double fall = std::pow(10, slope / 20 * static_cast<double>(delay));
            reflections_.push_back({delay, static_cast<float>(strength(random) * fall)});
        }
    }

    // Gives the reflections of these samples so much energy.
    void Scale(size_t from, size_t to, double gain) {
        const auto isMeant = [&](const Reflection& r) { return r.delay >= from && r.delay < to; };
        double power = 0;
        for (const Reflection& r : reflections_) power += isMeant(r) ? std::pow(r.gain, 2) : 0;
        for (Reflection& r : reflections_) {
            if (isMeant(r)) r.gain *= static_cast<float>(gain / std::sqrt(power));
        }
    }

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
