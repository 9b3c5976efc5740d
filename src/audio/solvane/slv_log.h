#pragma once

#include <array>
#include <cstdint>

#include "audio/solvane/slv_types.h"

// The processor's log: one level for each module, and the count of processed samples as its clock.
class tSlvLog {
public:
    tSlvLog(tiSlvHost& host, uint32_t level) : host_(host) { levels_.fill(level); }

    // Module kSlvModuleFull sets all; others than the processor's are ignored.
    void SetLevel(uint32_t module, uint32_t level);
    bool IsOn(SlvModule module) const { return levels_[module] >= 1; }

    uint32_t GetClock() const { return clock_; }
    void Advance(uint32_t samples) { clock_ += samples; }

    void Write(SlvModule module, const char* label, const char* text);
    void Write(SlvModule module, const char* label, int value);
    void Write(SlvModule module, const char* label, double value);

private:
    tiSlvHost& host_;
    std::array<uint32_t, kSlvModuleCount> levels_;
    uint32_t clock_ = 0;
};

// A value that changes too often to log it every time.
class tSlvRareLogItem {
public:
    tSlvRareLogItem(SlvModule module, const char* label) : module_(module), label_(label) {}

    // `rate`: of the clock, in Hz.
    template <typename T>
    void Write(tSlvLog& log, uint32_t rate, T value) {
        if (!log.IsOn(module_) || log.GetClock() - last_ < kPeriod * rate) return;
        last_ = log.GetClock();
        log.Write(module_, label_, value);
    }

private:
    static constexpr uint32_t kPeriod = 100'000;  // seconds

    SlvModule module_;
    const char* label_;
    uint32_t last_ = 0;
};
