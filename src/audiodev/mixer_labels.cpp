/*
 * Sorts the free-form names of sources and card controls into a few kinds by looking for known
 * words in them. Card controls go through the same test as source labels, with the part of their
 * name before the direction word as the label.
 */
#include "audiodev/mixer_labels.h"

#include <algorithm>
#include <iterator>

#include "audiodev/device_names.h"

namespace {

// USB devices name their sources in their makers' languages.
constexpr std::string_view kMicrophones[] = {"Mic", "麦克风", "Микрофон"};
// Order is rank, and the first match wins: "Stereo Mix" gives 0, though it also holds the
// catch-all "Mix", which gives 7 and so must stay last.
constexpr std::string_view kStereoMixes[] = {"Stereo Mix", "Mono Mix",      "What U Hear", "Sum",
                                             "Wave/MP3",   "Record Master", "立体声混音",  "Mix"};

bool Contains(std::string_view label, std::string_view word) {
    return label.size() >= word.size() && StrContainsNoCase(label, word);
}

}  // namespace

RecordingLine GetLineOfLabel(std::string_view label) {
    const auto isNamed = [&](std::string_view word) { return Contains(label, word); };
    if (std::ranges::any_of(kMicrophones, isNamed)) return RecordingLine::Microphone;
    return isNamed("Line") && !isNamed("Line Out") ? RecordingLine::LineIn : RecordingLine::Other;
}

int GetStereoMixRank(std::string_view label) {
    const auto found = std::ranges::find_if(
        kStereoMixes, [&](std::string_view name) { return Contains(label, name); });
    return found == std::end(kStereoMixes) ? -1 : int(found - std::begin(kStereoMixes));
}

std::string FindCardLine(const CardMixer& card, RecordingLine line, std::string_view direction) {
    for (const CardControl& control : card.Controls()) {
        const size_t end = control.name.find(direction);
        // With "Playback", "Front Mic Playback Volume" has its end at 10: "Front Mic " is tested
        // and "Front Mic Playback" returned. A control that begins with the direction names no
        // line.
        if (end == std::string::npos || end == 0) continue;
        if (GetLineOfLabel(std::string_view(control.name).substr(0, end)) == line)
            return control.name.substr(0, end + direction.size());
    }
    return "";
}
