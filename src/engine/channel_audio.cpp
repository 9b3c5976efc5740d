// Life of a channel's sound, and its ways.
#include "engine/channel_audio.h"

#include <algorithm>
#include <array>

#include "base/rate_codes.h"
#include "engine/media_engine.h"

namespace {

constexpr uint32_t kKeyCheckMs = 100;
constexpr uint32_t kLossCheckMs = 1000;

}  // namespace

tChannelAudio::tChannelAudio(tMediaChannel& channel)
    : tChannelPart(channel),
      engine_(channel.GetEngine()),
      log_(*channel.GetLog()),
      handle_(channel.GetHandle()),
      session_(channel.GetSession()) {
    inputParams_.gain = 1.0f;
}

tChannelAudio::~tChannelAudio() = default;

uint32_t tChannelAudio::Open() {
    tiExtendedIO* const io = engine_.GetAudio().GetExtendedIO();
    if (!io) {
        log_.Print(kLogErrors, "Can't get Solvane control, err = %X", ZEL_NO_ENGINE);
        return ZEL_NO_ENGINE;
    }
    encoder_ = std::make_unique<tQueltaEncoder>(handle_, &session_);
    encoder_->Reset(true, 0, 1, false);  // number 0 is that of keep-alives before the first packet
    decoder_ = std::make_unique<Quelta::tDecoder>(handle_, io, &session_);
    keys_ = std::make_unique<tChannelKeys>(channel_, *encoder_, *decoder_);
    if (!OpenInput(*io)) {
        log_.Print(kLogErrors, "Can't open AudioEngine");
        Close();
        return ZEL_FAILED;
    }
    decoder_->SetParams({.channelId = handle_});
    RegisterStream();
    log_.Print(kLogFull, "AudioEngine successfully opened");
    return ZEL_OK;
}

bool tChannelAudio::OpenInput(tiExtendedIO& io) {
    const uint32_t known = GetEncoderRate();
    const uint32_t rate = known ? known : uint32_t{ZEL_RATE_16000};
    LogPrintfSafe(&log_, kLogFull, "Set audio encoder frequency to %u", GetSampleRateHz(rate));
    inputParams_.mask = tExtendedIOChannelParams::kRate | tExtendedIOChannelParams::kChannelId |
                        tExtendedIOChannelParams::kMixGroup | tExtendedIOChannelParams::kMixTag |
                        tExtendedIOChannelParams::kMuteMic | tExtendedIOChannelParams::kGain;
    inputParams_.rateCode = rate;
    inputParams_.channelId = handle_;
    input_ = io.RegisterInputChannel(kChannelInput, inputParams_);
    if (!input_) return false;
    feed_ = std::make_unique<tEncoderFeed>(channel_, *input_, *encoder_);
    feed_->SetRate(rate);

    encoder_->SetParams({.mute = false,
                         .wallClock = true,
                         .outgoingQueue = &channel_.GetQueue(),
                         .inputRate = rate});
    return true;
}

void tChannelAudio::Close() {
    feed_.reset();
    if (input_) input_->Release();
    input_ = nullptr;
    encoder_.reset();
    decoder_.reset();
    rateControl_.reset();
    keys_.reset();
    receiveStatistics_.Clear();
    // Encoder and decoder held instances of these.
    for (auto& codec : clientCodecs_) tExtAudioCodec::Delete(std::move(codec), true);
    clientCodecs_.clear();
}

void tChannelAudio::SetLogLevel(uint32_t level) {
    encoder_->SetLogLevel(level);
    decoder_->SetLogLevel(level);
}

uint32_t tChannelAudio::Start() {
    if (const uint32_t result = engine_.GetAudio().Start()) {
        log_.Print(kLogErrors, "Can't start AudioEngine, err = %X", result);
        return result;
    }
    input_->Clear();  // of the last that the microphone heard, in another call perhaps
    input_->SetLive(channel_.IsLive());
    feed_->Start();
    // The payload types may name rate control's codec only since the last call.
    if (ars_.enable && encoder_->GetState().codecType != CT_ZANT_V2_5) {
        const tLockGuard session(session_.GetLock());
        const uint32_t now = Clock::System().TickMs();
        rateControl_->OnEncoderChanged(now);
        rateControl_->SetRate(now, ars_.start_rate);
    }
    log_.Print(kLogFull, "AudioEngine successfully started");
    return ZEL_OK;
}

void tChannelAudio::Stop() {
    input_->SetLive(false);
    engine_.GetAudio().Stop();
}

