#pragma once

#include <cstdint>
#include <functional>

// Who hears of the wizard's or the microphone search's progress. Called on their threads, which
// hold no lock then; either may be empty.
struct tAssistantListener {
    std::function<void(uint32_t percent)> progress;
    // The last call, when all settings are as they were. 1: the wizard succeeded; the search says
    // 0.
    std::function<void(uint32_t status)> finished;
};
