// Codecs of a channel's sound.
#include <strings.h>

#include <algorithm>

#include "base/rate_codes.h"
#include "codecs/codec_options.h"
#include "engine/channel_audio.h"
#include "engine/media_engine.h"

namespace {

// Spreads the record's options over two places: what the codec understands goes into the codec
// format, while activity marking is a parameter of the encoder itself.
void SetCodecOptions(const tZelAudioEncoder& encoder, tAudioEncoderParams& params) {
    // Without the options flag in the mask, option_mask counts as zero and both option branches
    // below are skipped.
    const uint32_t meant = encoder.mask & ZEL_ENCODER_OPTIONS ? encoder.option_mask : 0;
    tSoundFormat format;
    if (encoder.mask & ZEL_ENCODER_VALUE) {
        format.mask |= tSoundFormat::kMode;
        format.mode = encoder.value;
    }
    if (meant & kCodecOptions) {
        format.mask |= tSoundFormat::kOptions;
        format.optionMask = SwapCodecOptions(meant & kCodecOptions);
        // Only bits that the client marked as meant are taken: options 3 with option_mask 1 leave
        // bit 1 out, provided that both are codec options.
        format.options = SwapCodecOptions(encoder.options & meant & kCodecOptions);
    }
    // An unset format tells SetEncoderParams that the codec's format was not touched, so it
    // needn't look for another sample rate.
    if (format.mask != 0) params.codecFormat = format;
    if (meant & kActivityOption) {
        params.activityMarking = (encoder.options & kActivityOption) != 0;
    }
}

}  // namespace

uint32_t tChannelAudio::FindEncoderCodec(const char* name) {
    const tEncoderCodecList& codecs = encoder_->GetCodecList();
    // The first call, without a buffer, gives the number of types to make room for; the second
    // fills them in and its result sets the final size.
    std::vector<uint32_t> types(codecs.Enumerate(nullptr, 0, 0));
    types.resize(codecs.Enumerate(types.data(), static_cast<uint32_t>(types.size()), 0));
    for (const uint32_t type : types) {
        const char* const candidate = codecs.GetName(type);
        // Case doesn't matter, and a type without a name is passed over. The first match wins.
        if (candidate && strcasecmp(candidate, name) == 0) return type;
    }
    return CT_NONE;
}

// The codec that the record names, or else the current one.
uint32_t tChannelAudio::ChooseCodec(const tZelAudioEncoder& encoder, uint32_t& codecType,
                                    tAudioEncoderParams& params) {
    // params.codecType stays unset here, so the encoder isn't told to change its codec, while
    // codecType still tells the later steps whose frames to count.
    if ((encoder.mask & ZEL_ENCODER_CODEC) == 0) {
        codecType = encoder_->GetState().codecType;
        return ZEL_OK;
    }
    // A codec flag with a null name is an error, not a request for the current codec.
    codecType = encoder.codec ? FindEncoderCodec(encoder.codec) : uint32_t{CT_NONE};
    if (codecType == CT_NONE) {
        log_.Print(kLogErrors, "Can't find codec %s(%X)", encoder.codec ? encoder.codec : "",
                   codecType);
        return ZEL_INVALID;
    }
    params.codecType = codecType;
    return ZEL_OK;
}

// Turns a duration in 1/8000 s into a number of frames of the chosen codec, not of the one in use,
// so ChooseCodec must have run before.
uint32_t tChannelAudio::ChooseGrouping(uint32_t duration, uint32_t codecType,
                                       tAudioEncoderParams& params) {
    tCodecInfo oneFrame;
    if (!GetCodecInfo(codecType, 1, oneFrame)) {
        log_.Print(kLogErrors, "Can't get codec info");
        return ZEL_FAILED;
    }
    // The division rounds down: with frames of 160 ticks, 400 gives 2 frames and 100 gives 0,
    // which is refused. A codec that reports no duration also ends at 0 and not in a division by
    // zero.
    const uint32_t grouping = oneFrame.duration ? duration / oneFrame.duration : 0;
    if (grouping == 0) {
        log_.Print(kLogErrors, "Invalid value (%u) of groupping", duration);
        return ZEL_INVALID;
    }
    params.grouping = grouping;
    return ZEL_OK;
}

uint32_t tChannelAudio::ChooseFec(const tZelAudioEncoder& encoder, tAudioEncoderParams& params) {
    if (encoder.fec_data > tFecScheme::kMaxData || encoder.fec_parity > tFecScheme::kMaxParity) {
        log_.Print(kLogErrors, "Invalid value (%u+%u,i=%u) of FEC", encoder.fec_data,
                   encoder.fec_parity, encoder.fec_interleave);
        return ZEL_INVALID;
    }
    params.fec = {encoder.fec_data, encoder.fec_parity, encoder.fec_interleave};
    return ZEL_OK;
}

