#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <random>
#include <utility>

// A line between two ends, one way, that loses, delays and holds back. Times are in ms.
template <class Datagram>
class Line {
public:
    uint32_t capacity = 0;    // bit/s with the headers; 0: any
    uint32_t queueMs = 1000;  // what would wait longer for its turn is lost
    bool takesSmall = false;  // into a full queue, where there is still room for them
    uint32_t delayMs = 20;
    uint32_t jitterMs = 0;  // at most so much later, each for itself
    double loss = 0;
    uint32_t loseNext = 0;  // so many in a row

    void Send(Datagram datagram, size_t bytes, uint32_t now) {
        constexpr size_t kHeaders = 28;
        if (loseNext != 0) {
            --loseNext;
            return;
        }
        const double start = std::max(free_, double(now));
        const double takes = capacity ? double(bytes + kHeaders) * 8000 / capacity : 0;
        const double wait = start - now + (takesSmall ? takes : 0);
        if (wait > queueMs || chance_(random_) < loss) return;
        free_ = start + takes;
        underway_.emplace(free_ + delayMs + chance_(random_) * jitterMs, std::move(datagram));
    }

    // Nothing gets on until then, and all that waits comes at once.
    void StandStill(uint32_t until) { free_ = std::max(free_, double(until)); }

    // How long a datagram would wait for its turn.
    double QueueMs(uint32_t now) const { return std::max(free_ - now, 0.0); }

    // Gives what has arrived to `take`.
    template <class Take>
    void Deliver(uint32_t now, Take&& take) {
        while (!underway_.empty() && underway_.begin()->first <= now) {
            Datagram datagram = std::move(underway_.extract(underway_.begin()).mapped());
            take(datagram);
        }
    }

private:
    double free_ = 0;                           // when all that waits has left
    std::multimap<double, Datagram> underway_;  // by arrival
    std::mt19937 random_{5};
    std::uniform_real_distribution<double> chance_{0, 1};
};
