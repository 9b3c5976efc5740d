// Codecs of a channel's pictures.
#include <strings.h>

#include <algorithm>

#include "base/codec_types.h"
#include "base/video_codec_traits.h"
#include "engine/channel_video.h"
#include "engine/media_engine.h"
#include "video/client_video.h"
#include "video/ext_video_decoder.h"
#include "video/ext_video_encoder.h"

namespace {

// Registered codecs get this plus a counter that is raised first, so the first one is 0x48001 and
// the second 0x48002; the bare base is not handed out.
constexpr uint32_t kFirstClientCodec = 0x48000;

// While rate control has the encoder, the client only chooses these.
tQLEncoderParams WithoutRates(const tQLEncoderParams& all) {
    // Starts empty, so the fields that aren't copied, such as codecType, fec and pixelPercent,
    // stay unset in what reaches the encoder. Dropping codecType loses nothing: under rate control
    // ChooseCodec has already refused a named codec other than the current one.
    tQLEncoderParams params;
    params.codec.codedSize = all.codec.codedSize;
    params.codec.speed = all.codec.speed;
    params.codec.sliceGroups = all.codec.sliceGroups;
    params.codec.motionDetection = all.codec.motionDetection;
    return params;
}

}  // namespace

// Answers from one snapshot of the encoder's parameters. What is unset there comes out as 0, so a
// channel without a codec reports payload type 0 and no FEC rather than an error.
uint32_t tChannelVideo::GetEncoder(tZelVideoEncoder& encoder) {
    const tLockGuard guard(channel_.GetLock());
    const tQLEncoderParams params = encoder_->GetParams();
    encoder = {};
    VideoParamsFromMasked(params.codec, encoder);
    const uint32_t codecType = params.codecType.value_or(0);
    encoder.codec = GetCodecName(codecType);
    encoder.payload_type = channel_.Payloads().Find(codecType).value_or(0);
    const tFecScheme fec = params.fec.value_or(tFecScheme{});
    encoder.fec_data = fec.dataCount;
    encoder.fec_parity = fec.parityCount;
    encoder.fec_interleave = fec.interleave;
    return ZEL_OK;
}

// ChooseCodec goes first because it can still refuse before the encoder has been touched. The
// capture side follows only after the encoder has accepted, since it is derived from what the
// encoder now has.
uint32_t tChannelVideo::SetEncoder(const tZelVideoEncoder& encoder) {
    const tLogScope scope(
        &log_, kLogFull,
        "%s: tMediaChannel::SetEncoder(video: codec=%s pt=%u size=%ux%u fps=%g kf=%u bps=%u "
        "fec=%u+%u%s f=%08X fm=%08X)",
        channel_.GetName(), encoder.codec ? encoder.codec : "", encoder.payload_type, encoder.width,
        encoder.height, double{encoder.frame_rate}, encoder.key_interval, encoder.bit_rate,
        encoder.fec_data, encoder.fec_parity, encoder.fec_interleave ? ",i" : "", encoder.flags,
        encoder.flag_mask);
    // The channel's lock would make received packets wait for the picture that is being coded.
    tQLEncoderParams params;
    if (const uint32_t result = ChooseCodec(encoder, params)) return result;
    // Fills only the codec part; a codecType that ChooseCodec has put into params stays.
    params.codec = VideoParamsToMasked(encoder);
    // Counts beyond the limits leave fec unset and the rest of the call goes on. 0+0 is within
    // them and is passed on as a setting of its own.
    if (encoder.fec_data <= tFecScheme::kMaxData && encoder.fec_parity <= tFecScheme::kMaxParity) {
        params.fec = {encoder.fec_data, encoder.fec_parity, encoder.fec_interleave};
    }
    params.pixelPercent = 100;
    if (ars_.enable) params = WithoutRates(params);
    if (!encoder_->SetParams(params)) {
        log_.Print(kLogErrors, "Can't set encoder params");
        return ZEL_FAILED;
    }
    // TellRateRanges later hands this to rate control as part of its good point. A rate of 0 keeps
    // the earlier choice, and one given under rate control isn't kept, because WithoutRates has
    // dropped it.
    if (!ars_.enable && encoder.frame_rate > 0) chosenFrameRate_ = encoder.frame_rate;
    if (ars_.enable) {
        // Calls on rateControl_ are made under the session's lock. It is taken here without the
        // channel's; where both are needed, as in TakeARSParams, the channel's comes first.
        const tLockGuard session(session_.GetLock());
        const uint32_t now = Clock::System().TickMs();
        TellRateRanges(now);
        rateControl_->OnEncoderChanged(now);
    }
    // Without a coded size the earlier capture size stays as it was.
    if (params.codec.codedSize) {
        configured_ = {encoder.width, encoder.height};
        engine_.GetVideo().ApplyCaptureFormat();
    }
    // Must follow SetParams: it compares the camera's rate with the frame rate that the encoder
    // now holds.
    ApplyCaptureRate();
    return ZEL_OK;
}

