#pragma once

#include <string>
#include <string_view>

#include "audiodev/audio_mixer.h"

// What a driver's name for a line or a source means: "Front Mic", "Line", "CD".
RecordingLine GetLineOfLabel(std::string_view label);

// How well a source's name says that it records what the speaker plays: 0 is best, -1 not at all.
int GetStereoMixRank(std::string_view label);

// The line that records or plays `line`, such as "Front Mic Playback"; empty without one.
// `direction` is "Playback" or "Capture".
std::string FindCardLine(const CardMixer& card, RecordingLine line, std::string_view direction);
