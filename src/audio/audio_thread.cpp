#include "audio/audio_thread.h"

#include <cerrno>

void tAudioThread::ThreadProc() {
    const tLogScope scope(&log_, kLogWarnings, "tAudioThread::ThreadProc()");
    if (!SetThreadPriority(ThreadPriority::Realtime)) {
        log_.Print(kLogErrors, "AudioThread: Set thread higher (%d) priority failed, error %d", 3,
                   errno);
    }
    while (devices_.GetTimerHandle().Wait(StopEvent())) {
        TryStep([&] {
            if (devices_.Pump() == kDeviceOutOfSync) path_.OnOutOfSync();
        });
    }
}
