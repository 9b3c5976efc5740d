/*
 * Builds the sink that a recorder's description asks for and passes samples on to it. Create
 * checks the description, makes a file, WAVE or callback sink, and puts a coded writer in front
 * where the kind is coded. Write then sends samples either through that writer or as plain bytes,
 * and both ways end in the virtual WriteBytes. The client's release callback is attached last and
 * called by the destructor.
 */
#include "audio/streams/audio_stream_sink.h"

#include <algorithm>

#include "audio/streams/sound_stream_format.h"
#include "audio/streams/wave_file_writer.h"
#include "base/owed_calls.h"
#include "base/rate_codes.h"
#include "base/text.h"
#include "platform/file.h"

namespace {

class tFileSink final : public tAudioStreamSink {
public:
    using tAudioStreamSink::tAudioStreamSink;

    bool Open(const char* name) { return file_.Open(name, tWin32File::Mode::Write); }

    size_t WriteBytes(std::span<const std::byte> bytes) override { return file_.Write(bytes); }

private:
    tWin32File file_;
};

class tCallbackStreamSink final : public tAudioStreamSink {
public:
    using tAudioStreamSink::tAudioStreamSink;

    size_t WriteBytes(std::span<const std::byte> bytes) override {
        // Tested for each piece, so a Detach in the middle of a coded Write also stops the pieces
        // that follow.
        if (IsDetached()) return 0;
        const tClientCallScope scope(ClientCall::Data);
        const uint32_t taken = write_(context_, bytes.data(), static_cast<uint32_t>(bytes.size()));
        // The client's count is not taken beyond what was offered: an answer of 500 for 320 bytes
        // counts as 320.
        return std::min<size_t>(taken, bytes.size());
    }
};

// Without the file flag the error stays as Create set it, ZEL_INVALID. An empty name or a failed
// opening gives ZEL_NO_FILE.
template <typename Sink>
std::unique_ptr<tAudioStreamSink> CreateFile(const tZelRecorder& description, uint32_t& error) {
    if (!(description.mask & ZEL_RECORDER_FILE)) return nullptr;
    auto sink = std::make_unique<Sink>(description);
    if (!IsStrEmpty(description.file_name) && sink->Open(description.file_name)) return sink;
    error = ZEL_NO_FILE;
    return nullptr;
}

}  // namespace

std::unique_ptr<tAudioStreamSink> tAudioStreamSink::Create(const tZelRecorder& description,
                                                           uint32_t& error) {
    // Set in advance, so the early returns below need no code of their own.
    error = ZEL_INVALID;
    if (!(description.mask & ZEL_RECORDER_SINK)) return nullptr;
    if ((description.mask & ZEL_RECORDER_RATE) && !GetSampleRateX10(description.rate))
        return nullptr;

    const bool hasCallbacks = description.mask & ZEL_RECORDER_CALLBACKS;
    std::unique_ptr<tAudioStreamSink> sink;
    switch (description.sink) {
        case ZEL_STREAM_FILE:
        case ZEL_STREAM_CODED_FILE:
            sink = CreateFile<tFileSink>(description, error);
            break;
        case ZEL_STREAM_WAVE_FILE:
            sink = CreateFile<tWaveFileWriter>(description, error);
            break;
        case ZEL_STREAM_CALLBACK:
        case ZEL_STREAM_CODED_CALLBACK:
            if (hasCallbacks && description.write)
                sink = std::make_unique<tCallbackStreamSink>(description);
            break;
        default:
            break;
    }
    if (!sink) return nullptr;
    if (IsCodedStream(description.sink)) {
        sink->writer_ =
            tSoundStreamWriter::Create([&sink = *sink](std::span<const std::byte> bytes) {
                return sink.WriteBytes(bytes) == bytes.size();
            });
        error = ZEL_FAILED;
        if (!sink->writer_) return nullptr;
    }
    // Attached only after the last check: a sink dropped on the way here has no release callback
    // and so leaves the client's context alone.
    if (hasCallbacks) sink->release_ = description.release;
    error = ZEL_OK;
    return sink;
}

// Fields count only when their mask bit is set. A kind whose low 16 bits are zero gets no write
// callback, even if the description has one.
tAudioStreamSink::tAudioStreamSink(const tZelRecorder& description)
    : context_(description.mask & ZEL_RECORDER_CALLBACKS ? description.context : nullptr),
      write_((description.mask & ZEL_RECORDER_CALLBACKS) && (description.sink & 0xFFFF)
                 ? description.write
                 : nullptr),
      rate_(description.mask & ZEL_RECORDER_RATE ? description.rate : uint32_t{ZEL_RATE_16000}),
      kind_(description.sink) {}

// The derived part is gone by now, so a file sink has given up its file before the client hears of
// the release.
tAudioStreamSink::~tAudioStreamSink() {
    if (!release_) return;
    const tClientCallScope scope(ClientCall::Data);
    release_(context_);
}

size_t tAudioStreamSink::Write(std::span<const int16_t> samples) {
    if (writer_) return writer_->Write(samples);
    // Bytes become whole samples, rounded down: 5 bytes written count as 2 samples.
    return WriteBytes(std::as_bytes(samples)) / sizeof(int16_t);
}

uint32_t tAudioStreamSink::GetParams(tZelRecorder& params) const {
    const uint32_t filled =
        params.mask & (ZEL_RECORDER_SINK | ZEL_RECORDER_RATE | ZEL_RECORDER_CALLBACKS);
    if (filled & ZEL_RECORDER_SINK) params.sink = kind_;
    if (filled & ZEL_RECORDER_RATE) params.rate = rate_;
    if (filled & ZEL_RECORDER_CALLBACKS) {
        params.context = context_;
        params.release = release_;
        params.write = write_;
    }
    return filled;
}
