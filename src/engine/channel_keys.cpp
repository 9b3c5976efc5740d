/*
 * Turns characters into telephone events for the encoder, and events that the decoder hears back
 * into characters for the client. The push and start calls share one order of checks: unknown
 * characters first, then hold, and only then the encoder. The client's function and context sit in
 * a shared block with a lock of its own, which SetDTMFParams fills and a posted call reads when it
 * runs. The other settings live in the encoder and the decoder, not here.
 */
#include "engine/channel_keys.h"

#include <vector>

#include "base/codec_types.h"
#include "engine/media_channel.h"
#include "engine/media_engine.h"
#include "engine/process_state.h"
#include "media/dtmf_events.h"

tChannelKeys::tChannelKeys(tMediaChannel& channel, tQueltaEncoder& encoder,
                           Quelta::tDecoder& decoder)
    : channel_(channel), log_(*channel.GetLog()), encoder_(encoder), decoder_(decoder) {
    // From here on the decoder can reach OnDTMF; callback_ exists by then, as members are
    // initialised before the constructor body runs.
    decoder_.SetDTMFListener(this);
}

// The in-band setting goes along, so whether a character has an event can depend on how keys are
// being sent.
std::optional<uint32_t> tChannelKeys::FindEvent(uint32_t key) const {
    return DtmfEventFromCharacter(key, encoder_.IsInBandDTMFEnabled());
}

// Who takes no telephone events can only be sent tones.
bool tChannelKeys::MaySend() const {
    return encoder_.IsInBandDTMFEnabled() || channel_.Payloads().Find(CT_DTMF);
}

uint32_t tChannelKeys::PushDTMFEvent(uint32_t key, uint32_t duration) {
    const auto event = FindEvent(key);
    if (!event) return channel_.Fail(ZEL_INVALID, "PushDTMFEvent: invalid arguments");
    if (channel_.IsHeld())
        return channel_.Fail(ZEL_ON_HOLD,
                             "PushDTMFEvent: can't push DTMF event due to hold mode (state=%X)",
                             channel_.GetStateWord());
    // MaySend comes first, so the encoder is left alone when neither way is open; that case and a
    // refusal by the encoder both end in ZEL_FAILED.
    if (MaySend() && encoder_.PushDTMF(*event, duration) == 0) return ZEL_OK;
    // Only the message cuts the duration to 16 bits, so 70000 is printed as 4464; the encoder was
    // given the whole value.
    return channel_.Fail(ZEL_FAILED, "PushDTMFEvent: can't push DTMF event (duration=%u)",
                         duration & 0xFFFF);
}

uint32_t tChannelKeys::PushDTMFString(const char* keys, uint32_t duration) {
    // An empty string is an error and not a call with nothing to do. The pointer is read at once,
    // so it must not be null.
    if (!*keys) return channel_.Fail(ZEL_INVALID, "PushDTMFString: invalid string");
    // All or nothing: the text is understood before the first key goes out.
    std::vector<uint32_t> events;
    for (const char* key = keys; *key; ++key) {
        // Through uint8_t, since a plain char may be signed: the byte 0xE4 could otherwise reach
        // FindEvent as 0xFFFFFFE4.
        const auto event = FindEvent(static_cast<uint8_t>(*key));
        if (!event)
            return channel_.Fail(ZEL_INVALID, "PushDTMFString: get DTMF event fail (string=%s)",
                                 keys);
        events.push_back(*event);
    }
    if (channel_.IsHeld())
        return channel_.Fail(ZEL_ON_HOLD, "PushDTMFString: channel in the hold mode (state=%X)",
                             channel_.GetStateWord());
    // A refusal on the way ends the loop, and what was pushed before it is not taken back: if #
    // fails in "12#", 1 and 2 have already gone to the encoder.
    for (const uint32_t event : events) {
        if (MaySend() && encoder_.PushDTMF(event, duration) == 0) continue;
        return channel_.Fail(ZEL_FAILED,
                             "PushDTMFString: can't push DTMF event (event=%u duration=%u)", event,
                             duration);
    }
    return ZEL_OK;
}

