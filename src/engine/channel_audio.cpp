#include "engine/channel_audio.h"

#include <array>

#include "base/rate_codes.h"
#include "engine/media_engine.h"
#include "rtp/session.h"

namespace {

constexpr size_t kInputBlock = 960;     // 60 ms at 16 kHz
constexpr uint32_t kClosedMicMs = 400;  // a device that only stumbled hands in what it missed

// In the client's records and in the decoder's.
constexpr uint32_t kTicksPerMs = 8;

struct FieldPair {
    uint32_t client;
    uint32_t decoder;
};
constexpr FieldPair kDecoderFields[] = {
    {ZEL_CHANNEL_SPEAKER_MUTE, tParticipantParams::kMute},
    {ZEL_CHANNEL_OUTPUT_GAIN, tParticipantParams::kGain},
    {ZEL_CHANNEL_MIX_GAIN, tParticipantParams::kMixGain},
    {ZEL_CHANNEL_CONCEALMENT, tParticipantParams::kLossConcealment},
    {ZEL_CHANNEL_ADAPTIVE_PLAYOUT, tParticipantParams::kAdaptivePlayout},
    {ZEL_CHANNEL_MINIMUM_DELAY, tParticipantParams::kMinimumDelay},
};

}  // namespace

tChannelAudio::tChannelAudio(tMediaEngine& engine, uint32_t handle, tSession& session)
    : engine_(engine), handle_(handle), session_(session) {
    inputParams_.gain = 1.0f;
}

tChannelAudio::~tChannelAudio() {
    Close();
}

bool tChannelAudio::Open(tiExtendedIO& io) {
    if (IsOpen()) return false;
    queue_ = CreateOutgoingQueue(engine_.GetRawPool());
    encoder_ = std::make_unique<tQueltaEncoder>(handle_, &session_);
    decoder_ = std::make_unique<Quelta::tDecoder>(handle_, &io, &session_);
    if (!OpenInput(io)) {
        Close();
        return false;
    }
    tParticipantParams participants;
    participants.mask = tParticipantParams::kChannelId;
    participants.channelId = handle_;
    decoder_->SetParams(participants);

    const uint32_t now = Clock::System().TickMs();
    const tLockGuard session(session_.GetLock());
    tArsCoordinator& ars = engine_.GetArs();
    ars.RegisterAudioStream(now, handle_, ars_.profile);
    ars.SetRateRange(now, handle_, ars_.maximum_rate, ars_.minimum_rate);
    ars.SetRate(now, handle_, ars_.start_rate);
    ars.SetStreamState(handle_, ars_.enable != 0);
    return true;
}

bool tChannelAudio::OpenInput(tiExtendedIO& io) {
    const uint32_t known = GetEncoderRate();
    const uint32_t rate = known ? known : uint32_t{kRate16000};
    LogPrintfSafe(&engine_.GetLog(), kLogFull, "Set audio encoder frequency to %u",
                  GetSampleRateHz(rate));
    inputParams_.mask = tExtendedIOChannelParams::kRate | tExtendedIOChannelParams::kChannelId |
                        tExtendedIOChannelParams::kMixGroup | tExtendedIOChannelParams::kMixTag |
                        tExtendedIOChannelParams::kMuteMic | tExtendedIOChannelParams::kGain;
    inputParams_.rateCode = inputRate_ = rate;
    inputParams_.channelId = handle_;
    input_ = io.RegisterInputChannel(kChannelInput, inputParams_);
    if (!input_) return false;

    tAudioEncoderParams params;
    params.mask = tAudioEncoderParams::kMute | tAudioEncoderParams::kWallClock |
                  tAudioEncoderParams::kOutgoingQueue | tAudioEncoderParams::kInputRate;
    params.wallClock = true;
    params.outgoingQueue = queue_.get();
    params.inputRate = rate;
    encoder_->SetParams(params);
    return true;
}

void tChannelAudio::Close() {
    if (IsOpen()) {
        const tLockGuard session(session_.GetLock());
        engine_.GetArs().UnregisterStream(handle_);
    }
    if (input_) input_->Release();
    input_ = nullptr;
    encoder_.reset();
    queue_.reset();
    decoder_.reset();
    receiveStatistics_.Clear();
}

void tChannelAudio::Reset() {
    if (!IsOpen()) return;
    decoder_->Start();
    lastInputMs_.reset();
    encoder_->Reset(true, 0, 0, false);
    queue_->Flush();
}

