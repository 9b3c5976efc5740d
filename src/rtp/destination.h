#pragma once

#include <cstdint>
#include <optional>

#include "rtp/rtp_address.h"
#include "rtp/source_track.h"

// Where a session's packets go: to the address that the client named, and after the partner when he
// goes on from another one. No stranger may draw them to himself, so in doubt they stay:
//
// - Only the partner is followed: the sole source that was ever heard from where we send to. An
//   address that several share, a relay's or a mixer's, is never left. Without a cipher he must
//   also have reported on what we send, as whoever only forges his address never receives it.
// - He has moved when the old address has been silent for a second, and his numbers have gone on
//   elsewhere for 0.2 s: copies of his packets may overtake them, but not by that much. Without a
//   cipher one keep-alive will do, as he may be muted; but there three wrong numbers mean that
//   somebody guesses, and then nobody is followed any more.
// - Whatever comes from the address that the client named brings the call back there at once.
//
// RTCP goes to RTP's next port, and also to the one from which his comes: routers may give it one
// of its own, but some ends only send from there. The next one may then be somebody else's, who
// takes us for a participant that says nothing.
//
// Without a cipher, whoever has seen the packets of a call can still draw it to himself while the
// partner is silent. Its owner's lock guards it.
class tDestination {
public:
    tDestination() = default;  // nowhere, or where only the client knows
    explicit tDestination(const RTP_Address& named);

    const RTP_Address& Rtp() const { return track_.Home(); }
    RTP_Address Rtcp() const {
        RTP_Address next = Rtp();
        ++next.port;
        return next;
    }
    // Of the same host, where RTCP goes too; 0: none.
    uint16_t OtherRtcpPort() const { return reportsPort_ == Rtcp().port ? 0 : reportsPort_; }
    bool WasHeardSince(uint32_t ms, uint32_t now) const { return track_.WasHeardSince(ms, now); }
    bool IsPartner(uint32_t ssrc) const { return partner_ == ssrc; }
    bool HasFallenSilent(uint32_t now) const {
        return partner_ && !WasHeardSince(tSourceTrack::kSilentMs, now);
    }
    // To one host, and not to this one: whoever speaks from here may be anybody.
    bool IsOtherHost(const RTP_Address& address) const {
        return Rtp().kind != RTP_Address::kClient && !Rtp().SameHost(address);
    }

    void OnSource(uint32_t ssrc, const RTP_Address& from);
    void OnRtcp(uint32_t ssrc, const RTP_Address& from, uint32_t now);
    void OnReportOnUs(uint32_t ssrc) { reporter_ = ssrc; }

    // Each is true when packets go elsewhere from now on.
    bool OnDatagram(const RTP_Address& from, uint32_t now);  // whatever is in it
    bool OnNumber(const tSourceTrack::Number& number, const RTP_Address& from, bool isCiphered,
                  uint32_t now);

private:
    void GoTo(const RTP_Address& rtp, uint32_t now);

    RTP_Address named_;
    uint16_t reportsPort_ = 0;  // from which the partner's come
    uint32_t lastReport_ = 0;
    tSourceTrack track_;                // of the partner; its home is where RTP goes
    std::optional<uint32_t> partner_;   // by SSRC, as the next one
    std::optional<uint32_t> reporter_;  // who last reported on us
    bool isShared_ = false;
    uint32_t wrongNumbers_ = 0;
};
