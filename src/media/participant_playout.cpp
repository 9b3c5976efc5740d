/*
 * Feeds the listener from the jitter buffer at the listener's pace. PushPacket files arrivals;
 * Playout copies from output_ and calls NextFrame when that is empty, which decodes the next
 * packet, rebuilds a lost one from copies, or conceals. These three ways end in StoreFrame, which
 * sets frameTicks_, and the following NextFrame adds that to playTimestamp_: the difference to a
 * packet's timestamp tells whether it is due. AdaptRate runs before a call fetches its frames and
 * sets the speed by the length of the queue.
 */
#include "media/participant_playout.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/codec_types.h"
#include "base/rate_codes.h"

namespace {

constexpr uint32_t kSecond = 8000;
constexpr uint32_t kMaxQueueSpan = 3 * kSecond;
constexpr uint32_t kGapMemory = 5 * kSecond;
constexpr uint32_t kLongestAbsence = 300 * 8;  // of the listener
constexpr uint32_t kPatience = 3 * kSecond;    // before a delay that is too long is shortened
constexpr uint32_t kTolerance = 160;
constexpr uint32_t kMaxConcealed = 64;
constexpr uint16_t kLongestOutage = 6000;  // packets; behind more there is another stream
constexpr uint32_t kFast = 115, kNormal = tPlayoutRateAdapter::kNormalSpeed, kSlow = 85;
constexpr size_t kRecoveryPackets = 8;

uint32_t Timestamp(const RTP_Packet& packet) {
    return uint32_t(packet.mediaTimestamp);
}

// Buffers grow in steps, so that they are soon large enough.
void Grow(std::vector<int16_t>& buffer, size_t samples) {
    if (buffer.size() < samples) buffer.resize((samples + 511) / 512 * 512);
}

}  // namespace

tParticipantPlayout::tParticipantPlayout(uint32_t participantId, tLog* log, const Clock& clock,
                                         const tDecoderCodecList& codecs,
                                         std::shared_ptr<const tRxStat> arrivals,
                                         tJitterBuffer::Completer complete)
    : participantId_(participantId),
      log_(log),
      clock_(clock),
      codecs_(codecs),
      jitter_(participantId, log, std::move(complete)),
      delay_(std::move(arrivals)),
      lastPushMs_(clock.TickMs()) {}

bool tParticipantPlayout::PushPacket(tPooledPacket packet) {
    const CodecKind kind = GetCodecKind(packet->codecType);
    if (kind != CodecKind::Audio && kind != CodecKind::Fec) return false;
    lastPushMs_ = clock_.TickMs();
    if (jitter_.IsFull()) {
        LogPrintfSafe(log_, kLogWarnings, "Participant %u: Too Large Packets Queue. Reinitialize",
                      participantId_);
        Reset(false);
    }
    tJitterBuffer::Answer answer = jitter_.Insert(packet, Now());
    // The packet is still here, and after Reset there is nothing to compare it with, so the second
    // Insert does not answer NewStream again.
    if (answer == tJitterBuffer::Answer::NewStream) {
        Reset(true);
        answer = jitter_.Insert(packet, Now());
    }
    return answer == tJitterBuffer::Answer::Taken;
}

void tParticipantPlayout::Reset(bool resetDecoder) {
    jitter_.Reset(Now());
    ForgetPlaying(resetDecoder);
}

// For a listener who was away: if packets went on arriving, the queue is kept for a new start.
// outageSince_ is set last, because ForgetPlaying clears it; CountOutage needs it to count what
// was lost meanwhile.
void tParticipantPlayout::StartAgain() {
    const uint16_t lastPlayed = jitter_.LastPlayed();
    // When nothing came meanwhile either, the whole process stood still, or the other end was away
    // as well: newer ones follow.
    const bool allOld = Now() - jitter_.LastAcceptTime() > kLongestAbsence;
    while (allOld && !jitter_.IsEmpty()) jitter_.Skip();
    jitter_.StartAgain();
    ForgetPlaying(true);
    outageSince_ = lastPlayed;
}

