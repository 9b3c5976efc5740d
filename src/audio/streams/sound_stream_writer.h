#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "codecs/sound_codec.h"

// Codes a recorder's sound into the engine's own form (sound_stream_format.h), frame by frame.
class tSoundStreamWriter {
public:
    // False when it couldn't take everything.
    using Output = std::function<bool(std::span<const std::byte>)>;

    // Writes the header. Null when that fails or there is no encoder.
    static std::unique_ptr<tSoundStreamWriter> Create(Output output);

    // The samples taken: fewer than given when the output fails. A frame that isn't full yet waits
    // for the next call; the last one is never written.
    size_t Write(std::span<const int16_t> samples);

private:
    explicit tSoundStreamWriter(Output output) : output_(std::move(output)) {}

    bool Open();
    bool WriteFrame();

    const Output output_;
    std::unique_ptr<tiSoundEncoder> encoder_;
    std::vector<int16_t> frame_;
    size_t filled_ = 0;
    std::vector<uint8_t> chunk_;  // with room for its length before it
};
