// Everything that is asked of one channel. The video names of functions that serve both kinds are
// made at the end of this file.
#include "base/text.h"
#include "engine/export_frame.h"
#include "engine/host_lookup.h"
#include "media/audio_data_hook.h"

namespace {

constexpr uint32_t kCnameSize = sizeof(tZelSdesInfo::cname);

uint32_t CreateChannel(tMediaKind kind, uint32_t* channel) {
    if (!channel) return ZEL_INVALID;
    *channel = 0;
    return WithEngine([&](auto& engine) { return engine.CreateChannel(kind, *channel); });
}

uint32_t EnumParticipants(bool video, uint32_t handle, uint32_t* count, uint32_t* ids,
                          uint32_t start) {
    if (!count) return ZEL_INVALID;
    return WithChannel(handle, [&](auto& channel) -> uint32_t {
        if (video == (channel.Audio() != nullptr)) return ZEL_NO_CHANNEL;
        return channel.EnumParticipants(*count, ids, start);
    });
}

}  // namespace

// ---- Life ----

uint32_t ZelaudioCreateChannel(uint32_t* channel) {
    return CreateChannel(kAudioKind, channel);
}

uint32_t ZelVideoCreateChannel(uint32_t* channel) {
    return CreateChannel(kVideoKind, channel);
}

uint32_t ZelaudioDeleteChannel(uint32_t channel) {
    const uint32_t result = WithEngine([&](auto& engine) { return engine.DeleteChannel(channel); });
    if (result != ZEL_NOT_ALLOWED) EngineEvents().Finish(channel);
    return result;
}

uint32_t ZelaudioStartChannel(uint32_t channel, const tZelAudioStart* start) {
    if (!start) return ZEL_INVALID;
    if (!MayTakeApiLock()) return ZEL_NOT_ALLOWED;
    const uint32_t result = Guarded([&] {
        tZelAudioStart resolved = *start;
        const tHostLookup hosts(resolved.transport);
        return WithChannel(channel, [&](auto& c) -> uint32_t {
            return c.Audio() ? c.Start(resolved, hosts.AllKnown()) : uint32_t{ZEL_NO_CHANNEL};
        });
    });
    if (result != ZEL_OK && result != ZEL_NOT_ALLOWED) EngineEvents().Finish(channel);
    return result;
}

uint32_t ZelaudioStopChannel(uint32_t channel) {
    const uint32_t result = WithChannel(channel, [](auto& c) {
        c.Stop();
        return ZEL_OK;
    });
    if (result != ZEL_NOT_ALLOWED) EngineEvents().Finish(channel);
    return result;
}

// Comes in the way of a packet from the network: without the API lock, which a stop may hold while
// it waits for the thread that pushes.
uint32_t ZelaudioPushMediaPacket(uint32_t channel, uint32_t kind, const void* packet,
                                 uint32_t length) {
    if (!packet) return ZEL_INVALID;
    if (tClientCallScope::Current() == ClientCall::Data) return ZEL_NOT_ALLOWED;
    if (!tMediaEngine::Exists()) return ZEL_NO_ENGINE;
    return Guarded([&]() -> uint32_t {
        const auto found = Channels().Find(channel);
        if (!found) return ZEL_NO_CHANNEL;
        return found->PushMediaPacket(kind, {static_cast<const uint8_t*>(packet), length});
    });
}

uint32_t ZelaudioSetDumpFile(uint32_t channel, const char* file_name) {
    return WithChannel(channel, [&](auto& c) { return c.SetDumpFile(file_name); });
}

uint32_t ZelaudioSetMute(uint32_t channel, uint32_t on) {
    return WithChannel(channel, [&](auto& c) { return c.SetMute(on != 0); });
}

uint32_t ZelaudioGetMute(uint32_t channel, uint8_t* on) {
    return WithChannel(channel, [&](auto& c) { return c.GetMute(on); });
}

uint32_t ZelaudioSetHold(uint32_t channel, uint32_t on) {
    return WithChannel(channel, [&](auto& c) { return c.SetHold(on != 0); });
}

