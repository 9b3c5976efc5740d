#pragma once

#include <cstdint>
#include <memory>
#include <vector>

// The rounded mean of the last samples. Until there are as many as the window holds, of all.
struct tVcMovingAverage {
    uint64_t average = 0;
    uint64_t sum = 0;
    std::vector<uint64_t> history;
    size_t next = 0;
    bool filling = true;
};

// Null for a window of 0.
std::unique_ptr<tVcMovingAverage> vc_avg_create(uint32_t window);

// Returns the new average.
uint64_t vc_avg_add(tVcMovingAverage& average, uint64_t sample);
inline uint64_t vc_avg_get(const tVcMovingAverage& average) {
    return average.average;
}
void vc_avg_reset(tVcMovingAverage& average);
