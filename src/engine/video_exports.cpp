// Video: the camera and the pictures of channels.
#include "engine/export_frame.h"
#include "engine/host_lookup.h"

// ---- The camera ----

uint32_t ZelVideoEnumCaptureDevices(uint32_t index, char* name, uint32_t size, uint32_t* length) {
    // A null name is refused before WithVideo is entered. The length pointer gets no test here and
    // goes on as it came.
    if (!name) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetDeviceName(index, {name, size}, length); });
}

uint32_t ZelVideoGetDeviceCount(uint32_t* count) {
    if (!count) return ZEL_INVALID;
    // The call takes a reference, so the null test has to come before *count is formed.
    return WithVideo([&](auto& v) { return v.GetDeviceCount(*count); });
}

uint32_t ZelVideoGetCaptureDevice(char* name, uint32_t size, uint32_t* length) {
    if (!name) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetCurrentDeviceName({name, size}, length); });
}

uint32_t ZelVideoSetCaptureDevice(const char* name) {
    // The name goes on untested, so what a null one means is for OpenDevice to decide.
    return WithVideo([&](auto& v) { return v.OpenDevice(name); });
}

uint32_t ZelVideoSetCaptureInputCallback(const char* name, tZelInputCallback callback,
                                         void* context) {
    return WithVideo([&](auto& v) { return v.SetInputCallback(name, callback, context); });
}

uint32_t ZelVideoSetCaptureState(uint32_t on) {
    // Any nonzero value counts as on: 2 does the same as 1.
    return WithVideo([&](auto& v) { return v.EnableCapture(on != 0); });
}

uint32_t ZelVideoGetCaptureState(uint32_t* listeners) {
    if (!listeners) return ZEL_INVALID;
    // The answer is a number of listeners, not the on or off that ZelVideoSetCaptureState takes.
    return WithVideo([&](auto& v) { return v.GetCaptureListenerCount(*listeners); });
}

uint32_t ZelVideoGetFrameSizeCount(uint32_t* count) {
    if (!count) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetCaptureSizeCount(*count); });
}

uint32_t ZelVideoEnumFrameSize(uint32_t index, tZelSize* size) {
    if (!size) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetCaptureSize(index, *size); });
}

// Rates are listed for one size at a time. A client counts the sizes, takes one by its index from
// ZelVideoEnumFrameSize, then hands that size to this call and to ZelVideoEnumFrameRate.
uint32_t ZelVideoGetFrameRateCount(const tZelSize* size, uint32_t* count) {
    if (!size || !count) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetFrameRateCount(*size, *count); });
}

uint32_t ZelVideoEnumFrameRate(const tZelSize* size, uint32_t index, float* rate) {
    if (!size || !rate) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetFrameRate(*size, index, *rate); });
}

uint32_t ZelVideoGetCaptureFrameSize(tZelSize* size) {
    if (!size) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetCaptureFrameSize(*size); });
}

uint32_t ZelVideoSetCaptureFrameSize(const tZelSize* size) {
    // The size travels as a pointer, so null reaches SetPreferredCaptureSize. The getter above has
    // to refuse it, as it needs a place to write.
    return WithVideo([&](auto& v) { return v.SetPreferredCaptureSize(size, 0); });
}

uint32_t ZelVideoGetCaptureFrameRate(float* rate) {
    if (!rate) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetCaptureFrameRate(*rate); });
}

uint32_t ZelVideoSetCaptureFrameRate(float rate) {
    // Needs the whole engine, not just its video, because the count of adapted videos decides
    // whether the wish is heard.
    return WithEngine([&](auto& engine) -> uint32_t {
        // The caller's rate is dropped, yet the result is success. With one adapted video a
        // request for 30 returns ZEL_OK and sets nothing; ZelVideoGetCaptureFrameRate tells the
        // rate in force.
        if (engine.AdaptedVideos() != 0) return ZEL_OK;  // it chooses the rate
        return engine.GetVideo().SetCaptureFrameRate(rate, 0);
    });
}

// No camera here has a dialog of its own.
uint32_t ZelVideoShowCaptureSettings(uintptr_t) {
    return WithVideo([](auto& v) {
        // The rate is only a probe and its value is thrown away. If it can be read the answer is
        // ZEL_NO_SETTINGS, otherwise ZEL_FAILED; neither means that a dialog was shown.
        float rate = 0;
        return v.GetCaptureFrameRate(rate) == ZEL_OK ? ZEL_NO_SETTINGS : ZEL_FAILED;
    });
}

uint32_t ZelVideoGetCaptureRender(tVideoRenderParams* render) {
    if (!render) return ZEL_INVALID;
    return WithVideo([&](auto& v) { return v.GetPreview(*render); });
}

uint32_t ZelVideoSetCaptureRender(const tVideoRenderParams* render) {
    const uint32_t result = WithVideo([&](auto& v) { return v.SetPreview(render); });
    // Done after WithVideo has returned, not within it, and also when SetPreview failed. Only
    // ZEL_NOT_ALLOWED skips it, the code that ZelVideoStartChannel gives to a thread that may not
    // take the API lock.
    if (result != ZEL_NOT_ALLOWED) EngineEvents().Finish(kPreviewEvents);
    return result;
}

