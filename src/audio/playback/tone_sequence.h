#pragma once

#include <cstdint>
#include <span>

#include "audio/streams/sound_stream_reader.h"

// Makes sound of a stream whose words are pairs: a frequency in Hz, 0 for a pause, and a duration
// in ms.
class tToneSequence {
public:
    static constexpr uint32_t kRate = 16000;

    explicit tToneSequence(std::unique_ptr<tSoundStreamReader> reader)
        : reader_(std::move(reader)) {}

    // Fewer than asked for is the end.
    size_t Read(std::span<int16_t> out);

private:
    bool NextTone();

    const std::unique_ptr<tSoundStreamReader> reader_;
    uint32_t left_ = 0;  // samples
    double phase_ = 0;
    double step_ = 0;
};