void tChannelAudio::SetLogLevel(uint32_t level) {
    if (!IsOpen()) return;
    encoder_->SetLogLevel(level);
    decoder_->SetLogLevel(level);
    queue_->SetLogLevel(level);
}

void tChannelAudio::PushInput(bool drop) {
    std::array<int16_t, kInputBlock> samples;
    const size_t count = input_->Read(samples);
    if (count == 0) return;
    // If time stood still in a pause, the other end would take it for a delay of the network.
    const uint32_t now = Clock::System().TickMs();
    const uint32_t pause = now - lastInputMs_.value_or(now);
    lastInputMs_ = now;
    if (pause >= kClosedMicMs) {
        encoder_->SkipSamples(size_t{GetSampleRateHz(inputRate_)} / 1000 * pause);
    }
    if (drop) {
        encoder_->SkipSamples(count);
    } else {
        encoder_->PushSamples({samples.data(), count});
    }
}

void tChannelAudio::PushReceivedPacket(const RTP_Packet& packet) {
    if (GetCodecKind(packet.codecType) != CodecKind::Audio && packet.codecType != TAV_FEC) return;
    // A key's packets all carry the time when it went down: as arrivals they would look late, and
    // the voice would be held back for as long as keys last.
    if (packet.codecType != CT_DTMF) receiveStatistics_.Update(packet, 0);
    decoder_->PushPacket(packet);
}

void tChannelAudio::AddParticipant(uint32_t id) {
    receiveStatistics_.AddSource(id);
    decoder_->CreateParticipant(id, receiveStatistics_.FindStat(id));
}

void tChannelAudio::RemoveParticipant(uint32_t id) {
    decoder_->DeleteParticipant(id);
    receiveStatistics_.RemoveSource(id);
}

uint32_t tChannelAudio::GetEncoderRate() const {
    tCodecInfo info;
    return GetCodecInfo(0, 1, info) ? info.rateCode : uint32_t{kRateNone};
}

bool tChannelAudio::SetEncoderParams(const tAudioEncoderParams& params) {
    if (encoder_->SetParams(params) != 0) return false;
    if ((params.mask & tAudioEncoderParams::kCodecType) == 0) return true;

    const uint32_t rate = GetEncoderRate();
    if (rate == kRateNone || rate == inputParams_.rateCode) return true;
    LogPrintfSafe(&engine_.GetLog(), kLogFull, "Change audio encoder frequency to %u (old %u)",
                  GetSampleRateHz(rate), GetSampleRateHz(inputParams_.rateCode));
    tExtendedIOChannelParams change;
    change.mask = tExtendedIOChannelParams::kRate;
    change.rateCode = rate;
    if (!input_->SetParams(change)) return true;
    inputParams_.rateCode = inputRate_ = rate;
    tAudioEncoderParams follow;
    follow.mask = tAudioEncoderParams::kInputRate;
    follow.inputRate = rate;
    encoder_->SetParams(follow);
    return true;
}

bool tChannelAudio::GetCodecInfo(uint32_t codecType, uint32_t frames, tCodecInfo& info) const {
    tAudioEncoderParams params;
    params.mask = tAudioEncoderParams::kCodecType | tAudioEncoderParams::kGrouping |
                  tAudioEncoderParams::kCodec;
    if (encoder_->GetParams(params) != 0) return false;
    if (frames == 0) frames = params.grouping;

    std::unique_ptr<tiSoundEncoder> other;
    const tiSoundEncoder* codec = params.codec;
    if (codecType != 0 && codecType != params.codecType) {
        other = encoder_->GetCodecList().CreateInstance(codecType);
        codec = other.get();
    }
    if (!codec) return false;
    info.rateCode = codec->GetRateCode();
    info.pcmBytes = codec->GetPcmSize(frames);
    info.duration = PcmBytesToTicks8k(info.pcmBytes, GetSampleRateX10(info.rateCode));
    return true;
}