void tParticipantPlayout::ForgetPlaying(bool resetDecoder) {
    delay_.Keep(Now());
    if (resetDecoder && decoder_) decoder_->Reset();
    outputCount_ = 0;
    concealedFrames_ = 0;
    codecFecCountdown_ = 0;
    rebuiltInGap_ = 0;
    copiesCame_ = waitedForCopies_ = false;
    gapSince_.reset();
    outageSince_.reset();
    tooLongSince_.reset();
    surplusSince_.reset();
    decodedTimestamp_ = 0;
    // Here the pending sound is given up anyway. SetAdaptivePlayout just brings the speed back to
    // normal and leaves the adapter, which may still hold samples.
    if (!adaptive_) adapter_.reset();
    if (adapter_) {
        adapter_->SetSpeed(kNormal);
        adapter_->Reset();
    }
}

// codecType_ stays, so SelectCodec makes the decoder anew at the next packet of this type without
// reporting a change.
void tParticipantPlayout::DropCodec(uint32_t codecType) {
    if (codecType != codecType_) return;
    Reset(false);
    decoder_.reset();
}

void tParticipantPlayout::SetAdaptivePlayout(bool on) {
    adaptive_ = on;
    if (!adaptive_ && adapter_) adapter_->SetSpeed(kNormal);
}

void tParticipantPlayout::SetLossConcealment(bool on) {
    lossConcealment_ = on;
    if (decoder_) decoder_->SetConcealOutput(on);
}

uint32_t tParticipantPlayout::RateCode() const {
    return decoder_ ? decoder_->RateCode() : uint32_t{ZEL_RATE_16000};
}

uint32_t tParticipantPlayout::Ticks(size_t samples) const {
    return decoder_ ? decoder_->Ticks(samples) : uint32_t(samples / 2);
}

uint32_t tParticipantPlayout::BufferedTicks() const {
    const uint32_t decoded = Ticks(outputCount_ + (adapter_ ? adapter_->PendingSamples() : 0));
    // Packets behind a gap do not count, as the sound can't go straight on to them. The span ends
    // where the last packet begins, hence the extra frameTicks_.
    if (jitter_.IsEmpty() || jitter_.Gap() > 0) return decoded;
    return decoded + frameTicks_ +
           (jitter_.IsStarted() ? jitter_.SpanInSequence() : jitter_.Span());
}

// Gives less than asked for when no frame comes or the rate changes. In the second case the new
// frame stays in output_ for the next call, so that one call does not mix two rates.
size_t tParticipantPlayout::Playout(std::span<int16_t> out) {
    const uint32_t now = Now();
    if (jitter_.IsStarted() && now - now_ > kLongestAbsence) StartAgain();
    now_ = now;
    if (codecFecCountdown_ > 0) --codecFecCountdown_;
    delay_.Update(codecFecCountdown_ > 0 && decoder_ ? decoder_->FecDelay() : 0,
                  decoder_ ? decoder_->FrameTicks() : 0);
    AdaptRate(out.size());

    size_t written = 0;
    const uint32_t rateCode = RateCode();
    while (written < out.size()) {
        if (outputCount_ == 0) {
            if (!NextFrame() || RateCode() != rateCode) break;
            // A frame may be empty, as when Decode gives 0 samples; then the loop fetches another.
            continue;
        }
        const size_t count = std::min(outputCount_, out.size() - written);
        std::copy_n(output_.begin() + outputPosition_, count, out.begin() + written);
        outputPosition_ += count;
        outputCount_ -= count;
        written += count;
    }
    return written;
}

