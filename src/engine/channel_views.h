#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "base/log.h"
#include "engine/video_data_hook.h"
#include "platform/lock.h"
#include "video/receive/participant_sink.h"
#include "video/render/render_sink.h"

// Who sees the pictures of a channel's participants: the client's render targets and data hooks.
// Any thread may call, holding locks before ParticipantHooks; ending a target waits for the
// client's frame callback, so the threads of packets only note who comes and goes. Answers are
// result codes.
class tChannelViews {
public:
    // `forget` is called when nobody watches a participant that has left any more;
    // `formatChanged` when somebody's pictures have a new size, under any lock.
    // The name is for the log; both stay.
    tChannelViews(uint32_t channel, const char* name, tLog& log, tVideoFramePool& pool,
                  std::function<void(uint32_t participant)> forget,
                  std::function<void()> formatChanged)
        : channel_(channel),
          name_(name),
          log_(log),
          pool_(pool),
          forget_(std::move(forget)),
          formatChanged_(std::move(formatChanged)) {}

    // Never wait: under any lock but leaves.
    void NoteJoined(std::shared_ptr<tParticipantSink> participant);
    void NoteLeft(uint32_t participant);

    // Catches up with what was noted. Before each decode step, so that no picture is missed.
    void Update();
    void Clear();  // the call is over

    // Participant 0: whoever has no target yet, now or later. Null ends a target.
    uint32_t SetTarget(uint32_t participant, const tVideoRenderParams* params);
    uint32_t GetTarget(uint32_t participant, tVideoRenderParams& params);

    tVideoHookList& GetHooks() { return hooks_; }

private:
    struct View {
        std::shared_ptr<tParticipantSink> participant;
        std::unique_ptr<tVideoDataHook> hook;
        std::unique_ptr<tRenderSink> target;
        uint32_t targetType = 0;
    };

    void Add(const std::shared_ptr<tParticipantSink>& participant);
    void Remove(uint32_t participant);
    uint32_t PlaceDefault();
    uint32_t Show(View& view, const tVideoRenderParams* params);

    const uint32_t channel_;
    const char* const name_;
    tLog& log_;
    tVideoFramePool& pool_;
    const std::function<void(uint32_t)> forget_;
    const std::function<void()> formatChanged_;
    tVideoHookList hooks_{ZEL_VIDEO_HOOK_DECODED};

    tLock lock_{LockRank::ParticipantHooks, "channel views"};
    std::map<uint32_t, View> views_;
    std::optional<tVideoRenderParams> default_;  // of participant 0
    uint32_t defaultHolder_ = 0;                 // who is shown there
    uint32_t replaced_ = 0;                      // by him, who may be the same person

    tLock noteLock_{LockRank::CallbackReference, "participants to show"};
    std::vector<std::shared_ptr<tParticipantSink>> joined_;
    std::vector<uint32_t> left_;
};
