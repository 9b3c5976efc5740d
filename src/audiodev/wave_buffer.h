#pragma once

#include <span>
#include <vector>

#include "platform/audio/audio.h"

// One buffer of a device, with what the echo canceller hears of it.
struct tWaveBuffer {
    PcmBlock block;
    std::span<int16_t> samples;
    std::span<int16_t> reference;
};

// All buffers of one direction, in the order in which they go round.
class tWaveBuffers {
public:
    tWaveBuffers() = default;
    tWaveBuffers(uint32_t count, uint32_t samples, uint32_t reference)
        : buffers_(count), sound_(size_t{count} * (samples + reference)) {
        std::span<int16_t> rest(sound_);
        for (tWaveBuffer& buffer : buffers_) {
            buffer.samples = rest.first(samples);
            buffer.reference = rest.subspan(samples, reference);
            rest = rest.subspan(samples + reference);
            buffer.block.data = buffer.samples.data();
            buffer.block.samples = samples;
        }
    }

    uint32_t Count() const { return uint32_t(buffers_.size()); }

    // Counts on from the last buffer to the first.
    tWaveBuffer& operator[](uint32_t index) { return buffers_[index % buffers_.size()]; }

private:
    std::vector<tWaveBuffer> buffers_;
    std::vector<int16_t> sound_;
};
