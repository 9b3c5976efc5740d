/*
 * Writes samples behind a header that is rewritten in place as the file grows, and once more when
 * the writer is destroyed.
 */
#include "audio/streams/wave_file_writer.h"

#include <algorithm>

#include "base/rate_codes.h"
#include "platform/wave_header.h"

namespace {

// The header counts bytes in 32 bits.
constexpr uint32_t kMaxSamples = (0xFFFFFFFF - sizeof(tWaveHeader)) / sizeof(int16_t);

}  // namespace

tWaveFileWriter::~tWaveFileWriter() {
    if (file_.IsOpen() && file_.Seek(0)) WriteHeader();
}

bool tWaveFileWriter::Open(const char* name) {
    return file_.Open(name, tWin32File::Mode::Write) && WriteHeader();
}

bool tWaveFileWriter::WriteHeader() {
    const tWaveHeader header(GetSampleRateHz(GetRate()), samples_ * sizeof(int16_t));
    // Noted even if the write fails, so the next attempt comes a second of sound later.
    headerSamples_ = samples_;
    return file_.Write(std::as_bytes(std::span(&header, 1))) == sizeof header;
}

size_t tWaveFileWriter::WriteBytes(std::span<const std::byte> bytes) {
    // A full file takes nothing more, and the caller gets 0.
    const size_t room = std::min<size_t>(bytes.size(), (kMaxSamples - samples_) * sizeof(int16_t));
    const size_t written = file_.Write(bytes.first(room)) / sizeof(int16_t);
    samples_ += static_cast<uint32_t>(written);
    if (samples_ - headerSamples_ >= GetSampleRateHz(GetRate()) && file_.Seek(0)) {
        WriteHeader();
        // Back to the end, or the next samples would overwrite the first ones.
        file_.Seek(sizeof(tWaveHeader) + uint64_t{samples_} * sizeof(int16_t));
    }
    return written * sizeof(int16_t);
}