// Works in two halves under the channel's lock: first the Choose steps gather everything in
// params, then the encoder, the payload type and rate control are changed in that order.
uint32_t tChannelAudio::SetEncoder(const tZelAudioEncoder& encoder) {
    const bool named = (encoder.mask & ZEL_ENCODER_CODEC) && encoder.codec;
    const tLogScope scope(&log_, kLogFull, "%s: tMediaChannel::SetEncoder(audio:%s)",
                          channel_.GetName(), named ? encoder.codec : "");
    const tLockGuard guard(channel_.GetLock());

    tAudioEncoderParams params;
    uint32_t codecType = CT_NONE;
    uint32_t result = ChooseCodec(encoder, codecType, params);
    if (result == ZEL_OK && (encoder.mask & ZEL_ENCODER_DURATION)) {
        result = ChooseGrouping(encoder.duration, codecType, params);
    } else if (result == ZEL_OK && codecType != encoder_->GetState().codecType) {
        // A new codec without a given duration gets its own usual number of frames, since the old
        // codec's count may mean quite another length. The instance is made only to ask for that
        // number; if there is no decoder, grouping stays unset.
        const auto decoder = decoder_->GetCodecList().CreateInstance(codecType);
        if (decoder) params.grouping = decoder->GetDefaultFrameCount();
    }
    if (result == ZEL_OK && (encoder.mask & ZEL_ENCODER_FEC)) result = ChooseFec(encoder, params);
    // Up to here only local values were filled, so a refused record leaves the encoder as it was.
    if (result != ZEL_OK) return result;
    SetCodecOptions(encoder, params);
    // This must be found out before SetEncoderParams, after which the encoder already reports the
    // new codec and the two would look the same.
    const bool isOther = codecType != encoder_->GetState().codecType;

    // A record that sets nothing but the payload type leaves the encoder alone.
    if ((encoder.mask & ~ZEL_ENCODER_PAYLOAD_TYPE) != 0 && !SetEncoderParams(params)) {
        log_.Print(kLogErrors, "Can't set encoder params");
        return ZEL_FAILED;
    }
    // If the channel is on hold, this makes ResumeTimestamp reset the encoder rather than go on
    // from the clock of the old codec.
    if (isOther) encoderChanged_ = true;
    if ((encoder.mask & ZEL_ENCODER_PAYLOAD_TYPE) &&
        !channel_.Payloads().Assign(codecType, encoder.payload_type)) {
        log_.Print(kLogErrors, "Can't set payload (%d) for codec (%X)",
                   static_cast<int>(encoder.payload_type), codecType);
        return ZEL_FAILED;
    }
    // The session's lock is taken inside the channel's, the same order as in EncodeStep. Turning
    // it round could make the two threads block each other.
    const tLockGuard session(session_.GetLock());
    const uint32_t now = Clock::System().TickMs();
    rateControl_->OnEncoderChanged(now);
    // It sends with its own codec, and another one's mode doesn't tell how fast.
    if (ars_.enable && (isOther || codecType != CT_ZANT_V2_5))
        rateControl_->SetRate(now, ars_.start_rate);
    return ZEL_OK;
}

uint32_t tChannelAudio::GetEncoder(tZelAudioEncoder& encoder) {
    const tLockGuard guard(channel_.GetLock());
    const tAudioEncoderState state = encoder_->GetState();
    tCodecInfo info;
    // With the current grouping the duration is that of a whole packet, the same measure that
    // SetEncoder takes. The caller's record is cleared only after this has succeeded.
    if (!GetCodecInfo(state.codecType, state.grouping, info)) {
        log_.Print(kLogErrors, "tMediaChannel::GetEncoder: Can't get encoder info");
        return ZEL_FAILED;
    }

    encoder = {};
    encoder.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE | ZEL_ENCODER_RATE |
                   ZEL_ENCODER_DURATION | ZEL_ENCODER_VALUE | ZEL_ENCODER_FEC | ZEL_ENCODER_OPTIONS;
    encoder.codec = encoder_->GetCodecList().GetName(state.codecType);
    // All bits set means that the codec has no payload type assigned.
    encoder.payload_type = channel_.Payloads().Find(state.codecType).value_or(0xFFFFFFFF);
    IsValidSampleRateCode(info.rateCode, &encoder.rate);
    encoder.duration = info.duration;
    encoder.value = state.codecFormat.mode;
    encoder.fec_data = state.fec.dataCount;
    encoder.fec_parity = state.fec.parityCount;
    encoder.fec_interleave = state.fec.interleave;
    encoder.options =
        SwapCodecOptions(state.codecFormat.options) | (state.activityMarking ? kActivityOption : 0);
    // Activity marking is the encoder's own, so its bit is always reported as meaningful, whatever
    // options the codec has.
    encoder.option_mask = SwapCodecOptions(state.codecFormat.optionMask) | kActivityOption;
    return ZEL_OK;
}

