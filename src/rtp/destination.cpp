#include "rtp/destination.h"

tDestination::tDestination(const RTP_Address& named) : named_(named) {
    GoTo(named, 0);
}

void tDestination::GoTo(const RTP_Address& rtp, uint32_t now) {
    track_.OnPacket(rtp, now);
    reportsPort_ = 0;
}

void tDestination::OnSource(uint32_t ssrc, const RTP_Address& from) {
    if (from != Rtp() && from != Rtcp()) return;
    if (!partner_) partner_ = ssrc;
    if (partner_ != ssrc) isShared_ = true;
}

bool tDestination::OnDatagram(const RTP_Address& from, uint32_t now) {
    if (from == Rtp()) {
        track_.OnPacket(from, now);
        return false;
    }
    if (from != named_) return false;
    GoTo(named_, now);
    return true;
}

bool tDestination::OnNumber(const tSourceTrack::Number& number, const RTP_Address& from,
                            bool isCiphered, uint32_t now) {
    constexpr uint32_t kMostWrong = 3;
    constexpr uint32_t kLongEnoughMs = 200;
    OnSource(number.ssrc, from);  // it may have been known from elsewhere
    if (partner_ != number.ssrc) return false;
    const bool isWrong = !isCiphered && track_.IsWrong(number.sequence, now);
    if (from == Rtp()) {
        // A wrong one may be a stranger's in the partner's name.
        if (!isWrong) track_.OnNumber(number.sequence, now);
        return false;
    }
    wrongNumbers_ += isWrong;
    if (isShared_ || (!isCiphered && (reporter_ != partner_ || wrongNumbers_ >= kMostWrong)))
        return false;
    if (!track_.HasMoved(from, number, kLongEnoughMs, now)) return false;
    GoTo(from, now);
    track_.OnNumber(number.sequence, now);
    return true;
}

// A neighbour behind the same router may play his reports back.
void tDestination::OnRtcp(uint32_t ssrc, const RTP_Address& from, uint32_t now) {
    constexpr uint32_t kSilentMs = 20'000;
    if (partner_ != ssrc || !from.SameHost(Rtp())) return;
    const bool isFree = reportsPort_ == 0 || now - lastReport_ > kSilentMs;
    if (from.port != reportsPort_ && !isFree) return;
    reportsPort_ = from.port;
    lastReport_ = now;
}