void tChannelAudio::Reset() {
    decoder_->Start();
    loss_ = lineFull_ = 0;
    feed_->Reset();
    // Numbers go on: ciphers take a number that comes again for a packet played back.
    encoder_->Reset(true, 0, 0, true);
    const tLockGuard session(session_.GetLock());
    rateControl_->SetRate(Clock::System().TickMs(), ars_.start_rate);
}

uint32_t tChannelAudio::SetMute(bool mute) {
    input_->SetLive(!mute && !channel_.IsHeld());
    if (!mute) ForgetLosses();
    return ZEL_OK;
}

uint32_t tChannelAudio::SetHold(bool hold) {
    const tLockGuard guard(channel_.GetLock());
    input_->SetLive(!hold && !channel_.IsMuted());
    if (hold) {
        encoderChanged_ = false;
        heldSince_ = encoder_->GetClockRef()->Invoke(held_) ? Clock::System().TickMs() : 0;
        encoder_->Reset(true, 0, 0, true);
    } else {
        ResumeTimestamp();
        decoder_->ResetAllJitterBuffers();
        ForgetLosses();
    }
    return ZEL_OK;
}

void tChannelAudio::ResumeTimestamp() {
    if (encoderChanged_) {
        encoder_->Reset(true, 0, 0, true);
        encoderChanged_ = false;
        return;
    }
    if (heldSince_ == 0) return;
    const uint32_t elapsed = Clock::System().TickMs() - heldSince_;
    encoder_->SetTimestamp(held_.timestamp + held_.clockRate / 1000 * elapsed);
}

void tChannelAudio::EncodeStep(bool signalled) {
    feed_->Push(signalled);
    const uint32_t now = Clock::System().TickMs();
    if (now - lastKeyCheck_ > kKeyCheckMs) {
        lastKeyCheck_ = now;
        decoder_->CheckDTMFTimeouts();
    }
    const tLockGuard guard(channel_.GetLock());
    if (now - lastLossCheck_ > kLossCheckMs) {
        lastLossCheck_ = now;
        FollowLoss();
    }
    const tLockGuard session(session_.GetLock());
    rateControl_->Process(Clock::System().TickMs());
}

// Reports tell of some seconds each: protection goes slowly, as the next one may be worse again.
void tChannelAudio::FollowLoss() {
    constexpr uint32_t kReportPeriod = 6;
    {
        const tLockGuard session(session_.GetLock());
        if (rateControl_->IsLineFull()) {
            lineFull_ = kReportPeriod;
        } else if (loss_ == 0 && lineFull_ != 0) {
            --lineFull_;
        }
    }
    loss_ = std::max(session_.GetReportedLoss(), std::max(loss_, 1u) - 1);
    // Less would leave slow modes without any copies; but on a line that is full they would only
    // add to the losses, and rate control may have found one.
    encoder_->ProtectAgainst(loss_, lineFull_ != 0 ? 0 : ars_.enable ? 3500 : 8000);
}

// What was said before a process stood still. Keys and reports still count.
bool tChannelAudio::IsOutdated(const RTP_Packet& packet) const {
    const CodecKind kind = GetCodecKind(packet.codecType);
    const bool isSpeech = kind == CodecKind::Audio || kind == CodecKind::Fec;
    return isSpeech && packet.codecType != CT_DTMF &&
           Clock::System().TickMs() - packet.arrivalTime > tEncoderFeed::kLongestPauseMs;
}

void tChannelAudio::PushReceivedPacket(const RTP_Packet& packet) {
    rateControl_->OnPacketReceived(packet.arrivalTime, packet);
    if (GetCodecKind(packet.codecType) != CodecKind::Audio && packet.codecType != TAV_FEC) return;
    // A key's packets all carry the time when it went down: as arrivals they would look late, and
    // the voice would be held back for as long as keys last. Comfort noise may count by another
    // clock than the voice.
    if (packet.codecType != CT_DTMF && packet.codecType != CT_COMFORT_NOISE)
        receiveStatistics_.Update(packet, 0);
    if (!IsOutdated(packet)) decoder_->PushPacket(packet);
}

void tChannelAudio::AddParticipant(uint32_t id) {
    receiveStatistics_.AddSource(id);
    decoder_->CreateParticipant(id, receiveStatistics_.FindStat(id));
}

void tChannelAudio::RemoveParticipant(uint32_t id) {
    decoder_->DeleteParticipant(id);
    receiveStatistics_.RemoveSource(id);
}

// Without a decoder he costs the audio thread nothing.
void tChannelAudio::SetAside(uint32_t id) {
    RemoveParticipant(id);
    AddParticipant(id);
}

bool tChannelAudio::GetTimestamp(uint32_t& timestamp) {
    tClockInfo clock;
    if (!encoder_->GetClockRef()->Invoke(clock)) return false;
    timestamp = clock.timestamp;
    return true;
}
