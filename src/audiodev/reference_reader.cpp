#include "audiodev/reference_reader.h"

#include <algorithm>
#include <cmath>

#include "platform/audio/sinc_table.h"

namespace {

// Of the devices' positions, which aren't exact.
constexpr double kSmoothing = 1 / 64.0;
constexpr double kFreeMs = 2;
constexpr double kLeapMs = 6;
constexpr double kDoubtfulMs = 8;
constexpr double kWrongMs = 30;
constexpr uint32_t kFirstBuffers = 20;
constexpr uint32_t kSettled = 200;  // buffers after which the lead is known

// An echo comes after its reference, and that must be written by then.
constexpr double kShortestLeadMs = 7;
constexpr double kLongestLeadMs = 25;

// A lead that is off by a millisecond is put right within some 10 s: the canceller follows that.
constexpr double kPace = 1e-4;
constexpr double kDriftGain = 2.5e-8;
constexpr double kMostDrift = 2e-3;

const SincTable& Table() {
    static const SincTable& table = *new SincTable(1, 1024);
    return table;
}

}  // namespace

void tReferenceReader::Open(uint32_t size, double ms) {
    *this = {};
    bufferMs_ = ms;
    sound_.resize(size);
    near_.resize(size + Table().Taps() + 1);
}

tReferenceReader::Place tReferenceReader::Follow(double delayMs, bool isHeard) {
    const double leadMs = delayMs + bufferMs_ - behindMs_;
    offMs_ = leadMs - leadMs_;
    if (!isPlaced_) {
        // On a buffer's edge.
        isPlaced_ = isHeard;
        settled_ = 0;
        behindMs_ = std::floor(delayMs / bufferMs_) * bufferMs_;
        leadMs_ = delayMs + bufferMs_ - behindMs_;
        return Place::Kept;
    }
    if (std::abs(offMs_) < kDoubtfulMs) {
        lost_ = 0;
        FollowDrift(leadMs);
        return Place::Kept;
    }
    // One late look at a position means nothing. The first place came from no more than that,
    // before the devices ran steadily.
    const bool isLikely = std::abs(offMs_) >= kWrongMs || settled_ < kFirstBuffers;
    if (++lost_ < (isLikely ? 3 : 50)) return Place::Doubtful;
    lost_ = 0;
    behindMs_ += offMs_;
    return Place::FoundAnew;
}

void tReferenceReader::FollowDrift(double leadMs) {
    leadMs_ += (leadMs - leadMs_) * kSmoothing;
    if (settled_ < kSettled) {
        ++settled_;
        wantedMs_ = std::clamp(leadMs_, kShortestLeadMs, kLongestLeadMs);
    }
    const double off = leadMs_ - wantedMs_;
    if (std::abs(off) > kLeapMs) {  // some sound was lost, not just late
        behindMs_ += off;
        leadMs_ -= off;
        return;
    }
    const double beyond = off - std::clamp(off, -kFreeMs, kFreeMs);
    drift_ = std::clamp(drift_ + beyond * kDriftGain, -kMostDrift, kMostDrift);
    pace_ = 1 - std::clamp(drift_ + beyond * kPace, -kMostDrift, kMostDrift);
}

std::span<const int16_t> tReferenceReader::Read(tWaveBuffers& buffers, uint32_t next) {
    const uint32_t size = uint32_t(sound_.size());
    if (!size) return {};
    const SincTable& table = Table();
    const uint32_t before = table.Taps() / 2 - 1;
    const double perMs = size / bufferMs_;
    const double place = -behindMs_ * perMs;  // from the end of what is written
    const int64_t first = int64_t(std::floor(place));
    const int64_t ring = int64_t{buffers.Count()} * size;
    for (size_t i = 0; i < near_.size(); ++i) {
        const int64_t at = first - before + int64_t(i);
        // What isn't written yet holds the sound of the last round.
        if (at >= 0 || at < -ring) {
            near_[i] = 0;
            continue;
        }
        const auto in = uint64_t(ring + int64_t{next} * size + at) % uint64_t(ring);
        near_[i] = buffers[uint32_t(in / size)].reference[in % size];
    }
    double at = place - double(first);
    for (int16_t& sample : sound_) {
        const auto whole = uint32_t(at);
        const auto step = uint32_t((at - whole) * table.Steps());
        sample = step == 0 && pace_ == 1 ? near_[whole + before]
                                         : table.Interpolate(&near_[whole], step);
        at += pace_;
    }
    behindMs_ -= bufferMs_ * pace_;
    return sound_;
}
