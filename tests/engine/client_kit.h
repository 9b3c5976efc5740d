#pragma once

// What tests need to act as a client: notifications and conditions that can be waited for, and
// sound files with tones.

#include <stdlib.h>

#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <mutex>
#include <numbers>
#include <string>
#include <thread>
#include <vector>

#include "support/temporary_folder.h"
#include "support/tone_level.h"
#include "zelaudiolib.h"

// Whether sound can be expected to arrive whole: the thread sanitizer makes a busy machine too
// slow.
#if defined(__SANITIZE_THREAD__)
inline constexpr bool kKeepsUp = false;
#else
inline constexpr bool kKeepsUp = true;
#endif

// The address sanitizer keeps freed memory, hangs in forked children when another thread had its
// allocator, and raises false alarms where it can't open a pipe.
#if defined(__SANITIZE_ADDRESS__)
inline constexpr bool kIsPlainMemory = false;
#else
inline constexpr bool kIsPlainMemory = true;
#endif

inline void Sleep(int ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

// Asks until the condition holds, and then not again: it may take things away.
template <typename Condition>
bool WaitFor(Condition&& condition, int ms = 10'000) {
    for (; !condition(); ms -= 10) {
        if (ms <= 0) return false;
        Sleep(10);
    }
    return true;
}

// A handler that only counts its calls: the context is an std::atomic<int>.
inline void CountCall(void* calls) {
    ++*static_cast<std::atomic<int>*>(calls);
}

// Every notification that the engine posts while this object lives.
class Notifications {
public:
    Notifications() { zelSetNotificationHandler(&Notifications::Handle, this); }
    ~Notifications() { zelSetNotificationHandler(nullptr, nullptr); }

    // The parameter of the first such notification for the channel, also of one that came before;
    // -1 when there is none in time.
    int64_t Wait(uint32_t code, uint32_t channel, int ms = 10'000) {
        std::unique_lock guard(mutex_);
        const tZelNotification* found = nullptr;
        changed_.wait_for(guard, std::chrono::milliseconds(ms), [&] {
            for (const tZelNotification& n : all_) {
                if (n.code == code && n.channel == channel) found = &n;
                if (found) return true;
            }
            return false;
        });
        return found ? int64_t{found->parameter} : -1;
    }

    std::vector<uint32_t> CodesOf(uint32_t channel) {
        const std::lock_guard guard(mutex_);
        std::vector<uint32_t> codes;
        for (const tZelNotification& n : all_) {
            if (n.channel == channel) codes.push_back(n.code);
        }
        return codes;
    }

private:
    static void Handle(void* context, const tZelNotification* notification) {
        auto& self = *static_cast<Notifications*>(context);
        tZelNotification copy{};
        std::memcpy(&copy, notification, notification->size);
        const std::lock_guard guard(self.mutex_);
        self.all_.push_back(copy);
        self.changed_.notify_all();
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<tZelNotification> all_;
};

// 16-bit mono, in the machine's own byte order, as all of ours.
inline void WriteWave(const std::string& path, const std::vector<int16_t>& samples, uint32_t rate) {
    const auto bytes = static_cast<uint32_t>(samples.size() * 2);
    std::ofstream file(path, std::ios::binary);
    const auto word = [&](uint32_t value, int size) {
        file.write(reinterpret_cast<const char*>(&value), size);
    };
    file << "RIFF";
    word(36 + bytes, 4);
    file << "WAVEfmt ";
    word(16, 4), word(1, 2), word(1, 2), word(rate, 4), word(rate * 2, 4), word(2, 2), word(16, 2);
    file << "data";
    word(bytes, 4);
    file.write(reinterpret_cast<const char*>(samples.data()), bytes);
}

inline std::vector<int16_t> ReadWave(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
    if (bytes.size() <= 44) return {};
    std::vector<int16_t> samples((bytes.size() - 44) / 2);
    std::memcpy(samples.data(), bytes.data() + 44, samples.size() * 2);
    return samples;
}

inline std::vector<int16_t> Tone(double hz, double rate, double seconds, double amplitude = 8000) {
    std::vector<int16_t> samples(static_cast<size_t>(rate * seconds));
    for (size_t i = 0; i < samples.size(); ++i) {
        samples[i] = int16_t(amplitude * std::sin(2 * std::numbers::pi * hz * double(i) / rate));
    }
    return samples;
}

// A tone that swells as a voice does, so that nobody takes it for noise.
inline std::vector<int16_t> Hum(double hz, double rate, double seconds) {
    auto samples = Tone(hz, rate, seconds, 12000);
    for (size_t i = 0; i < samples.size(); ++i) {
        samples[i] = int16_t(samples[i] * (1 + std::sin(25 * double(i) / rate)) / 2);
    }
    return samples;
}

// Devices without hardware for an engine that starts while this object lives: a microphone that
// hears `sound` once, at 16 kHz, and a speaker that writes what it plays.
class VirtualSound {
public:
    explicit VirtualSound(const std::vector<int16_t>& sound = {}) {
        setenv("ZEL_AUDIO", "virtual", 1);
        setenv("ZEL_VIRTUAL_SPEAKER", (folder_ / "speaker.wav").c_str(), 1);
        if (sound.empty()) return;
        WriteWave(folder_ / "mic.wav", sound, 16000);
        setenv("ZEL_VIRTUAL_MIC", (folder_ / "mic.wav").c_str(), 1);
    }
    ~VirtualSound() {
        for (const char* name : {"ZEL_AUDIO", "ZEL_VIRTUAL_MIC", "ZEL_VIRTUAL_SPEAKER"})
            unsetenv(name);
    }

    // The last second that was played, at 48 kHz.
    std::vector<int16_t> LastSecond() const {
        auto played = ReadWave(folder_ / "speaker.wav");
        if (played.size() > 48000) played.erase(played.begin(), played.end() - 48000);
        return played;
    }
    const TemporaryFolder& Folder() const { return folder_; }

private:
    TemporaryFolder folder_;
};
