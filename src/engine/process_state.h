#pragma once

#include <atomic>
#include <cstdint>

#include "base/owed_calls.h"
#include "engine/channel_table.h"
#include "platform/lock.h"

// What belongs to the process and not to one engine: it is there before ZelInit, and is never
// destroyed, since a program may end without ZelExit while threads of the engine still run. A
// forked child has its own, and no engine.

tLock& LifeLock();     // held while an engine is made or ended
tFairLock& ApiLock();  // held by an export for its whole length

// Client callbacks of the kind that may call exports, in the order the client sees them. Posted
// with a channel's handle, or one of the numbers below, as their owner.
tOwedCalls& EngineEvents();
constexpr uint32_t kWizardEvents = 0xFFFFFFFE;
constexpr uint32_t kMicDetectEvents = 0xFFFFFFFD;
constexpr uint32_t kPreviewEvents = 0xFFFFFFFC;

tChannelTable& Channels();

// What the client set last; logs made later begin with it.
std::atomic<uint32_t>& GlobalLogLevel();
