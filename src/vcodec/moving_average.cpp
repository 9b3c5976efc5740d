#include "vcodec/moving_average.h"

#include <algorithm>
#include <utility>

std::unique_ptr<tVcMovingAverage> vc_avg_create(uint32_t window) {
    if (window == 0) return nullptr;
    auto average = std::make_unique<tVcMovingAverage>();
    average->history.resize(window);
    return average;
}

uint64_t vc_avg_add(tVcMovingAverage& a, uint64_t sample) {
    a.sum += sample - std::exchange(a.history[a.next], sample);
    ++a.next;
    const uint64_t count = a.filling ? a.next : a.history.size();
    a.average = (a.sum + count / 2) / count;
    if (a.next == a.history.size()) {
        a.next = 0;
        a.filling = false;
    }
    return a.average;
}

void vc_avg_reset(tVcMovingAverage& a) {
    std::fill(a.history.begin(), a.history.end(), 0);
    a.average = a.sum = 0;
    a.next = 0;
    a.filling = true;
}
