// What a client creates and names by a number, and the two assistants.
#include <type_traits>

#include "engine/export_frame.h"
#include "engine/stream_player.h"
#include "engine/stream_recorder.h"

namespace {

// A stream bound to a channel needs one that is there and carries sound.
uint32_t CheckTarget(const tMediaEngine& engine, uint32_t target, uint32_t id) {
    if (target > ZEL_TARGET_GROUP) return ZEL_INVALID;
    if (target != ZEL_TARGET_CHANNEL) return ZEL_OK;
    const auto channel = engine.FindChannel(id);
    return channel && channel->Audio() ? ZEL_OK : ZEL_NO_CHANNEL;
}

template <typename Stream>
uint32_t StopStream(uint32_t id) {
    // In the stream's own callback the API lock can't be had: it gets this very call later.
    tApiObject* const caller = tApiObject::Caller();
    if (caller && caller->GetType() == Stream::kType && caller->GetId() == id) {
        return Guarded([&] {
            if (caller->Leave()) EngineEvents().Post(0, [id] { StopStream<Stream>(id); });
            return ZEL_OK;
        });
    }
    return WithObject<Stream>(id, [](Stream& stream) {
        stream.Stop();
        return ZEL_OK;
    });
}

template <typename Stream>
uint32_t IsStreamActive(uint32_t id, uint8_t* active) {
    if (!active) return ZEL_INVALID;
    *active = 0;
    return WithObject<Stream>(id, [&](Stream& stream) {
        *active = stream.IsActive();
        return ZEL_OK;
    });
}

// A word of a short descriptor as the pointer that the client put there.
template <typename Pointer>
Pointer AsPointer(uintptr_t word) {
    static_assert(std::is_pointer_v<Pointer>);
    return reinterpret_cast<Pointer>(word);
}

}  // namespace

uint32_t ZelStreamPlayerStartEx(uint32_t* id, const tZelPlayer* player) {
    if (!id || !player) return ZEL_INVALID;
    return WithEngine([&](auto& engine) {
        if (player->mask & ZEL_PLAYER_TARGET) {
            const uint32_t result = CheckTarget(engine, player->target, player->target_id);
            if (result != ZEL_OK) return result;
        }
        return tStreamPlayer::Create(engine, *player, *id);
    });
}

uint32_t ZelStreamPlayerStart(uint32_t* id, const tZelPlayerShort* player, uint8_t reserved) {
    if (!player) return ZEL_INVALID;
    if (reserved != 0) return ZEL_NOT_APPLICABLE;
    tZelPlayer full{};
    full.mask = ZEL_PLAYER_SPEAKER | ZEL_PLAYER_TARGET | ZEL_PLAYER_SOURCE;
    full.speaker = 1;
    full.target = ZEL_TARGET_OWN;
    full.source = player->source;
    if (player->d != 0) {
        full.mask |= ZEL_PLAYER_RATE;
        full.rate = static_cast<uint32_t>(player->d);
    }
    switch (player->source & 0xFFFF) {
        case ZEL_STREAM_FILE:
            full.mask |= ZEL_PLAYER_FILE | ZEL_PLAYER_LOOP;
            full.file_name = AsPointer<const char*>(player->a);
            full.loop = static_cast<uint8_t>(player->b != 0);
            break;
        case ZEL_STREAM_CALLBACK:
            full.mask |= ZEL_PLAYER_CALLBACKS;
            full.read = AsPointer<tZelReadCallback>(player->a);
            full.release = AsPointer<tZelStreamReleaseCallback>(player->b);
            full.context = AsPointer<void*>(player->c);
            break;
        default:
            return ZEL_INVALID;
    }
    return ZelStreamPlayerStartEx(id, &full);
}

uint32_t ZelStreamPlayerStop(uint32_t id) {
    return StopStream<tStreamPlayer>(id);
}

uint32_t ZelStreamPlayerIsActive(uint32_t id, uint8_t* active) {
    return IsStreamActive<tStreamPlayer>(id, active);
}

uint32_t ZelStreamPlayerGetParams(uint32_t id, tZelPlayer* player) {
    if (!player) return ZEL_INVALID;
    return WithObject<tStreamPlayer>(id, [&](tStreamPlayer& p) { return p.GetParams(*player); });
}

uint32_t ZelStreamPlayerSetParams(uint32_t id, tZelPlayer* player) {
    if (!player) return ZEL_INVALID;
    return WithObject<tStreamPlayer>(id, [&](tStreamPlayer& p) { return p.SetParams(*player); });
}

uint32_t ZelStreamRecorderStartEx(uint32_t* id, const tZelRecorder* recorder) {
    if (!id || !recorder) return ZEL_INVALID;
    return WithEngine([&](auto& engine) {
        if (recorder->mask & ZEL_RECORDER_TARGET) {
            const uint32_t result = CheckTarget(engine, recorder->target, recorder->target_id);
            if (result != ZEL_OK) return result;
        }
        return tStreamRecorder::Create(engine, *recorder, *id);
    });
}