void tParticipantPlayout::AdaptRate(size_t wanted) {
    if (!adaptive_ || !decoder_) return;
    if (!adapter_)
        adapter_ = std::make_unique<tPlayoutRateAdapter>(GetSampleRateHz(decoder_->RateCode()));

    const uint32_t span = jitter_.IsEmpty() ? 0 : jitter_.Span() + frameTicks_;
    if (span >= kMaxQueueSpan) {
        LogPrintfSafe(log_, kLogWarnings, "Participant %u: Too Big Queue Time Length. Reinitialize",
                      participantId_);
        Reset(false);
        return;
    }

    // With a target of 480, a maximum of 640, frames of 160, no reserve and 160 ticks to be
    // fetched in this call, the limit becomes 640 + 160 + 160 + 160 = 1120. The queue counts as
    // too long above 1280.
    uint32_t limit = std::max(delay_.Maximum(), delay_.Target()) + frameTicks_ + kTolerance;
    if (gapSince_ && now_ - *gapSince_ >= kGapMemory) gapSince_.reset();
    // After a loss, the parity packets of the next one need time to arrive.
    reserve_ = gapSince_ ? frameTicks_ * jitter_.FecSpan(now_) : 0;
    limit += reserve_;
    if (wanted > outputCount_) limit += decoder_->Ticks(wanted - outputCount_);

    if (span > limit + kTolerance) {
        if (!tooLongSince_) tooLongSince_ = now_;
    } else {
        tooLongSince_.reset();
        // This ends the speed-up of a surplus too; the last test below turns it on again in the
        // same call while the pause and the surplus last.
        if (adapter_->Speed() > kNormal) adapter_->SetSpeed(kNormal);
    }
    // reserve_ is at least one frameTicks_ here, so this does not go below zero. Slow play ends
    // kTolerance higher than it begins, which keeps the speed from flipping back and forth.
    const uint32_t needed = reserve_ > 0 ? delay_.Target() + reserve_ - frameTicks_ : 0;
    if (span < needed && adapter_->Speed() == kNormal) adapter_->SetSpeed(kSlow);
    if (span >= needed + kTolerance && adapter_->Speed() < kNormal) adapter_->SetSpeed(kNormal);
    if (tooLongSince_ && now_ - *tooLongSince_ > kPatience && adapter_->Speed() <= kNormal)
        adapter_->SetSpeed(kFast);
    // What late packets or a fast sender have left is less than that, and goes in pauses.
    if (!speaks_ && surplusSince_ && now_ - *surplusSince_ > kPatience &&
        adapter_->Speed() == kNormal)
        adapter_->SetSpeed(kFast);
}

bool tParticipantPlayout::NextFrame() {
    // The last frame is over, so this is the time at which the next one is due. With frameTicks_
    // back at 0, a call that stores no frame leaves the time standing.
    playTimestamp_ += frameTicks_;
    frameTicks_ = 0;
    if (!jitter_.IsStarted()) {
        SkipOldPackets();
        return MayStart() && DecodeNext();
    }

    // Before the rebuilding, so that a gap which parity packets fill asks for the reserve as well.
    if (jitter_.Gap() > 0) gapSince_ = now_;
    if (jitter_.IsEmpty() || jitter_.Gap() > 0) jitter_.RecoverGap(now_);
    const RTP_Packet* const next = jitter_.Front();
    if (!next) {
        const bool concealed = Conceal();
        // One frame later, copies make up for two losses in a row as well.
        const bool waits =
            decoder_ && copiesCame_ && !waitedForCopies_ && decoder_->FramesPerPacket() == 1;
        // The next call adds these ticks again, so the time stands still for one concealed frame,
        // and what follows is due that much later. It happens once until ForgetPlaying.
        if (waits) playTimestamp_ -= frameTicks_;
        waitedForCopies_ |= waits;
        return concealed;
    }

    // A packet behind a gap, or behind a silence, waits for its time.
    const bool gap = jitter_.Gap() > 0;
    // At 8000, a packet of 8320 is 320 ticks early, and two frames of 160 are made up first.
    // Without gap or marker it is decoded whatever its timestamp, and DecodeNext sets the time by
    // it.
    const int32_t early = int32_t(Timestamp(*next) - playTimestamp_);
    if (decoder_ && (gap || next->marker) && early > 0)
        return (gap && RebuildFromFuture(*next, uint32_t(early))) || Conceal();

    // Has to come before DecodeNext, whose Pop moves lastPlayed_ and which sets concealedFrames_
    // and playTimestamp_ anew.
    CountGap(*next);
    if (!jitter_.IsFrontOld(delay_.Target() + reserve_))
        surplusSince_.reset();
    else if (!surplusSince_)
        surplusSince_ = now_;
    return DecodeNext();
}

