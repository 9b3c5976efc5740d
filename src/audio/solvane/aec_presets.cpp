/*
 * Builds the table of echo canceller settings, one entry per mode, and maps a mode to its entry.
 * Modes not named here keep the defaults of tAecPreset.
 */
#include "audio/solvane/aec_presets.h"

tAecPresets MakeAecPresets() {
    using Duplex = tAecPreset::Duplex;
    tAecPresets presets;
    // Returns a reference, so the lines below edit the table in place.
    const auto at = [&](SlvMode mode) -> tAecPreset& { return presets[static_cast<size_t>(mode)]; };

    tAecPreset& byFilter = at(SlvMode::HalfDuplexFd);
    byFilter.duplex = Duplex::HalfByFilter;
    byFilter.nlpFloor = 8191;
    byFilter.maySwitch = false;

    at(SlvMode::HalfDuplexTd).duplex = Duplex::Switched;
    at(SlvMode::SpeakerMute).duplex = Duplex::Strong;
    at(SlvMode::CustomDevice).duplex = Duplex::Strong;
    at(SlvMode::CustomDevice).eagerSuppression = true;

    tAecPreset& headset = at(SlvMode::Headset);
    headset.duplex = Duplex::Headset;
    headset.params.comfortNoise = false;
    headset.params.residualSuppression = false;
    headset.maySwitch = false;
    return presets;
}

size_t GetAecPresetIndex(SlvMode mode) {
    const auto index = static_cast<size_t>(mode);
    // Values past the table's 8 entries also fall back to 0, so the result is always a valid
    // index.
    return mode == SlvMode::HeadsetTransparent || index >= tAecPresets{}.size() ? 0 : index;
}
