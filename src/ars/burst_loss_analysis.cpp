/*
 * Turns gaps in the sequence numbers into a wish for parity packets. Each packet, received or
 * lost, goes into a long and a short window, which count how many losses the runs of 5 to 12
 * packets had. Each window picks a protection from its counts, and the one with more parity per
 * data packet becomes the request.
 */
#include "ars/burst_loss_analysis.h"

#include <algorithm>

namespace {

constexpr uint32_t kForgetMs = 20000;
constexpr size_t kNewest = 15;  // packets that don't count yet

}  // namespace

tBurstLossAnalysis::tBurstLossAnalysis(uint32_t maxData, float maxParity)
    : long_(1500, 0.00125, std::min(maxParity, 0.376f), maxData),
      short_(400, 0.0025, std::min(maxParity, 0.45f), maxData) {}

void tBurstLossAnalysis::OnPacket(uint32_t now, uint16_t sequence) {
    if (!started_) {
        started_ = true;
        last_ = sequence;
        return;
    }
    // Signed 16 bits survive the wrap: from 65534 to 1 is 3, so two packets were lost.
    const auto distance = static_cast<int16_t>(sequence - last_);
    if (distance <= 0) return;  // late or repeated
    last_ = sequence;
    if (distance > 1) {
        lossSeen_ = true;
        lastLoss_ = now;
        for (size_t i = std::min<size_t>(distance - 1, long_.Capacity()); i > 0; --i) {
            long_.Push(false);
            short_.Push(false);
        }
    }
    // This packet isn't counted, but last_ stays, so the next one shows no false gap.
    if (lossSeen_ && now - lastLoss_ > kForgetMs) {
        Reset();
        return;
    }
    long_.Push(true);
    short_.Push(true);

    // Compares parity per data packet without dividing: 1 for 5 in the short window beats 1 for 8
    // in the long one, as 1 * 8 > 1 * 5.
    const Model* stronger = &long_;
    if (long_.Data() == 0 ||
        (short_.Data() != 0 && short_.Parity() * long_.Data() > long_.Parity() * short_.Data())) {
        stronger = &short_;
    }
    if (stronger->Data() != 0) {
        request_ = {static_cast<uint8_t>(stronger->Data()),
                    static_cast<uint8_t>(stronger->Parity())};
    }
}

// Forgets the last sequence number too, so that a new stream's first packet isn't taken for a gap.
void tBurstLossAnalysis::Restart() {
    Reset();
    started_ = false;
}

void tBurstLossAnalysis::Reset() {
    long_.Reset();
    short_.Reset();
    request_ = {};
    lossSeen_ = false;
}

tBurstLossAnalysis::Model::Model(size_t window, double target, double maxParity, uint32_t maxData)
    : target_(target),
      maxParity_(maxParity),
      maxData_(maxData),
      lost_(window + kNewest + kLongest + 1) {}

void tBurstLossAnalysis::Model::Reset() {
    // lost_ may keep old entries, since Count reads no further than size_ allows.
    next_ = size_ = 0;
    groups_ = {};
    data_ = parity_ = 0;
}

void tBurstLossAnalysis::Model::Push(bool received) {
    const size_t capacity = lost_.size();
    // The groups that begin with the oldest packet leave before it is overwritten; adding -1 wraps
    // around to subtract one.
    if (size_ == capacity) Count(next_, 1, capacity, static_cast<uint32_t>(-1));
    lost_[next_] = !received;
    const size_t newest = next_;
    next_ = (next_ + 1) % capacity;
    size_ = std::min(size_ + 1, capacity);
    // Adds the groups that end 15 packets before the newest; a step of capacity - 1 walks
    // backwards in the ring.
    if (size_ > kNewest) Count(newest + capacity - kNewest, capacity - 1, size_ - kNewest, 1);
    if (received && size_ == capacity) Choose();
}

void tBurstLossAnalysis::Model::Count(size_t index, size_t step, size_t available,
                                      uint32_t change) {
    uint32_t losses = 0;
    for (size_t length = 1; length <= std::min(available, kLongest); ++length, index += step) {
        losses += lost_[index % lost_.size()];
        if (length >= kShortest) groups_[length][losses] += change;
    }
}

void tBurstLossAnalysis::Model::Choose() {
    for (uint32_t length = kShortest; length <= kLongest; ++length) {
        uint32_t all = 0;
        for (const uint32_t count : groups_[length]) all += count;
        uint32_t broken = all;
        for (uint32_t parity = 0; parity <= maxParity_ * length; ++parity) {
            broken -= groups_[length][parity];
            // `broken` is the groups with more losses than parity. Of 1502 groups of 12 in the
            // long window, 0.00125 allows 1.88, so one may break. If nothing fits, the former
            // choice stays.
            if (length - parity > maxData_ || broken >= target_ * all) continue;
            data_ = length - parity;
            parity_ = parity;
            return;
        }
    }
}
