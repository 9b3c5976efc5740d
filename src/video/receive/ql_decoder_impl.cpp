/*
 * Routes incoming packets to the participant of their source and makes the decode steps of those
 * that have sent something. Packets are pushed from one side and decoded from the other, and both
 * meet in the shared participant objects. The lock guards the map; pushing, decoding, resetting
 * and closing happen after it is released, on shared pointers, so that a participant removed
 * meanwhile lives until the call on it ends.
 */
#include "video/receive/ql_decoder_impl.h"

#include <algorithm>

#include "base/codec_types.h"

tQLDecoderImpl::tQLDecoderImpl(const tVideoReceiveServices& services, const Clock& clock)
    : context_(std::make_shared<tVideoReceiveContext>(services, clock)) {}

tQLDecoderImpl::~tQLDecoderImpl() {
    RemoveAllParticipants();
}

std::shared_ptr<tParticipantSink> tQLDecoderImpl::RegisterParticipant(uint32_t id) {
    const tLockGuard guard(lock_);
    const auto known = participants_.find(id);
    const bool isNew = known == participants_.end();
    const auto participant =
        isNew ? std::make_shared<tParticipantSink>(id, context_) : known->second;
    if (isNew) participants_.emplace(id, participant);
    LogPrintfSafe(context_->log.get(), kLogWarnings,
                  isNew ? "Decoder: tQLDecoderImpl::RegisterParticipant: New participant %u is "
                          "registered"
                        : "Decoder: tQLDecoderImpl::RegisterParticipant: participant %u is already "
                          "registered",
                  id);
    return participant;
}

void tQLDecoderImpl::RemoveParticipant(uint32_t id) {
    tLockGuard guard(lock_);
    // Taking the entry out under the lock makes one caller the owner of the removal: a second one
    // for the same id finds nothing and returns.
    auto found = participants_.extract(id);
    guard.unlock();
    if (!found) return;
    found.mapped()->Close();
    // Dropping this reference before the purges lets a participant that nobody else holds be
    // destroyed first, so that its packets are back in the pools by then.
    found = {};
    context_->packets.Purge();
    context_->undecoded.Purge();
    LogPrintfSafe(context_->log.get(), kLogWarnings,
                  "Decoder: tQLDecoderImpl::OnDeleteSink: Participant %u is deleted", id);
}

void tQLDecoderImpl::RemoveAllParticipants() {
    const std::vector<uint32_t> all = GetParticipantList();
    if (all.empty()) return;
    LogPrintfSafe(context_->log.get(), kLogWarnings,
                  "Decoder: tQLDecoderImpl::RemoveAllSinks: delete all participants");
    // The ids are a copy, since each removal takes the lock itself. A participant registered after
    // the copy was made stays.
    for (const uint32_t id : all) RemoveParticipant(id);
}

std::shared_ptr<tParticipantSink> tQLDecoderImpl::GetParticipant(uint32_t id) const {
    const tLockGuard guard(lock_);
    const auto found = participants_.find(id);
    return found == participants_.end() ? nullptr : found->second;
}

std::vector<uint32_t> tQLDecoderImpl::GetParticipantList() const {
    const tLockGuard guard(lock_);
    std::vector<uint32_t> ids;
    for (const auto& [id, participant] : participants_) ids.push_back(id);
    return ids;
}

bool tQLDecoderImpl::PushMediaPacket(const RTP_Packet& packet) {
    tLog* const log = context_->log.get();
    // Parity packets pass without a look at their codec type.
    if (!packet.isFec && GetCodecKind(packet.codecType) != CodecKind::Video) {
        LogPrintfSafe(log, kLogErrors,
                      "Decoder: tQLDecoderImpl::PushMediaPacket: Check media packet failed");
        return false;
    }
    const std::shared_ptr<tParticipantSink> participant = GetParticipant(packet.source);
    if (!participant) {
        LogPrintfSafe(log, kLogErrors,
                      "Decoder: tQLDecoderImpl::PushMediaPacket: Can't find participant to push "
                      "packet");
        return false;
    }
    return participant->PushPacket(packet);
}

uint32_t tQLDecoderImpl::ProcessDecode() {
    {
        const tLockGuard guard(lock_);
        // The copied pointers keep participants alive through the step even when they are removed
        // during it.
        for (const auto& [id, participant] : participants_)
            if (participant->IsHeard()) step_.push_back(participant);
    }
    uint32_t next = context_->clock.TickMs() + tParticipantSink::kLongestPause;
    for (const auto& participant : step_) {
        const uint32_t due = participant->ProcessDecode();
        // The signed difference stays right when the tick wraps: due 5 against next 4294967294
        // gives 7, which is later, not earlier.
        if (static_cast<int32_t>(due - next) < 0) next = due;
    }
    // Lets go of the participants but keeps the vector's memory for the next step.
    step_.clear();
    // Time spent decoding is taken off: with next at 1020 and the clock at 1025 the result is 0,
    // not a huge unsigned number.
    return static_cast<uint32_t>(
        std::max(static_cast<int32_t>(next - context_->clock.TickMs()), 0));
}

void tQLDecoderImpl::ResetParticipants() {
    LogPrintfSafe(context_->log.get(), kLogWarnings, "Decoder: tQLDecoderImpl::Reset (Soft=%d)", 1);
    for (const uint32_t id : GetParticipantList())
        if (const auto participant = GetParticipant(id)) participant->Reset();
}
