#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "audio/streams/sound_stream_format.h"
#include "zelaudiolib.h"

// Where a player's sound comes from: a file of plain samples, a WAVE file, the client's own
// callback, or either of these holding the engine's coded form. One thread reads.
class tAudioStreamSource {
public:
    // Null, and a result code in `error`, when the description lacks something or the file can't be
    // read. The client's release callback is then not called.
    static std::unique_ptr<tAudioStreamSource> Create(const tZelPlayer& description,
                                                      uint32_t& error);

    explicit tAudioStreamSource(const tZelPlayer& description);
    // Tells the client, unless it was forgotten.
    virtual ~tAudioStreamSource();
    void ForgetClient() { release_ = nullptr; }
    // The client's read callback isn't called again, not even for the rest of one Read.
    void Detach() { detached_ = true; }

    // 16-bit mono samples, or bytes of the coded form; less than asked for is the end.
    virtual size_t Read(std::span<std::byte> out) = 0;

    bool IsPcm() const { return !IsCodedStream(kind_); }
    uint32_t GetRate() const { return rate_; }

    // The fields of a player that belong to its source, among those in the record's mask. They
    // return the mask of the fields that were filled or taken. Also while another thread reads.
    uint32_t GetParams(tZelPlayer& params) const;
    uint32_t SetParams(const tZelPlayer& params);

protected:
    bool IsDetached() const { return detached_; }

    std::atomic<uint32_t> rate_;
    std::atomic<bool> loop_;  // of files
    void* const context_;
    const tZelReadCallback read_;  // null for files

private:
    bool IsFile() const { return (kind_ & 0xFFFF) == 0; }

    const uint32_t kind_;
    std::atomic<bool> detached_{false};
    tZelStreamReleaseCallback release_ = nullptr;
};
