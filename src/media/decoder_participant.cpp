/*
 * Sorts one remote source's packets by codec type and renders its sound when the mixer asks.
 * PushPacket brings keys to keys_ and voice to playout_; GetAudio later pulls from playout_ on the
 * audio thread and lets tones_ listen to the result. Both paths meet under lock_, while heard_
 * relies on the decoder's lock. The first packet of any type opens the output. Keys from packets
 * and tones from sound leave through Report, with lock_ held.
 */
#include "media/decoder_participant.h"

#include <algorithm>
#include <utility>

#include "base/codec_types.h"
#include "media/redundant_audio.h"
#include "zelaudiolib.h"

namespace {

using IO = tExtendedIOChannelParams;

IO MixerParams(const tParticipantParams& params) {
    IO io;
    io.channelId = params.channelId;
    io.mixGroup = params.mixGroup;
    io.mixTag = params.mixTag;
    io.muteSpk = params.mute;
    io.gain = params.gain;
    io.mixGain = params.mixGain;
    return io;
}

// A change of gain and mute gives 0x20 | 0x100 = 0x120. Settings for the playout, such as
// minimumDelay, set no bit, so changing them alone makes SetParams skip the mixer.
uint32_t ChangedForMixer(const tParticipantParams& old, const tParticipantParams& now) {
    uint32_t mask = 0;
    if (old.channelId != now.channelId) mask |= IO::kChannelId;
    if (old.mixGroup != now.mixGroup) mask |= IO::kMixGroup;
    if (old.mixTag != now.mixTag) mask |= IO::kMixTag;
    if (old.mute != now.mute) mask |= IO::kMuteSpk;
    if (old.gain != now.gain) mask |= IO::kGain;
    if (old.mixGain != now.mixGain) mask |= IO::kMixGain;
    return mask;
}

// Redundant audio is understood, but its blocks aren't played.
class tNoRedundancy final : public tiRedSink {
    void OnRedBlock(uint8_t, std::span<const uint8_t>, uint32_t, uint32_t) override {}
};

// The types fit for the playout. The three excluded are those PushPacket handles before it copies
// a packet.
bool IsVoice(uint32_t codecType) {
    return GetCodecKind(codecType) == CodecKind::Audio && codecType != CT_DTMF &&
           codecType != CT_REDUNDANT && codecType != CT_COMFORT_NOISE;
}

}  // namespace

tDecoderParticipant::tDecoderParticipant(tDecoderContext& context, uint32_t id,
                                         const tParticipantParams& params,
                                         std::shared_ptr<const tRxStat> statistics)
    : context_(context),
      id_(id),
      statistics_(std::move(statistics)),
      playout_(id, &context.log, context.clock, context.codecs, statistics_,
               [this](const RTP_Packet& packet) { return CompleteRebuilt(packet); }),
      keys_([this](uint32_t event, uint32_t duration, uint32_t state) {
          LogPrintfSafe(&context_.log, kLogFull, "DTMF: Part %u; Event=%u; Duration=%u; State=%u.",
                        id_, event, duration, state);
          Report(event, state);
      }),
      params_(params),
      clockRef_(std::make_shared<tCallbackRef>(
          [this] { return tClockInfo{.timestamp = playout_.DecodedTimestamp()}; })) {
    ApplyToPlayout();
}

// With the first packet: many sources never send one. From here on the audio thread calls.
void tDecoderParticipant::OpenOutput() {
    {
        // tones_ must exist before the output is registered, because GetAudio uses it unchecked
        // once detection is on. The guard ends before the mixer is called: the mixer calls
        // GetAudio under its own lock, and that takes lock_, so holding lock_ there could
        // deadlock.
        const tLockGuard guard(lock_);
        const auto onTone = [this](uint32_t event, uint32_t duration) {
            LogPrintfSafe(&context_.log, kLogFull, "In-Band DTMF: Part %u; Event=%u; Duration=%u",
                          id_, event, duration);
            Report(event, duration ? ZEL_KEY_TONE_UP : ZEL_KEY_TONE_DOWN);
        };
        tones_.emplace(onTone, context_.suppressInBand);
    }
    if (!context_.io) {
        heard_ = true;
        return;
    }
    IO io = MixerParams(params_);
    io.mask = IO::kRate | IO::kChannelId | IO::kMixGroup | IO::kMixTag | IO::kMuteSpk | IO::kGain |
              IO::kMixGain;
    io.rateCode = ZEL_RATE_16000;
    output_ = context_.io->RegisterOutputChannel(kParticipantOutput, io, *this);
    heard_ = true;  // else the next packet tries again
}

tDecoderParticipant::~tDecoderParticipant() {
    // DeleteOutput comes first: once it returns, the mixer no longer calls, so the members may go.
    // Clients may hold clockRef_ longer than this object lives, and its callback reads playout_,
    // hence the Detach.
    if (tiExtendedOutput* const output = output_.exchange(nullptr)) output->DeleteOutput();
    clockRef_->Detach();
}