bool tParticipantPlayout::MayStart() const {
    if (jitter_.IsEmpty()) return false;
    // What has stopped arriving is played all the same.
    return std::max(jitter_.Span(), now_ - jitter_.LastAcceptTime()) >= delay_.AtStart(now_);
}

// Packets may have waited for a listener, or in a socket: playing begins with the newest that the
// delay needs.
void tParticipantPlayout::SkipOldPackets() {
    while (jitter_.IsFrontOld(delay_.AtStart(now_))) {
        // The skipped packet becomes the new reference, so it is not counted as lost itself, but
        // holes between skipped ones are.
        CountOutage(*jitter_.Front());
        outageSince_ = jitter_.Front()->sequence;
        jitter_.Skip();
    }
}

void tParticipantPlayout::CountOutage(const RTP_Packet& next) {
    if (!outageSince_) return;
    // From 100 to 104 three are missing. A number just behind wraps to a large value, 65535 for
    // 100 itself, and is not counted.
    const uint16_t missing = uint16_t(next.sequence - *outageSince_ - 1);
    if (missing < kLongestOutage) jitter_.CountLost(jitter_.LostAfter(*outageSince_, missing));
    outageSince_.reset();
}

bool tParticipantPlayout::Conceal() {
    if (!decoder_) return false;
    const size_t samples = decoder_->Conceal(decoded_);
    StoreFrame(samples);
    if (decoder_->IsPausing()) return samples > 0;  // nothing is missing
    if (++concealedFrames_ > kMaxConcealed) {
        LogPrintfSafe(log_, kLogWarnings,
                      "Participant %u: Maximum PLC calls count exceeded. Reinitialize",
                      participantId_);
        const uint16_t lastPlayed = jitter_.LastPlayed();
        // Drops the frame stored above too: Playout finds outputCount_ 0 and calls NextFrame
        // again, which now waits for a new start. The sequence number is saved first, since the
        // jitter buffer clears it.
        Reset(true);
        outageSince_ = lastPlayed;
    }
    return samples > 0;
}

// From the copies that a codec sends along with later packets.
bool tParticipantPlayout::RebuildFromFuture(const RTP_Packet& next, uint32_t ticksMissing) {
    if (!decoder_->HasInbandFec()) return false;
    // Playout takes one off per call, and until it is 0 delay_ is told of the codec's FecDelay. It
    // is set even if nothing can be rebuilt this time.
    codecFecCountdown_ = decoder_->FecDelay() / decoder_->FramesPerPacket();

    const uint32_t packetTicks = std::max(decoder_->FrameTicks(), 1u);
    // Rounded up: 330 ticks with packets of 160 make 3, so the one due now is next.sequence - 3.
    const uint32_t behind = (ticksMissing + packetTicks - 1) / packetTicks;
    if (behind > jitter_.Gap()) return false;  // a silence before the loss
    const uint16_t missing = uint16_t(next.sequence - behind);

    std::array<std::span<const uint8_t>, kRecoveryPackets> packets;
    for (size_t i = 1; i < packets.size(); ++i)
        if (const RTP_Packet* packet = jitter_.Find(uint16_t(missing + i)))
            packets[i] = {packet->payload, packet->payloadSize};

    const size_t samples = decoder_->DecodeFromFuture(decoded_, packets);
    if (samples == 0) return false;
    copiesCame_ = true;
    ++rebuiltInGap_;
    StoreFrame(samples);
    return true;
}

void tParticipantPlayout::CountGap(const RTP_Packet& next) {
    const uint32_t lost = jitter_.Gap();
    jitter_.CountLost(jitter_.LostInGap());
    jitter_.CountRebuilt(std::exchange(rebuiltInGap_, 0));
    if (!decoder_ || next.marker || playTimestamp_ == Timestamp(next)) return;

    // More was made up than was lost: the packets came too late.
    const uint32_t framesPerPacket = decoder_->FramesPerPacket();
    // Six concealed frames at two per packet are 3 packets; with 1 lost, the collapse is 2.
    const uint32_t concealed = concealedFrames_ / framesPerPacket;
    if (concealed <= lost) return;
    ++collapseCount_;
    collapsedFrames_ += concealed - lost;
    LogPrintfSafe(log_, kLogFull, "Participant %u: JB Collapse: %d (%d/%d-%d); dTS: %d",
                  participantId_, int(concealed - lost), int(concealedFrames_),
                  int(framesPerPacket), int(lost), int32_t(playTimestamp_ - Timestamp(next)));
}

