// Video. The engine has no video part yet: what belongs to it answers as a part that didn't open,
// and channels, which then all carry sound, have no video settings.
#include "engine/export_frame.h"

namespace {

uint32_t NoVideoPart() {
    return WithEngine([](tMediaEngine&) { return ZEL_NO_ENGINE; });
}

uint32_t NotOfThisChannel(uint32_t channel) {
    return WithChannel(channel, [](tMediaChannel&) { return ZEL_FAILED; });
}

uint32_t NoRenderer() {
    return WithEngine([](tMediaEngine&) { return ZEL_INVALID; });
}

// A missing pointer is named before anything else.
template <typename... Pointers>
uint32_t Needing(uint32_t (*answer)(), const Pointers*... pointers) {
    if (!(... && pointers)) return ZEL_INVALID;
    return answer();
}

template <typename Pointer>
uint32_t NeedingOfChannel(uint32_t channel, const Pointer* pointer) {
    if (!pointer) return ZEL_INVALID;
    return NotOfThisChannel(channel);
}

}  // namespace

// ---- The camera ----

uint32_t ZelVideoEnumCaptureDevices(uint32_t, char* name, uint32_t, uint32_t*) {
    return Needing(NoVideoPart, name);
}
uint32_t ZelVideoGetDeviceCount(uint32_t* count) {
    return Needing(NoVideoPart, count);
}
uint32_t ZelVideoGetCaptureDevice(char* name, uint32_t, uint32_t*) {
    return Needing(NoVideoPart, name);
}
uint32_t ZelVideoSetCaptureDevice(const char* name) {
    return Needing(NoVideoPart, name);
}
uint32_t ZelVideoSetCaptureInputCallback(const char*, tZelInputCallback, void*) {
    return NoVideoPart();
}
uint32_t ZelVideoSetCaptureState(uint32_t) {
    return NoVideoPart();
}
uint32_t ZelVideoGetCaptureState(uint32_t* listeners) {
    return Needing(NoVideoPart, listeners);
}
uint32_t ZelVideoGetFrameSizeCount(uint32_t* count) {
    return Needing(NoVideoPart, count);
}
uint32_t ZelVideoEnumFrameSize(uint32_t, tZelSize* size) {
    return Needing(NoVideoPart, size);
}
uint32_t ZelVideoGetFrameRateCount(const tZelSize* size, uint32_t* count) {
    return Needing(NoVideoPart, size, count);
}
uint32_t ZelVideoEnumFrameRate(const tZelSize* size, uint32_t, float* rate) {
    return Needing(NoVideoPart, size, rate);
}
uint32_t ZelVideoGetCaptureFrameSize(tZelSize* size) {
    return Needing(NoVideoPart, size);
}
uint32_t ZelVideoSetCaptureFrameSize(const tZelSize*) {
    return NoVideoPart();
}
uint32_t ZelVideoGetCaptureFrameRate(float* rate) {
    return Needing(NoVideoPart, rate);
}
uint32_t ZelVideoSetCaptureFrameRate(float) {
    return NoVideoPart();
}
uint32_t ZelVideoShowCaptureSettings(uintptr_t) {
    return NoVideoPart();
}
uint32_t ZelVideoGetCaptureRender(tVideoRenderParams* render) {
    return Needing(NoVideoPart, render);
}
uint32_t ZelVideoSetCaptureRender(const tVideoRenderParams*) {
    return NoVideoPart();
}
uint32_t ZelVideoGetCodecsCount(uint32_t* count) {
    return Needing(NoVideoPart, count);
}
uint32_t ZelVideoGetCodecParams(uint32_t, tZelVideoCodecInfo*) {
    return NoVideoPart();
}

uint32_t ZelVideoSetDeviceChangeNotification(tZelDeviceHandler handler, void* context) {
    const uint32_t result = WithEngine([&](tMediaEngine& engine) {
        engine.GetNotifications().SetVideoDeviceHandler(handler, context);
        return ZEL_OK;
    });
    if (result == ZEL_OK) EngineEvents().FenceHandlers();
    return result;
}

// ---- Channels ----