void tChannelAudio::GetParams(tZelChannelAudio& params) const {
    const uint32_t asked = params.mask;
    params = {};
    params.mask = asked & (ZEL_CHANNEL_MIC_MUTE | ZEL_CHANNEL_INPUT_GAIN | ZEL_CHANNEL_HOOK |
                           ZEL_CHANNEL_MIX_GROUP);
    if (asked & ZEL_CHANNEL_MIC_MUTE) params.mic_mute = inputParams_.muteMic;
    if (asked & ZEL_CHANNEL_INPUT_GAIN) params.input_gain = inputParams_.gain;
    if (asked & ZEL_CHANNEL_HOOK) params.hook = inputParams_.mixTag != 0;
    if (asked & ZEL_CHANNEL_MIX_GROUP) params.mix_group = inputParams_.mixGroup;

    tParticipantParams decoder;
    for (const auto& [client, field] : kDecoderFields) {
        if (asked & client) decoder.mask |= field;
    }
    if (decoder.mask == 0 || decoder_->GetParams(decoder) != 0) return;
    for (const auto& [client, field] : kDecoderFields) {
        if (decoder.mask & field) params.mask |= asked & client;
    }
    params.speaker_mute = decoder.mute;
    params.output_gain = decoder.gain;
    params.mix_gain = decoder.mixGain;
    params.concealment = decoder.lossConcealment;
    params.adaptive_playout = decoder.adaptivePlayout;
    params.minimum_delay = decoder.minimumDelay / kTicksPerMs;
}

void tChannelAudio::SetParams(tZelChannelAudio& params) {
    const uint32_t asked = params.mask;
    params.mask = asked & (ZEL_CHANNEL_HOOK | ZEL_CHANNEL_MIX_GROUP);

    tExtendedIOChannelParams input = inputParams_;
    input.mask = 0;
    tParticipantParams decoder;
    if (asked & ZEL_CHANNEL_MIC_MUTE) {
        input.mask |= tExtendedIOChannelParams::kMuteMic;
        input.muteMic = params.mic_mute != 0;
    }
    if (asked & ZEL_CHANNEL_INPUT_GAIN) {
        input.mask |= tExtendedIOChannelParams::kGain;
        input.gain = params.input_gain;
    }
    if ((asked & ZEL_CHANNEL_MIX_GROUP) && params.mix_group != inputParams_.mixGroup) {
        input.mask |= tExtendedIOChannelParams::kMixGroup;
        decoder.mask |= tParticipantParams::kMixGroup;
        input.mixGroup = decoder.mixGroup = params.mix_group;
    }
    // The own handle as tag keeps the channel's participants out of what it sends.
    const uint32_t tag = params.hook ? handle_ : 0;
    if ((asked & ZEL_CHANNEL_HOOK) && tag != inputParams_.mixTag) {
        input.mask |= tExtendedIOChannelParams::kMixTag;
        decoder.mask |= tParticipantParams::kMixTag;
        input.mixTag = decoder.mixTag = tag;
    }
    for (const auto& [client, field] : kDecoderFields) {
        if (asked & client) decoder.mask |= field;
    }
    decoder.mute = params.speaker_mute != 0;
    decoder.gain = params.output_gain;
    decoder.mixGain = params.mix_gain;
    decoder.lossConcealment = params.concealment != 0;
    decoder.adaptivePlayout = params.adaptive_playout != 0;
    decoder.minimumDelay = params.minimum_delay * kTicksPerMs;

    if (input.mask != 0 && input_->SetParams(input)) {
        inputParams_ = input;
        params.mask |= asked & (ZEL_CHANNEL_MIC_MUTE | ZEL_CHANNEL_INPUT_GAIN);
    }
    if (decoder.mask != 0 && decoder_->SetParams(decoder) == 0) {
        for (const auto& [client, field] : kDecoderFields) params.mask |= asked & client;
    }
}

uint32_t tChannelAudio::SetArsParams(const tZelAudioArs& params) {
    if (params.enable && params.profile != 0) return ZEL_BAD_VALUE;

    const uint32_t now = Clock::System().TickMs();
    const tLockGuard session(session_.GetLock());
    tArsCoordinator& ars = engine_.GetArs();
    bool changed = (params.enable != 0) != (ars_.enable != 0);
    if (changed) ars.SetStreamState(handle_, params.enable != 0);
    if (params.enable) {
        if (changed || params.profile != ars_.profile) {
            ars.SetAudioProfile(now, handle_, params.profile);
            changed = true;
        }
        if (changed || params.maximum_rate != ars_.maximum_rate ||
            params.minimum_rate != ars_.minimum_rate) {
            ars.SetRateRange(now, handle_, params.maximum_rate, params.minimum_rate);
        }
        if (changed || params.start_rate != ars_.start_rate) {
            ars.SetRate(now, handle_, params.start_rate);
        }
    }
    ars_ = params;
    return ZEL_OK;
}
