#pragma once

#include <cstdint>

#include "audio/streams/audio_stream_sink.h"
#include "platform/file.h"

// A WAVE file of 16-bit mono samples. Its header lags behind by less than a second, so that a
// recording survives the program's end.
class tWaveFileWriter final : public tAudioStreamSink {
public:
    explicit tWaveFileWriter(const tZelRecorder& description) : tAudioStreamSink(description) {}
    ~tWaveFileWriter() override;

    bool Open(const char* name);

private:
    size_t WriteBytes(std::span<const std::byte> bytes) override;
    bool WriteHeader();

    tWin32File file_;
    uint32_t samples_ = 0;
    uint32_t headerSamples_ = 0;  // as the file's header has it
};