uint32_t ZelaudioGetHold(uint32_t channel, uint8_t* on) {
    return WithChannel(channel, [&](auto& c) { return c.GetHold(on); });
}

uint32_t ZelaudioGetMode(uint32_t* mode) {
    if (!mode) return ZEL_INVALID;
    *mode = 1;
    return ZEL_OK;
}

// ---- Addresses and encryption ----

uint32_t ZelaudioAllocUDPReceiver(uint32_t channel, const char* local_address, uint32_t port,
                                  uint8_t no_rtcp, uint32_t ipv6) {
    if (port > 0xFFFF) return ZEL_INVALID;
    if (!MayTakeApiLock()) return ZEL_NOT_ALLOWED;
    return Guarded([&] {
        tZelTransport local{};
        local.kind = ZEL_TRANSPORT_UDP;
        local.to.udp.local_host = local_address;
        local.to.udp.ipv6 = ipv6 != 0;
        const tHostLookup hosts(local);
        return WithChannel(channel, [&](auto& c) {
            // Not owned: the ports survive a stop.
            return c.Ports().AllocUDPReceiver(local.to.udp.local_host, hosts.AllKnown(),
                                              static_cast<uint16_t>(port), no_rtcp != 0, false,
                                              ipv6 != 0);
        });
    });
}

uint32_t ZelaudioReleaseUDPReceiver(uint32_t channel) {
    return WithChannel(channel, [](auto& c) { return c.Ports().ReleaseUDPReceiver(); });
}

uint32_t ZelaudioGetUDPReceiver(uint32_t channel, uint16_t* rtp_port, uint16_t* rtcp_port) {
    return WithChannel(channel,
                       [&](auto& c) { return c.Ports().GetUDPReceiver(rtp_port, rtcp_port); });
}

uint32_t zelSetChannelTOS(uint32_t channel, uint32_t tos) {
    return WithChannel(channel, [&](auto& c) { return c.Ports().SetTOS(tos); });
}

uint32_t zelGetChannelTOS(uint32_t channel, uint32_t* tos) {
    if (!tos) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.Ports().GetTOS(*tos); });
}

uint32_t ZelaudioSetEncryption(uint32_t channel, uint8_t on) {
    return WithChannel(channel, [&](auto& c) { return c.Rtp().SetEncryption(on != 0); });
}

uint32_t ZelaudioGetEncryption(uint32_t channel, uint8_t* on) {
    if (!on) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.Rtp().GetEncryption(*on); });
}

uint32_t ZelaudioGetAliveTimeouts(uint32_t channel, tZelAliveTimeouts* timeouts) {
    if (!timeouts) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.Rtp().GetAliveTimeouts(*timeouts); });
}

uint32_t ZelaudioSetAliveTimeouts(uint32_t channel, const tZelAliveTimeouts* timeouts) {
    if (!timeouts) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.Rtp().SetAliveTimeouts(*timeouts); });
}

// ---- Participants ----

uint32_t ZelaudioGetChannelCallback(uint32_t channel, tZelParticipantCallback* callback) {
    if (!callback) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.GetParticipantCallback(*callback); });
}

uint32_t ZelaudioSetChannelCallback(uint32_t channel, const tZelParticipantCallback* callback) {
    const uint32_t result = WithChannel(channel, [&](auto& c) {
        return c.SetParticipantCallback(callback ? *callback : tZelParticipantCallback{});
    });
    if (result == ZEL_OK) EngineEvents().Fence();
    return result;
}

uint32_t ZelaudioGetParticipantCount(uint32_t channel, uint32_t* count) {
    if (!count) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.GetParticipantCount(*count); });
}

uint32_t ZelaudioEnumParticipants(uint32_t channel, uint32_t* count, uint32_t* ids,
                                  uint32_t start) {
    return EnumParticipants(false, channel, count, ids, start);
}

uint32_t ZelVideoEnumParticipants(uint32_t channel, uint32_t* count, uint32_t* ids,
                                  uint32_t start) {
    return EnumParticipants(true, channel, count, ids, start);
}

