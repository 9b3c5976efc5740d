#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "audio/streams/audio_stream_source.h"

// Gives a player its samples, whatever form its source has. Owns the source.
class tSoundStreamReader {
public:
    // Null for a coded source: there is no decoder for it yet.
    static std::unique_ptr<tSoundStreamReader> Create(std::unique_ptr<tAudioStreamSource>& source);

    // Fewer than asked for is the end.
    size_t Read(std::span<int16_t> out);

    tAudioStreamSource& GetSource() { return *source_; }

private:
    explicit tSoundStreamReader(std::unique_ptr<tAudioStreamSource> source)
        : source_(std::move(source)) {}

    const std::unique_ptr<tAudioStreamSource> source_;
};