bool tChannelAudio::GetCodecClockInfo(uint32_t codecType, uint32_t* rtpRate, uint32_t* mediaRate,
                                      uint32_t* flags) {
    // The leading colons matter: they reach the global function for codecs known there. Without
    // them this method would call itself.
    if (::GetCodecClockInfo(codecType, rtpRate, mediaRate, flags)) return true;
    // A client's codec, which may only encode or only decode.
    tCodecInfo info;
    // The encoder is tried first, then a decoder is made just to read its rate code. With neither,
    // the codec is unknown.
    if (!GetCodecInfo(codecType, 1, info)) {
        const auto decoder = decoder_->GetCodecList().CreateInstance(codecType);
        if (!decoder) return false;
        info.rateCode = decoder->GetRateCode();
    }
    // Rate codes are compared by their order, so the known rates must stay between these two ends.
    // A code outside them yields no clock, and the outputs keep their values.
    if (info.rateCode < ZEL_RATE_8000 || info.rateCode > ZEL_RATE_48000) return false;
    if (rtpRate) *rtpRate = GetSampleRateHz(info.rateCode);
    if (mediaRate) *mediaRate = 8000;
    if (flags) *flags = 0;
    return true;
}

// Accepted only while the channel isn't started. From the moment of creation each way out must
// either store the codec in clientCodecs_ or give it to Delete.
uint32_t tChannelAudio::RegisterCodec(const tExtAudioCodecDesc& desc, void* context) {
    log_.Print(kLogFull, "%s: tMediaChannel::RegisterCodec[audio]", channel_.GetName());
    const auto refuse = [&](const char* reason, uint32_t result) {
        return channel_.Fail(result, "RegisterCodec[audio]: %s", reason);
    };
    const tLockGuard guard(channel_.GetLock());
    if (channel_.IsStarted()) {
        return refuse("can't register, because channel is started", ZEL_FAILED);
    }
    auto codec = tExtAudioCodec::Create(&desc, context);
    if (!codec) return refuse("can't register due to invalid arguments", ZEL_INVALID);
    // The check covers the client's own codecs only, ignoring case like FindEncoderCodec, so that
    // a later search by name has one answer.
    if (FindClientCodec(codec->GetName())) {
        tExtAudioCodec::Delete(std::move(codec), false);
        return refuse("can't register, because there is codec with the same name", ZEL_BAD_VALUE);
    }
    if (!codec->Register(lastCodecType_, decoder_.get(), encoder_.get())) {
        tExtAudioCodec::Delete(std::move(codec), false);
        return refuse("registeration fail", ZEL_FAILED);
    }
    // From here the list owns the codec, until UnregisterCodec or Close takes it out.
    clientCodecs_.push_back(std::move(codec));
    log_.Print(kLogFull, "%s: tMediaChannel::RegisterCodec[audio]: codec is registered",
               channel_.GetName());
    return ZEL_OK;
}

uint32_t tChannelAudio::UnregisterCodec(const tExtAudioCodecDesc& desc, void* context) {
    log_.Print(kLogFull, "%s: tMediaChannel::UnregisterCodec[audio]", channel_.GetName());
    const auto refuse = [&](const char* reason, uint32_t result) {
        return channel_.Fail(result, "UnregisterCodec[audio]: %s", reason);
    };
    const tLockGuard guard(channel_.GetLock());
    if (channel_.IsStarted())
        return refuse("can't unregister, because channel is started", ZEL_FAILED);
    // The codec is found by its description together with the context, so a client must come back
    // with the pair that it registered.
    const auto codec = std::ranges::find_if(
        clientCodecs_, [&](const auto& c) { return c->Matches(&desc, context); });
    if (codec == clientCodecs_.end()) {
        return refuse("can't unregister codec due to invalid arguments", ZEL_INVALID);
    }
    // The order matters: the payload type is dropped while the codec can still tell its type, then
    // decoder and encoder let go of it, and only then is it deleted.
    channel_.Payloads().Forget((*codec)->GetCodecType());
    (*codec)->Unregister(decoder_.get(), encoder_.get());
    tExtAudioCodec::Delete(std::move(*codec), false);
    // The entry is an empty pointer after the move. It must go before the lock does, as
    // FindClientCodec looks into every entry.
    clientCodecs_.erase(codec);
    log_.Print(kLogFull, "%s: tMediaChannel::UnregisterCodec[audio]: codec is unregistered",
               channel_.GetName());
    return ZEL_OK;
}

