/*
 * Wraps one codec so that a gap in the packets still yields sound. Decode turns a payload into
 * samples and feeds them to the concealer, Conceal draws on that to fill a loss, and
 * DecodeFromFuture asks the codec's recovery extension to rebuild frames from later packets.
 * AdoptRate keeps the frame length, the limits and the choice of who conceals in step with the
 * codec's rate. A concealerBlock_ of 0 means that the concealer must be initialised before use.
 */
#include "media/frame_decoder.h"

#include <algorithm>

#include "base/rate_codes.h"
#include "codecs/zant/zant_extensions.h"

namespace {

constexpr size_t kUsualMaxPacket = 3840;
constexpr size_t kLongestPacket = 48000;  // whatever a client's codec says

}  // namespace

std::unique_ptr<tFrameDecoder> tFrameDecoder::Create(const tDecoderCodecList& codecs,
                                                     uint32_t codecType) {
    std::unique_ptr<tiSoundDecoder> codec = codecs.CreateInstance(codecType);
    // An unknown rate is refused here because AdoptRate would skip it and leave the new object
    // without a frame length.
    if (!codec || GetSampleRateX10(codec->GetRateCode()) == 0) return nullptr;
    return std::unique_ptr<tFrameDecoder>(new tFrameDecoder(std::move(codec)));
}

tFrameDecoder::tFrameDecoder(std::unique_ptr<tiSoundDecoder> codec)
    : codec_(std::move(codec)), recovery_(codec_->GetExtension()) {
    AdoptRate();
}

// A client's codec may change its rate with any packet.
void tFrameDecoder::AdoptRate() {
    const uint32_t code = codec_->GetRateCode();
    const uint32_t rate = GetSampleRateX10(code);
    if (code == rateCode_ || rate == 0) return;
    rateCode_ = code;
    rateX10_ = rate;
    const tiSoundDecoderClass& type = *codec_->GetClass();
    const auto samples = [&](uint32_t frames) { return size_t{codec_->GetPcmSize(frames)} / 2; };
    frame_ = std::min(samples(codec_->GetDefaultFrameCount()), kLongestPacket);
    // Three frames of 480 samples make 1440, which is raised to 3840.
    maxPacket_ = std::clamp(std::max(samples(type.GetMaxFramesPerPacket()), frame_),
                            kUsualMaxPacket, kLongestPacket);
    // The concealer handles 8 and 16 kHz only; at other rates the codec is asked instead.
    concealsItself_ = type.ConcealsLoss() || (code != ZEL_RATE_8000 && code != ZEL_RATE_16000);
    concealerBlock_ = 0;
}

uint32_t tFrameDecoder::Ticks(size_t samples) const {
    return PcmBytesToTicks8k(uint32_t(samples * 2), rateX10_);
}

uint32_t tFrameDecoder::FramesPerPacket() const {
    const uint32_t frame = Ticks(frame_);
    // With 160 ticks a frame, 480 ticks decoded last make 3 frames.
    return frame ? std::max(Ticks(lastDecoded_) / frame, 1u) : 1;
}

uint32_t tFrameDecoder::FecDelay() const {
    return recovery_ ? recovery_->GetRecoveryDepth() : 0;
}

void tFrameDecoder::Reset() {
    codec_->Reset();
    concealerBlock_ = 0;
}

// The concealer works in blocks of one size, so all that passes it must be a multiple of them.
bool tFrameDecoder::PrepareConcealer(size_t samples) {
    const bool wide = rateCode_ == ZEL_RATE_16000;
    const auto divides = [&](size_t block) {
        // Blocks are counted at 16 kHz and halved at 8 kHz. There a frame of 160 samples fails
        // with 480 (240) and takes 320 (160).
        const size_t length = wide ? block : block / 2;
        return frame_ % length == 0 && samples % length == 0;
    };
    if (concealerBlock_ && divides(concealerBlock_)) return true;
    for (const size_t block : {480, 320, 160}) {
        if (!divides(block)) continue;
        concealerBlock_ = block;
        concealer_.Init(block, wide);
        return true;
    }
    return false;
}

size_t tFrameDecoder::Decode(std::span<int16_t> out, std::span<const uint8_t> payload) {
    size_t samples = std::min<size_t>(codec_->Decode(out, payload, false) / 2, out.size());
    // Before the concealer is fed, since this packet may have changed the rate and with it the
    // frame length.
    AdoptRate();
    if (!concealsItself_) {
        if (samples == 0) {
            // A payload that gives nothing counts as one frame of silence, so that time goes on.
            samples = std::min(frame_, out.size());
            std::ranges::fill(out.first(samples), int16_t{0});
        }
        if (samples > 0 && PrepareConcealer(samples)) {
            const size_t block = concealer_.BlockLength();
            for (size_t at = 0; at < samples; at += block)
                concealer_.AddGoodBlock(out.subspan(at, block));
        }
    }
    return lastDecoded_ = samples;
}

size_t tFrameDecoder::Conceal(std::span<int16_t> out) {
    size_t samples = concealsItself_ ? 0 : ConcealOwn(out);
    if (samples == 0) samples = std::min<size_t>(codec_->Decode(out, {}, true) / 2, out.size());
    // With concealment off the sound is still made, then blanked, so codec and concealer run on;
    // during a pause it is kept.
    const bool silent = samples == 0 || (!concealOutput_ && !IsPausing());
    // Time goes on also where nobody can make up a sound.
    if (samples == 0) samples = std::min(frame_, out.size());
    if (silent) std::ranges::fill(out.first(samples), int16_t{0});
    return samples;
}

size_t tFrameDecoder::ConcealOwn(std::span<int16_t> out) {
    // Returning 0 makes Conceal turn to the codec.
    if (frame_ == 0 || frame_ > out.size() || !PrepareConcealer(frame_)) return 0;
    const size_t block = concealer_.BlockLength();
    for (size_t at = 0; at < frame_; at += block) concealer_.ConcealBlock(out.subspan(at, block));
    return frame_;
}

size_t tFrameDecoder::DecodeFromFuture(std::span<int16_t> out,
                                       std::span<const std::span<const uint8_t>> packets) {
    if (!recovery_) return 0;
    const size_t samples = std::min<size_t>(recovery_->RecoverFrames(out, packets) / 2, out.size());
    // A failed recovery leaves the length that FramesPerPacket relies on.
    if (samples > 0) lastDecoded_ = samples;
    return samples;
}
