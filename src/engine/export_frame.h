#pragma once

#include <cstdint>
#include <new>

#include "base/owed_calls.h"
#include "engine/media_engine.h"
#include "engine/process_state.h"
#include "zelaudiolib.h"

// What all exports have in common. An export first tests its pointers (ZEL_INVALID) and then runs
// its work through one of these, which add the checks that follow: the calling thread, the engine,
// the channel.

// For what must end in a result code: nothing is thrown into client code.
template <typename Call>
uint32_t Guarded(Call&& call) noexcept {
    try {
        return call();
    } catch (const std::bad_alloc&) {
        return ZEL_NO_MEMORY;
    } catch (...) {
        return ZEL_FAILED;
    }
}

// An engine's locks may be held below a data or send callback, so the API lock can't be awaited
// there.
inline bool MayTakeApiLock() {
    return tClientCallScope::Current() <= ClientCall::Event;
}

template <typename Call>
uint32_t WithEngine(Call&& call) {
    if (!MayTakeApiLock()) return ZEL_NOT_ALLOWED;
    return Guarded([&]() -> uint32_t {
        const tFairLockGuard api(ApiLock());
        tMediaEngine* const engine = tMediaEngine::Instance();
        if (!engine) return ZEL_NO_ENGINE;
        return call(*engine);
    });
}

template <typename Call>
uint32_t WithAudio(Call&& call) {
    return WithEngine([&](tMediaEngine& engine) -> uint32_t { return call(engine.GetAudio()); });
}

template <typename Call>
uint32_t WithVideo(Call&& call) {
    return WithEngine([&](tMediaEngine& engine) -> uint32_t { return call(engine.GetVideo()); });
}

template <typename Call>
uint32_t WithChannel(uint32_t handle, Call&& call) {
    return WithEngine([&](tMediaEngine& engine) -> uint32_t {
        const auto channel = engine.FindChannel(handle);
        if (!channel) return ZEL_NO_CHANNEL;
        return call(*channel);
    });
}

// The answer for the wrong kind of channel: a result, or the log line that goes with ZEL_FAILED.
// The line may show the channel's state.
class tWrongKind {
public:
    tWrongKind(uint32_t result) : result_(result) {}
    tWrongKind(const char* line) : result_(ZEL_FAILED), line_(line) {}

    uint32_t Answer(tMediaChannel& channel) const {
        return line_ ? channel.Fail(result_, line_, channel.GetStateWord()) : result_;
    }

private:
    uint32_t result_;
    const char* line_ = nullptr;
};

// For what only sound has: `otherwise` is the answer for a video channel.
template <typename Call>
uint32_t WithChannelAudio(uint32_t handle, tWrongKind otherwise, Call&& call) {
    return WithChannel(handle, [&](tMediaChannel& channel) -> uint32_t {
        tChannelAudio* const audio = channel.Audio();
        return audio ? call(*audio) : otherwise.Answer(channel);
    });
}

// The same for pictures.
template <typename Call>
uint32_t WithChannelVideo(uint32_t handle, tWrongKind otherwise, Call&& call) {
    return WithChannel(handle, [&](tMediaChannel& channel) -> uint32_t {
        tChannelVideo* const video = channel.Video();
        return video ? call(*video) : otherwise.Answer(channel);
    });
}

template <typename Object, typename Call>
uint32_t WithObject(uint32_t id, Call&& call) {
    return WithEngine([&](tMediaEngine& engine) -> uint32_t {
        const auto object = engine.GetObjects().Lookup<Object>(id);
        if (!object) return ZEL_INVALID;
        return call(*object);
    });
}