// The codec that the record names, or else the current one, and its payload type.
uint32_t tChannelVideo::ChooseCodec(const tZelVideoEncoder& encoder, tQLEncoderParams& params) {
    // Stays in force when the record names no codec, so that size and payload type are still
    // checked against the current one; 0 means there is none.
    uint32_t codecType = encoder_->GetParams().codecType.value_or(0);
    if (encoder.codec) {
        const auto codec = encoder_->GetCodecManager().FindCodecByName(encoder.codec);
        if (!codec) {
            log_.Print(kLogErrors, "tMediaChannel::SetEncoder: Invalid codec: %s (ct=0)",
                       encoder.codec);
            return ZEL_FAILED;
        }
        // Under rate control a codec may be named only if it is the one in use; a switch needs
        // rate control off first.
        if (ars_.enable && codec->codecType != codecType) return ZEL_FAILED;
        codecType = codec->codecType;
        params.codecType = codecType;
    }
    // First: what is refused changes nothing.
    if (GetVideoCodecTraits(codecType).isOurs && encoder.width != 0 && encoder.height != 0 &&
        !VideoCodecTakesSize(codecType, encoder.width, encoder.height)) {
        log_.Print(kLogErrors, "Can't set encoder params");
        return ZEL_FAILED;
    }
    // Payload type 0 asks for no assignment, and without a codec there is nothing to assign it to.
    // Both count as success.
    if (encoder.payload_type == 0 || codecType == 0) return ZEL_OK;
    // Taken only for the payload table and released on return, before SetEncoder goes on to the
    // encoder.
    const tLockGuard guard(channel_.GetLock());
    if (channel_.Payloads().Assign(codecType, encoder.payload_type)) return ZEL_OK;
    log_.Print(kLogErrors, "Can't set payload (%u) for codec %s(%X)", encoder.payload_type,
               GetCodecTypeName(codecType), codecType);
    return ZEL_FAILED;
}

// Works by replacing: an earlier codec of the same name is removed, then the new one is entered
// with the encoder's manager, the decoder's or both, depending on which callbacks the record has.
// The channel must be stopped.
uint32_t tChannelVideo::RegisterCodec(const tZelVideoCodec& codec) {
    if (!codec.name) return ZEL_INVALID;
    const tLockGuard guard(channel_.GetLock());
    log_.Print(kLogFull, "%s: tMediaChannel::RegisterCodec[video](%s)", channel_.GetName(),
               codec.name);
    if (channel_.IsStarted())
        return channel_.Fail(ZEL_FAILED,
                             "RegisterCodec[video]: can't register, because channel is started");
    // Names match without regard to case, so registering "abc" after "ABC" replaces it under a
    // fresh codec type. The old record isn't wanted back, hence the null.
    RemoveClientCodec(codec.name, nullptr);
    // record.name points into this element's own string and the descriptor points to its record,
    // so the element must keep its address until RemoveClientCodec has unregistered it.
    tClientCodec& added = clientCodecs_.emplace_back();
    added.name = codec.name;
    added.codecType = kFirstClientCodec + ++registrations_;
    // The client's own pointer, kept beside the copied text so that RemoveClientCodec can hand
    // back the record as it came.
    added.clientName = codec.name;
    added.record = codec;
    added.record.name = added.name.c_str();

    tVideoCodecDescriptor descriptor;
    descriptor.codecType = added.codecType;
    descriptor.payloadType = static_cast<uint8_t>(codec.payload_type);
    descriptor.name = added.record.name;
    descriptor.client = &added.record;
    if (codec.encode) {
        descriptor.createEncoder = &tExtVideoEncoder::Create;
        encoder_->GetCodecManager().Register(descriptor);
    }
    if (codec.decode) {
        // The descriptor is used a second time, so the encoder's factory is cleared to keep it out
        // of the decoder's entry.
        descriptor.createEncoder = nullptr;
        descriptor.createDecoder = &tExtVideoDecoder::Create;
        decoder_->GetCodecManager().Register(descriptor);
    }
    log_.Print(kLogWarnings, "%s: tMediaChannel::RegisterCodec[video]: codec is registered",
               channel_.GetName());
    return ZEL_OK;
}