uint32_t ZelaudioGetIncomingStatistics(uint32_t channel, uint32_t participant,
                                       tZelAudioStatistics* statistics) {
    if (!statistics) {
        return WithChannel(channel, [&](auto& c) { return c.FindParticipant(participant); });
    }
    return WithChannelAudio(channel, "GetStatistics[audio]: can't get decoder params",
                            [&](auto& c) { return c.GetStatistics(participant, *statistics); });
}

uint32_t ZelaudioResetIncomingStatistics(uint32_t channel, uint32_t participant) {
    return WithChannel(channel, [&](auto& c) { return c.ResetStatistics(participant); });
}

uint32_t ZelaudioGetPlayoutPosition(uint32_t channel, uint32_t participant, uint32_t* rtp_time,
                                    uint32_t* clock_rate, uint32_t* ntp_seconds,
                                    uint32_t* ntp_fraction) {
    if (!rtp_time || !clock_rate) return ZEL_INVALID;
    return WithChannelAudio(channel, ZEL_NO_CHANNEL, [&](auto& c) {
        return c.GetAudioPlayoutPosition(participant, *rtp_time, *clock_rate, ntp_seconds,
                                         ntp_fraction);
    });
}

uint32_t zelRTP_GetChannelInfo(uint32_t channel, tZelSdesInfo* info) {
    if (!info) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.Rtp().RTP_GetChannelInfo(*info); });
}

uint32_t zelRTP_SetChannelInfo(uint32_t channel, tZelSdesInfo* info) {
    if (!info) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.Rtp().RTP_SetChannelInfo(*info); });
}

uint32_t zelRTP_GetParticipantInfo(uint32_t channel, uint32_t participant, tZelSdesInfo* info) {
    if (!info) return ZEL_INVALID;
    return WithChannel(channel,
                       [&](auto& c) { return c.Rtp().RTP_GetParticipantInfo(participant, *info); });
}

uint32_t ZelaudioGetLocalCNAME(uint32_t channel, char* cname) {
    if (!cname) return ZEL_INVALID;
    tZelSdesInfo info{};
    info.mask = ZEL_INFO_CNAME;
    const uint32_t result = zelRTP_GetChannelInfo(channel, &info);
    if (result == ZEL_OK) SafeStrCpy(cname, info.cname, kCnameSize);
    return result;
}

uint32_t ZelaudioSetLocalCNAME(uint32_t channel, const char* cname) {
    if (!cname) return ZEL_INVALID;
    tZelSdesInfo info{};
    info.mask = ZEL_INFO_CNAME;
    SafeStrCpy(info.cname, cname, kCnameSize);
    return zelRTP_SetChannelInfo(channel, &info);
}

uint32_t ZelaudioGetParticipantCNAME(uint32_t channel, uint32_t participant, char* cname) {
    if (!cname) return ZEL_INVALID;
    tZelSdesInfo info{};
    info.mask = ZEL_INFO_CNAME;
    const uint32_t result = zelRTP_GetParticipantInfo(channel, participant, &info);
    if (result == ZEL_OK) SafeStrCpy(cname, info.cname, kCnameSize);
    return result;
}

uint32_t zelRTCP_GetChannelReport(uint32_t channel, tZelSenderReport* report) {
    if (!report) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) { return c.Rtp().RTCP_GetChannelReport(*report); });
}

uint32_t zelRTCP_GetParticipantReports(uint32_t channel, uint32_t participant,
                                       tZelReceiverReport* about_participant,
                                       tZelSenderReport* sent, tZelReceiverReport* about_channel) {
    if (!about_participant && !sent && !about_channel) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) {
        return c.Rtp().RTCP_GetParticipantReports(participant, about_participant, sent,
                                                  about_channel);
    });
}

// ---- Codecs and payload types ----

uint32_t ZelaudioGetEncoderParams(uint32_t channel, tZelAudioEncoder* encoder) {
    if (!encoder) return ZEL_INVALID;
    return WithChannelAudio(channel, "GetEncoder: Can't get encoder params",
                            [&](auto& c) { return c.GetEncoder(*encoder); });
}

uint32_t ZelaudioSetEncoderParams(uint32_t channel, const tZelAudioEncoder* encoder) {
    if (!encoder) return ZEL_INVALID;
    return WithChannelAudio(channel, "SetEncoder: Can't set encoder params",
                            [&](auto& c) { return c.SetEncoder(*encoder); });
}