uint32_t ZelVideoStartChannel(uint32_t channel, const tZelVideoStart* start) {
    if (!start) return ZEL_INVALID;
    return WithChannel(channel, [](tMediaChannel&) { return ZEL_NO_CHANNEL; });
}
uint32_t ZelVideoGetIncomingStatistics(uint32_t channel, uint32_t,
                                       tZelVideoStatistics* statistics) {
    return NeedingOfChannel(channel, statistics);
}
uint32_t ZelVideoGetRenderParams(uint32_t channel, uint32_t, tVideoRenderParams* render) {
    return NeedingOfChannel(channel, render);
}
uint32_t ZelVideoSetRenderParams(uint32_t channel, uint32_t, const tVideoRenderParams*) {
    return NotOfThisChannel(channel);
}
uint32_t ZelVideoGetDecodeSettings(uint32_t channel, uint32_t, tZelDecodeSettings* settings) {
    return NeedingOfChannel(channel, settings);
}
uint32_t ZelVideoSetDecodeSettings(uint32_t channel, uint32_t, const tZelDecodeSettings* settings) {
    return NeedingOfChannel(channel, settings);
}
uint32_t ZelVideoGetAudioSync(uint32_t channel, uint32_t* audio_channel) {
    return NeedingOfChannel(channel, audio_channel);
}
uint32_t ZelVideoSetAudioSync(uint32_t channel, uint32_t) {
    return NotOfThisChannel(channel);
}
uint32_t ZelVideoGetEncoderParams(uint32_t channel, tZelVideoEncoder* encoder) {
    return NeedingOfChannel(channel, encoder);
}
uint32_t ZelVideoSetEncoderParams(uint32_t channel, const tZelVideoEncoder* encoder) {
    return NeedingOfChannel(channel, encoder);
}
uint32_t ZelVideoGetArsParams(uint32_t channel, tZelVideoArs* params) {
    return NeedingOfChannel(channel, params);
}
uint32_t ZelVideoSetArsParams(uint32_t channel, const tZelVideoArs* params) {
    return NeedingOfChannel(channel, params);
}
uint32_t ZelVideoRegisterCodec(uint32_t channel, const tZelVideoCodec* codec, uintptr_t) {
    return NeedingOfChannel(channel, codec);
}
uint32_t ZelVideoUnregisterCodec(uint32_t channel, const char* name, tZelVideoCodec*) {
    return NeedingOfChannel(channel, name);
}

namespace {

uint32_t VideoHook(uint32_t channel, uint32_t hook, tZelVideoHookCallback callback) {
    if (!callback) return ZEL_INVALID;
    switch (hook) {
        case ZEL_VIDEO_HOOK_CAPTURED:
            return NoVideoPart();
        case ZEL_VIDEO_HOOK_DECODED:
            return NotOfThisChannel(channel);
        default:
            return ZEL_INVALID;
    }
}

}  // namespace

uint32_t ZelVideoVideoDataHook_Register(uint32_t channel, uint32_t hook,
                                        tZelVideoHookCallback callback, void*) {
    return VideoHook(channel, hook, callback);
}
uint32_t ZelVideoVideoDataHook_Unregister(uint32_t channel, uint32_t hook,
                                          tZelVideoHookCallback callback, void*) {
    return VideoHook(channel, hook, callback);
}

// ---- Renderers: none can be made, so no id names one ----

uint32_t ZelRenderCheckEngine() {
    return WithEngine([](tMediaEngine&) { return ZEL_OK; });
}
uint32_t ZelRenderCreate(tVideoRenderCreateParams* params, uint32_t* id) {
    // Here the engine is tested first.
    return WithEngine([&](tMediaEngine&) { return params && id ? ZEL_FAILED : ZEL_INVALID; });
}
uint32_t ZelRenderGetCaps(tVideoRenderCaps* caps) {
    return WithEngine([&](tMediaEngine&) { return caps ? ZEL_FAILED : ZEL_INVALID; });
}
uint32_t ZelRenderDelete(uint32_t) {
    return NoRenderer();
}
uint32_t ZelRenderGetCallbacks(uint32_t, tVideoRenderCallbacks* callbacks) {
    return Needing(NoRenderer, callbacks);
}
uint32_t ZelRenderSetCallbacks(uint32_t, const tVideoRenderCallbacks* callbacks) {
    return Needing(NoRenderer, callbacks);
}
uint32_t ZelRenderSetLayout(uint32_t, uint32_t, uint32_t) {
    return NoRenderer();
}
uint32_t ZelRenderGetLayout(uint32_t, uint8_t* automatic) {
    return Needing(NoRenderer, automatic);
}
uint32_t ZelRenderGetParticipantCount(uint32_t, uint32_t* count) {
    return Needing(NoRenderer, count);
}
uint32_t ZelRenderGetParticipant(uint32_t, tVideoRenderEntry*, uint32_t* count) {
    return Needing(NoRenderer, count);
}
uint32_t ZelRenderSetParticipant(uint32_t, uint32_t count, const tVideoRenderEntry* entries) {
    return count == 0 ? NoRenderer() : Needing(NoRenderer, entries);
}
uint32_t ZelRenderAddParticipant(uint32_t, const tVideoRenderEntry* entry) {
    return Needing(NoRenderer, entry);
}
uint32_t ZelRenderRemoveParticipant(uint32_t, uint32_t, uint32_t) {
    return NoRenderer();
}
uint32_t ZelRenderSetBackground(uint32_t, uint32_t, const tVideoRenderBackground* background) {
    return Needing(NoRenderer, background);
}
uint32_t ZelRenderSetExtraA(const tVideoRenderTiming* timing, uintptr_t) {
    return Needing(NoRenderer, timing);
}
uint32_t ZelRenderSetExtraB(const tVideoRenderTiming* timing, uintptr_t) {
    return Needing(NoRenderer, timing);
}
uint32_t ZelRenderNoOp() {
    return ZEL_OK;
}
