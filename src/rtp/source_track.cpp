#include "rtp/source_track.h"

#include <algorithm>

void tSourceTrack::OnPacket(const RTP_Address& from, uint32_t now) {
    home_ = from;
    heard_ = now;
    waiting_ = false;
}

void tSourceTrack::OnMedia(uint16_t sequence, uint32_t now) {
    constexpr int kMostLate = 100;
    constexpr uint32_t kFastest = 2000;  // more is a jump
    const int step = static_cast<int16_t>(sequence - sequence_);
    if (numbered_ && step <= 0 && step > -kMostLate) return;
    const uint32_t elapsed = now - secondsStart_;
    if (!numbered_ || step < 0 || elapsed >= 1000) {
        const uint32_t count = static_cast<uint16_t>(sequence - secondsFirst_);
        if (numbered_ && step > 0) {
            fastest_ = std::clamp(count * 1000 / elapsed, fastest_, kFastest);
        }
        secondsFirst_ = sequence;
        secondsStart_ = now;
    }
    numbered_ = true;
    sequence_ = sequence;
    sequenceTick_ = now;
}

bool tSourceTrack::GoesOn(const RTP_Address& from, uint16_t sequence, uint32_t now) {
    if (!numbered_) return false;
    if (waiting_ && from == elsewhere_ && sequence == next_) return true;
    const int step = static_cast<int16_t>(sequence - sequence_);
    if (step <= 0 || static_cast<uint32_t>(step) > MostSent(now - sequenceTick_)) return false;
    waiting_ = true;
    elsewhere_ = from;
    next_ = static_cast<uint16_t>(sequence + 1);
    return false;
}
