#include "rtp/destination.h"

tDestination::tDestination(const RTP_Address& named) : named_(named) {
    GoTo(named, 0);
}

void tDestination::GoTo(const RTP_Address& rtp, uint32_t now) {
    track_.OnPacket(rtp, now);
    rtcp_ = rtp;
    ++rtcp_.port;
}

void tDestination::OnSource(uint32_t ssrc, const RTP_Address& from) {
    if (from != Rtp() && from != Rtcp()) return;
    if (!partner_) {
        partner_ = ssrc;
        reportsSent_ = 0;  // he has had none of the earlier ones
    }
    if (partner_ != ssrc) isShared_ = true;
}

bool tDestination::OnDatagram(const RTP_Address& from, uint32_t now) {
    if (from == Rtp()) {
        track_.OnPacket(from, now);
        return false;
    }
    if (from != named_) return false;
    GoTo(named_, now);
    rtcpPort_ = RtcpPort::Assumed;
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
    rtcpPort_ = RtcpPort::Asked;
    return true;
}

// A report from another port tells the right one only when it should know of ours and doesn't: some
// ends send reports from one port and take them at another.
bool tDestination::OnRtcp(uint32_t ssrc, const RTP_Address& from, const RTCP_ReportBlock* onUs,
                          uint32_t now) {
    if (rtcpPort_ == RtcpPort::Known || partner_ != ssrc || !from.SameHost(Rtp())) return false;
    if (rtcpPort_ == RtcpPort::Assumed) {
        const bool isRight = from == rtcp_ || (onUs && onUs->lastReport != 0);
        if (isRight) rtcpPort_ = RtcpPort::Known;
        // One may get lost, and the last one may still have been on its way.
        const bool hasHadTwo = reportsSent_ >= 2 && now - secondSentAt_ >= 1000;
        if (isRight || !onUs || !hasHadTwo) return false;
    }
    rtcpPort_ = RtcpPort::Known;
    rtcp_ = from;
    return true;
}

void tDestination::OnReportSent(uint32_t now) {
    if (++reportsSent_ == 2) secondSentAt_ = now;
}
