/*
 * Keeps track of the input's selected source and, while the stereo mix is recorded, sets the
 * speaker's microphone and line-in playback to match the line chosen before it. Work goes in two
 * steps: RefreshRecordingLine reads the mixer into current_ and saved_, then DetectStereoMix
 * compares that with isStereoMix_ and treats a difference as the user's doing. The speaker is
 * touched only while isRouted_ is set, which capture start and stop control. A device change is
 * bracketed by BeginDeviceChange and EndDeviceChange, between which starts and stops change no
 * routing.
 */
#include "audiodev/recording_route.h"

#include <utility>

namespace {

constexpr uint32_t kAudibleVolume = 0xE000;

}  // namespace

tRecordingRoute::tRecordingRoute(tLog* log, tInputMixer& input, tOutputMixer& output, OnLine onLine)
    : log_(log),
      input_(input),
      onLine_(std::move(onLine)),
      microphone_(log, output.GetPlaybackLine(RecordingLine::Microphone)),
      lineIn_(log, output.GetPlaybackLine(RecordingLine::LineIn)) {
    // A stereo mix that is selected already counts as the user's, so the destructor won't move the
    // input away from it.
    RefreshRecordingLine(false);
    DetectStereoMix();
}

tRecordingRoute::~tRecordingRoute() {
    RefreshRecordingLine(false);
    // Gives the volumes back first; the input is then moved only if the client, not the user,
    // chose the stereo mix.
    Unroute();
    if (isStereoMix_ && !isFromOutside_) RestoreRecordingLine(true);
}

int32_t tRecordingRoute::RefreshRecordingLine(bool tell) {
    input_.RefreshSelectedSource();
    const int32_t index = input_.GetSelectedSource();
    if (index == current_) return index;
    // Only a step onto the stereo mix is remembered: from source 0 to a mix at 2, saved_ becomes 0
    // and current_ 2. Stepping off leaves saved_ alone.
    if (IsStereoMix(index)) saved_ = current_;
    current_ = index;
    if (tell) onLine_(input_.GetLineType(index));
    return index;
}

bool tRecordingRoute::IsStereoMix(int32_t index) const {
    // Both indexes are negative when there is nothing to name; without the first test, -1 would
    // equal -1 and pass for a stereo mix.
    return index >= 0 && index == input_.GetStereoMixIndex();
}

bool tRecordingRoute::Select(int32_t index) {
    // Reads the source back, so a mixer that accepts the call but stays where it was counts as a
    // failure. This also brings current_ and saved_ up to date.
    return input_.SelectSource(index) && RefreshRecordingLine() == index;
}

bool tRecordingRoute::DetectStereoMix() {
    const bool isStereoMix = IsStereoMix(current_);
    if (isStereoMix == isStereoMix_) return isStereoMix_;
    if (isStereoMix) {
        EnterStereoMix(true);
    } else {
        // The input has left the stereo mix already, so only the speaker's settings are given back
        // and the new source stays.
        RestoreRecordingLine(false);
        isStereoMix_ = isFromOutside_ = false;
    }
    LogPrintfSafe(log_, kLogWarnings, "AudioInterface: Detect stereo mix mode change (%u)",
                  uint32_t(isStereoMix_));
    return isStereoMix_;
}

void tRecordingRoute::EnterStereoMix(bool fromOutside) {
    // Without a running capture only the flags change; OnCaptureStarted does the routing later.
    if (isRouted_) ApplyStereoMixRouting();
    isStereoMix_ = true;
    isFromOutside_ = fromOutside;
}

// `previous` is the line that was audible until now, if any.
void tRecordingRoute::ApplyStereoMixRouting(int32_t previous) {
    if (saved_ < 0) saved_ = input_.GetLineIndex(RecordingLine::Microphone);
    if (saved_ < 0) saved_ = input_.GetLineIndex(RecordingLine::LineIn);
    if (saved_ < 0 || !input_.MixesPlaybackLines()) return;
    Silence(input_.GetLineType(previous));
    const RecordingLine line = input_.GetLineType(saved_);
    // The mute control takes 1 for silent. With the microphone saved, its mute becomes 0 and line
    // in's 1; a saved line of type Other mutes both and raises no volume.
    microphone_.mute.Set(line != RecordingLine::Microphone);
    lineIn_.mute.Set(line != RecordingLine::LineIn);
    if (line == RecordingLine::Microphone) microphone_.volume.Set(kAudibleVolume);
    if (line == RecordingLine::LineIn) lineIn_.volume.Set(kAudibleVolume);
}

void tRecordingRoute::Silence(RecordingLine line) {
    if (line == RecordingLine::Other) return;
    Savers& savers = line == RecordingLine::Microphone ? microphone_ : lineIn_;
    // Muted before its old volume returns, so the line isn't heard at that level in between.
    savers.mute.Set(1);
    savers.volume.Restore();
}

