#pragma once

#include "base/pool.h"
#include "rtp/rtp_packet.h"

// A received packet of our own: the record and, behind it, its bytes, in one block of a pool.
using tPooledPacket = tBlockPtr<RTP_Packet>;

// Null when the packet is larger than the pool's blocks, or no memory is left.
tPooledPacket CopyToPool(tiAllocator& pool, const RTP_Packet& packet);
