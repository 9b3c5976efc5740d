/*
 * Queues quanta from the capture side and hands them out as blocks of one mix step. PushQuantum
 * fades in the first quantum, shows it to the concealer and appends it; too long a queue is
 * shortened by a crossfade. PopInput takes from the front and has the concealer fill a shortage. A
 * change of rate, or between no listener and some, starts all of this afresh.
 */
#include "audio/extio/input.h"

#include <algorithm>
#include <utility>

#include "media/fade.h"
#include "zelaudiolib.h"

void tInput::SetRate(uint32_t rateCode) {
    if (rateCode == rateCode_) return;
    rateCode_ = rateCode;
    Reinit();
}

size_t tInput::QuantumSamples() const {
    return rateCode_ == ZEL_RATE_8000 ? 80 : kMaxQuantum;
}

void tInput::SetMixActive(bool on) {
    const bool before = IsActive();
    // Calls must pair: the count is unsigned, and one `false` too many would wrap it.
    listeners_ += on ? 1 : -1;
    if (IsActive() == before) return;
    log_.Print(kLogWarnings, "tInput Mix Activity changed to %u", IsActive());
    Reinit();
}

void tInput::Reinit() {
    // What was queued at the old rate, or before a pause, must not be heard later.
    queued_ = 0;
    begins_ = true;
    concealer_.Init(kMaxQuantum, rateCode_ != ZEL_RATE_8000);
}

void tInput::PushQuantum(std::span<const int16_t> quantum) {
    std::array<int16_t, kMaxQuantum> block;
    const auto delayed = std::span(block).first(quantum.size());
    std::ranges::copy(quantum, delayed.begin());
    if (std::exchange(begins_, false)) FadeIn(0, static_cast<uint32_t>(delayed.size()), delayed);
    concealer_.AddGoodBlock(delayed);
    Append(delayed);
    if (queued_ > kQueuedQuanta * QuantumSamples()) Shrink();
}

void tInput::Append(std::span<const int16_t> samples) {
    // What does not fit is dropped.
    const size_t fits = std::min(samples.size(), queue_.size() - queued_);
    std::copy_n(samples.begin(), fits, queue_.begin() + static_cast<ptrdiff_t>(queued_));
    queued_ += fits;
}

// Two quanta shorter: the first two fade into the two after them.
void tInput::Shrink() {
    const int fade = static_cast<int>(2 * QuantumSamples());
    for (int i = 0; i < fade; ++i) {
        const size_t at = static_cast<size_t>(i);
        const size_t later = static_cast<size_t>(i + fade);
        queue_[at] = static_cast<int16_t>((queue_[at] * (fade - i) + queue_[later] * i) / fade);
    }
    const size_t before = queued_;
    queued_ -= static_cast<size_t>(fade);
    // With quanta of 160, 960 samples become 640: 0 to 319 hold the blend, and 640 to 959 move to
    // 320. Copying forward is right, as the target lies before the source.
    std::copy(queue_.begin() + 2 * fade, queue_.begin() + static_cast<ptrdiff_t>(before),
              queue_.begin() + fade);
    log_.Print(kLogFull, "tInput::PushQuantumData4ChannelMix shrink buffer (%zu -> %zu)!", before,
               queued_);
}

tAudioBlockRef tInput::PopInput(const tMixTime& time) {
    if (!rateCode_) return {};
    const size_t samples = SamplesInSpan(time.position, kMixStep, rateCode_);
    tAudioBlockRef block =
        tAudioBlock::Create(time.blocks, tAudioBlock::Format::Int16, samples, rateCode_);
    // Nothing has left the queue yet, so a failure here loses no sound.
    if (!block) return block;

    if (queued_ < samples) {
        log_.Print(kLogFull, "tInput::PopInput dofe (%zu-%zu)!", queued_, samples);
        // A whole block, though less is missing: the sound stays in one piece with what comes next,
        // and the queue has some reserve again.
        std::array<int16_t, kMaxQuantum> concealed;
        const auto made = std::span(concealed).first(QuantumSamples());
        concealer_.ConcealBlock(made);
        Append(made);
    }
    std::copy_n(queue_.begin(), samples, block->FillInt16().begin());
    std::copy(queue_.begin() + static_cast<ptrdiff_t>(samples),
              queue_.begin() + static_cast<ptrdiff_t>(queued_), queue_.begin());
    queued_ -= samples;
    return block;
}
