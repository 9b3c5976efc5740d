#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

struct tSoundStreamHeader {
    uint16_t version = 0;
    uint8_t content = 0;
    uint8_t extraLength = 0;
    std::array<uint8_t, 255> extra{};
};

// Turns the chunks of one kind of stream into samples. Whatever a chunk holds, the worst that comes
// of it is silence.
class tiSoundStreamDecoder {
public:
    virtual ~tiSoundStreamDecoder() = default;

    // Null for a stream that nobody here understands.
    static std::unique_ptr<tiSoundStreamDecoder> Create(const tSoundStreamHeader& header);

    // False when the header is for another decoder.
    virtual bool Configure(const tSoundStreamHeader& header) = 0;
    virtual void Feed(std::span<const uint8_t> chunk) = 0;
    virtual bool IsCoded() const = 0;

    // The samples of the last chunks, 0 when there are no more.
    size_t Read(std::span<int16_t> out);

protected:
    std::vector<int16_t> samples_;  // those before `read_` are gone
    size_t read_ = 0;
};
