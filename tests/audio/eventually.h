/*
 * Polls a condition every 5 ms, waiting on an event that nobody sets, until it holds or time is
 * up.
 */
#pragma once

#include "platform/event.h"

// Waits for what another thread does.
template <typename Condition>
bool Eventually(Condition condition, uint32_t ms = 5000) {
    Event never(Event::Reset::Manual);
    for (uint32_t waited = 0; waited < ms; waited += 5) {
        if (condition()) return true;
        never.Wait(5);
    }
    return false;
}
