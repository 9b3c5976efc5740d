#pragma once

#include <cstdint>
#include <functional>

#include "audiodev/audio_mixer.h"
#include "audiodev/mixer_ctl_saver.h"
#include "base/log.h"

// Which line of the input device is recorded: the microphone, line in, or the stereo mix, which is
// all that the speaker plays. In the stereo mix the line chosen before is made audible in the
// speaker, so that the recording holds it too, and the other one is silenced there. The user may
// choose in the system's own mixer as well and is followed. The owner's lock guards it.
class tRecordingRoute {
public:
    // `onLine` hears of each new line.
    using OnLine = std::function<void(RecordingLine)>;

    tRecordingRoute(tLog* log, tInputMixer& input, tOutputMixer& output, OnLine onLine);
    ~tRecordingRoute();  // gives the user's line and volumes back
    tRecordingRoute(const tRecordingRoute&) = delete;
    tRecordingRoute& operator=(const tRecordingRoute&) = delete;

    // The line that the client chose, also while the stereo mix is recorded.
    RecordingLine GetRecordingLine();
    bool SetRecordingLine(RecordingLine line);

    // False without a stereo mix.
    bool GetStereoMixMode(bool& active);
    bool SetStereoMixMode(bool enable);

    // The user may have moved something.
    void Follow();

    // The speaker's volumes are only touched while the input device runs.
    void OnCaptureStarted();
    void OnCaptureStopping();

    // Around a change of either device: a stereo mix that the client chose goes on there.
    void BeginDeviceChange();
    void EndDeviceChange(bool isCapturing);

private:
    struct Savers {
        Savers(tLog* log, tMixerLine* line)
            : volume(log, line ? &line->volume : nullptr, "Gain"),
              mute(log, line ? &line->mute : nullptr, "Mute") {}
        MixerCtlSaver volume;
        MixerCtlSaver mute;
    };

    int32_t RefreshRecordingLine(bool tell = true);
    bool DetectStereoMix();
    bool IsStereoMix(int32_t index) const;
    bool Select(int32_t index);
    void EnterStereoMix(bool fromOutside);
    void ApplyStereoMixRouting(int32_t previous = -1);
    void Silence(RecordingLine line);
    void RestoreRecordingLine(bool reselect);
    void Unroute();

    tLog* const log_;
    tInputMixer& input_;
    const OnLine onLine_;
    Savers microphone_;
    Savers lineIn_;

    int32_t current_ = -1;  // the input's source as last seen
    int32_t saved_ = -1;    // the line before the stereo mix
    bool isStereoMix_ = false;
    bool isFromOutside_ = false;  // the user chose the stereo mix, not the client
    bool isRouted_ = false;       // the speaker's volumes follow the stereo mix
    bool isChanging_ = false;
    RecordingLine lineAtChange_ = RecordingLine::Other;
};
