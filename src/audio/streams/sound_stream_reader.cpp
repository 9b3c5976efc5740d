#include "audio/streams/sound_stream_reader.h"

std::unique_ptr<tSoundStreamReader> tSoundStreamReader::Create(
    std::unique_ptr<tAudioStreamSource>& source) {
    if (!source->IsPcm()) return nullptr;
    return std::unique_ptr<tSoundStreamReader>(new tSoundStreamReader(std::move(source)));
}

size_t tSoundStreamReader::Read(std::span<int16_t> out) {
    return source_->Read(std::as_writable_bytes(out)) / sizeof(int16_t);
}