uint32_t ZelaudioGetDecoderPayload(uint32_t channel, const char* codec, uint8_t* payload_type) {
    if (!codec || !payload_type) return ZEL_INVALID;
    return WithChannel(
        channel, [&](auto& c) { return c.Payloads().GetDecoderPayload(codec, *payload_type); });
}

uint32_t ZelaudioSetDecoderPayload(uint32_t channel, const char* codec, uint8_t payload_type) {
    if (!codec) return ZEL_INVALID;
    return WithChannel(
        channel, [&](auto& c) { return c.Payloads().SetDecoderPayload(codec, payload_type); });
}

uint32_t ZelaudioRegisterCodec(uint32_t channel, const tExtAudioCodecDesc* codec, void* context) {
    if (!codec) return ZEL_INVALID;
    return WithChannelAudio(channel, "RegisterCodec[audio]: registeration fail",
                            [&](auto& c) { return c.RegisterCodec(*codec, context); });
}

uint32_t ZelaudioUnregisterCodec(uint32_t channel, const tExtAudioCodecDesc* codec, void* context) {
    if (!codec) return ZEL_INVALID;
    return WithChannelAudio(
        channel, "UnregisterCodec[audio]: can't unregister codec due to invalid arguments",
        [&](auto& c) { return c.UnregisterCodec(*codec, context); });
}

uint32_t ZelaudioSetPayloadTypes(uint32_t channel, const tZelPayloadType* receive,
                                 uint32_t receive_count, const tZelPayloadType* send,
                                 uint32_t send_count, uint32_t keep) {
    return WithChannel(channel, [&](auto& c) {
        return c.Payloads().SetPayloadTypes({receive, receive ? receive_count : 0},
                                            {send, send ? send_count : 0}, keep);
    });
}

uint32_t ZelaudioGetPayloadTypes(uint32_t channel, tZelPayloadType* receive,
                                 uint32_t* receive_count, tZelPayloadType* send,
                                 uint32_t* send_count) {
    return WithChannel(channel, [&](auto& c) {
        return c.Payloads().GetPayloadNames(receive, receive_count, send, send_count);
    });
}

uint32_t ZelaudioSetEncoderOption(uint32_t channel, uint32_t rtp_time) {
    return WithChannelAudio(channel, ZEL_NOT_APPLICABLE,
                            [&](auto& c) { return c.SetRtpTimestamp(rtp_time); });
}

uint32_t ZelaudioGetChannelAudioParams(uint32_t channel, tZelChannelAudio* params) {
    if (!params) return ZEL_INVALID;
    return WithChannelAudio(channel, ZEL_NO_CHANNEL,
                            [&](auto& c) { return c.GetAudioParams(*params); });
}

uint32_t ZelaudioSetChannelAudioParams(uint32_t channel, tZelChannelAudio* params) {
    if (!params) return ZEL_INVALID;
    return WithChannelAudio(channel, ZEL_NO_CHANNEL,
                            [&](auto& c) { return c.SetAudioParams(*params); });
}

namespace {

constexpr uint32_t kDecoderOptions =
    ZEL_CHANNEL_CONCEALMENT | ZEL_CHANNEL_ADAPTIVE_PLAYOUT | ZEL_CHANNEL_MINIMUM_DELAY;

}  // namespace

uint32_t ZelaudioGetDecoderOptions(uint32_t channel, tZelDecoderOptions* options) {
    if (!options) return ZEL_INVALID;
    tZelChannelAudio params{};
    params.mask = kDecoderOptions;
    const uint32_t result = ZelaudioGetChannelAudioParams(channel, &params);
    if (result == ZEL_OK) {
        *options = {params.minimum_delay, params.adaptive_playout, params.concealment};
    }
    return result;
}

uint32_t ZelaudioSetDecoderOptions(uint32_t channel, const tZelDecoderOptions* options) {
    if (!options) return ZEL_INVALID;
    tZelChannelAudio params{};
    params.mask = kDecoderOptions;
    params.minimum_delay = options->minimum_delay;
    params.adaptive_playout = options->adaptive_playout;
    params.concealment = options->concealment;
    return ZelaudioSetChannelAudioParams(channel, &params);
}

