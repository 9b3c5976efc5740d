#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "audio/streams/audio_stream_source.h"
#include "audio/streams/sound_stream_decoder.h"

// Gives a player its samples, whatever form its source has. Owns the source.
class tSoundStreamReader {
public:
    // Reads the beginning of a coded source.
    static std::unique_ptr<tSoundStreamReader> Create(std::unique_ptr<tAudioStreamSource> source);

    // Fewer than asked for is the end.
    size_t Read(std::span<int16_t> out);

    // False for a source that should be coded and isn't, or not in a way that is known here.
    bool IsReady() const { return source_->IsPcm() || decoder_; }
    // Else the samples are words that may mean something else.
    bool IsSound() const { return source_->IsPcm() || (decoder_ && decoder_->IsCoded()); }

    tAudioStreamSource& GetSource() { return *source_; }

private:
    explicit tSoundStreamReader(std::unique_ptr<tAudioStreamSource> source)
        : source_(std::move(source)) {}

    void FindHeader();
    bool ReadHeader();
    bool ReadPiece();
    bool ReadByte(uint8_t& byte);
    bool Read(std::span<uint8_t> out) {
        return source_->Read(std::as_writable_bytes(out)) == out.size();
    }

    const std::unique_ptr<tAudioStreamSource> source_;
    std::unique_ptr<tiSoundStreamDecoder> decoder_;
    std::vector<uint8_t> chunk_;
};