uint32_t ZelVideoGetCodecsCount(uint32_t* count) {
    if (!count) return ZEL_INVALID;
    return WithVideo([&](auto& v) {
        *count = v.GetCodecs().GetCodecCount();
        return ZEL_OK;
    });
}

uint32_t ZelVideoGetCodecParams(uint32_t index, tZelVideoCodecInfo* info) {
    return WithVideo([&](auto& v) -> uint32_t {
        const auto codec = v.GetCodecs().GetCodecInfo(index);
        // Tested before info is looked at, so an index without a codec fails in both uses of this
        // call.
        if (!codec) return ZEL_FAILED;
        // With no record to fill, the call answers another question: whether an encoder for this
        // codec can be created. The encoder is only tested for and not kept.
        if (!info) {
            return v.GetCodecs().CreateEncoder(codec->codecType, nullptr) ? ZEL_OK : ZEL_FAILED;
        }
        *info = {codec->name, codec->payloadType};
        return ZEL_OK;
    });
}

uint32_t ZelVideoSetDeviceChangeNotification(tZelDeviceHandler handler, void* context) {
    const uint32_t result = WithEngine([&](auto& engine) {
        engine.GetNotifications().SetVideoDeviceHandler(handler, context);
        return ZEL_OK;
    });
    // The fence comes once the new handler is in place and WithEngine has returned. If the
    // exchange didn't happen there is nothing to fence.
    if (result == ZEL_OK) EngineEvents().FenceHandlers();
    return result;
}

// ---- Channels ----

uint32_t ZelVideoStartChannel(uint32_t channel, const tZelVideoStart* start) {
    if (!start) return ZEL_INVALID;
    // Asked here because the host lookup precedes WithChannelVideo: a thread that may not take the
    // lock is turned away before any lookup starts.
    if (!MayTakeApiLock()) return ZEL_NOT_ALLOWED;
    // Guarded has to enclose the copy and the lookup as well, since both run outside
    // WithChannelVideo.
    const uint32_t result = Guarded([&] {
        // The caller's record is const, so the lookup is given the transport of a copy, and
        // StartCall gets that same copy.
        tZelVideoStart resolved = *start;
        // Built before WithChannelVideo is entered, so that the channel isn't held up by the
        // lookup. Hosts that stay unknown don't end the call here: StartCall is told through
        // AllKnown and decides.
        const tHostLookup hosts(resolved.transport);
        return WithChannelVideo(channel, ZEL_NO_CHANNEL,
                                [&](auto& c) { return c.StartCall(resolved, hosts.AllKnown()); });
    });
    // Only a failed start finishes the channel's events here, unlike ZelVideoSetRenderParams,
    // which does so after success too. The early returns above never come this far.
    if (result != ZEL_OK && result != ZEL_NOT_ALLOWED) EngineEvents().Finish(channel);
    return result;
}

uint32_t ZelVideoGetIncomingStatistics(uint32_t channel, uint32_t participant,
                                       tZelVideoStatistics* statistics) {
    if (!statistics) return ZEL_INVALID;
    return WithChannelVideo(channel, "GetStatistics[video]: video isn't started (state=%X)",
                            [&](auto& c) { return c.GetStatistics(participant, *statistics); });
}

uint32_t ZelVideoGetRenderParams(uint32_t channel, uint32_t participant,
                                 tVideoRenderParams* render) {
    if (!render) return ZEL_INVALID;
    return WithChannelVideo(channel, "GetRenderParams: video isn't started (state=%X)",
                            [&](auto& c) { return c.Views().GetTarget(participant, *render); });
}

uint32_t ZelVideoSetRenderParams(uint32_t channel, uint32_t participant,
                                 const tVideoRenderParams* render) {
    // A null render isn't refused, unlike in the getter: it goes on to SetTarget as a pointer.
    const uint32_t result =
        WithChannelVideo(channel, "InternalSetRenderParams: frame source isn't defined",
                         [&](auto& c) { return c.Views().SetTarget(participant, render); });
    // Runs for success and failure alike, after WithChannelVideo has returned, just as the
    // preview's events are finished in ZelVideoSetCaptureRender.
    if (result != ZEL_NOT_ALLOWED) EngineEvents().Finish(channel);
    return result;
}

uint32_t ZelVideoGetDecodeSettings(uint32_t channel, uint32_t participant,
                                   tZelDecodeSettings* settings) {
    if (!settings) return ZEL_INVALID;
    return WithChannelVideo(channel, "GetVideoDecodeSettings: can't get decoder params",
                            [&](auto& c) { return c.GetDecodeSettings(participant, *settings); });
}