uint32_t tChannelAudio::SetRtpTimestamp(uint32_t timestamp) {
    const tLockGuard guard(channel_.GetLock());
    const uint32_t clock = channel_.Payloads().GetSentClockRate(encoder_->GetState().codecType);
    // The encoder counts in 1/8000 s.
    if (clock != 0) timestamp = static_cast<uint32_t>(uint64_t{timestamp} * 8000 / clock);
    encoder_->SetTimestamp(timestamp);
    // Both marks of a hold are cleared, so that ResumeTimestamp leaves the client's timestamp
    // alone when the hold ends.
    encoderChanged_ = false;
    heldSince_ = 0;
    return ZEL_OK;
}

// One frame is enough, as the rate doesn't depend on the count. OpenInput calls this before the
// mixer input exists and falls back to 16000 Hz if the answer is zero.
uint32_t tChannelAudio::GetEncoderRate() const {
    tCodecInfo info;
    return GetCodecInfo(0, 1, info) ? info.rateCode : kRateNone;
}

bool tChannelAudio::SetEncoderParams(const tAudioEncoderParams& params) {
    if (encoder_->SetParams(params) != 0) return false;
    // Only another codec or another format can bring another sample rate; grouping, FEC and the
    // like end here.
    if (!params.codecType && !params.codecFormat) return true;

    const uint32_t rate = GetEncoderRate();
    if (rate == kRateNone || rate == inputParams_.rateCode) return true;
    LogPrintfSafe(&log_, kLogFull, "Change audio encoder frequency to %u (old %u)",
                  GetSampleRateHz(rate), GetSampleRateHz(inputParams_.rateCode));
    tExtendedIOChannelParams change;
    change.mask = tExtendedIOChannelParams::kRate;
    change.rateCode = rate;
    // The mixer's input changes first. Feed and encoder follow only once it has taken the new
    // rate; otherwise they stay with the old one, so that all three agree about the samples passed
    // between them.
    if (!input_->SetParams(change)) return true;
    inputParams_.rateCode = rate;
    feed_->SetRate(rate);
    encoder_->SetParams({.inputRate = rate});
    return true;
}

bool tChannelAudio::GetCodecInfo(uint32_t codecType, uint32_t frames, tCodecInfo& info) const {
    const tAudioEncoderState state = encoder_->GetState();
    if (frames == 0) frames = state.grouping;

    // Keeps a codec that was made only for this question alive until its sizes are read; codec
    // merely points to it or to the one in use.
    std::unique_ptr<tiSoundEncoder> other;
    const tiSoundEncoder* codec = state.codec;
    if (codecType != 0 && codecType != state.codecType) {
        other = encoder_->GetCodecList().CreateInstance(codecType);
        codec = other.get();
    }
    // Null when the encoder has no current codec, or when its list can't make one of this type, as
    // with a codec that only decodes.
    if (!codec) return false;
    info.rateCode = codec->GetRateCode();
    info.pcmBytes = codec->GetPcmSize(frames);
    info.duration = PcmBytesToTicks8k(info.pcmBytes, GetSampleRateX10(info.rateCode));
    return true;
}

// The engine's codecs come first, so a client's codec of the same name isn't reached here. If
// neither has it, the engine's own result code is returned.
uint32_t tChannelAudio::FindCodecByName(const char* name, uint32_t& codecType) {
    const uint32_t result = engine_.GetAudio().FindCodecByName(name, codecType);
    if (result == ZEL_OK) return result;
    const tExtAudioCodec* const codec = FindClientCodec(name);
    if (!codec) return result;
    codecType = codec->GetCodecType();
    return ZEL_OK;
}

const tExtAudioCodec* tChannelAudio::FindClientCodec(const char* name) const {
    const auto found = std::ranges::find_if(
        clientCodecs_, [&](const auto& c) { return strcasecmp(c->GetName(), name) == 0; });
    return found == clientCodecs_.end() ? nullptr : found->get();
}

const char* tChannelAudio::GetCodecName(uint32_t codecType) {
    const char* const name = encoder_->GetCodecList().GetName(codecType);
    // The decoder's list helps with codecs that can't encode; the result is null if neither list
    // knows the type.
    return name ? name : decoder_->GetCodecList().GetName(codecType);
}
