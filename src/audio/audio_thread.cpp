#include "audio/audio_thread.h"

#include <cerrno>

void tAudioThread::ThreadProc() {
    const tLogScope scope(&log_, kLogWarnings, "tAudioThread::ThreadProc()");
    if (!SetThreadPriority(ThreadPriority::Realtime)) {
        log_.Print(kLogErrors, "AudioThread: Set thread higher (%d) priority failed, error %d", 3,
                   errno);
    }
    while (devices_.GetTimerHandle().Wait(StopEvent())) {
        const int32_t result = devices_.Pump();
        if (result == kDeviceOutOfSync) {
            path_.OnOutOfSync();
        } else if (result != 0) {
            failure_ = result;
            return;
        }
    }
}