bool tDecoderParticipant::PushPacket(const RTP_Packet& packet) {
    LogPrintfSafe(&context_.log, kLogFull,
                  "push to dec packet -> SeqN: %u   ts: %u   ct: %u   se: %u   mb: %d",
                  packet.sequence, uint32_t(packet.mediaTimestamp), packet.codecType,
                  packet.payloadSize, packet.marker);
    const std::span<const uint8_t> payload(packet.payload, packet.payloadSize);
    const uint32_t timestamp = uint32_t(packet.mediaTimestamp);
    const uint32_t nowMs = context_.clock.TickMs();
    if (!heard_) OpenOutput();

    if (packet.codecType == CT_REDUNDANT) {
        tNoRedundancy sink;
        return UnpackRed(sink, payload, timestamp, nowMs);
    }
    if (packet.codecType == CT_DTMF) {
        tLockGuard guard(lock_);
        playout_.NoteKey(packet.sequence);
        return keys_.Parse(payload, timestamp, nowMs);
    }
    if (packet.codecType == CT_COMFORT_NOISE) {  // isn't played
        tLockGuard guard(lock_);
        playout_.NoteKey(packet.sequence);
        return true;
    }
    // Copied before the lock is taken, so that the audio thread waits less. Without a copy the
    // packet is refused.
    tPooledPacket copy = CopyToPool(context_.packets, packet);
    if (!copy) return false;
    tLockGuard guard(lock_);
    return playout_.PushPacket(std::move(copy));
}

// Called by the playout, on the audio thread.
tPooledPacket tDecoderParticipant::CompleteRebuilt(const RTP_Packet& packet) {
    tPooledPacket copy = CopyToPool(context_.packets, packet);
    if (!copy || !context_.afterFec || !context_.afterFec->ProcessAfterFEC(*copy)) return nullptr;
    // Other senders protect their keys as well; those have no place in the sound.
    return IsVoice(copy->codecType) ? std::move(copy) : nullptr;
}

uint32_t tDecoderParticipant::GetAudio(std::span<int16_t> out, uint32_t& rateCode) {
    {
        tLockGuard guard(lock_);
        // Playout may change the rate, so it is read before and after: the new one goes to the
        // mixer, and a difference keeps this sound from being counted as played.
        const uint32_t oldRateCode = playout_.RateCode();
        const size_t samples = playout_.Playout(out);
        rateCode = playout_.RateCode();
        if (samples > 0) {
            out = out.first(samples);
            if (context_.detectInBand) tones_->Process(rateCode, out);
        } else {
            // Returning 0 would end the output for good, so an empty playout yields a whole buffer
            // of silence: 320 samples asked and none decoded give 320 zeros.
            std::ranges::fill(out, int16_t{0});
        }
        // The first packet's sound is still to come when it brings another rate.
        if (rateCode == oldRateCode) playout_.CountPlayed(out.size());
    }
    // Outside the lock, so that sinks don't hold up PushPacket.
    if (context_.hook.HasSinks()) context_.hook.Dispatch(out, rateCode, id_);
    return uint32_t(out.size());
}

// The listener is loaded once, so the test and the call use the same pointer. Since callers hold
// lock_, WaitForCallbacks can wait for a running call by taking it.
void tDecoderParticipant::Report(uint32_t event, uint32_t state) {
    if (tiDTMFListener* const listener = context_.dtmfListener) listener->OnDTMF(id_, event, state);
}

void tDecoderParticipant::ApplyToPlayout() {
    playout_.SetMinimumDelay(params_.minimumDelay);
    playout_.SetAdaptivePlayout(params_.adaptivePlayout);
    playout_.SetLossConcealment(params_.lossConcealment);
}

void tDecoderParticipant::SetParams(const tParticipantParams& params) {
    IO io;
    {
        tLockGuard guard(lock_);
        io = MixerParams(params);
        // Must come before params_ is overwritten; afterwards both sides would be equal and the
        // mask 0.
        io.mask = ChangedForMixer(params_, params);
        params_ = params;
        ApplyToPlayout();
    }
    // Null before the first packet; OpenOutput then registers with the stored params_. The mixer
    // is called without lock_, for the same reason as there.
    tiExtendedOutput* const output = output_;
    if (io.mask && output) output->SetParams(io);
}

void tDecoderParticipant::GetInfo(tParticipantInfo& info) const {
    tLockGuard guard(lock_);
    playout_.GetInfo(info);
}

void tDecoderParticipant::GetLastPacketInfo(tLastPacketInfo& info) const {
    tLockGuard guard(lock_);
    info = playout_.LastPacket();
}

void tDecoderParticipant::GetStatistics(tParticipantStatistics& statistics) const {
    {
        tLockGuard guard(lock_);
        statistics.packets = playout_.Counters();
    }
    // Without receive statistics the rate and time fields keep what the caller put there.
    if (!statistics_) return;
    const tRxCounters counters = statistics_->GetCounters();
    statistics.mediaRate = counters.mediaRate;
    statistics.overheadRate = counters.overheadRate;
    statistics.elapsedMs = counters.ageMs;
}

void tDecoderParticipant::GetJitterStatistics(tJitterStatistics& statistics) const {
    tLockGuard guard(lock_);
    playout_.GetJitterStatistics(statistics);
}

void tDecoderParticipant::ResetStatistics() {
    tLockGuard guard(lock_);
    playout_.ResetStatistics();
}

void tDecoderParticipant::ResetPlayout() {
    tLockGuard guard(lock_);
    playout_.Reset(true);
}

void tDecoderParticipant::DropCodec(uint32_t codecType) {
    tLockGuard guard(lock_);
    playout_.DropCodec(codecType);
}

void tDecoderParticipant::CheckDTMFTimeout() {
    if (!heard_) return;
    tLockGuard guard(lock_);
    keys_.CheckTimeout(context_.clock.TickMs());
}

void tDecoderParticipant::ResetInBandDetector() {
    tLockGuard guard(lock_);
    if (tones_) tones_->Reset();
}

void tDecoderParticipant::SetInBandSuppress(bool on) {
    tLockGuard guard(lock_);
    // A detector built later takes the setting from the context in OpenOutput.
    if (tones_) tones_->SetSuppress(on);
}
