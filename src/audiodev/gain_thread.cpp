/*
 * Runs a thread that carries three gains between the mixers and values in memory. While cached_ is
 * set, Get answers from memory and Set marks its value pending for the next round; otherwise both
 * go straight to the mixer. control_ guards starting and stopping, values_ guards the gains, and
 * where both are needed control_ comes first.
 */
#include "audiodev/gain_thread.h"

#include "audiodev/audio_device_params.h"
#include "platform/clock.h"
#include "platform/periodic_timer.h"

namespace {

constexpr uint32_t kSourceRefreshMs = 300;

}  // namespace

tGainThread::tGainThread(tLog* log, tInputMixer& input, tOutputMixer& output)
    : tThread("gains", LockRank::GainValues), log_(log), input_(input), output_(output) {}

tGainThread::~tGainThread() {
    Stop();
}

void tGainThread::Start() {
    const tLockGuard guard(control_);
    // Noted even while disabled, so that a later Enable(true) starts the thread.
    started_ = true;
    if (!enabled_ || IsRunning()) return;
    {
        // The values are read before the thread runs, so that Get doesn't answer from an old run.
        const tLockGuard valuesGuard(values_);
        cached_ = true;
        for (Gain* const gain : {&mic_, &speaker_, &mute_}) {
            ReadMixer(*gain, gain->value);
            gain->pending = false;
        }
    }
    if (tThread::Start()) return;
    // Without a thread no one would write pending values, so Get and Set return to direct access.
    const tLockGuard valuesGuard(values_);
    cached_ = false;
}

void tGainThread::Stop() {
    const tLockGuard guard(control_);
    // ThreadProc locks values_ but not control_, so it can finish while control_ is held here.
    tThread::Stop();
    started_ = false;
}

void tGainThread::Enable(bool enable) {
    const tLockGuard guard(control_);
    enabled_ = enable;
    // started_ stays as it is, unlike in Stop: this is a pause, which Enable(true) ends.
    if (!enable) tThread::Stop();
    if (enable && started_) Start();
}

uint32_t tGainThread::Get(Gain& gain) {
    const tLockGuard guard(values_);
    if (!cached_) ReadMixer(gain, gain.value);
    return gain.value;
}

void tGainThread::Set(Gain& gain, uint32_t value) {
    const tLockGuard guard(values_);
    gain.value = value;
    // Between two rounds the last value wins: after Set(100) and Set(200) the thread writes just
    // 200.
    gain.pending = cached_;
    if (!cached_) WriteMixer(gain, value);
}

// The microphone's volume is that of the recording source, which the user may exchange.
void tGainThread::RefreshSource() {
    const uint32_t now = Clock::System().TickMs();
    // The unsigned difference holds when the tick count wraps: from 4294967196 to 100 it gives 200
    // ms, still too early.
    if (now - sourceRefreshed_ < kSourceRefreshMs) return;
    sourceRefreshed_ = now;
    input_.RefreshSelectedSource();
}

void tGainThread::ReadMixer(const Gain& gain, uint32_t& value) {
    if (gain.kind == Gain::Kind::Mic) RefreshSource();
    uint16_t volume = 0;
    bool mute = false;
    const int32_t result = gain.kind == Gain::Kind::Mic       ? input_.GetVolume(volume)
                           : gain.kind == Gain::Kind::Speaker ? output_.GetVolume(volume)
                                                              : output_.GetMute(mute);
    // A failed read leaves the last known value in place.
    if (result == kDeviceOk) value = gain.kind == Gain::Kind::Mute ? mute : volume;
}

void tGainThread::WriteMixer(const Gain& gain, uint32_t value) {
    switch (gain.kind) {
        case Gain::Kind::Mic:
            RefreshSource();
            input_.SetVolume(value);
            break;
        case Gain::Kind::Speaker:
            output_.SetVolume(value);
            break;
        case Gain::Kind::Mute:
            output_.SetMute(value != 0);
            break;
    }
}

// What the client set goes to the mixer; else the mixer's value, which the user may have moved,
// comes here.
void tGainThread::Follow(Gain& gain) {
    const tLockGuard guard(values_);
    if (gain.pending) {
        // Cleared whatever the write results in: a refused value isn't tried again, and the next
        // round reads the mixer's own.
        gain.pending = false;
        WriteMixer(gain, gain.value);
        return;
    }
    // This must come before ReadMixer, which overwrites the old value that LevelVolumes needs for
    // comparison.
    if (gain.kind == Gain::Kind::Speaker) output_.LevelVolumes(uint16_t(gain.value));
    ReadMixer(gain, gain.value);
}

void tGainThread::ThreadProc() {
    const tLogScope scope(log_, kLogWarnings, "tGainThread::ThreadProc()");
    PeriodicTimer timer(50);
    while (timer.Wait(StopEvent())) {
        for (Gain* const gain : {&mic_, &speaker_, &mute_}) Follow(*gain);
    }
    // Held until the last pending write is done, so a Set that follows goes to the mixer after it
    // and isn't overwritten by an older value.
    const tLockGuard guard(values_);
    cached_ = false;
    // Nothing else: the user may have moved the others since.
    for (const Gain* const gain : {&mic_, &speaker_, &mute_})
        if (gain->pending) WriteMixer(*gain, gain->value);
}
