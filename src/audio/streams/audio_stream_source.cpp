/*
 * Supplies a player with bytes from a file, a WAVE file or the client's callback. Create checks
 * the description, opens or makes the matching source, and attaches the release callback last, for
 * the destructor to call. Read returns fewer bytes than asked when the source runs out, unless a
 * file loops. Rate and, for files, looping can be changed later through SetParams; kind and
 * callbacks stay fixed.
 */
#include "audio/streams/audio_stream_source.h"

#include <algorithm>

#include "audio/streams/wave_file_reader.h"
#include "base/owed_calls.h"
#include "base/rate_codes.h"
#include "base/text.h"
#include "platform/file.h"

namespace {

class tFileSource final : public tAudioStreamSource {
public:
    using tAudioStreamSource::tAudioStreamSource;

    bool Open(const char* name) { return file_.Open(name, tWin32File::Mode::Read); }

    size_t Read(std::span<std::byte> out) override {
        size_t done = ReadUnits(out);
        // A chunk of the coded form that the end cuts short isn't completed from the beginning.
        const size_t enough = IsPcm() ? out.size() : 1;
        while (loop_ && done < enough && file_.Seek(0)) {
            const size_t more = ReadUnits(out.subspan(done));
            // A file without a single whole unit would otherwise be rewound for ever.
            if (more == 0) break;
            done += more;
        }
        return done;
    }

private:
    // Half a sample at the end of the file is none.
    size_t ReadUnits(std::span<std::byte> out) {
        const size_t unit = IsPcm() ? sizeof(int16_t) : 1;
        // Rounds down twice: room for 7 bytes asks for 6, and if the file has only 5 left, 4 are
        // reported.
        return file_.Read(out.first(out.size() / unit * unit)) / unit * unit;
    }

    tWin32File file_;
};

class tCallbackStreamSource final : public tAudioStreamSource {
public:
    using tAudioStreamSource::tAudioStreamSource;

    size_t Read(std::span<std::byte> out) override {
        // Once detached, the source reads as ended and the client isn't called.
        if (IsDetached()) return 0;
        const tClientCallScope scope(ClientCall::Data);
        const uint32_t got = read_(context_, out.data(), static_cast<uint32_t>(out.size()));
        // The reported count is cut to the buffer's size, so callers never take bytes beyond it as
        // filled.
        return std::min<size_t>(got, out.size());
    }
};

template <typename Source>
std::unique_ptr<tAudioStreamSource> OpenFile(const tZelPlayer& description, uint32_t& error) {
    if (!(description.mask & ZEL_PLAYER_FILE) || IsStrEmpty(description.file_name)) {
        error = ZEL_INVALID;
        return nullptr;
    }
    // Made before the file is opened, but still without a release callback, so a failed opening
    // drops it without a call to the client.
    auto source = std::make_unique<Source>(description);
    if (source->Open(description.file_name)) return source;
    error = ZEL_NO_FILE;
    return nullptr;
}

}  // namespace

std::unique_ptr<tAudioStreamSource> tAudioStreamSource::Create(const tZelPlayer& description,
                                                               uint32_t& error) {
    error = ZEL_INVALID;
    if (!(description.mask & ZEL_PLAYER_SOURCE)) return nullptr;
    // A rate is optional, but one that is given must be a known code; the constructor stores it
    // without a further test.
    if ((description.mask & ZEL_PLAYER_RATE) && !GetSampleRateX10(description.rate)) return nullptr;

    const bool hasCallbacks = description.mask & ZEL_PLAYER_CALLBACKS;
    std::unique_ptr<tAudioStreamSource> source;
    switch (description.source) {
        case ZEL_STREAM_FILE:
        case ZEL_STREAM_CODED_FILE:
            source = OpenFile<tFileSource>(description, error);
            break;
        case ZEL_STREAM_WAVE_FILE:
            source = OpenFile<tWaveFileReader>(description, error);
            break;
        case ZEL_STREAM_CALLBACK:
        case ZEL_STREAM_CODED_CALLBACK:
            if (hasCallbacks && description.read)
                source = std::make_unique<tCallbackStreamSource>(description);
            break;
        default:
            break;
    }
    if (!source) return nullptr;
    if (hasCallbacks) source->release_ = description.release;
    error = ZEL_OK;
    return source;
}

// Looping needs both the mask bit and a non-zero field. Without a rate the source counts as 16000
// Hz, and without the callbacks bit context_ and read_ are null.
tAudioStreamSource::tAudioStreamSource(const tZelPlayer& description)
    : rate_(description.mask & ZEL_PLAYER_RATE ? description.rate : uint32_t{ZEL_RATE_16000}),
      loop_((description.mask & ZEL_PLAYER_LOOP) && description.loop),
      context_(description.mask & ZEL_PLAYER_CALLBACKS ? description.context : nullptr),
      read_((description.mask & ZEL_PLAYER_CALLBACKS) && (description.source & 0xFFFF)
                ? description.read
                : nullptr),
      kind_(description.source) {}

// A null release_ means that the client gave none or that Create failed before attaching it.
tAudioStreamSource::~tAudioStreamSource() {
    if (!release_) return;
    const tClientCallScope scope(ClientCall::Data);
    release_(context_);
}

uint32_t tAudioStreamSource::GetParams(tZelPlayer& params) const {
    // Looping is reported for files only. Fields outside the returned mask keep what the caller
    // had in them.
    const uint32_t known = ZEL_PLAYER_SOURCE | ZEL_PLAYER_RATE | ZEL_PLAYER_CALLBACKS |
                           (IsFile() ? ZEL_PLAYER_LOOP : 0);
    const uint32_t filled = params.mask & known;
    if (filled & ZEL_PLAYER_SOURCE) params.source = kind_;
    if (filled & ZEL_PLAYER_RATE) params.rate = rate_;
    if (filled & ZEL_PLAYER_LOOP) params.loop = loop_;
    if (filled & ZEL_PLAYER_CALLBACKS) {
        params.context = context_;
        params.release = release_;
        params.read = read_;
    }
    return filled;
}

// Takes what it can and returns the mask of it. An unknown rate code leaves the old rate in place
// and its bit out of the result, without stopping a loop change in the same call; callers compare
// the masks to see what was refused.
uint32_t tAudioStreamSource::SetParams(const tZelPlayer& params) {
    uint32_t taken = 0;
    if ((params.mask & ZEL_PLAYER_RATE) && GetSampleRateX10(params.rate)) {
        rate_ = params.rate;
        taken |= ZEL_PLAYER_RATE;
    }
    if (IsFile() && (params.mask & ZEL_PLAYER_LOOP)) {
        loop_ = params.loop;
        taken |= ZEL_PLAYER_LOOP;
    }
    return taken;
}
