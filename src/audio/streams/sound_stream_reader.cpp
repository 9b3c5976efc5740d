/*
 * Passes plain samples straight through from the source and takes a coded stream apart into
 * headers and chunks. Create looks for the first header, which sets up the decoder. Read then
 * empties the decoder and fetches the next piece only when nothing is left in it, so a new header
 * can replace the decoder without losing samples.
 */
#include "audio/streams/sound_stream_reader.h"

#include <array>

#include "audio/streams/sound_stream_format.h"

namespace {

// What may stand before the first header.
constexpr int kMaxJunk = 65536;

// Headers and useless chunks in a row. A file that is looped may hold nothing else.
constexpr int kMaxSilentPieces = 100;

}  // namespace

std::unique_ptr<tSoundStreamReader> tSoundStreamReader::Create(
    std::unique_ptr<tAudioStreamSource> source) {
    std::unique_ptr<tSoundStreamReader> reader(new tSoundStreamReader(std::move(source)));
    if (!reader->source_->IsPcm()) reader->FindHeader();
    return reader;
}

size_t tSoundStreamReader::Read(std::span<int16_t> out) {
    if (source_->IsPcm()) return source_->Read(std::as_writable_bytes(out)) / sizeof(int16_t);
    size_t done = 0;
    // Counts rounds in a row without samples. Without this limit, a looped file of nothing but
    // headers would keep the caller here forever.
    for (int silent = 0; done < out.size() && silent < kMaxSilentPieces; ++silent) {
        const size_t got = decoder_ ? decoder_->Read(out.subspan(done)) : 0;
        done += got;
        if (got > 0)
            silent = 0;
        else if (!ReadPiece())
            break;
    }
    return done;
}

void tSoundStreamReader::FindHeader() {
    chunk_.resize(SoundStream::kMaxChunk);
    uint8_t byte = 0;
    // When no header turns up, decoder_ stays null, which is how IsReady tells the caller.
    for (int skipped = 0; skipped <= kMaxJunk && ReadByte(byte); ++skipped) {
        if (byte != SoundStream::kHeaderMark) continue;
        ReadHeader();
        return;
    }
}

// Its first byte is known. False when the stream ends in it.
bool tSoundStreamReader::ReadHeader() {
    std::array<uint8_t, 5> rest;
    tSoundStreamHeader header;
    if (!Read(rest)) {
        decoder_.reset();
        return false;
    }
    header.version = static_cast<uint16_t>(rest[1] | rest[2] << 8);
    header.extraLength = rest[3];
    header.content = rest[4];
    if (header.extraLength && !Read(std::span(header.extra).first(header.extraLength))) {
        decoder_.reset();
        return false;
    }
    // A decoder that accepts the new header is kept; otherwise one is chosen afresh, and it is
    // null for unknown content.
    if (!decoder_ || !decoder_->Configure(header)) decoder_ = tiSoundStreamDecoder::Create(header);
    return true;
}

// A header or a chunk.
bool tSoundStreamReader::ReadPiece() {
    uint8_t first = 0;
    if (!ReadByte(first)) return false;
    if (first == SoundStream::kHeaderMark) return ReadHeader();
    size_t length = first;
    if (first & 0x80) {
        uint8_t second = 0;
        if (!ReadByte(second)) return false;
        // The bytes 81 05 give 0x105, or 261. As FF marks a header, the first byte is at most FE
        // and the length at most 0x7EFF, which is just what chunk_ holds.
        length = size_t{first & 0x7Fu} << 8 | second;
    }
    if (length == 0 || !decoder_) return false;
    const std::span<uint8_t> chunk = std::span(chunk_).first(length);
    const size_t got = source_->Read(std::as_writable_bytes(chunk));
    if (got == 0) return false;
    // A chunk cut short by the end of the stream is still decoded as far as it goes.
    decoder_->Feed(chunk.first(got));
    return true;
}

bool tSoundStreamReader::ReadByte(uint8_t& byte) {
    return Read(std::span(&byte, 1));
}
