#include "audiodev/wave_in_mixer.h"

#include <algorithm>
#include <utility>

#include "audiodev/mixer_labels.h"

tWaveInMixer::tWaveInMixer(tLog* log, tMessageHub* hub, AudioBackend& backend,
                           tWaveDeviceEnum& devices, tWaveDeviceEnum& outputs)
    : log_(log),
      backend_(backend),
      outputs_(outputs),
      device_(log, hub, devices, kDeviceNoMicrophone),
      gain_(log) {
    Open();
}

int32_t tWaveInMixer::Open() {
    const tLockGuard guard(lock_);
    gain_.Reset();
    choice_ = nullptr;
    sources_.clear();
    stereoMix_ = selected_ = -1;
    lastOf_.fill(-1);
    hasMonitor_ = false;
    const int32_t result = device_.Open();
    if (device_.Card()) {
        FindSources();
        hasMonitor_ = stereoMix_ < 0 && !FindMonitor().empty();
    }
    if (hasMonitor_) {
        stereoMix_ = int32_t(sources_.size());
        sources_.push_back({"Monitor", RecordingLine::Other});
    }
    RecordMonitor(isMonitored_ && hasMonitor_);  // the output device may be another one now
    if (!device_.Card()) return result;
    RefreshSelectedSource();
    if (!gain_.volume.IsPresent()) {
        LogPrintfSafe(log_, kLogWarnings,
                      "Mixer: controls not found. Continue without gain control.");
    }
    LogSource("Mic", GetLineIndex(RecordingLine::Microphone));
    LogSource("Line", GetLineIndex(RecordingLine::LineIn));
    LogSource("StereoMix", stereoMix_);
    return kDeviceOk;
}

void tWaveInMixer::FindSources() {
    const CardMixer& card = *device_.Card();
    for (const char* const name : {"Capture Source", "Input Source"}) {
        const CardControl* const found = card.Find(name);
        if (!choice_ && found && found->items.size() > 1) choice_ = found;
    }
    if (!choice_) {
        sources_.push_back({"Mic", RecordingLine::Microphone});
        return;
    }
    LogPrintfSafe(log_, kLogFull, "Mixer: MUX control found, %u items (%u on line %08X)",
                  uint32_t(choice_->items.size()), choice_->id, 0u);
    for (const std::string& label : choice_->items)
        sources_.push_back({label, GetLineOfLabel(label)});
    stereoMix_ = FindStereoMix();
    if (std::ranges::any_of(
            sources_, [](const Source& source) { return source.type != RecordingLine::Other; })) {
        return;
    }
    // A card with names of its own: the first source has to be the microphone.
    const int32_t first = stereoMix_ == 0;
    if (size_t(first) < sources_.size()) sources_[size_t(first)].type = RecordingLine::Microphone;
}

std::string tWaveInMixer::FindMonitor() const {
    const auto speaker = outputs_.GetDeviceOrDefault();
    return speaker ? speaker->monitor : "";
}

bool tWaveInMixer::RecordMonitor(bool record) {
    const std::string monitor = record ? FindMonitor() : "";
    isMonitored_ = !monitor.empty();
    backend_.RedirectCapture(monitor);
    return isMonitored_ == record;
}

int32_t tWaveInMixer::FindStereoMix() const {
    int32_t index = -1;
    int best = -1;
    for (size_t i = 0; i < sources_.size(); ++i) {
        const int rank = GetStereoMixRank(sources_[i].label);
        if (sources_[i].type != RecordingLine::Other || rank < 0 || (best >= 0 && rank >= best))
            continue;
        best = rank;
        index = int32_t(i);
    }
    return index;
}

void tWaveInMixer::LogSource(const char* what, int32_t index) const {
    if (index < 0) return;
    LogPrintfSafe(log_, kLogFull, "Mixer: %s detected: index=%u; line=%08X; name='%s'", what,
                  uint32_t(index), uint32_t(index), sources_[size_t(index)].label.c_str());
}

// Most cards have one volume for all sources, some one for each, and USB devices name their only
// one after what they are.
void tWaveInMixer::OpenGain() {
    gain_.Reset();
    wanted_ = 0;
    if (isMonitored_) return;
    CardMixer& card = *device_.Card();
    const Source& source = sources_[size_t(selected_)];
    const std::string only = choice_ ? "" : FindCardLine(card, RecordingLine::Other, "Capture");
    for (const std::string& line : {source.label + " Capture", std::string("Capture"),
                                    FindCardLine(card, source.type, "Capture"), only}) {
        if (gain_.Open(card, uint32_t(selected_), line)) return;
    }
}

