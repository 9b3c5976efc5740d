#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "zelaudiolib.h"

// Where a recorder's sound goes: a file of plain samples, a WAVE file or the client's own callback.
// One thread at a time.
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

    // The samples written: fewer than given when the disk is full or the client takes no more.
    virtual size_t Write(std::span<const int16_t> samples) = 0;

    uint32_t GetRate() const { return rate_; }

    // Fills the fields of a recorder that belong to its sink, among those in the record's mask, and
    // returns the mask of these. They can't be changed.
    uint32_t GetParams(tZelRecorder& params) const;

protected:
    void* const context_;
    const tZelWriteCallback write_;  // null for files

private:
    const uint32_t rate_;
    const uint32_t kind_;
    tZelStreamReleaseCallback release_ = nullptr;
};
