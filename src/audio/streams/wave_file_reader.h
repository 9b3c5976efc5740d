#pragma once

#include <cstdint>

#include "audio/streams/audio_stream_source.h"
#include "platform/file.h"

// A WAVE file as 16-bit mono samples: the mean of its channels, whatever its sample type.
class tWaveFileReader final : public tAudioStreamSource {
public:
    explicit tWaveFileReader(const tZelPlayer& description);

    // False for a file that is no WAVE file of a known type. Its rate holds, unless the description
    // has one.
    bool Open(const char* name);

    size_t Read(std::span<std::byte> out) override;

private:
    static constexpr size_t kMaxChannels = 16;
    static constexpr size_t kMaxSampleBytes = 4;

    bool ReadFormat(uint64_t& riffEnd);
    bool FindData(uint64_t riffEnd);
    size_t ReadFrames(std::span<int16_t> out);
    int16_t ToSample(const std::byte* bytes) const;

    tWin32File file_;
    const bool ownRate_;
    bool isFloat_ = false;
    size_t channels_ = 0;
    size_t sampleBytes_ = 0;
    uint64_t dataStart_ = 0;
    uint64_t frames_ = 0;
    uint64_t next_ = 0;  // frame
};
