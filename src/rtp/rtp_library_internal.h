#pragma once

#include <optional>

#include "base/big_endian.h"
#include "rtp/rtp_library.h"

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
// Late packets of a source that said BYE don't bring it back, for a second.
void RTP_ForgetDeparted(RTP_Channel& channel);

std::optional<uint32_t> RTP_GenerateSsrc(RTP_Channel& channel);

// value x to / from
uint64_t RTP_ScaleTimestamp(uint64_t value, uint32_t to, uint32_t from);
