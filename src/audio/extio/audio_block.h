#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

#include "base/pool.h"

class tAudioBlock;

// Counts references without atomics: blocks live under the audio lock.
class tAudioBlockRef {
public:
    tAudioBlockRef() = default;
    tAudioBlockRef(const tAudioBlockRef& other);
    tAudioBlockRef(tAudioBlockRef&& other) noexcept
        : block_(std::exchange(other.block_, nullptr)) {}
    tAudioBlockRef& operator=(tAudioBlockRef other) noexcept {
        std::swap(block_, other.block_);
        return *this;
    }
    ~tAudioBlockRef();

    explicit operator bool() const { return block_ != nullptr; }
    tAudioBlock* operator->() const { return block_; }

private:
    friend class tAudioBlock;
    explicit tAudioBlockRef(tAudioBlock* block) : block_(block) {}
    tAudioBlock* block_ = nullptr;
};

// The mono samples of one mix step, shared by all who hear them.
class tAudioBlock {
public:
    static constexpr size_t kMaxSamples = 512;  // 10 ms at 48 kHz, and some

    enum class Format { Int16, Float };

    // Uninitialised samples; null when the pool can't serve it or there are too many.
    static tAudioBlockRef Create(tiAllocator& pool, Format format, size_t samples,
                                 uint32_t rateCode);

    size_t Samples() const { return samples_; }
    uint32_t RateCode() const { return rateCode_; }

    // To be filled, in the format that it was made with, before anybody reads it.
    std::span<int16_t> FillInt16() { return {int16_.data(), samples_}; }
    std::span<float> FillFloat() { return {float_.data(), samples_}; }

    std::span<const float> Floats();  // converts at the first call

private:
    friend class tAudioBlockRef;
    tAudioBlock(Format format, size_t samples, uint32_t rateCode)
        : samples_(samples), rateCode_(rateCode), hasFloat_(format == Format::Float) {}

    uint32_t references_ = 1;
    size_t samples_;
    uint32_t rateCode_;
    bool hasFloat_;
    alignas(16) std::array<int16_t, kMaxSamples> int16_;
    alignas(16) std::array<float, kMaxSamples> float_;
};

// The mixer's clock counts 1/8000 s.
constexpr uint32_t kMixStep = 80;

// How many samples of a rate lie between two points of the clock. Rates such as 11025 Hz alternate.
size_t SamplesInSpan(uint64_t position, uint32_t span, uint32_t rateCode);