uint32_t tChannelKeys::StartDTMFEvent(uint32_t key) {
    const auto event = FindEvent(key);
    if (!event)
        return channel_.Fail(ZEL_INVALID,
                             "StartDTMFEvent: can't start DTMF event due to invalid argument (%u)",
                             key);
    if (channel_.IsHeld())
        return channel_.Fail(ZEL_ON_HOLD,
                             "StartDTMFEvent: start DTMF event due to hold mode (state=%X)",
                             channel_.GetStateWord());
    if (MaySend() && encoder_.StartDTMF(*event) == 0) return ZEL_OK;
    return channel_.Fail(ZEL_FAILED, "StartDTMFEvent: fail to start DTMF event");
}

uint32_t tChannelKeys::StopDTMFEvent() {
    // Hold is not checked here, so a key that was started before the channel was held can still be
    // ended.
    encoder_.StopDTMF();
    return ZEL_OK;
}

uint32_t tChannelKeys::GetDTMFParams(tZelDtmfParams& params) {
    const tLockGuard guard(channel_.GetLock());
    // Saved first, since the next line clears the mask along with the old values; fields that were
    // not asked for come back cleared.
    const uint32_t asked = params.mask;
    params = {};
    if (asked & ZEL_DTMF_CALLBACK) {
        // One lock around both reads, so that function and context belong together. It is taken
        // inside the channel lock, in the same order as in SetDTMFParams.
        const tLockGuard callback(callback_->lock);
        params.callback = callback_->function;
        params.context = callback_->context;
    }
    // Bits that are not handled here drop out, so the mask tells the client which fields were
    // filled.
    params.mask = asked & (ZEL_DTMF_CALLBACK | ZEL_DTMF_REDUNDANT | ZEL_DTMF_SEND_TONES |
                           ZEL_DTMF_DETECT_TONES | ZEL_DTMF_SUPPRESS_TONES);
    if (asked & ZEL_DTMF_REDUNDANT) params.redundant = encoder_.IsRedundantDTMFEnabled();
    if (asked & ZEL_DTMF_SEND_TONES) params.send_tones = encoder_.IsInBandDTMFEnabled();
    if (asked & ZEL_DTMF_DETECT_TONES) {
        params.detect_tones = decoder_.IsInBandDetectionEnabled();
    }
    if (asked & ZEL_DTMF_SUPPRESS_TONES) {
        params.suppress_tones = decoder_.IsInBandSuppressionEnabled();
    }
    return ZEL_OK;
}

// Changes only what the mask names. The callback bit with a null function ends the reports, since
// the call posted by OnDTMF tests for it.
uint32_t tChannelKeys::SetDTMFParams(const tZelDtmfParams& params) {
    const tLockGuard guard(channel_.GetLock());
    if (params.mask & ZEL_DTMF_CALLBACK) {
        const tLockGuard callback(callback_->lock);
        callback_->function = params.callback;
        callback_->context = params.context;
    }
    if (params.mask & ZEL_DTMF_REDUNDANT) {
        encoder_.SetRedundantDTMFEnabled(params.redundant != 0);
    }
    if (params.mask & ZEL_DTMF_SEND_TONES) {
        encoder_.SetInBandDTMFEnabled(params.send_tones != 0);
    }
    if (params.mask & ZEL_DTMF_DETECT_TONES) {
        decoder_.SetInBandDetectionEnabled(params.detect_tones != 0);
    }
    if (params.mask & ZEL_DTMF_SUPPRESS_TONES) {
        decoder_.SetInBandSuppressEnabled(params.suppress_tones != 0);
    }
    return ZEL_OK;
}

void tChannelKeys::OnDTMF(uint32_t participant, uint32_t event, uint32_t state) {
    const uint32_t key = DtmfCharacterFromEvent(event);
    // The posted call shares ownership of the callback block and does not use this object, so it
    // may run after the object is gone. As the function is read only then, a key heard before
    // SetDTMFParams can still go to the new function.
    EngineEvents().Post(channel_.GetHandle(), [callback = callback_, participant, key, state] {
        tLockGuard guard(callback->lock);
        const auto function = callback->function;
        void* const context = callback->context;
        // The client's code runs without this lock, however long it takes; SetDTMFParams and
        // GetDTMFParams need the same one.
        guard.unlock();
        const tClientCallScope scope(ClientCall::Event);
        if (function) function(context, participant, key, state);
    });
}
