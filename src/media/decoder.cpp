#include "media/decoder.h"

#include <utility>

#include "base/codec_types.h"
#include "media/decoder_participant.h"

namespace Quelta {

namespace {

constexpr int32_t kInvalid = -2, kListRefused = -29;

}  // namespace

tDecoder::tDecoder(uint32_t channelHandle, tiExtendedIO* io, tiAfterFecProcessor* afterFec,
                   const Clock& clock)
    : log_("QueltaDecoder." + std::to_string(channelHandle) + ".log", "Quelta Decoder", clock,
           LogRepeats::All),
      context_(std::make_unique<tDecoderContext>(log_, clock, io, afterFec)) {}

tDecoder::~tDecoder() = default;

void tDecoder::Start() {
    Clear();
    LogPrintfSafe(&log_, kLogWarnings, "Vocoder thread started");
}

void tDecoder::Clear() {
    LogPrintfSafe(&log_, kLogWarnings, "Vocoder thread stopped");
    tLockGuard guard(lock_);
    participants_.clear();
    context_->packets.Purge();
}

void tDecoder::ResetAllJitterBuffers() {
    LogPrintfSafe(&log_, kLogFull, "Reset all JitterBuffers");
    tLockGuard guard(lock_);
    for (const auto& [id, participant] : participants_) participant->ResetPlayout();
}

tDecoderParticipant* tDecoder::Find(uint32_t id) const {
    const auto found = participants_.find(id);
    return found == participants_.end() ? nullptr : found->second.get();
}

void tDecoder::PushPacket(const RTP_Packet& packet) {
    if (packet.codecType == TAV_STAT) return;
    tLockGuard guard(lock_);
    if (tDecoderParticipant* const participant = Find(packet.source))
        participant->PushPacket(packet);
}

void tDecoder::CreateParticipant(uint32_t id, std::shared_ptr<const tRxStat> delayAdvisor) {
    tLockGuard guard(lock_);
    if (Find(id)) return;
    participants_.emplace(
        id, std::make_unique<tDecoderParticipant>(*context_, id, params_, std::move(delayAdvisor)));
}

void tDecoder::DeleteParticipant(uint32_t id) {
    tLockGuard guard(lock_);
    participants_.erase(id);
}

uint32_t tDecoder::EnumParticipants(uint32_t* out, uint32_t max) const {
    tLockGuard guard(lock_);
    if (!out || max == 0) return uint32_t(participants_.size());
    uint32_t count = 0;
    for (const auto& [id, participant] : participants_) {
        if (count == max) break;
        out[count++] = id;
    }
    return count;
}

tParticipantParams tDecoder::GetParams() const {
    const tLockGuard guard(lock_);
    return params_;
}

void tDecoder::SetParams(const tParticipantParams& params) {
    const tLockGuard guard(lock_);
    for (const auto& [id, participant] : participants_) participant->SetParams(params);
    params_ = params;
}

bool tDecoder::GetParticipantInfo(uint32_t id, tParticipantInfo& info) const {
    tLockGuard guard(lock_);
    const tDecoderParticipant* const participant = Find(id);
    if (!participant) return false;
    participant->GetInfo(info);
    return true;
}

bool tDecoder::GetLastPacketInfo(uint32_t id, tLastPacketInfo& info) const {
    tLockGuard guard(lock_);
    const tDecoderParticipant* const participant = Find(id);
    if (!participant) return false;
    participant->GetLastPacketInfo(info);
    return true;
}

std::shared_ptr<const tCallbackRef> tDecoder::GetClockRef(uint32_t id) const {
    tLockGuard guard(lock_);
    const tDecoderParticipant* const participant = Find(id);
    return participant ? participant->GetClockRef() : nullptr;
}

bool tDecoder::GetStatistics(uint32_t id, tParticipantStatistics& statistics) const {
    statistics = {};
    tLockGuard guard(lock_);
    const tDecoderParticipant* const participant = Find(id);
    if (participant) participant->GetStatistics(statistics);
    return participant != nullptr;
}

bool tDecoder::ResetStatistics(uint32_t id) {
    tLockGuard guard(lock_);
    tDecoderParticipant* const participant = Find(id);
    if (participant) participant->ResetStatistics();
    return participant != nullptr;
}

bool tDecoder::GetJitterStatistics(uint32_t id, tJitterStatistics& statistics) const {
    statistics = {};
    tLockGuard guard(lock_);
    const tDecoderParticipant* const participant = Find(id);
    if (participant) participant->GetJitterStatistics(statistics);
    return participant != nullptr;
}

const tDecoderCodecList& tDecoder::GetCodecList() const {
    return context_->codecs;
}

bool tDecoder::RegisterCodec(const tiSoundDecoderClass* codecClass, uint32_t codecType) {
    tLogScope scope(&log_, kLogWarnings, "Quelta::tDecoder::RegisterCodec(Codec=%u)", codecType);
    if (!codecClass || (codecType & 0x30000) == 0 || context_->codecs.Find(codecType)) {
        log_.SetError(kInvalid);
        return false;
    }
    if (context_->codecs.Register(codecType, codecClass)) return true;
    log_.SetError(kListRefused);
    return false;
}

// The codec may be gone afterwards, so no participant keeps an instance of it.
bool tDecoder::UnregisterCodec(uint32_t codecType) {
    tLogScope scope(&log_, kLogWarnings, "Quelta::tDecoder::UnregisterCodec(Codec=%u)", codecType);
    if ((codecType & 0x30000) == 0) {
        log_.SetError(kInvalid);
        return false;
    }
    tLockGuard guard(lock_);
    if (!context_->codecs.Unregister(codecType)) {
        log_.SetError(kListRefused);
        return false;
    }
    for (const auto& [id, participant] : participants_) participant->DropCodec(codecType);
    return true;
}

void tDecoder::CheckDTMFTimeouts() {
    tLockGuard guard(lock_);
    for (const auto& [id, participant] : participants_) participant->CheckDTMFTimeout();
}

void tDecoder::SetDTMFListener(tiDTMFListener* listener) {
    tLockGuard guard(lock_);
    context_->dtmfListener = listener;
    for (const auto& [id, participant] : participants_) participant->WaitForCallbacks();
}

bool tDecoder::IsInBandDetectionEnabled() const {
    return context_->detectInBand;
}

void tDecoder::SetInBandDetectionEnabled(bool enabled) {
    tLogScope scope(&log_, kLogFull, "tiDTMFDecoder::SetInBandDetectionEnabled(Enabled=%d)",
                    enabled);
    log_.SetError(0);
    tLockGuard guard(lock_);
    if (!context_->detectInBand.exchange(enabled) || enabled) return;
    for (const auto& [id, participant] : participants_) participant->ResetInBandDetector();
}

bool tDecoder::IsInBandSuppressionEnabled() const {
    return context_->suppressInBand;
}

void tDecoder::SetInBandSuppressEnabled(bool enabled) {
    tLogScope scope(&log_, kLogFull, "tiDTMFDecoder::SetInBandSuppressEnabled(Enabled=%d)",
                    enabled);
    log_.SetError(0);
    tLockGuard guard(lock_);
    if (context_->suppressInBand.exchange(enabled) == enabled) return;
    for (const auto& [id, participant] : participants_) participant->SetInBandSuppress(enabled);
}

tAudioDataHook& tDecoder::GetAudioDataHook() {
    return context_->hook;
}

}  // namespace Quelta
