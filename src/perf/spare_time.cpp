/*
 * Tells whether work of a known cost still fits into a period's share of processor time, judging
 * by a short history of usage readings.
 */
#include "perf/spare_time.h"

#include <algorithm>

#include "platform/cpu_time.h"

bool tSpareTime::HasRoom(uint32_t now, int64_t used, uint64_t cost, double most) {
    constexpr double kPeriodTicks = double(kPerfCounterFrequency) * kPeriodMs / 1000;
    if (readings_.empty() || readings_.back().time != now) readings_.push_back({now, used});
    const auto isYoung = [now](const Reading& reading) { return now - reading.time < kPeriodMs; };
    const auto young = std::ranges::find_if(readings_, isYoung);
    // Keeps the youngest reading that is a whole period old: from 0, 60 and 120 ms, 60 comes first
    // at 170.
    if (young - readings_.begin() > 1) readings_.erase(readings_.begin(), young - 1);
    const Reading& first = readings_.front();
    // After a pause nobody knows what the last period took of it.
    const double span = std::max(double(now - first.time) / kPeriodMs, 1.0);
    return double(used - first.used) / span + double(cost) <= most * kPeriodTicks;
}
