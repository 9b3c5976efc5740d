/*
 * Gives each participant a data hook and, where the client wants one, a render target. Arrivals
 * and departures are queued under noteLock_; Update brings them into views_ under lock_, and
 * setting, reading and clearing targets run it first. A target for participant 0 waits in default_
 * until PlaceDefault finds somebody who is heard and has no target, whose id then goes into
 * defaultHolder_. Show opens or changes a target for both the default and a named participant, and
 * a view's non-null target means that it is being shown.
 */
#include "engine/channel_views.h"

#include <utility>

#include "engine/process_state.h"

void tChannelViews::NoteJoined(std::shared_ptr<tParticipantSink> participant) {
    const tLockGuard guard(noteLock_);
    joined_.push_back(std::move(participant));
}

void tChannelViews::NoteLeft(uint32_t participant) {
    const tLockGuard guard(noteLock_);
    left_.push_back(participant);
}

// Works on copies with noteLock_ released, so that noting somebody never waits for a target to
// end. Arrivals go before departures: who came and went between two calls is added and then
// removed.
void tChannelViews::Update() {
    const tLockGuard guard(lock_);
    tLockGuard notes(noteLock_);
    const std::vector<std::shared_ptr<tParticipantSink>> joined = joined_;
    const std::vector<uint32_t> left = left_;
    notes.unlock();
    for (const auto& participant : joined) Add(participant);
    for (const uint32_t participant : left) Remove(participant);
    notes.lock();  // only now: where memory is lacking, the next call tries again
    // Only the entries that were copied go. If two were copied and a third was noted meanwhile,
    // the third stays for the next call; lock_ keeps another Update from erasing in between.
    joined_.erase(joined_.begin(), joined_.begin() + static_cast<ptrdiff_t>(joined.size()));
    left_.erase(left_.begin(), left_.begin() + static_cast<ptrdiff_t>(left.size()));
    notes.unlock();
    PlaceDefault();  // somebody may have begun to send
}

// May run again for the same participant after a failed try; the view and hook that exist are then
// used again.
void tChannelViews::Add(const std::shared_ptr<tParticipantSink>& participant) {
    const uint32_t id = participant->GetId();
    auto known = views_.find(id);
    if (known == views_.end()) {
        auto hook = std::make_unique<tVideoDataHook>(hooks_, id, formatChanged_);
        known = views_.emplace(id, View{participant, std::move(hook), nullptr}).first;
    }
    // Once only, however often he is noted or tried again.
    known->second.participant->AddListener(known->second.hook.get());
}

// The target ends first, while the participant is still there, and the listener is taken off
// before its hook is destroyed. forget_ comes last, when no view is left.
void tChannelViews::Remove(uint32_t participant) {
    const auto found = views_.find(participant);
    if (found == views_.end()) return;
    // default_ itself stays, so PlaceDefault can give it to somebody else.
    if (defaultHolder_ == participant) defaultHolder_ = 0;
    found->second.target.reset();
    found->second.participant->RemoveListener(found->second.hook.get());
    views_.erase(found);
    forget_(participant);
}

void tChannelViews::Clear() {
    const tLockGuard guard(lock_);
    default_.reset();  // first: Update would show somebody there once more
    // Takes in what is still queued, so that those participants are removed here too and not added
    // by a later call.
    Update();
    while (!views_.empty()) Remove(views_.begin()->first);
}

// Success also when there is nobody to show yet. At most one participant is placed per call. While
// somebody holds the default, only his successor, or the one he replaced, may take it over.
uint32_t tChannelViews::PlaceDefault() {
    if (!default_) return ZEL_OK;
    const auto holder = views_.find(defaultHolder_);
    for (auto& [id, view] : views_) {
        // This also passes over the present holder, who has a target.
        if (view.target || !view.participant->IsHeard()) continue;
        if (holder == views_.end()) {
            replaced_ = 0;
        } else {
            tParticipantSink& shown = *holder->second.participant;
            const bool follows = view.participant->HasReplaced(shown);
            // Who goes on beside his successor was somebody else, and had only paused.
            const bool isBack = id == replaced_ && view.participant->GoesOn();
            if (!follows && !isBack) continue;
            if (follows) shown.BeginAnew();
            // If 9 follows 7, this becomes 7. Should 7 then go on sending, isBack holds for him:
            // he gets the target back and this returns to 0.
            replaced_ = follows ? defaultHolder_ : 0;
            // The old target ends before the new one opens, so the client's window or callback
            // isn't served by two at once.
            Show(holder->second, nullptr);
            // Cleared before the new target is tried: if that fails, nobody counts as holder and
            // the next Update may choose anyone who is heard.
            defaultHolder_ = 0;
        }
        const uint32_t result = Show(view, &*default_);
        if (result == ZEL_OK) defaultHolder_ = id;
        return result;
    }
    return ZEL_OK;
}

