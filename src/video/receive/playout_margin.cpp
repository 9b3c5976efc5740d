#include "video/receive/playout_margin.h"

#include <algorithm>

namespace {

constexpr float kDrift = 0.001f;  // what the expected arrival gives way for each late packet

// The next margin, for a packet that needed so much of this one and was made so long after the
// last. A single late picture is shown late; those that come often are waited for.
double NextMargin(double margin, double needed, double mediaMs) {
    constexpr double kRisePerMs = 0.5;
    constexpr double kLongestRise = 150;  // more is a line that is too full: pictures go on
    constexpr double kFallPerMs = 0.0003;
    if (needed > margin) {
        const double raised = std::min(margin + mediaMs * kRisePerMs, kLongestRise);
        return std::min(needed, std::max(margin * 1.03, raised));
    }
    return margin * (1 - std::clamp(mediaMs * kFallPerMs, 0.0, 0.9));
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
    const float margin = std::max(static_cast<float>(NextMargin(margin_, late, mediaMs)), least);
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