uint32_t ZelStreamRecorderStart(uint32_t* id, const tZelRecorderShort* recorder) {
    constexpr uint32_t kShortCallbacks = 64;  // what the full record calls ZEL_STREAM_CALLBACK
    if (!recorder) return ZEL_INVALID;
    tZelRecorder full{};
    full.mask = ZEL_RECORDER_RATE | ZEL_RECORDER_PAUSED | ZEL_RECORDER_MIC | ZEL_RECORDER_TARGET |
                ZEL_RECORDER_SINK;
    full.rate = static_cast<uint32_t>(recorder->c);
    full.mic = recorder->mode == 0 || recorder->mode == 2;
    full.target = recorder->mode != 0 ? ZEL_TARGET_ALL : ZEL_TARGET_OWN;
    full.sink = recorder->sink;
    switch (recorder->sink & 0xFFFF) {
        case ZEL_STREAM_FILE:
            full.mask |= ZEL_RECORDER_FILE;
            full.file_name = AsPointer<const char*>(recorder->a);
            break;
        case kShortCallbacks:
            full.mask |= ZEL_RECORDER_CALLBACKS;
            full.sink = (recorder->sink & 0xFFFF0000) | ZEL_STREAM_CALLBACK;
            full.write = AsPointer<tZelWriteCallback>(recorder->a);
            full.context = AsPointer<void*>(recorder->b);
            break;
        default:
            return ZEL_INVALID;
    }
    return ZelStreamRecorderStartEx(id, &full);
}

uint32_t ZelStreamRecorderStop(uint32_t id) {
    return StopStream<tStreamRecorder>(id);
}

uint32_t ZelStreamRecorderIsActive(uint32_t id, uint8_t* active) {
    return IsStreamActive<tStreamRecorder>(id, active);
}

uint32_t ZelStreamRecorderGetParams(uint32_t id, tZelRecorder* recorder) {
    if (!recorder) return ZEL_INVALID;
    return WithObject<tStreamRecorder>(id,
                                       [&](tStreamRecorder& r) { return r.GetParams(*recorder); });
}

uint32_t ZelStreamRecorderSetParams(uint32_t id, tZelRecorder* recorder) {
    if (!recorder) return ZEL_INVALID;
    return WithObject<tStreamRecorder>(id,
                                       [&](tStreamRecorder& r) { return r.SetParams(*recorder); });
}

uint32_t ZelAudioWizardStart(const tZelWizardCallbacks* callbacks) {
    return WithAudio([&](auto& audio) { return audio.StartWizard(callbacks); });
}

uint32_t ZelAudioWizardStop(uint32_t save) {
    const uint32_t result = WithAudio([&](auto& audio) { return audio.StopWizard(save != 0); });
    if (result != ZEL_NOT_ALLOWED) EngineEvents().Finish(kWizardEvents);
    return result;
}

uint32_t ZelAudioWizardGetResultSize(uint32_t* size) {
    if (!size) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetWizardResultSize(*size); });
}

uint32_t ZelAudioWizardGetResultData(void* buffer, uint32_t size) {
    if (!buffer) return ZEL_INVALID;
    return WithAudio([&](auto& audio) {
        return audio.GetWizardResultData({static_cast<uint8_t*>(buffer), size});
    });
}

uint32_t ZelMicAutoDetectStart(const tZelDetectCallbacks* callbacks) {
    if (!callbacks) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.StartMicDetect(*callbacks); });
}

uint32_t ZelMicAutoDetectStop() {
    const uint32_t result = WithAudio([](auto& audio) { return audio.StopMicDetect(); });
    if (result != ZEL_NOT_ALLOWED) EngineEvents().Finish(kMicDetectEvents);
    return result;
}

uint32_t ZelMicAutoDetectIsRunning(uint8_t* running) {
    if (!running) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.IsMicDetectRunning(*running); });
}

uint32_t ZelMicAutoDetectGetResult(tZelDetectResult* result) {
    if (!result) return ZEL_INVALID;
    return WithAudio([&](auto& audio) { return audio.GetMicDetectResult(*result); });
}

uint32_t ZelMicAutoDetectGetInputStates(tZelInputState* states, uint32_t count, uint32_t start,
                                        uint32_t* control, uint32_t* on) {
    return WithAudio([&](auto& audio) {
        tZelInputState first{};
        if (!states || count == 0) {
            states = &first;
            count = 1;
        }
        uint32_t written = 0;
        const uint32_t result = audio.GetMicDetectInputStates({states, count}, start, written);
        if (result != ZEL_OK) return result;
        if (written == 0) return uint32_t{ZEL_FAILED};
        if (control) *control = states[0].control;
        if (on) *on = states[0].on;
        return uint32_t{ZEL_OK};
    });
}