// With a non-null codec the client gets its record back, for instance to free what it refers to.
// Like registering, this is refused while the channel is started.
uint32_t tChannelVideo::UnregisterCodec(const char* name, tZelVideoCodec* codec) {
    const tLockGuard guard(channel_.GetLock());
    log_.Print(kLogFull, "%s: tMediaChannel::UnregisterCodec[video](%s)", channel_.GetName(), name);
    if (channel_.IsStarted())
        return channel_.Fail(
            ZEL_FAILED, "UnregisterCodec[video]: can't unregister, because channel is started");
    if (!RemoveClientCodec(name, codec))
        return channel_.Fail(ZEL_FAILED,
                             "UnregisterCodec[video]: can't unregister, because codec isn't found");
    log_.Print(kLogWarnings, "%s: tMediaChannel::UnregisterCodec[video]: codec is unregistered",
               channel_.GetName());
    return ZEL_OK;
}

// Both callers hold the channel's lock and have made sure that the channel isn't started. Returns
// false, with nothing changed, when no name matches.
bool tChannelVideo::RemoveClientCodec(const char* name, tZelVideoCodec* record) {
    const auto found = std::ranges::find_if(clientCodecs_, [&](const tClientCodec& codec) {
        return strcasecmp(codec.name.c_str(), name) == 0;
    });
    if (found == clientCodecs_.end()) return false;
    encoder_->SetParams({});  // posted ones may name another codec while this one is still in use
    // The encoder must let go of the codec before its manager forgets the type; type 0 leaves it
    // with none.
    if (encoder_->GetParams().codecType == found->codecType) encoder_->SetParams({.codecType = 0});
    encoder_->GetCodecManager().Unregister(found->codecType);
    decoder_->GetCodecManager().Unregister(found->codecType);
    channel_.Payloads().Forget(found->codecType);
    if (record) {
        *record = found->record;
        // The stored name points into the entry that is erased below, so the copy would be left
        // dangling without this.
        record->name = found->clientName;
    }
    // Last, because the descriptors that were just unregistered pointed into this entry.
    clientCodecs_.erase(found);
    return true;
}

// The encoder's manager is asked first; a client codec that only decodes is found in the second.
// On failure codecType is left as it was.
uint32_t tChannelVideo::FindCodecByName(const char* name, uint32_t& codecType) {
    auto codec = encoder_->GetCodecManager().FindCodecByName(name);
    if (!codec) codec = decoder_->GetCodecManager().FindCodecByName(name);
    if (!codec) return ZEL_FAILED;
    codecType = codec->codecType;
    return ZEL_OK;
}

// Null for a type that neither manager knows, so callers must check before they use it as text.
const char* tChannelVideo::GetCodecName(uint32_t codecType) {
    auto codec = encoder_->GetCodecManager().GetCodecInfoByType(codecType);
    if (!codec) codec = decoder_->GetCodecManager().GetCodecInfoByType(codecType);
    return codec ? codec->name : nullptr;
}

bool tChannelVideo::GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate,
                                      uint32_t* flags) {
    // The leading :: matters: without it the method would call itself. Types that the common table
    // lacks, such as a client's, fall through to 90000 Hz, the usual RTP clock for video; each
    // output may be null.
    if (::GetCodecClockInfo(codecType, rtpRate, mediaRate, flags)) return true;
    if (GetCodecKind(codecType) != CodecKind::Video) return false;
    if (rtpRate) *rtpRate = 90000;
    if (mediaRate) *mediaRate = 90000;
    if (flags) *flags = 0;
    return true;
}
