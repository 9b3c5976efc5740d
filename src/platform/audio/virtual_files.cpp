/*
 * Stands in for a sound device with WAVE files: one is read whole into memory and mixed down to
 * 16-bit mono, the other grows on disk. Loading walks the chunks, keeps the format until the sound
 * comes and gives the samples to an object whose Read pulls them at 48000 Hz. Writing puts samples
 * behind the header and then renews the header. Both directions keep a position that only moves
 * forward, and neither has a lock.
 */
#include "platform/audio/virtual_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <fstream>
#include <iterator>

#include "platform/wave_header.h"

namespace {

constexpr uint32_t kRate = 48000;
constexpr uint32_t kHeaderBytes = sizeof(tWaveHeader);

using Bytes = std::span<const uint8_t>;

uint32_t Little(Bytes bytes, size_t at, size_t count) {
    uint32_t value = 0;
    for (size_t i = 0; i < count; ++i) value |= uint32_t{bytes[at + i]} << (8 * i);
    return value;
}

struct WaveFormat {
    uint32_t kind = 0;  // 1 integers, 3 floats
    uint32_t channels = 0;
    uint32_t rate = 0;
    uint32_t sampleBytes = 0;

    bool IsKnown() const {
        // Being unsigned, 0 - 1 wraps to the largest value, so integers of 1 to 4 bytes pass and 0
        // doesn't. ToMono divides by the frame size and relies on this.
        const bool size = kind == 3 ? sampleBytes == 4 : kind == 1 && sampleBytes - 1 < 4;
        return size && channels > 0 && rate >= 1000 && rate <= 384000;
    }
};

WaveFormat ParseFormat(Bytes chunk) {
    constexpr uint32_t kExtensible = 0xFFFE;
    WaveFormat format;
    if (chunk.size() < 16) return format;
    format.kind = Little(chunk, 0, 2);
    format.channels = Little(chunk, 2, 2);
    format.rate = Little(chunk, 4, 4);
    format.sampleBytes = Little(chunk, 14, 2) / 8;
    // The extensible form has its real kind in the first two bytes of the identifier at offset 24.
    if (format.kind == kExtensible && chunk.size() >= 26) format.kind = Little(chunk, 24, 2);
    return format;
}

double Sample(Bytes bytes, size_t at, const WaveFormat& format) {
    if (format.kind == 3) {
        float value;
        std::memcpy(&value, &bytes[at], 4);
        // NaN and infinity become silence: one such sample would spoil the sum of its frame.
        return std::isfinite(value) ? std::clamp(value, -1.0f, 1.0f) * 32767.0 : 0;
    }
    if (format.sampleBytes == 1) return (bytes[at] - 128) * 256.0;
    // Brings the sign bit to bit 31, whatever the size: 24-bit 0xFFFF00 becomes 0xFFFF0000, that
    // is -65536, and so -1 on the 16-bit scale.
    const uint32_t top = Little(bytes, at, format.sampleBytes) << (32 - 8 * format.sampleBytes);
    return int32_t(top) / 65536.0;
}

std::vector<int16_t> ToMono(Bytes data, const WaveFormat& format) {
    const size_t frameBytes = size_t{format.channels} * format.sampleBytes;
    std::vector<int16_t> sound(data.size() / frameBytes);
    for (size_t i = 0; i < sound.size(); ++i) {
        double sum = 0;
        for (uint32_t c = 0; c < format.channels; ++c) {
            sum += Sample(data, i * frameBytes + c * format.sampleBytes, format);
        }
        // Rounds down on both sides of zero: 100 and -101 have the mean -0.5 and give -1.
        sound[i] = int16_t(std::floor(sum / format.channels));
    }
    return sound;
}

}  // namespace

std::shared_ptr<MicrophoneFile> MicrophoneFile::Load(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    const std::vector<uint8_t> content{std::istreambuf_iterator<char>(file), {}};
    Bytes rest(content);
    if (rest.size() < 12 || std::memcmp(&rest[0], "RIFF", 4) || std::memcmp(&rest[8], "WAVE", 4)) {
        return nullptr;
    }
    rest = rest.subspan(12);
    WaveFormat format;
    while (rest.size() >= 8) {
        const Bytes name = rest.first(4);
        const uint32_t size = Little(rest, 4, 4);
        rest = rest.subspan(8);
        // A file that was written into a pipe states more than it holds.
        const Bytes chunk = rest.first(std::min<size_t>(size, rest.size()));
        if (!std::memcmp(name.data(), "fmt ", 4)) format = ParseFormat(chunk);
        if (!std::memcmp(name.data(), "data", 4)) {
            // The format has to come before the sound: until then its kind is 0, which isn't
            // known.
            if (!format.IsKnown()) return nullptr;
            return std::shared_ptr<MicrophoneFile>(
                new MicrophoneFile(ToMono(chunk, format), format.rate));
        }
        // Chunks are padded to an even length: one of 5 bytes takes 6.
        rest = rest.subspan(std::min<size_t>(chunk.size() + size % 2, rest.size()));
    }
    return nullptr;
}

MicrophoneFile::MicrophoneFile(std::vector<int16_t> sound, uint32_t rate)
    : sound_(std::move(sound)), puller_(rate, kRate) {}

void MicrophoneFile::Read(std::span<int16_t> out) {
    const auto next = [this] { return next_ < sound_.size() ? sound_[next_++] : int16_t{0}; };
    for (int16_t& sample : out) sample = puller_.Pull(next);
}

std::shared_ptr<SpeakerFile> SpeakerFile::Create(const std::string& path) {
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0644);
    if (fd < 0) return nullptr;
    // From here on the object owns the descriptor, so a failure below closes it too.
    std::shared_ptr<SpeakerFile> file(new SpeakerFile(fd));
    // The old sound goes only when the new header says that it doesn't count.
    const bool begun =
        file->WriteHeader() && (ftruncate(fd, kHeaderBytes) == 0 || errno == EINVAL);  // /dev/null
    return begun ? file : nullptr;
}

SpeakerFile::~SpeakerFile() {
    close(fd_);
}

// The sound goes first: the header never promises what isn't there yet.
void SpeakerFile::Write(std::span<const int16_t> sound) {
    // The count has 32 bits. A write that begins at this limit has 4096 bytes left before the
    // count wraps; 1 ms of sound takes 96.
    constexpr uint32_t kLargest = 0xFFFFFFFF - 4096;
    if (bytes_ > kLargest) return;
    const ssize_t size = ssize_t(sound.size_bytes());
    // After a short or failed write the count stays, so the next sound goes to the same place.
    if (pwrite(fd_, sound.data(), size_t(size), kHeaderBytes + off_t{bytes_}) != size) return;
    bytes_ += uint32_t(size);
    WriteHeader();
}

bool SpeakerFile::WriteHeader() {
    const tWaveHeader header(kRate, bytes_);
    return pwrite(fd_, &header, sizeof(header), 0) == ssize_t(sizeof(header));
}
