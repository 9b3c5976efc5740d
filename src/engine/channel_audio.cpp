// Life of a channel's sound, and its ways.
#include "engine/channel_audio.h"

#include <algorithm>
#include <array>

#include "base/rate_codes.h"
#include "engine/media_engine.h"

namespace {

constexpr size_t kInputBlock = 960;        // 60 ms at 16 kHz
constexpr uint32_t kLongestPauseMs = 300;  // whoever only stumbled makes up for what he missed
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
    lastInputMs_ = Clock::System().TickMs();
    log_.Print(kLogFull, "AudioEngine successfully started");
    return ZEL_OK;
}

void tChannelAudio::Stop() {
    input_->SetLive(false);
    engine_.GetAudio().Stop();
}

void tChannelAudio::Reset() {
    decoder_->Start();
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
    rateControl_->Process(Clock::System().TickMs());
}

// Reports tell of some seconds each: protection goes slowly, as the next one may be worse again.
void tChannelAudio::FollowLoss() {
    loss_ = std::max(session_.GetReportedLoss(), std::max(loss_, 1u) - 1);
    // Less would leave slow modes without any copies; but on a line that is full, which rate
    // control may have found, they would only add to the losses.
    encoder_->ProtectAgainst(loss_, ars_.enable ? 3500 : 8000);
}

// The microphone's samples count the time. Where there are none for long, because it is closed or
// this process stood still, the clock does, until there are some again.
void tChannelAudio::PushInput(bool signalled) {
    std::array<int16_t, kInputBlock> samples;
    size_t count = signalled ? input_->Read(samples) : 0;
    const uint32_t now = Clock::System().TickMs();
    const uint32_t pause = now - lastInputMs_;
    const bool isLong = pause >= kLongestPauseMs;
    if (count == 0 && hasInput_ && !isLong) return;
    lastInputMs_ = now;
    if (hasInput_ && !isLong) return Encode(std::span(samples).first(count), !channel_.IsLive());

    // What else waits is newer. On a machine that can't keep up there is always more.
    // There whoever ends the channel would wait for all of it.
    constexpr int kMostWaiting = 50;
    constexpr uint32_t kMostCatchingUpMs = 1000;
    for (int i = 0; i < kMostWaiting && Clock::System().TickMs() - now < kMostCatchingUpMs; ++i) {
        const size_t newer = input_->Read(samples);
        if (newer == 0) break;
        count = newer;
    }
    const size_t due = CountSamples(pause);
    const std::span<const int16_t> newest =
        std::span(samples).first(count).last(std::min(count, due));
    if (isLong)
        encoder_->SkipSamples(due - newest.size());
    else
        EncodeSilence(due - newest.size());
    hasInput_ = !newest.empty();
    if (hasInput_) Encode(newest, !channel_.IsLive());
}

// Muted, the encoder still sends keys.
void tChannelAudio::Encode(std::span<const int16_t> samples, bool mute) {
    if (mute != muted_) encoder_->SetParams({.mute = muted_ = mute});
    encoder_->PushSamples(samples);
}

void tChannelAudio::EncodeSilence(size_t count) {
    constexpr std::array<int16_t, kInputBlock> kSilence{};
    while (count > 0) {
        const size_t part = std::min(count, kSilence.size());
        Encode(std::span(kSilence).first(part), true);
        count -= part;
    }
}

size_t tChannelAudio::CountSamples(uint32_t ms) {
    constexpr uint64_t kUnits = 10'000;
    restOfSample_ += uint64_t{GetSampleRateX10(inputRate_)} * ms;
    const uint64_t count = restOfSample_ / kUnits;
    restOfSample_ %= kUnits;
    return count;
}

// What was said before a process stood still. Keys and reports still count.
bool tChannelAudio::IsOutdated(const RTP_Packet& packet) const {
    const CodecKind kind = GetCodecKind(packet.codecType);
    const bool isSpeech = kind == CodecKind::Audio || kind == CodecKind::Fec;
    return isSpeech && packet.codecType != CT_DTMF &&
           Clock::System().TickMs() - packet.arrivalTime > kLongestPauseMs;
}

void tChannelAudio::PushReceivedPacket(const RTP_Packet& packet) {
    rateControl_->OnPacketReceived(packet.arrivalTime, packet);
    if (GetCodecKind(packet.codecType) != CodecKind::Audio && packet.codecType != TAV_FEC) return;
    // A key's packets all carry the time when it went down: as arrivals they would look late, and
    // the voice would be held back for as long as keys last.
    if (packet.codecType != CT_DTMF) receiveStatistics_.Update(packet, 0);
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

bool tChannelAudio::GetTimestamp(uint32_t& timestamp) {
    timestamp = encoder_->GetTimestamp();
    return true;
}