uint32_t ZelVideoSetDecodeSettings(uint32_t channel, uint32_t participant,
                                   const tZelDecodeSettings* settings) {
    if (!settings) return ZEL_INVALID;
    return WithChannelVideo(channel, "SetVideoDecodeSettings: Can't set decoder params",
                            [&](auto& c) { return c.SetDecodeSettings(participant, *settings); });
}

uint32_t ZelVideoGetAudioSync(uint32_t channel, uint32_t* audio_channel) {
    if (!audio_channel) return ZEL_INVALID;
    return WithChannelVideo(channel, "GetSyncAudioChannel: channel isn't started (state=%X)",
                            [&](auto& c) { return c.LipSync().GetVoices(*audio_channel); });
}

uint32_t ZelVideoSetAudioSync(uint32_t channel, uint32_t audio_channel) {
    // The audio channel is only a number here; nothing in this call looks it up before SetVoices
    // gets it.
    return WithChannelVideo(channel, "SetSyncAudioChannel: channel isn't started (state=%X)",
                            [&](auto& c) { return c.LipSync().SetVoices(audio_channel); });
}

uint32_t ZelVideoGetEncoderParams(uint32_t channel, tZelVideoEncoder* encoder) {
    if (!encoder) return ZEL_INVALID;
    return WithChannelVideo(channel, "GetEncoder: can't get encoder params",
                            [&](auto& c) { return c.GetEncoder(*encoder); });
}

uint32_t ZelVideoSetEncoderParams(uint32_t channel, const tZelVideoEncoder* encoder) {
    if (!encoder) return ZEL_INVALID;
    return WithChannelVideo(channel, "SetEncoder: Can't get encoder params",
                            [&](auto& c) { return c.SetEncoder(*encoder); });
}

uint32_t ZelVideoGetArsParams(uint32_t channel, tZelVideoArs* params) {
    if (!params) return ZEL_INVALID;
    return WithChannelVideo(channel, "GetARSParams: video isn't started (state=%X)",
                            [&](auto& c) { return c.GetARSParams(*params); });
}

uint32_t ZelVideoSetArsParams(uint32_t channel, const tZelVideoArs* params) {
    if (!params) return ZEL_INVALID;
    return WithChannelVideo(channel, "SetARSParams: video isn't started (state=%X)",
                            [&](auto& c) { return c.SetARSParams(*params); });
}

uint32_t ZelVideoRegisterCodec(uint32_t channel, const tZelVideoCodec* codec, uintptr_t) {
    if (!codec) return ZEL_INVALID;
    return WithChannelVideo(channel, "RegisterCodec[video]: can't add codec in list",
                            [&](auto& c) { return c.RegisterCodec(*codec); });
}

uint32_t ZelVideoUnregisterCodec(uint32_t channel, const char* name, tZelVideoCodec* codec) {
    if (!name) return ZEL_INVALID;
    // Only the name is required. The codec record may be null as far as this call is concerned, as
    // it is handed on as a pointer.
    return WithChannelVideo(channel,
                            "UnregisterCodec[video]: can't unregister, because codec isn't found",
                            [&](auto& c) { return c.UnregisterCodec(name, codec); });
}

namespace {

// The camera belongs to no channel.
template <typename Call>
uint32_t WithVideoHook(uint32_t channel, uint32_t hook, Call&& call) {
    // Turns the list's yes or no into a result code. A refused Add or Remove therefore looks to
    // the client just like an unknown hook or a null callback: all are ZEL_INVALID.
    const auto answer = [&](tVideoHookList& list) -> uint32_t {
        return call(list) ? ZEL_OK : ZEL_INVALID;
    };
    switch (hook) {
        // The channel number isn't read on this path, so 0 and 7 reach the same list.
        case ZEL_VIDEO_HOOK_CAPTURED:
            return WithVideo([&](auto& v) { return answer(v.GetCaptureHooks()); });
        // This list lies in the views of one channel's video, so the same callback has to be
        // registered anew for each channel it should serve.
        case ZEL_VIDEO_HOOK_DECODED:
            return WithChannelVideo(channel, "GetHookPoint: can't get decoder",
                                    [&](auto& c) { return answer(c.Views().GetHooks()); });
        default:
            return ZEL_INVALID;
    }
}

}  // namespace

uint32_t ZelVideoVideoDataHook_Register(uint32_t channel, uint32_t hook,
                                        tZelVideoHookCallback callback, void* context) {
    if (!callback) return ZEL_INVALID;
    // The list is used only inside the lambda, while WithVideoHook has the video or channel at
    // hand. Don't keep the reference for later.
    return WithVideoHook(channel, hook,
                         [&](tVideoHookList& list) { return list.Add(callback, context); });
}

uint32_t ZelVideoVideoDataHook_Unregister(uint32_t channel, uint32_t hook,
                                          tZelVideoHookCallback callback, void* context) {
    if (!callback) return ZEL_INVALID;
    // Remove gets the callback together with its context, the same pair that Add was given. If it
    // returns false, the client sees ZEL_INVALID.
    return WithVideoHook(channel, hook,
                         [&](tVideoHookList& list) { return list.Remove(callback, context); });
}
