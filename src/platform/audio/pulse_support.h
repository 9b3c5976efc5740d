#pragma once

#include <pulse/pulseaudio.h>

#include <algorithm>
#include <cstdint>
#include <memory>

// The lock of a main loop. Its own thread holds it during callbacks.
class PulseLock {
public:
    explicit PulseLock(pa_threaded_mainloop* loop) : loop_(loop) {
        pa_threaded_mainloop_lock(loop_);
    }
    ~PulseLock() { pa_threaded_mainloop_unlock(loop_); }
    PulseLock(const PulseLock&) = delete;
    PulseLock& operator=(const PulseLock&) = delete;

private:
    pa_threaded_mainloop* const loop_;
};

struct PulseDisconnect {
    void operator()(pa_context* context) const {
        pa_context_set_state_callback(context, nullptr, nullptr);
        pa_context_disconnect(context);
        pa_context_unref(context);
    }
};
// A connection to the server, to be used and ended under the main loop's lock.
using PulseConnection = std::unique_ptr<pa_context, PulseDisconnect>;

// Lets the server do it without waiting for the answer.
inline void Forget(pa_operation* operation) {
    if (operation) pa_operation_unref(operation);
}

// Each of our 65536 levels survives the way there and back.
inline pa_volume_t ToPulseVolume(uint16_t volume) {
    return pa_volume_t((uint64_t{volume} * PA_VOLUME_NORM + 32767) / 65535);
}
inline uint16_t FromPulseVolume(pa_volume_t volume) {
    return uint16_t(std::min<uint64_t>((uint64_t{volume} * 65535 + 32768) / PA_VOLUME_NORM, 65535));
}
