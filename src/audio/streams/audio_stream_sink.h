#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "audio/streams/sound_stream_writer.h"
#include "zelaudiolib.h"

// Where a recorder's sound goes: a file of plain samples, a WAVE file, the client's own callback,
// or either of the first and the last in the engine's coded form. One thread at a time.
class tAudioStreamSink {
public:
    // Null, and a result code in `error`, when the description lacks something or the file can't be
    // written. The client's release callback is then not called.
    static std::unique_ptr<tAudioStreamSink> Create(const tZelRecorder& description,
                                                    uint32_t& error);

    explicit tAudioStreamSink(const tZelRecorder& description);
    // Tells the client, unless it was forgotten.
    virtual ~tAudioStreamSink();
    void ForgetClient() { release_ = nullptr; }
    // The client's write callback isn't called again, not even for the rest of one Write.
    void Detach() { detached_ = true; }

    // The samples written: fewer than given when the disk is full or the client takes no more.
    size_t Write(std::span<const int16_t> samples);

    uint32_t GetRate() const { return rate_; }

    // Fills the fields of a recorder that belong to its sink, among those in the record's mask, and
    // returns the mask of these. They can't be changed.
    uint32_t GetParams(tZelRecorder& params) const;

protected:
    bool IsDetached() const { return detached_; }

    // How many of the bytes were written.
    virtual size_t WriteBytes(std::span<const std::byte> bytes) = 0;

    void* const context_;
    const tZelWriteCallback write_;  // null for files

private:
    const uint32_t rate_;
    const uint32_t kind_;
    bool detached_ = false;
    std::unique_ptr<tSoundStreamWriter> writer_;  // for the coded form
    tZelStreamReleaseCallback release_ = nullptr;
};
