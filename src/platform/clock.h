#pragma once

#include <atomic>
#include <cstdint>

// The time, as a thing that tests can replace. Any thread may ask.
class Clock {
public:
    virtual ~Clock() = default;

    // Milliseconds since boot. Wraps every 49 days: compare by unsigned difference only.
    virtual uint32_t TickMs() const = 0;

    // Wall time in microseconds since 1970-01-01.
    virtual uint64_t WallMicros() const = 0;

    static const Clock& System();
};

// Stands still until it is turned.
class ManualClock final : public Clock {
public:
    explicit ManualClock(uint32_t tickMs = 1'000'000, uint64_t wallMicros = 1'700'000'000'000'000)
        : tick_(tickMs), wall_(wallMicros) {}

    uint32_t TickMs() const override { return tick_; }
    uint64_t WallMicros() const override { return wall_; }

    void Advance(uint32_t ms) {
        tick_ += ms;
        wall_ += uint64_t{ms} * 1000;
    }

private:
    std::atomic<uint32_t> tick_;
    std::atomic<uint64_t> wall_;
};