uint32_t tWaveInMixer::GetHandle() const {
    const tLockGuard guard(lock_);
    return device_.GetHandle();
}

bool tWaveInMixer::HasVolumeControl() const {
    const tLockGuard guard(lock_);
    return gain_.volume.IsPresent();
}

int32_t tWaveInMixer::GetVolume(uint16_t& volume) const {
    const tLockGuard guard(lock_);
    uint32_t value;
    const int32_t result = gain_.volume.Get(value);
    // While the card has but rounded it: else many small steps would lead nowhere.
    if (result == kDeviceOk && value == gain_.volume.Round(wanted_)) value = wanted_;
    volume = uint16_t(value);
    return result;
}

int32_t tWaveInMixer::SetVolume(uint32_t volume) {
    const tLockGuard guard(lock_);
    wanted_ = volume & 0xFFFF;
    return gain_.volume.Set(wanted_);
}

int32_t tWaveInMixer::GetMute(bool& mute) const {
    const tLockGuard guard(lock_);
    uint32_t value;
    const int32_t result = gain_.mute.Get(value);
    mute = value != 0;
    return result;
}

int32_t tWaveInMixer::SetMute(bool mute) {
    const tLockGuard guard(lock_);
    return gain_.mute.Set(mute);
}

bool tWaveInMixer::OnControlChange(uint32_t control, uint16_t& volume) {
    const tLockGuard guard(lock_);
    uint32_t value;
    if (!gain_.volume.CheckChanged(control, value)) return false;
    volume = uint16_t(value);
    return true;
}

// Of several microphones the one that was heard last, else the first.
int32_t tWaveInMixer::GetLineIndex(RecordingLine line) const {
    const tLockGuard guard(lock_);
    if (line != RecordingLine::Microphone && line != RecordingLine::LineIn) return -1;
    if (const int32_t last = lastOf_[size_t(line)]; last >= 0) return last;
    const auto found = std::ranges::find(sources_, line, &Source::type);
    return found == sources_.end() ? -1 : int32_t(found - sources_.begin());
}

int32_t tWaveInMixer::GetStereoMixIndex() const {
    const tLockGuard guard(lock_);
    return stereoMix_;
}

bool tWaveInMixer::MixesPlaybackLines() const {
    const tLockGuard guard(lock_);
    return !hasMonitor_;
}

RecordingLine tWaveInMixer::GetLineType(int32_t index) const {
    const tLockGuard guard(lock_);
    return index >= 0 && size_t(index) < sources_.size() ? sources_[size_t(index)].type
                                                         : RecordingLine::Other;
}

bool tWaveInMixer::SelectSource(int32_t index) {
    const tLockGuard guard(lock_);
    if (index < 0 || size_t(index) >= sources_.size()) {
        LogPrintfSafe(log_, kLogWarnings, "Mixer: invalid source line specified (%d)", index);
        return false;
    }
    const bool isMonitor = hasMonitor_ && index == stereoMix_;
    if (!RecordMonitor(isMonitor)) return false;
    if (choice_ && !isMonitor && !device_.Card()->Set(*choice_, index)) {
        LogPrintfSafe(log_, kLogWarnings,
                      "Mixer: can't set MUX control value %d (MUX control ID: %u, Items count: "
                      "%u); err=%d",
                      index, choice_->id, uint32_t(sources_.size()), kDeviceFailed);
        return false;
    }
    RefreshSelectedSource();
    return selected_ == index;
}

int32_t tWaveInMixer::GetSelectedSource() const {
    const tLockGuard guard(lock_);
    if (isMonitored_) return stereoMix_;
    if (!choice_) return sources_.empty() ? -1 : 0;
    return device_.Card()->Get(*choice_).value_or(-1);
}

void tWaveInMixer::RefreshSelectedSource() {
    const tLockGuard guard(lock_);
    const int32_t now = GetSelectedSource();
    if (now < 0 || std::exchange(selected_, now) == now) return;
    lastOf_[size_t(GetLineType(now))] = now;
    OpenGain();
}