void tRecordingRoute::RestoreRecordingLine(bool reselect) {
    if (reselect) {
        int32_t index = saved_;
        if (index < 0) index = input_.GetLineIndex(RecordingLine::Microphone);
        if (index < 0) index = input_.GetLineIndex(RecordingLine::LineIn);
        if (index < 0) {
            LogPrintfSafe(log_, kLogWarnings, "AudioInterface: Can't restore old record line");
        } else if (!Select(index)) {
            LogPrintfSafe(log_, kLogWarnings,
                          "AudioInterface: Can't restore old record line (index=%u)", index);
        }
    }
    if (!isRouted_) return;
    // Volumes come before mutes, so a line that becomes audible again does so at its old level.
    microphone_.volume.Restore();
    lineIn_.volume.Restore();
    microphone_.mute.Restore();
    lineIn_.mute.Restore();
}

RecordingLine tRecordingRoute::GetRecordingLine() {
    RefreshRecordingLine();
    // In the stereo mix current_ is the mix itself, so the client's line is the saved one.
    return input_.GetLineType(DetectStereoMix() ? saved_ : current_);
}

bool tRecordingRoute::SetRecordingLine(RecordingLine line) {
    if (line == RecordingLine::Other) return false;
    const tLogScope scope(log_, kLogWarnings, "AudioInterface::SetRecordingLine(Type=%d)",
                          int(line));
    RefreshRecordingLine();
    const int32_t index = input_.GetLineIndex(line);
    if (index < 0) return false;
    if (!DetectStereoMix()) return index == current_ || Select(index);
    // The input stays on the stereo mix here; only the line heard in the speaker changes. Going
    // from saved_ 0 to 1 silences source 0's line and opens source 1's, at once if routed, else at
    // the next capture start.
    const int32_t previous = std::exchange(saved_, index);
    if (previous != index && isRouted_) ApplyStereoMixRouting(previous);
    return true;
}

bool tRecordingRoute::GetStereoMixMode(bool& active) {
    Follow();
    active = isStereoMix_;
    return input_.GetStereoMixIndex() >= 0;
}

bool tRecordingRoute::SetStereoMixMode(bool enable) {
    const tLogScope scope(log_, kLogWarnings, "AudioInterface::SetStereoMixMode(isEnabled=%d)",
                          enable);
    Follow();
    if (isStereoMix_ == enable) return true;
    if (enable) {
        const int32_t index = input_.GetStereoMixIndex();
        if (index < 0) {
            LogPrintfSafe(log_, kLogErrors, "AudioInterface: Stereo mix not availiable");
            return false;
        }
        // Must come before EnterStereoMix: the refresh inside Select stores the line that the
        // routing then makes audible.
        if (!Select(index)) return false;
        EnterStereoMix(false);
    } else {
        RestoreRecordingLine(true);
        isStereoMix_ = isFromOutside_ = false;
    }
    LogPrintfSafe(log_, kLogWarnings, "AudioInterface: Stereo mix mode changed (%u)",
                  uint32_t(enable));
    return true;
}

void tRecordingRoute::Follow() {
    RefreshRecordingLine();
    DetectStereoMix();
}

void tRecordingRoute::OnCaptureStarted() {
    RefreshRecordingLine();
    if (isChanging_ || isRouted_) return;
    // isRouted_ is still false here, so DetectStereoMix doesn't route by itself and the routing is
    // applied once.
    if (DetectStereoMix()) ApplyStereoMixRouting();
    isRouted_ = true;
}

void tRecordingRoute::OnCaptureStopping() {
    RefreshRecordingLine();
    Unroute();
}

void tRecordingRoute::Unroute() {
    if (isChanging_ || !isRouted_) return;
    // Needs isRouted_ still set, or RestoreRecordingLine would return before touching the speaker.
    // isStereoMix_ stays on, so the next start routes again.
    if (DetectStereoMix()) RestoreRecordingLine(false);
    isRouted_ = false;
}

void tRecordingRoute::BeginDeviceChange() {
    RefreshRecordingLine(false);
    lineAtChange_ = RecordingLine::Other;
    if (DetectStereoMix()) {
        // Kept as a type, since an index means nothing on another device.
        lineAtChange_ = input_.GetLineType(saved_);
        RestoreRecordingLine(!isFromOutside_);
        // Carries the client's wish over to EndDeviceChange; a stereo mix that the user chose
        // isn't carried on.
        isStereoMix_ = !isFromOutside_;
    }
    isRouted_ = false;
    isChanging_ = true;
}

void tRecordingRoute::EndDeviceChange(bool isCapturing) {
    isChanging_ = false;
    isRouted_ = isCapturing;
    current_ = -1;  // an index of the old device
    RefreshRecordingLine(false);
    saved_ = input_.GetLineIndex(lineAtChange_);
    if (isStereoMix_) {
        const int32_t line = saved_;
        const bool goesOn = Select(input_.GetStereoMixIndex());
        // Selecting the mix has just overwritten saved_ with the new device's former source; the
        // client's line goes back in before EnterStereoMix routes by it.
        saved_ = line;
        if (goesOn) return EnterStereoMix(false);
        LogPrintfSafe(log_, kLogWarnings, "AudioInterface: Stereo mix mode reset");
    }
    // With the flags cleared, a stereo mix found selected on the new device is taken as the
    // user's.
    isStereoMix_ = isFromOutside_ = false;
    DetectStereoMix();
}
