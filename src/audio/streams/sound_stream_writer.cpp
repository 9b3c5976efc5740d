/*
 * Collects samples into whole frames, codes each one and hands it to the output with its length in
 * front. Create has the stream's header written before it returns the writer, so chunks can only
 * follow it. Between calls to Write, filled_ tells how much of frame_ is waiting.
 */
#include "audio/streams/sound_stream_writer.h"

#include <algorithm>
#include <array>

#include "audio/streams/sound_stream_format.h"
#include "codecs/zant/zant_classes.h"

namespace {

constexpr uint8_t kMode = 0;  // the smallest
// Length and packet lie side by side this way and go out in a single call.
constexpr size_t kLengthRoom = 2;

}  // namespace

std::unique_ptr<tSoundStreamWriter> tSoundStreamWriter::Create(Output output) {
    std::unique_ptr<tSoundStreamWriter> writer(new tSoundStreamWriter(std::move(output)));
    return writer->Open() ? std::move(writer) : nullptr;
}

bool tSoundStreamWriter::Open() {
    encoder_ = GetZantEncoderClass()->CreateInstance();
    // The header below names the same mode, so that a reader sets up its codec alike.
    const tSoundFormat format{.mask = tSoundFormat::kMode, .mode = kMode};
    if (!encoder_ || !encoder_->SetFormat(&format)) return false;
    frame_.resize(encoder_->GetPcmSize(1) / sizeof(int16_t));
    chunk_.resize(kLengthRoom + encoder_->GetMaxCodedSize(1));
    constexpr std::array<uint8_t, 8> kHeader = {SoundStream::kHeaderMark,
                                                SoundStream::kHeaderMark2,
                                                SoundStream::kVersion,
                                                0,
                                                2,
                                                SoundStream::kCoded,
                                                SoundStream::kZant,
                                                kMode};
    return output_(std::as_bytes(std::span(kHeader)));
}

size_t tSoundStreamWriter::Write(std::span<const int16_t> samples) {
    size_t done = 0;
    while (done < samples.size()) {
        // With frames of 100 samples, 70 of them waiting and 250 given, the rounds take 30, 100,
        // 100 and 20, and the last 20 wait.
        const size_t count = std::min(samples.size() - done, frame_.size() - filled_);
        std::ranges::copy(samples.subspan(done, count),
                          frame_.begin() + static_cast<ptrdiff_t>(filled_));
        filled_ += count;
        if (filled_ == frame_.size()) {
            // Emptied before the outcome is known: a frame that fails is dropped, and this round's
            // samples aren't counted as taken.
            filled_ = 0;
            if (!WriteFrame()) break;
        }
        done += count;
    }
    return done;
}

bool tSoundStreamWriter::WriteFrame() {
    const std::span<uint8_t> data = std::span(chunk_).subspan(kLengthRoom);
    const uint32_t length = encoder_->Encode(data, frame_, 1, 0);
    if (length == 0) return false;
    // A short length takes only the byte right before the packet. A length of 300, or 0x12C, needs
    // both: 81 2C, and 302 bytes go out from the start of chunk_.
    size_t start = kLengthRoom - 1;
    chunk_[start] = static_cast<uint8_t>(length);
    if (length >= 0x80) {
        start = 0;
        chunk_[0] = static_cast<uint8_t>(length >> 8 | 0x80);
        chunk_[1] = static_cast<uint8_t>(length);
    }
    return output_(std::as_bytes(std::span(chunk_).subspan(start, kLengthRoom - start + length)));
}
