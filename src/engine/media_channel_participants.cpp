// Remote participants of a channel: who they are and when they come and go.
#include "engine/media_channel.h"
#include "engine/media_engine.h"
#include "engine/process_state.h"

// Tells the part, then the client, then the notification listeners. The client's callback is
// posted, not called here, so client code doesn't run inside the session's call.
void tMediaChannel::OnPeer(uint32_t peer, bool added) {
    if (added) {
        part_.AddParticipant(peer);
    } else {
        part_.RemoveParticipant(peer);
        newcomers_.Forget(peer);
        part_.RateControl().RemoveParticipant(Clock::System().TickMs(), session_.GetPeerSSRC(peer));
    }
    if (IsVideo()) engine_.NotifyRenders();

    // Captures the shared callback record and the handle instead of this, so the event may run
    // after the channel is gone.
    EngineEvents().Post(handle_, [callback = callback_, handle = handle_, peer, added] {
        tLockGuard guard(callback->lock);
        // Copied so that the lock can be released before the call; a client that sets its callback
        // from inside it would otherwise block itself.
        const tZelParticipantCallback client = callback->participant;
        guard.unlock();
        const tClientCallScope scope(ClientCall::Event);
        if (client.function) client.function(client.context, handle, peer, added);
    });
    auto& notifications = engine_.GetNotifications();
    notifications.PostChannelEvent(added ? ZEL_EVENT_JOINED : ZEL_EVENT_LEFT, handle_, peer);
    if (added && !firstParticipantSeen_) {
        // Set once, so later arrivals post only ZEL_EVENT_JOINED.
        firstParticipantSeen_ = true;
        notifications.PostChannelEvent(ZEL_EVENT_FIRST_JOINED, handle_, peer);
    }
}

uint32_t tMediaChannel::GetParticipantCount(uint32_t& count) {
    const tLockGuard guard(lock_);
    count = session_.GetPeerCount();
    return ZEL_OK;
}

uint32_t tMediaChannel::EnumParticipants(uint32_t& count, uint32_t* ids, uint32_t start) {
    const tLockGuard guard(lock_);
    // count is the room on entry and the number of ids on return. With null ids it is left alone.
    if (ids) count = count ? session_.GetPeers(count, ids, start) : 0;
    return ZEL_OK;
}

uint32_t tMediaChannel::FindParticipant(uint32_t participant) {
    const tLockGuard guard(lock_);
    return session_.IsPeerRegistered(participant) ? ZEL_OK : ZEL_NO_PARTICIPANT;
}

uint32_t tMediaChannel::GetParticipantCallback(tZelParticipantCallback& callback) {
    const tLockGuard guard(callback_->lock);
    callback = callback_->participant;
    return ZEL_OK;
}

// Also applies to events already posted but not yet run, since they read the record when they run.
uint32_t tMediaChannel::SetParticipantCallback(const tZelParticipantCallback& callback) {
    const tLockGuard guard(callback_->lock);
    callback_->participant = callback;
    return ZEL_OK;
}

uint32_t tMediaChannel::ResetStatistics(uint32_t participant) {
    const tLockGuard guard(lock_);
    if (!session_.IsPeerRegistered(participant))
        return Fail(ZEL_NO_PARTICIPANT, "ResetStatistics: participant %u isn't registered",
                    participant);
    part_.ResetStatistics(participant);
    return ZEL_OK;
}
