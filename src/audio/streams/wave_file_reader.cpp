/*
 * Reads a WAVE file and converts it to 16-bit mono while it is being read. Open checks the format
 * first, since FindData needs the sample size and channel count to work out the number of frames,
 * and leaves the file at the first of them. Read then fetches frames through ReadFrames, which
 * mixes the channels, and goes back to dataStart_ when the sound is to loop. The file's position
 * and next_ have to move together.
 */
#include "audio/streams/wave_file_reader.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "base/rate_codes.h"

namespace {

constexpr uint16_t kFormatPcm = 1;
constexpr uint16_t kFormatFloat = 3;

template <typename Number>
Number NumberAt(std::span<const std::byte> bytes, size_t offset) {
    // Copied rather than cast, because the offset may not suit the type's alignment.
    Number value;  // the host's byte order is the file's
    std::memcpy(&value, &bytes[offset], sizeof value);
    return value;
}

bool HasTag(std::span<const std::byte> bytes, size_t offset, const char (&tag)[5]) {
    return std::memcmp(&bytes[offset], tag, 4) == 0;
}

uint32_t GetWaveSampleRateCode(uint32_t hz) {
    // Half of 11025 Hz is 5512.5, so a file may state it rounded up.
    return hz == 5513 ? uint32_t{ZEL_RATE_5512} : GetSampleRateCode(hz);
}

}  // namespace

tWaveFileReader::tWaveFileReader(const tZelPlayer& description)
    : tAudioStreamSource(description), ownRate_(description.mask & ZEL_PLAYER_RATE) {}

bool tWaveFileReader::Open(const char* name) {
    uint64_t riffEnd = 0;
    return file_.Open(name, tWin32File::Mode::Read) && ReadFormat(riffEnd) && FindData(riffEnd);
}

bool tWaveFileReader::ReadFormat(uint64_t& riffEnd) {
    // The RIFF header takes 12 bytes, the head of the format chunk 8 and its content 16. The
    // format chunk has to come first and have exactly this size.
    std::array<std::byte, 36> header;
    if (file_.Read(header) != header.size() || !HasTag(header, 0, "RIFF") ||
        !HasTag(header, 8, "WAVE") || !HasTag(header, 12, "fmt ") ||
        NumberAt<uint32_t>(header, 16) != 16) {
        return false;
    }
    // The stored size leaves out the first 8 bytes. In 64 bits the sum can't wrap, even for
    // 0xFFFFFFFF.
    riffEnd = uint64_t{NumberAt<uint32_t>(header, 4)} + 8;
    const auto format = NumberAt<uint16_t>(header, 20);
    channels_ = NumberAt<uint16_t>(header, 22);
    const auto bits = NumberAt<uint16_t>(header, 34);
    sampleBytes_ = bits / 8;
    isFloat_ = format == kFormatFloat;
    const bool known =
        format == kFormatPcm ? bits % 8 == 0 && bits >= 8 && bits <= 32 : isFloat_ && bits == 32;
    // ReadFrames relies on these limits: its buffer is sized by them, and it divides by the
    // channel count and the frame size.
    if (!known || channels_ == 0 || channels_ > kMaxChannels) return false;
    if (!ownRate_) rate_ = GetWaveSampleRateCode(NumberAt<uint32_t>(header, 24));
    return rate_ != 0;
}

bool tWaveFileReader::FindData(uint64_t riffEnd) {
    std::array<std::byte, 8> chunk;
    while (file_.Read(chunk) == chunk.size()) {
        const uint64_t start = file_.Position();
        const uint64_t size = NumberAt<uint32_t>(chunk, 4);
        // The first comparison keeps the subtraction in the second from wrapping.
        if (start > riffEnd || size > riffEnd - start) return false;
        if (HasTag(chunk, 0, "data")) {
            dataStart_ = start;
            // An incomplete last frame is left out: 1003 bytes of 16-bit stereo make 501 samples
            // and 250 frames.
            frames_ = size / sampleBytes_ / channels_;
            return frames_ > 0;
        }
        if (!file_.Seek(start + size)) return false;
        if (size % 2 == 0) continue;
        // Most writers fill odd chunks up with a zero, some don't.
        std::byte pad;
        // A zero is taken as filling and stays skipped. Anything else is the first letter of the
        // next tag, so the position goes back to it.
        if (file_.Read({&pad, 1}) == 1 && pad != std::byte{0} && !file_.Seek(start + size))
            return false;
    }
    return false;
}

size_t tWaveFileReader::Read(std::span<std::byte> out) {
    std::array<int16_t, 512> samples;
    size_t done = 0;
    bool rewound = false;
    while (out.size() - done >= sizeof(int16_t)) {
        const size_t wanted = std::min(samples.size(), (out.size() - done) / sizeof(int16_t));
        const size_t got = ReadFrames(std::span(samples).first(wanted));
        std::memcpy(out.data() + done, samples.data(), got * sizeof(int16_t));
        done += got * sizeof(int16_t);
        if (got == wanted) {
            rewound = false;
            continue;
        }
        // Getting nothing right after a rewind means that the data can't be read at all, and
        // trying again would never end. A loop of 100 frames asked for 250 samples gives 100, 100
        // and 50.
        if (!loop_ || (rewound && got == 0) || !file_.Seek(dataStart_)) break;
        next_ = 0;
        rewound = true;
    }
    return done;
}

size_t tWaveFileReader::ReadFrames(std::span<int16_t> out) {
    const size_t frameBytes = channels_ * sampleBytes_;
    std::array<std::byte, 64 * kMaxChannels * kMaxSampleBytes> bytes;
    size_t done = 0;
    while (done < out.size() && next_ < frames_) {
        // The buffer has room for 64 frames of the largest kind, so this is never 0. The limit by
        // frames_ keeps chunks behind the data from being heard.
        const size_t wanted =
            std::min<uint64_t>({out.size() - done, frames_ - next_, bytes.size() / frameBytes});
        const size_t got = file_.Read(std::span(bytes).first(wanted * frameBytes)) / frameBytes;
        for (size_t i = 0; i < got; ++i) {
            int sum = 0;
            for (size_t c = 0; c < channels_; ++c)
                sum += ToSample(&bytes[i * frameBytes + c * sampleBytes_]);
            // Plain division would round towards zero. For a sum of -3 over 2 channels this gives
            // -4 / 2 = -2, while 3 gives 1.
            const int count = static_cast<int>(channels_);
            out[done + i] =
                static_cast<int16_t>((sum - (sum < 0 ? count - 1 : 0)) / count);  // downwards
        }
        done += got;
        next_ += got;
        // The file is shorter than its header says.
        if (got < wanted) break;
    }
    return done;
}

int16_t tWaveFileReader::ToSample(const std::byte* bytes) const {
    // Samples of 8 bits are unsigned with silence at 128: 0 becomes -32768 and 255 becomes 32512.
    if (sampleBytes_ == 1) return static_cast<int16_t>((std::to_integer<int>(*bytes) - 128) * 256);
    if (isFloat_) {
        float value;
        std::memcpy(&value, bytes, sizeof value);
        // NaN would pass through the clamp, and its conversion to an integer is undefined.
        return std::isnan(value) ? int16_t{0}
                                 : static_cast<int16_t>(std::clamp(value, -1.0f, 1.0f) * 32767);
    }
    int16_t highest;
    // The highest two bytes come last in the file, so the 24-bit sample 0x123456 gives 0x1234; the
    // lower bits are cut off, not rounded.
    std::memcpy(&highest, bytes + sampleBytes_ - sizeof highest, sizeof highest);
    return highest;
}
