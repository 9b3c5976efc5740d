#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "platform/audio/audio.h"

// Plays one sound on a device of its own. One thread at a time.
class tWaveOutPlayer {
public:
    // Fills the span and returns the samples written; fewer than asked for is the end.
    using Source = std::function<size_t(std::span<int16_t>)>;

    // Without a stream the sound is over at once.
    tWaveOutPlayer(std::unique_ptr<PcmStream> stream, Source source);
    ~tWaveOutPlayer();
    tWaveOutPlayer(const tWaveOutPlayer&) = delete;
    tWaveOutPlayer& operator=(const tWaveOutPlayer&) = delete;

    // To be called several times in 100 ms. False when everything has been heard.
    bool Pump();

private:
    struct Buffer {
        std::array<int16_t, 1600> samples;
        PcmBlock block;
    };

    const std::unique_ptr<PcmStream> stream_;
    const Source source_;
    std::array<Buffer, 3> buffers_;
    bool ended_ = false;
};
