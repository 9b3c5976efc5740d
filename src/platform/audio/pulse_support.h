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

// A volume of the server's, as ours go from 0 to 65535. Full is what the user has chosen, where he
// amplifies: neither who turns it down a little nor who writes back what he has read undoes that.
class PulseVolume {
public:
    pa_volume_t Raw() const { return raw_; }

    // Each of our levels survives the way there and back.
    uint16_t Get() const { return uint16_t((uint64_t{raw_} * 65535 + full_ / 2) / full_); }
    void Set(uint16_t volume) { raw_ = pa_volume_t((uint64_t{volume} * full_ + 32767) / 65535); }

    // Somebody else has moved it.
    void Take(pa_volume_t raw) {
        if (raw == raw_) return;
        raw_ = raw;
        full_ = std::max(raw, PA_VOLUME_NORM);
    }

    bool operator==(const PulseVolume&) const = default;

private:
    pa_volume_t raw_ = PA_VOLUME_NORM;
    pa_volume_t full_ = PA_VOLUME_NORM;
};