uint32_t ZelaudioGetChannelHook(uint32_t channel, uint8_t* on) {
    if (!on) return ZEL_INVALID;
    tZelChannelAudio params{};
    params.mask = ZEL_CHANNEL_HOOK;
    const uint32_t result = ZelaudioGetChannelAudioParams(channel, &params);
    if (result == ZEL_OK) *on = params.hook;
    return result;
}

uint32_t ZelaudioSetChannelHook(uint32_t channel, uint8_t on) {
    tZelChannelAudio params{};
    params.mask = ZEL_CHANNEL_HOOK;
    params.hook = on;
    return ZelaudioSetChannelAudioParams(channel, &params);
}

uint32_t ZelaudioGetArsParams(uint32_t channel, tZelAudioArs* params) {
    if (!params) return ZEL_INVALID;
    return WithChannelAudio(channel, "GetARSParams: audio isn't started (state=%X)",
                            [&](auto& c) { return c.GetARSParams(*params); });
}

uint32_t ZelaudioSetArsParams(uint32_t channel, const tZelAudioArs* params) {
    if (!params) return ZEL_INVALID;
    return WithChannelAudio(channel, "SetARSParams: audio isn't started (state=%X)",
                            [&](auto& c) { return c.SetARSParams(*params); });
}

uint32_t ZelVideoGetBandwidthInfo(uint32_t channel, tZelBandwidthInfo* info) {
    return WithChannel(channel, [&](auto& c) -> uint32_t {
        if (!info) return ZEL_FAILED;
        return c.GetCollectorParams(*info);
    });
}

uint32_t ZelVideoSetBandwidthInfo(uint32_t channel, const tZelBandwidthInfo* info) {
    return WithChannel(channel, [&](auto& c) -> uint32_t {
        if (!info) return ZEL_FAILED;
        return c.SetCollectorParams(*info);
    });
}

// ---- Keys ----

uint32_t ZelaudioPushDTMFString(uint32_t channel, const char* keys, uint32_t duration) {
    if (!keys) return ZEL_INVALID;
    return WithChannelAudio(channel, "PushDTMFEvent: can't get DTMF encoder",
                            [&](auto& c) { return c.Keys().PushDTMFString(keys, duration); });
}

uint32_t ZelaudioPushDTMFEvent(uint32_t channel, uint32_t key, uint32_t duration) {
    return WithChannelAudio(channel, "PushDTMFEvent: can't get DTMF encoder",
                            [&](auto& c) { return c.Keys().PushDTMFEvent(key, duration); });
}

uint32_t ZelaudioStartDTMFEvent(uint32_t channel, uint32_t key) {
    return WithChannelAudio(channel, "StartDTMFEvent: can't get DTMF encoder",
                            [&](auto& c) { return c.Keys().StartDTMFEvent(key); });
}

uint32_t ZelaudioStopDTMFEvent(uint32_t channel) {
    return WithChannelAudio(channel, "StopDTMFEvent: can't get DTMF encoder",
                            [](auto& c) { return c.Keys().StopDTMFEvent(); });
}

uint32_t ZelaudioGetDTMFParams(uint32_t channel, tZelDtmfParams* params) {
    if (!params) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) -> uint32_t {
        if (c.Audio()) return c.Audio()->Keys().GetDTMFParams(*params);
        *params = {};
        return ZEL_OK;
    });
}

uint32_t ZelaudioSetDTMFParams(uint32_t channel, const tZelDtmfParams* params) {
    if (!params) return ZEL_INVALID;
    const uint32_t result =
        WithChannelAudio(channel, "SetDTMFParams: can't get DTMF decoder",
                         [&](auto& c) { return c.Keys().SetDTMFParams(*params); });
    if (result != ZEL_NOT_ALLOWED && (params->mask & ZEL_DTMF_CALLBACK)) EngineEvents().Fence();
    return result;
}

