#pragma once

// Packets from sources that nobody knows, each only once.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <random>
#include <thread>
#include <vector>

#include "engine/client_kit.h"

inline void PutBig32(std::vector<uint8_t>& bytes, uint32_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(uint8_t(value >> shift));
}

// 1000 new strangers a second by RTP, and as many by RTCP, until it goes. They send `payloadType`
// to the channel whose packets `push` takes.
class Flood {
public:
    using Push = uint32_t(uint32_t channel, uint32_t kind, const void* packet, uint32_t length);

    Flood(Push* push, uint32_t channel, uint8_t payloadType)
        : push_(push), channel_(channel), payloadType_(payloadType), thread_([this] { Run(); }) {}
    ~Flood() { stop_ = true, thread_.join(); }

private:
    void Run() {
        using namespace std::chrono;
        const auto start = steady_clock::now();
        for (int ms = 0; !stop_; ++ms) {
            std::vector<uint8_t> voice{0x80, payloadType_};
            PutBig32(voice, random_()), PutBig32(voice, random_());
            voice.resize(8);
            PutBig32(voice, random_());
            voice.resize(voice.size() + 640, 1);
            push_(channel_, ZEL_PACKET_RTP, voice.data(), uint32_t(voice.size()));
            if (ms % 31 == 0) Introduce();
            std::this_thread::sleep_until(start + milliseconds(ms));
        }
    }
    // 31 names in one description.
    void Introduce() {
        std::vector<uint8_t> report{0x80, 201, 0, 1};
        PutBig32(report, random_());
        report.insert(report.end(), {0x80 | 31, 202, 0, 62});
        for (int i = 0; i < 31; ++i)
            PutBig32(report, random_()), PutBig32(report, 0x01010000 | 'x' << 8);
        push_(channel_, ZEL_PACKET_RTCP, report.data(), uint32_t(report.size()));
    }

    Push* const push_;
    const uint32_t channel_;
    const uint8_t payloadType_;
    std::mt19937 random_{1};
    std::atomic<bool> stop_{false};
    std::thread thread_;
};

// The longest that an export needs, asked for so long.
template <typename Export>
double SlowestMs(Export&& call, int ms) {
    using Clock = std::chrono::steady_clock;
    std::chrono::duration<double, std::milli> slowest{0};
    for (int i = 0; i < ms / 10; ++i) {
        const auto asked = Clock::now();
        call();
        slowest = std::max<decltype(slowest)>(slowest, Clock::now() - asked);
        Sleep(10);
    }
    return slowest.count();
}
