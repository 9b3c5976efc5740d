/*
 * Buffers sound for one reader interface in a ring of floats. Samples enter from the microphone
 * through FeedMic, which converts the rate and applies the gain, or from the mixer through Push,
 * and both end in WriteToRing. Readers empty the ring through TakeFromRing and, when it runs
 * short, make the owner produce more. The audio lock guards the ring for readers; FeedMic, Push
 * and Reset don't take it themselves.
 */
#include "audio/extio/extended_input_impl.h"

#include <algorithm>

#include "audio/extio/channel_params.h"
#include "audio/extio/extended_io_impl.h"
#include "dsp/sample_convert.h"

tExtendedInputImpl::tExtendedInputImpl(tExtendedIOImpl& owner, uint32_t type,
                                       const tExtendedIOChannelParams& params)
    : owner_(owner), type_(type), params_(DefaultChannelParams()) {
    // Laid over the defaults, so fields that the caller leaves out have a value too.
    MergeChannelParams(params_, params);
}

void tExtendedInputImpl::Release() {
    owner_.DeleteInput(*this);
}

bool tExtendedInputImpl::GetParams(tExtendedIOChannelParams& params) {
    const tLockGuard mixer(owner_.MixerLock());
    // The own mask is full since the constructor, so every field is copied, whatever the caller's
    // mask says.
    MergeChannelParams(params, params_);
    return true;
}

bool tExtendedInputImpl::SetParams(const tExtendedIOChannelParams& params) {
    const tLogScope scope(&owner_.Log(), kLogWarnings,
                          "tExtendedInput::SetParams(this=%p, Params={%s})",
                          static_cast<void*>(this), ToText(params).c_str());
    const tLockGuard mixer(owner_.MixerLock());
    const tLockGuard audio(owner_.AudioLock());
    const uint32_t changed = MergeChannelParams(params_, params);
    owner_.OnInputChanged(*this, changed);
    // Without a change of rate this succeeds; with one, the converter must accept the new pair.
    return !(changed & tExtendedIOChannelParams::kRate) || SetMicRate(owner_.MicRate());
}

void tExtendedInputImpl::SetLive(bool live) {
    const tLockGuard mixer(owner_.MixerLock());
    const tLockGuard audio(owner_.AudioLock());
    live_ = live;
    owner_.UpdateRecorders();
}

bool tExtendedInputImpl::SetMicRate(uint32_t micRate) {
    // With the same rates the ring keeps its samples. Otherwise they are dropped, as they were
    // made for the old rates.
    if (hasRates_ && fromMic_.InputRate() == micRate && fromMic_.OutputRate() == params_.rateCode) {
        return true;
    }
    ring_.Clear();
    // A rate of 0 on either side leaves no converter, and FeedMic then ignores what it gets.
    hasRates_ = micRate && params_.rateCode && fromMic_.SetRates(micRate, params_.rateCode);
    return hasRates_;
}

void tExtendedInputImpl::Clear() {
    const tLockGuard audio(owner_.AudioLock());
    Reset();
}

void tExtendedInputImpl::Reset() {
    ring_.Clear();
    joint_ = {};  // what comes next follows a silence
    micGain_ = tGainRamp(false);
    readEvent_.Clear();
    lost_ = 0;
}

void tExtendedInputImpl::SetMixing(bool on) {
    mixing_ = on;
    joint_.ExpectJump();
    micGain_ = tGainRamp(false);
}

void tExtendedInputImpl::FeedMic(std::span<const float> samples) {
    constexpr size_t kPiece = 160;
    if (!hasRates_) return;
    // Muting works through the gain, so a muted input still writes to its ring and the flow of
    // samples goes on.
    micGain_.SetMute(!owner_.HearsMicrophone(*this));
    micGain_.SetGain(params_.gain);
    while (!samples.empty()) {
        const std::span<const float> in = samples.first(std::min(samples.size(), kPiece));
        samples = samples.subspan(in.size());
        std::array<float, kMaxPiece> converted;  // 8000 to 48000 Hz makes six of one
        const std::span<float> out =
            std::span(converted).first(fromMic_.ProcessFloat(in, converted));
        micGain_.Process(out);
        WriteToRing(out);
    }
}

void tExtendedInputImpl::Push(const tAudioBlockRef& block, bool jumps) {
    if (jumps) joint_.ExpectJump();
    const std::span<const float> mixed = block->Floats();
    std::array<float, tAudioBlock::kMaxSamples> own;  // others hear the same block
    std::ranges::copy(mixed, own.begin());
    WriteToRing(std::span(own).first(mixed.size()));
}

// The newest samples stay.
void tExtendedInputImpl::WriteToRing(std::span<float> samples) {
    if (samples.empty()) return;
    joint_.Process(samples);
    const uint32_t room = ring_.GetRoom();
    const uint32_t size = static_cast<uint32_t>(samples.size_bytes());
    if (size > room) {
        // The oldest samples make way: 640 bytes for a room of 400 drop 240 bytes, which count as
        // 60 lost samples.
        ring_.Read(nullptr, size - room);
        lost_ += (size - room) / sizeof(float);
    }
    ring_.Write(samples.data(), size);
    readEvent_.Set();
}

size_t tExtendedInputImpl::ReadSamples(std::span<int16_t> out, bool* speech) {
    std::array<float, kMaxPiece> piece;
    size_t total = 0;
    while (total < out.size()) {
        const size_t got =
            ReadFloats(std::span(piece).first(std::min(out.size() - total, kMaxPiece)), speech);
        // The source has run dry, so the caller gets fewer samples than asked for.
        if (got == 0) break;
        SampleConvertFloatToInt16(std::span(piece).first(got), out.subspan(total, got));
        total += got;
    }
    return total;
}

size_t tExtendedInputImpl::ReadFloats(std::span<float> out, bool* speech) {
    size_t got = TakeFromRing(out);
    if (got == out.size()) return got;

    // The audio lock is free here, as TakeFromRing gives it back each time; the processing lock
    // has to come before it.
    const tFairLockGuard processing(owner_.ProcessingLock());
    // Another reader may have brought some while this one waited.
    got += TakeFromRing(out.subspan(got));
    if (got == out.size()) return got;
    owner_.PullForChannels(speech);
    // Still short when the owner had too little to give.
    return got + TakeFromRing(out.subspan(got));
}

size_t tExtendedInputImpl::TakeFromRing(std::span<float> out) {
    const tLockGuard audio(owner_.AudioLock());
    LogLost();
    const uint32_t read = ring_.Read(out.data(), static_cast<uint32_t>(out.size_bytes()));
    // The event stays set while a whole sample is left or the owner has input data, so that a
    // waiting reader comes back for it.
    if (ring_.GetFill() < sizeof(float) && !owner_.HasInputData()) readEvent_.Clear();
    return read / sizeof(float);
}

void tExtendedInputImpl::LogLost() {
    // Losses add up in WriteToRing and are logged at the next read, one line for however many
    // writes overflowed.
    if (lost_ == 0) return;
    owner_.Log().Print(kLogWarnings,
                       "tExtendedInput[%p:%u]::GetSamplesInt16: \xF1"
                       "lean %u samples!",
                       static_cast<void*>(this), type_, lost_);
    lost_ = 0;
}
