// Video: several participants in one window.
#include <algorithm>

#include "engine/export_frame.h"
#include "engine/video_render_object.h"
#include "video/render/create_video_render.h"

namespace {

// Runs the call on the renderer with this id and turns its true or false into ZEL_OK or
// ZEL_FAILED. When WithObject() doesn't get as far as the call, its own result code is passed on.
template <typename Call>
uint32_t WithRender(uint32_t id, Call&& call) {
    return WithObject<tVideoRenderObject>(id, [&](tVideoRenderObject& object) -> uint32_t {
        return call(object.GetRender()) ? ZEL_OK : ZEL_FAILED;
    });
}

}  // namespace

// The body does nothing, so the answer is simply whether WithEngine() gets to run it.
uint32_t ZelRenderCheckEngine() {
    return WithEngine([](tMediaEngine&) { return ZEL_OK; });
}

// In these two the engine is tested first.
uint32_t ZelRenderCreate(tVideoRenderCreateParams* params, uint32_t* id) {
    return WithEngine([&](auto& engine) -> uint32_t {
        if (!params || !id) return ZEL_INVALID;
        return tVideoRenderObject::Create(engine, *params, *id);
    });
}

uint32_t ZelRenderGetCaps(tVideoRenderCaps* caps) {
    return WithEngine([&](tMediaEngine&) -> uint32_t {
        if (!caps) return ZEL_INVALID;
        *caps = GetVideoRenderCaps();
        return ZEL_OK;
    });
}

uint32_t ZelRenderDelete(uint32_t id) {
    return WithObject<tVideoRenderObject>(id, [](tVideoRenderObject& object) {
        // The result of Stop() is ignored: if another thread is already stopping the renderer, the
        // client still gets ZEL_OK.
        object.Stop();
        return ZEL_OK;
    });
}

uint32_t ZelRenderGetCallbacks(uint32_t id, tVideoRenderCallbacks* callbacks) {
    // Here and in the exports below, a required pointer is tested before the engine and the id, so
    // null gives ZEL_INVALID even when the id is wrong too.
    if (!callbacks) return ZEL_INVALID;
    return WithRender(id, [&](tVideoRender& render) {
        *callbacks = render.GetCallbacks();
        return true;
    });
}

uint32_t ZelRenderSetCallbacks(uint32_t id, const tVideoRenderCallbacks* callbacks) {
    if (!callbacks) return ZEL_INVALID;
    return WithRender(id, [&](tVideoRender& render) {
        render.SetCallbacks(*callbacks);
        return true;
    });
}

uint32_t ZelRenderSetLayout(uint32_t id, uint32_t channel, uint32_t flags) {
    return WithRender(id, [&](tVideoRender& render) { return render.SetLayout(channel, flags); });
}

uint32_t ZelRenderGetLayout(uint32_t id, uint8_t* automatic) {
    if (!automatic) return ZEL_INVALID;
    return WithRender(id, [&](tVideoRender& render) {
        *automatic = render.IsAutomatic();
        return true;
    });
}

uint32_t ZelRenderGetParticipantCount(uint32_t id, uint32_t* count) {
    if (!count) return ZEL_INVALID;
    *count = 0;
    // A null array asks for the total. The 0 written before stays if the renderer can't be
    // reached.
    return ZelRenderGetParticipant(id, nullptr, count);
}

uint32_t ZelRenderGetParticipant(uint32_t id, tVideoRenderEntry* entries, uint32_t* count) {
    if (!count) return ZEL_INVALID;
    return WithRender(id, [&](tVideoRender& render) {
        // One copy of the list supplies both the size and the entries, so they agree even if
        // participants change meanwhile.
        const std::vector<tVideoRenderEntry> all = render.GetParticipants();
        const auto there = static_cast<uint32_t>(all.size());
        // Without an array, or with a count of 0, the client gets the total. Otherwise the count
        // is the room on entry and the number copied on return: of 5 participants, room for 3
        // gives 3 and room for 8 gives 5. A count equal to the room can thus mean that there are
        // more.
        const uint32_t room = entries ? *count : 0;
        *count = room == 0 ? there : std::min(room, there);
        if (room != 0) std::copy_n(all.begin(), *count, entries);
        return true;
    });
}

uint32_t ZelRenderSetParticipant(uint32_t id, uint32_t count, const tVideoRenderEntry* entries) {
    // Null is accepted together with a count of 0 and becomes an empty span.
    if (count != 0 && !entries) return ZEL_INVALID;
    return WithRender(
        id, [&](tVideoRender& render) { return render.SetParticipants({entries, count}); });
}

uint32_t ZelRenderAddParticipant(uint32_t id, const tVideoRenderEntry* entry) {
    if (!entry) return ZEL_INVALID;
    return WithRender(id, [&](tVideoRender& render) { return render.AddParticipant(*entry); });
}

uint32_t ZelRenderRemoveParticipant(uint32_t id, uint32_t channel, uint32_t participant) {
    return WithRender(
        id, [&](tVideoRender& render) { return render.RemoveParticipant(channel, participant); });
}

// The unnamed second argument has no effect.
uint32_t ZelRenderSetBackground(uint32_t id, uint32_t, const tVideoRenderBackground* background) {
    if (!background) return ZEL_INVALID;
    return WithRender(id, [&](tVideoRender& render) { return render.SetBackground(*background); });
}

// In a draw callback there is no need for a lock, nor a way to get one.
uint32_t ZelRenderSetExtraA(const tVideoRenderTiming* timing, uintptr_t surface) {
    if (!timing) return ZEL_INVALID;
    // Found only while this renderer is drawing, and then the answer is given at once. Otherwise
    // WithRender() tests the engine and the id first, and the client's pointer is set to null.
    const tVideoRenderSurface* const drawn = tVideoRender::FindDrawSurface(timing->id);
    const auto give = [&] {
        // The integer is the address of a pointer variable of the client; with 0 only the result
        // code is given.
        if (surface != 0) *reinterpret_cast<const tVideoRenderSurface**>(surface) = drawn;
        return true;
    };
    if (!drawn) return WithRender(timing->id, [&](tVideoRender&) { return give(); });
    give();
    return ZEL_OK;
}

// Tests the id in the same way as ZelRenderSetExtraA(), but writes nothing and ignores the second
// argument.
uint32_t ZelRenderSetExtraB(const tVideoRenderTiming* timing, uintptr_t) {
    if (!timing) return ZEL_INVALID;
    if (tVideoRender::FindDrawSurface(timing->id)) return ZEL_OK;
    return WithRender(timing->id, [](tVideoRender&) { return true; });
}

// Succeeds without an engine too, since it tests nothing.
uint32_t ZelRenderNoOp() {
    return ZEL_OK;
}
