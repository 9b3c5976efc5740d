#pragma once

#include <optional>

#include "rtp/rtp_session.h"

// What the library's own files share.

enum class RTP_Origin { Rtp, Rtcp, Csrc };

struct RTP_Resolved {
    RTP_Link* link = nullptr;
    RTP_Error error = RTP_Error::Ok;
};

// Finds the link of a source, or binds the source to a peer.
RTP_Resolved RTP_ResolveSource(RTP_Channel& channel, uint32_t ssrc, RTP_Origin origin,
                               const RTP_Address& sender, std::string_view cname = {});
RTP_Link* RTP_FindLink(RTP_Channel& channel, uint32_t peer);
RTP_Link* RTP_FindActiveLink(RTP_Channel& channel, uint32_t ssrc);

// Makes the link inactive; it keeps the SSRC.
void RTP_ReleaseSource(RTP_Channel& channel, RTP_Link& link);
// Late packets of a source that said BYE don't bring it back.
void RTP_RememberDeparted(RTP_Channel& channel, uint32_t ssrc, uint32_t now);
void RTP_ForgetDeparted(RTP_Channel& channel);

std::optional<uint32_t> RTP_GenerateSsrc(RTP_Channel& channel);

// value x to / from
uint64_t RTP_ScaleTimestamp(uint64_t value, uint32_t to, uint32_t from);

inline uint16_t ReadBig16(const uint8_t* p) {
    return static_cast<uint16_t>(p[0] << 8 | p[1]);
}
inline uint32_t ReadBig32(const uint8_t* p) {
    return uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3];
}
inline void WriteBig16(uint8_t* p, uint32_t value) {
    p[0] = static_cast<uint8_t>(value >> 8);
    p[1] = static_cast<uint8_t>(value);
}
inline void WriteBig32(uint8_t* p, uint32_t value) {
    WriteBig16(p, value >> 16);
    WriteBig16(p + 2, value);
}
