/*
 * Picks the device with the strongest signal from the measured levels, with the default device in
 * entry 0 taking precedence; the entries must not be empty.
 */
#include "audio/mic_detect_results.h"

#include <algorithm>

namespace {

constexpr uint32_t kAliveLevel = 20000;
constexpr uint32_t kAliveUsbLevel = 300;

// Such a microphone has no open jack beside it that could hum.
bool IsAliveUsb(const tMicDetectEntry& entry) {
    return entry.usbOrBluetooth && !entry.lineInMeasured && entry.micLevel > kAliveUsbLevel;
}

}  // namespace

tMicDetectChoice ChooseMicrophone(std::vector<tMicDetectEntry>& entries,
                                  const std::string& defaultName) {
    const auto preferred = std::ranges::find(entries, defaultName, &tMicDetectEntry::name);
    if (preferred != entries.end()) {
        // The copy takes over levels and switches, but entry 0 keeps its own name, by which it is
        // selected later.
        const std::string name = std::move(entries[0].name);
        entries[0] = *preferred;
        entries[0].name = name;
    }
    const tMicDetectEntry& first = entries[0];
    // Exactly 20000 isn't enough to win outright here, but takes part in the comparison below.
    if (std::max(first.micLevel, first.lineInLevel) > kAliveLevel || IsAliveUsb(first)) {
        return {0, first.micLevel > first.lineInLevel};
    }
    tMicDetectChoice choice;
    uint32_t best = 0;
    const auto consider = [&](size_t index, bool isMicrophone, uint32_t level) {
        // Equal levels keep the earlier one, so entry 0 beats the device it was copied from.
        if (level <= best) return;
        best = level;
        choice = {static_cast<int>(index), isMicrophone};
    };
    for (size_t i = 0; i < entries.size(); ++i) {
        const tMicDetectEntry& entry = entries[i];
        if (entry.micLevel >= kAliveLevel || IsAliveUsb(entry)) consider(i, true, entry.micLevel);
        if (entry.lineInLevel >= kAliveLevel) consider(i, false, entry.lineInLevel);
    }
    return choice;
}