uint32_t ZelaudioSetDTMFDecoderCallback(void* context, uint32_t channel, tZelKeyCallback callback) {
    tZelDtmfParams params{};
    params.mask = ZEL_DTMF_CALLBACK;
    params.context = context;
    params.callback = callback;
    return ZelaudioSetDTMFParams(channel, &params);
}

// ---- Data of the client's own ----

namespace {

// What the channel has sent so far has reached the client's transport when this returns.
void FinishPackets(uint32_t handle, uint32_t result) {
    if (result == ZEL_NOT_ALLOWED) return;
    if (const auto channel = Channels().Find(handle)) channel->Ports().FinishPackets();
}

}  // namespace

uint32_t ZelApp_RTPAddPayloadHandler(uint32_t channel, uint32_t payload_type,
                                     tZelAppRtpCallback callback, void* context) {
    if (!callback) return ZEL_INVALID;
    return WithChannel(channel, [&](auto& c) {
        return c.Rtp().App_AddPayloadHandler(payload_type, callback, context);
    });
}

uint32_t ZelApp_RTPRemovePayloadHandler(uint32_t channel, uint32_t payload_type) {
    return WithChannel(channel,
                       [&](auto& c) { return c.Rtp().App_RemovePayloadHandler(payload_type); });
}

uint32_t ZelApp_RTPSend(uint32_t channel, const tZelAppRtp* packet) {
    if (!packet) return ZEL_INVALID;
    const uint32_t result =
        WithChannel(channel, [&](auto& c) { return c.Rtp().App_RTPSend(*packet); });
    FinishPackets(channel, result);
    return result;
}

uint32_t ZelApp_RTCPSetHandler(uint32_t channel, tZelAppRtcpCallback callback, void* context) {
    return WithChannel(channel,
                       [&](auto& c) { return c.Rtp().App_RTCPSetHandler(callback, context); });
}

uint32_t ZelApp_RTCPSend(uint32_t channel, const tZelAppRtcp* packet) {
    if (!packet) return ZEL_INVALID;
    const uint32_t result =
        WithChannel(channel, [&](auto& c) { return c.Rtp().App_RTCPSend(*packet); });
    FinishPackets(channel, result);
    return result;
}

// ---- Sound on its way ----

namespace {

// Points 1 to 5 belong to the engine, which is channel 0 here.
template <typename Call>
uint32_t WithHook(uint32_t handle, uint32_t id, Call&& call) {
    return WithEngine([&](auto& engine) -> uint32_t {
        tAudioDataHook* hook = nullptr;
        if (handle == 0) {
            hook = engine.GetAudio().GetAudioDataHook(id);
        } else {
            const auto channel = engine.FindChannel(handle);
            if (!channel) return ZEL_NO_CHANNEL;
            if (!channel->Audio()) {
                return channel->Fail(ZEL_FAILED, id == ZEL_HOOK_SENT
                                                     ? "GetHookPoint: can't get encoder"
                                                     : "GetHookPoint: can't get decoder");
            }
            if (const uint32_t result = channel->Audio()->GetHookPoint(id, hook)) return result;
        }
        if (!hook) return ZEL_NOT_APPLICABLE;
        return call(*hook) ? ZEL_OK : ZEL_INVALID;
    });
}

}  // namespace

uint32_t ZelaudioAudioDataHook_Register(uint32_t channel, uint32_t hook,
                                        tZelAudioHookCallback callback, void* context,
                                        uint32_t flags) {
    return WithHook(channel, hook,
                    [&](tAudioDataHook& h) { return h.AddSink(callback, context, flags); });
}

uint32_t ZelaudioAudioDataHook_Unregister(uint32_t channel, uint32_t hook,
                                          tZelAudioHookCallback callback, void* context) {
    return WithHook(channel, hook,
                    [&](tAudioDataHook& h) { return h.RemoveSink(callback, context); });
}

// ---- The same functions under their video names ----

#define ZEL_EXPORT(ordinal, name)
#define ZEL_UNNAMED(ordinal, function)
#define ZEL_TWIN(ordinal, name, function) \
    extern "C" decltype(function) name __attribute__((alias(#function)));
#include "engine/export_table.inc"
