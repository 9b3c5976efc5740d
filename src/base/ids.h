#pragma once

#include <cstdint>

// The next number for a peer or an RTP channel: counted process-wide from 1, never 0, so that an
// id that outlives its object names nothing else.
uint32_t NextSourceId();
