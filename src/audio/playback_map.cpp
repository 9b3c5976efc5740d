/*
 * Turns the coming and going of players into calls that run and stop the devices. The two On...
 * methods only change an atomic and set wake_; the calls to run_ are made on the thread, which
 * works out the state anew after each wake. A stop is held back by kStopDelayMs, and a player that
 * arrives meanwhile cancels it.
 */
#include "audio/playback_map.h"

namespace {

// The next sound may follow at once; opening the devices takes longer.
constexpr uint32_t kStopDelayMs = 150;

}  // namespace

void tPlaybackMap::OnSpecialOutputs(int change) {
    // The count must change before the event is set, or the thread could see the old value and
    // sleep on.
    specialOutputs_ += change;
    wake_.Set();
}

void tPlaybackMap::OnLastEndpointGone() {
    lastEndpointGone_ = true;
    wake_.Set();
}

void tPlaybackMap::ThreadProc() {
    const tLogScope scope(&log_, kLogWarnings, "tPlaybackMap::ThreadProc()");
    constexpr int kStop = 1;
    constexpr int kTimeOut = 0;
    bool playing = false;
    bool stopWaits = false;
    for (;;) {
        const bool wanted = specialOutputs_ > 0;
        const bool idle = lastEndpointGone_.exchange(false);
        if (wanted && !playing) run_.RunForPlayback();
        // When the count falls from 1 to 0, playing makes this true, and stopWaits itself keeps it
        // true over further wakes, each of which starts the 150 ms again. A new player clears it.
        stopWaits = !wanted && (playing || idle || stopWaits);
        playing = wanted;

        const int woken =
            WaitAny({&StopEvent(), &wake_}, stopWaits ? kStopDelayMs : Event::kForever);
        if (woken == kStop) break;
        if (woken == kTimeOut && stopWaits) {
            stopWaits = false;
            run_.StopAfterPlayback();
        }
    }
    if (playing) run_.StopAfterPlayback();
}
