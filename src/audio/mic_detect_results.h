#pragma once

#include <cstdint>
#include <string>
#include <vector>

// What the microphone search has heard from one device. Levels are mean powers of 16-bit samples.
struct tMicDetectEntry {
    std::string name;
    uint32_t switches = 0;  // of the microphone's line, such as a boost
    uint32_t bestMask = 0;  // how they stood when it was loudest
    uint32_t micLevel = 0;
    uint32_t lineInLevel = 0;
    bool lineInMeasured = false;
    bool usbOrBluetooth = false;
};

struct tMicDetectChoice {
    int index = -1;  // none
    bool isMicrophone = true;
};

// Entry 0 stands for the system's default device and gets what was heard from the one that bears
// `defaultName`. It wins when it is alive, else the loudest of those that are.
tMicDetectChoice ChooseMicrophone(std::vector<tMicDetectEntry>& entries,
                                  const std::string& defaultName);
