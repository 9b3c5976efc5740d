// Life of a channel's sound, and its ways.
#include "engine/channel_audio.h"

#include <algorithm>
#include <array>

#include "base/rate_codes.h"
#include "engine/media_engine.h"

namespace {

constexpr size_t kInputBlock = 960;     // 60 ms at 16 kHz
constexpr uint32_t kClosedMicMs = 300;  // a device that only stumbled hands in what it missed
constexpr uint32_t kLongestWaitMs = 300;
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
    inputParams_.rateCode = inputRate_ = rate;
    inputParams_.channelId = handle_;
    input_ = io.RegisterInputChannel(kChannelInput, inputParams_);
    if (!input_) return false;

    encoder_->SetParams({.mute = false,
                         .wallClock = true,
                         .outgoingQueue = &channel_.GetQueue(),
                         .inputRate = rate});
    return true;
}

void tChannelAudio::Close() {
    {
        const tLockGuard session(session_.GetLock());
        engine_.GetArs().UnregisterStream(handle_);
    }
    if (input_) input_->Release();
    input_ = nullptr;
    encoder_.reset();
    decoder_.reset();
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
    log_.Print(kLogFull, "AudioEngine successfully started");
    return ZEL_OK;
}

void tChannelAudio::Stop() {
    input_->SetLive(false);
    engine_.GetAudio().Stop();
}

void tChannelAudio::Reset() {
    decoder_->Start();
    lastInputMs_.reset();
    loss_ = 0;
    hasInput_ = true;
    // Numbers go on: ciphers take a number that comes again for a packet played back.
    encoder_->Reset(true, 0, 0, true);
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
        heldTimestamp_ = encoder_->GetTimestamp();
        heldSince_ = Clock::System().TickMs();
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
    encoder_->SetTimestamp(heldTimestamp_ + 8 * elapsed);
}

void tChannelAudio::EncodeStep(bool signalled) {
    PushInput(signalled);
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
    engine_.GetArs().Process(Clock::System().TickMs(), handle_);
}

// Reports tell of some seconds each: protection goes slowly, as the next one may be worse again.
void tChannelAudio::FollowLoss() {
    loss_ = std::max(session_.GetReportedLoss(), std::max(loss_, 1u) - 1);
    // Less would leave slow modes without any copies; but on a line that is full, which rate
    // control may have found, they would only add to the losses.
    encoder_->ProtectAgainst(loss_, ars_.enable ? 3500 : 8000);
}

void tChannelAudio::PushInput(bool signalled) {
    std::array<int16_t, kInputBlock> samples;
    size_t count = signalled ? input_->Read(samples) : 0;
    const uint32_t now = Clock::System().TickMs();
    const uint32_t pause = now - lastInputMs_.value_or(now);
    if (!lastInputMs_) lastInputMs_ = now;
    const bool closed = pause >= kClosedMicMs;
    // After this process stood still, what was recorded meanwhile is only about to come.
    const bool stoodStill = now - lastStepMs_ >= kClosedMicMs / 2;
    lastStepMs_ = now;
    if (stoodStill) lastStandMs_ = now;
    // It comes in several parts.
    const bool catchesUp = now - lastStandMs_ < kClosedMicMs;
    if (count == 0 && hasInput_ && (!closed || stoodStill)) return;
    lastInputMs_ = now;
    if (closed || catchesUp) {
        // It waited for us. On a machine that can't keep up there is always more.
        constexpr int kMostWaiting = 50;
        for (int i = 0; i < kMostWaiting; ++i) {
            const size_t newer = input_->Read(samples);
            if (newer == 0) break;
            count = newer;
        }
    }
    hasInput_ = count > 0;
    size_t first = 0;
    if (catchesUp && !closed && hasInput_) {
        const size_t due = size_t{GetSampleRateHz(inputRate_)} / 1000 * pause;
        first = count - std::min(count, due);
        encoder_->SkipSamples(due - (count - first));
    }
    // If time stood still in a pause, the other end would take it for a delay of the network.
    if (closed)
        encoder_->SkipSamples(size_t{GetSampleRateHz(inputRate_)} / 1000 * pause);
    else if (!hasInput_)
        EncodeSilence(pause);
    if (hasInput_) Encode(std::span(samples).first(count).subspan(first), !channel_.IsLive());
}

// Muted, the encoder still sends keys.
void tChannelAudio::Encode(std::span<const int16_t> samples, bool mute) {
    if (mute != muted_) encoder_->SetParams({.mute = muted_ = mute});
    encoder_->PushSamples(samples);
}

void tChannelAudio::EncodeSilence(uint32_t ms) {
    constexpr uint64_t kUnits = 10'000;
    constexpr std::array<int16_t, kInputBlock> kSilence{};
    restOfSilence_ += uint64_t{GetSampleRateX10(inputRate_)} * ms;
    while (restOfSilence_ >= kUnits) {
        const size_t count = std::min<uint64_t>(restOfSilence_ / kUnits, kSilence.size());
        restOfSilence_ -= count * kUnits;
        Encode(std::span(kSilence).first(count), true);
    }
}

void tChannelAudio::PushReceivedPacket(const RTP_Packet& packet) {
    engine_.GetArs().OnPacketReceived(packet.arrivalTime, packet);
    if (GetCodecKind(packet.codecType) != CodecKind::Audio && packet.codecType != TAV_FEC) return;
    // A key's packets all carry the time when it went down: as arrivals they would look late, and
    // the voice would be held back for as long as keys last.
    if (packet.codecType != CT_DTMF) receiveStatistics_.Update(packet, 0);
    // Nobody wants to hear any more what was said while this process stood still.
    const uint32_t waited = Clock::System().TickMs() - packet.arrivalTime;
    if (packet.codecType != CT_DTMF && waited > kLongestWaitMs) return;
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

bool tChannelAudio::GetTimestamp(uint32_t& timestamp) {
    timestamp = encoder_->GetTimestamp();
    return true;
}
