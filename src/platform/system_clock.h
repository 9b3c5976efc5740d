#pragma once

#include "platform/clock.h"

// For tests of the whole engine, before it starts and after it has ended: what Clock::System gives.
// The clock lasts until the end of the program; null brings the real one back.
void ReplaceSystemClock(const Clock* clock);