bool tParticipantPlayout::DecodeNext() {
    tPooledPacket packet = jitter_.Pop();
    CountOutage(*packet);
    playTimestamp_ = Timestamp(*packet);
    decodedTimestamp_ = playTimestamp_;
    concealedFrames_ = 0;
    lastPacket_ = {packet->payloadType, packet->rtpTimestamp,
                   packet->hasWallClock ? packet->wallClock : 0, 0};

    SelectCodec(*packet);
    if (decoder_) {
        if (packet->marker) decoder_->Reset();  // a talk spurt starts afresh
        // Conceal and RebuildFromFuture write to decoded_ without growing it. They need a decoder,
        // which comes from SelectCodec above, so their room is made here.
        Grow(decoded_, decoder_->MaxPacket());
        StoreFrame(decoder_->Decode(decoded_, {packet->payload, packet->payloadSize}));
    } else {
        LogPrintfSafe(log_, kLogErrors, "Participant %u: Cannot create decoder for Payload type %u",
                      participantId_, packet->payloadType);
    }
    // After decoding, which reads the payload from the packet. It is kept even without a decoder,
    // for rebuilding others.
    jitter_.Retire(std::move(packet));
    return decoder_ != nullptr;
}

void tParticipantPlayout::SelectCodec(const RTP_Packet& packet) {
    payloadType_ = packet.payloadType;
    if (decoder_ && packet.codecType == codecType_) return;
    // Without a usable codec this is tried again at each packet, while the message comes at a
    // change of type.
    decoder_ = tFrameDecoder::Create(codecs_, packet.codecType);
    if (decoder_) decoder_->SetConcealOutput(lossConcealment_);
    if (packet.codecType == codecType_) return;
    LogPrintfSafe(
        log_, kLogWarnings,
        decoder_ ? "Part[%u] CT changed: %u (old %u)" : "Part[%u] unknown CT: %u (old %u)",
        participantId_, packet.codecType, codecType_);
    codecType_ = packet.codecType;
}

void tParticipantPlayout::StoreFrame(size_t samples) {
    const std::span<const int16_t> frame(decoded_.data(), samples);
    speaks_ = activity_.IsActive(frame);
    // Taken before the adapter changes the length: playTimestamp_ follows the sender's time, not
    // what is heard.
    frameTicks_ = decoder_->Ticks(samples);
    outputPosition_ = 0;
    if (adapter_) {
        adapter_->SetRate(GetSampleRateHz(decoder_->RateCode()));
        Grow(output_, adapter_->MaxOutput(samples));
        outputCount_ = adapter_->Process(frame, output_);
    } else {
        Grow(output_, samples);
        std::ranges::copy(frame, output_.begin());
        outputCount_ = samples;
    }
}

void tParticipantPlayout::CountPlayed(size_t samples) {
    // Counted at 16 kHz whatever the rate: 160 samples at 8 kHz are 160 * 160000 / 80000 = 320.
    lastPacket_.playedSamples += uint32_t(samples * 160'000 / GetSampleRateX10(RateCode()));
}

void tParticipantPlayout::GetInfo(tParticipantInfo& info) const {
    info.codecType = codecType_;
    info.payloadType = payloadType_;
    info.silenceMs = !decoder_ && jitter_.IsEmpty() ? clock_.TickMs() - lastPushMs_ : 0;
    info.bufferedTicks = BufferedTicks();
}

void tParticipantPlayout::GetJitterStatistics(tJitterStatistics& statistics) const {
    // The first two go from ticks to ms; the buffered length stays in ticks.
    statistics = {float(delay_.Target()) / 8, float(delay_.Maximum()) / 8, collapseCount_,
                  collapsedFrames_, BufferedTicks()};
}

void tParticipantPlayout::ResetStatistics() {
    jitter_.ResetCounters();
    collapseCount_ = collapsedFrames_ = 0;
}
