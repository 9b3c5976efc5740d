#pragma once

#include "rtp/rtcp_packet.h"

// The name and the subtype of an RTCP APP packet can be a check code over its data: so a receiver
// tells the engine's own reports from an application's packets. Both are false unless the data is a
// whole number of words and not empty.
bool MakeRtcpAppCheckCode(RTCP_Packet& app);
bool VerifyRtcpAppCheckCode(const RTCP_Packet& app);
