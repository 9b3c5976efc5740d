#include "audio/streams/wave_file_writer.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/rate_codes.h"

namespace {

constexpr uint32_t kHeaderBytes = 44;
// The header counts bytes in 32 bits.
constexpr uint32_t kMaxSamples = (0xFFFFFFFF - kHeaderBytes) / sizeof(int16_t);

}  // namespace

tWaveFileWriter::~tWaveFileWriter() {
    if (file_.IsOpen() && file_.Seek(0)) WriteHeader();
}

bool tWaveFileWriter::Open(const char* name) {
    return file_.Open(name, tWin32File::Mode::Write) && WriteHeader();
}

bool tWaveFileWriter::WriteHeader() {
    const uint32_t rate = GetSampleRateX10(GetRate()) / 10;
    const uint32_t dataBytes = samples_ * sizeof(int16_t);
    std::array<std::byte, kHeaderBytes> header;
    std::byte* place = header.data();
    const auto put = [&place](const auto& value, size_t size) {
        std::memcpy(place, &value, size);
        place += size;
    };
    const auto put16 = [&](uint16_t value) { put(value, sizeof value); };
    const auto put32 = [&](uint32_t value) { put(value, sizeof value); };
    put("RIFF", 4);
    put32(dataBytes + kHeaderBytes - 8);
    put("WAVEfmt ", 8);
    put32(16);
    put16(1);  // PCM
    put16(1);  // channel
    put32(rate);
    put32(rate * 2);
    put16(2);
    put16(16);
    put("data", 4);
    put32(dataBytes);
    return file_.Write(header) == header.size();
}

size_t tWaveFileWriter::Write(std::span<const int16_t> samples) {
    const size_t room = std::min<size_t>(samples.size(), kMaxSamples - samples_);
    const size_t written = file_.Write(std::as_bytes(samples.first(room))) / sizeof(int16_t);
    samples_ += static_cast<uint32_t>(written);
    return written;
}
