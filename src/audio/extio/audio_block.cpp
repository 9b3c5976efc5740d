/*
 * Keeps blocks of samples in pool memory, shared by counted references, and converts them to float
 * at most once.
 */
#include "audio/extio/audio_block.h"

#include <new>

#include "base/rate_codes.h"
#include "dsp/sample_convert.h"

tAudioBlockRef::tAudioBlockRef(const tAudioBlockRef& other) : block_(other.block_) {
    if (block_) ++block_->references_;
}

tAudioBlockRef::~tAudioBlockRef() {
    if (block_ && --block_->references_ == 0) FreeBlock(block_);
}

tAudioBlockRef tAudioBlock::Create(tiAllocator& pool, Format format, size_t samples,
                                   uint32_t rateCode) {
    if (samples > kMaxSamples) return {};
    void* const memory = pool.Alloc(sizeof(tAudioBlock));
    if (!memory) return {};
    // The block is born with a count of 1, which this reference takes over.
    return tAudioBlockRef(new (memory) tAudioBlock(format, samples, rateCode));
}

std::span<const float> tAudioBlock::Floats() {
    if (!hasFloat_) {
        SampleConvertInt16ToFloat({int16_.data(), samples_}, {float_.data(), samples_});
        hasFloat_ = true;
    }
    return {float_.data(), samples_};
}

size_t SamplesInSpan(uint64_t position, uint32_t span, uint32_t rateCode) {
    const uint64_t rateX10 = GetSampleRateX10(rateCode);
    // Subtracting rounded totals keeps the sum exact: at 11025 Hz four steps of 80 give 110, 110,
    // 110 and 111, together 441.
    return (position + span) * rateX10 / 80000 - position * rateX10 / 80000;
}
