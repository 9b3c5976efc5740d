#include "rtp/source_track.h"

void tSourceTrack::OnPacket(const RTP_Address& from, uint32_t now) {
    home_ = from;
    heard_ = now;
    goesOn_ = false;
}

void tSourceTrack::OnNumber(uint16_t sequence, uint32_t now) {
    constexpr uint32_t kFastest = 2000;  // more is a jump
    const int step = StepTo(sequence);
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

bool tSourceTrack::IsWrong(uint16_t sequence, uint32_t now) const {
    const int step = StepTo(sequence);
    return numbered_ && (step <= -kMostLate || step > MostSent(now - sequenceTick_));
}

bool tSourceTrack::HasMoved(const RTP_Address& from, const Number& number, uint32_t longEnough,
                            uint32_t now, uint32_t silentMs) {
    if (from == home_) return false;
    const bool goesOn = GoesOn(from, number.sequence, longEnough, now);
    const bool isNewest = number.isKeepAlive && IsNewest(number.sequence);
    return (goesOn || isNewest) && !WasHeardSince(silentMs, now);
}

bool tSourceTrack::GoesOn(const RTP_Address& from, uint16_t sequence, uint32_t longEnough,
                          uint32_t now) {
    if (numbered_ ? StepTo(sequence) <= 0 || IsWrong(sequence, now) : heard_ == 0) return false;
    if (goesOn_ && from == elsewhere_) {
        return sequence != first_ && now - firstTick_ >= longEnough;
    }
    goesOn_ = true;
    elsewhere_ = from;
    first_ = sequence;
    firstTick_ = now;
    return false;
}