// For participant 0 without a holder the wish is stored and succeeds even if nobody can be shown
// yet. With a holder, 0 means him, and default_ is kept in step with his target.
uint32_t tChannelViews::SetTarget(uint32_t participant, const tVideoRenderParams* params) {
    const tVideoRenderParams shown = params ? *params : tVideoRenderParams{};
    const bool isWindow = shown.type == RENDER_TYPE_WINDOW;
    const tLogScope scope(
        &log_, kLogFull,
        "%s: tMediaChannel::SetRenderParams(type=%s, wnd=%p, size=%ux%u, f=%08X, fm=%08X)", name_,
        !params                              ? "null"
        : shown.type == RENDER_TYPE_CALLBACK ? "callback"
                                             : "window",
        isWindow ? shown.target.context : nullptr, shown.width, shown.height, shown.flags,
        shown.flag_mask);
    const tLockGuard guard(lock_);
    Update();
    if (participant == 0 && defaultHolder_ == 0) {
        default_ = params ? std::optional(*params) : std::nullopt;
        const uint32_t result = PlaceDefault();
        // A target that couldn't be opened isn't kept, or each Update would try it again after the
        // client was told of the failure.
        if (result != ZEL_OK) default_.reset();
        return result;
    }
    if (participant == 0) participant = defaultHolder_;
    const auto found = views_.find(participant);
    if (found == views_.end()) {
        log_.Print(kLogErrors, "%s: tMediaChannel::SetRenderParams: participant %u isn't found",
                   name_, participant);
        return ZEL_NO_PARTICIPANT;
    }
    const uint32_t result = Show(found->second, params);
    if (defaultHolder_ != participant) return result;
    if (!found->second.target) {
        // It must not come back with the next participant: the client may free its context.
        defaultHolder_ = 0;
        default_.reset();
    } else if (result == ZEL_OK) {
        // Here params can't be null, since Show would have ended the target. If Show fails but
        // leaves the old target, the old default stays too.
        default_ = *params;
    }
    return result;
}

// A target of the same type is kept and opened again with the new parameters; another type, or
// null, ends it first.
uint32_t tChannelViews::Show(View& view, const tVideoRenderParams* params) {
    if (!params || view.targetType != params->type) view.target.reset();
    // The decoder makes them in the size that is shown.
    tVideoParticipantParams wanted;
    // Both sides must be given: 640x0 counts as no size and asks for 0x0. Ending a target does the
    // same, so the shown size doesn't outlast it.
    const bool sized = params && params->width != 0 && params->height != 0;
    wanted.format = sized ? MakeImageFormat(kI420, params->width, params->height)
                          : tImageFormat{0, 0, kI420, {}};
    if (!view.participant->SetParams(wanted)) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::InternalSetRenderParams: can't set decoder params", name_);
        return ZEL_FAILED;
    }
    if (!params) return ZEL_OK;

    if (!view.target) view.target = CreateRenderSink(params->type, pool_, EngineEvents());
    view.targetType = params->type;
    const uint32_t id = view.participant->GetId();
    const uint32_t result =
        view.target ? view.target->Open({*params, view.participant, channel_, id, channel_})
                    : uint32_t{ZEL_FAILED};
    if (result != ZEL_OK) {
        // A target that failed to open must not stay, because PlaceDefault and GetTarget take its
        // presence as being shown.
        view.target.reset();
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::InternalSetRenderParams: can't open remote render", name_);
        return result;
    }
    log_.Print(kLogWarnings,
               "%s: tMediaChannel::InternalSetRenderParams: set remote render for participant %u",
               name_, id);
    return ZEL_OK;
}

// For participant 0 without a holder this answers with the waiting default, or with empty
// parameters, and succeeds. Otherwise a participant without a target is a failure.
uint32_t tChannelViews::GetTarget(uint32_t participant, tVideoRenderParams& params) {
    const tLockGuard guard(lock_);
    Update();
    if (participant == 0 && defaultHolder_ == 0) {
        params = default_.value_or(tVideoRenderParams{});
        return ZEL_OK;
    }
    const auto found = views_.find(participant == 0 ? defaultHolder_ : participant);
    if (found == views_.end() || !found->second.target) {
        log_.Print(kLogErrors,
                   "%s: tMediaChannel::GetRenderParams: remote render for participant %u isn't "
                   "found",
                   name_, participant);
        return ZEL_FAILED;
    }
    params = found->second.target->GetParams();
    return ZEL_OK;
}
