/*
 * Turns the data of one chunk into 16-bit samples and hands them out in portions of whatever size
 * the caller asks for. Create picks a decoder by the header's content byte and keeps it only if
 * Configure accepts the rest of the header. Each Feed replaces the samples of the chunk before, so
 * Read has to be called until it gives 0 before the next Feed, or the remainder is lost.
 */
#include "audio/streams/sound_stream_decoder.h"

#include <algorithm>

#include "audio/streams/sound_stream_format.h"
#include "codecs/sound_codec.h"
#include "codecs/zant/zant_classes.h"

namespace {

class tCodedStreamDecoder final : public tiSoundStreamDecoder {
public:
    bool Configure(const tSoundStreamHeader& header) override {
        if (header.content != SoundStream::kCoded || header.version != SoundStream::kVersion ||
            header.extraLength == 0 || header.extra[0] != SoundStream::kZant) {
            return false;
        }
        const tiSoundDecoderClass& codec = *GetZantDecoderClass();
        // A repeated header comes through here too and starts a new codec. With a single extra
        // byte the mode below is 0, since the array starts zeroed.
        codec_ = codec.CreateInstance();
        const tSoundFormat format{.mask = tSoundFormat::kMode, .mode = header.extra[1]};
        if (!codec_) return false;
        codec_->SetFormat(&format);  // each packet names its own mode as well
        // Sized for the packet with the most frames, so that Feed needn't grow it.
        packet_.resize(codec_->GetPcmSize(codec.GetMaxFramesPerPacket()) / sizeof(int16_t));
        samples_.reserve(packet_.size());
        return true;
    }

    void Feed(std::span<const uint8_t> chunk) override {
        const size_t count = codec_->Decode(packet_, chunk, false) / sizeof(int16_t);
        samples_.assign(packet_.begin(), packet_.begin() + static_cast<ptrdiff_t>(count));
        read_ = 0;
    }

    bool IsCoded() const override { return true; }

private:
    std::unique_ptr<tiSoundDecoder> codec_;
    std::vector<int16_t> packet_;
};

class tPlainStreamDecoder final : public tiSoundStreamDecoder {
public:
    bool Configure(const tSoundStreamHeader& header) override {
        return header.content == SoundStream::kPlain && header.version == SoundStream::kVersion &&
               header.extraLength == 0;
    }

    void Feed(std::span<const uint8_t> chunk) override {
        constexpr size_t kGroup = 2 * sizeof(int16_t);
        // Words are taken in whole pairs: a chunk of 10 bytes gives 4 samples, and its last 2
        // bytes are dropped.
        samples_.resize(chunk.size() / kGroup * 2);
        for (size_t i = 0; i < samples_.size(); ++i) {
            samples_[i] = static_cast<int16_t>(chunk[2 * i] | chunk[2 * i + 1] << 8);
        }
        read_ = 0;
    }

    bool IsCoded() const override { return false; }
};

}  // namespace

std::unique_ptr<tiSoundStreamDecoder> tiSoundStreamDecoder::Create(
    const tSoundStreamHeader& header) {
    std::unique_ptr<tiSoundStreamDecoder> decoder;
    if (header.content == SoundStream::kCoded)
        decoder = std::make_unique<tCodedStreamDecoder>();
    else
        decoder = std::make_unique<tPlainStreamDecoder>();
    return decoder->Configure(header) ? std::move(decoder) : nullptr;
}

size_t tiSoundStreamDecoder::Read(std::span<int16_t> out) {
    // The difference can't wrap: read_ grows by no more than what is left, and Feed sets it back
    // to 0.
    const size_t count = std::min(out.size(), samples_.size() - read_);
    std::copy_n(samples_.begin() + static_cast<ptrdiff_t>(read_), count, out.begin());
    read_ += count;
    return count;
}
