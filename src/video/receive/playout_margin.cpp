#include "video/receive/playout_margin.h"

#include <algorithm>

namespace {

constexpr float kDrift = 0.001f;       // what the expected arrival gives way for each late packet
constexpr double kFallPerMs = 0.0005;  // of media time

// What the margin grows by, as a share of it, for a packet that needed so much of it.
float Growth(double needed, double mediaMs) {
    if (needed > 1.0) return 0.03f;
    if (needed > 0.8) return 0.015625f;
    if (needed > 0.5) return 0;
    return -static_cast<float>(std::clamp(mediaMs * kFallPerMs, 0.0, 0.9));
}

}  // namespace

void tPlayoutMargin::Start(uint32_t timestamp, uint32_t arrival) {
    timestamp_ = timestamp;
    arrival_ = arrival;
    lateness_ = 0;
    margin_ = kFirstMargin;
    catchingUp_ = false;
}

void tPlayoutMargin::StartFaster(uint32_t timestamp, uint32_t arrival) {
    const int32_t mediaMs = static_cast<int32_t>(timestamp - timestamp_) / 90;
    if (mediaMs <= static_cast<int32_t>(arrival - arrival_)) return;
    Start(timestamp, arrival);
    catchingUp_ = true;
}

tPlayoutMargin::Plan tPlayoutMargin::MakePlan(uint32_t timestamp, uint32_t arrival,
                                              float least) const {
    const double mediaMs = static_cast<int32_t>(timestamp - timestamp_) / 90.0;
    const double late = Lateness(timestamp, arrival);
    const float growth = Growth(late / margin_, mediaMs);

    const float margin = std::max((1 + growth) * margin_, least);
    const float drift = kDrift * margin_;
    const auto delay = static_cast<float>(margin - late);
    return {.delay = delay,
            .margin = late < drift ? delay : margin - drift,
            .timestamp = timestamp,
            .arrival = arrival,
            .lateness = std::max(late - drift, 0.0)};
}

double tPlayoutMargin::Lateness(uint32_t timestamp, uint32_t arrival) const {
    const double mediaMs = static_cast<int32_t>(timestamp - timestamp_) / 90.0;
    return static_cast<int32_t>(arrival - arrival_) - mediaMs + lateness_;
}

void tPlayoutMargin::Follow(const Plan& plan) {
    if (catchingUp_ && static_cast<int32_t>(plan.timestamp - timestamp_) < 0) return;
    catchingUp_ = false;
    timestamp_ = plan.timestamp;
    arrival_ = plan.arrival;
    lateness_ = plan.lateness;
    margin_ = plan.margin;
}
