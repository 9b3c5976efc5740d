#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "base/ring_buffer.h"
#include "platform/file.h"

// A file that never makes its writer wait: Write copies into a ring of 1 MB that one process-wide
// thread carries to the disk. What doesn't fit is dropped. One writer at a time.
class tCachedFile {
public:
    tCachedFile() = default;
    ~tCachedFile() { Close(); }

    // The name is joined with the log folder.
    bool Open(const std::string& name, bool text = false);
    void Close();  // writes all that is still held
    bool IsOpen() const { return open_; }
    uint32_t Write(const void* data, uint32_t length);

    // The most that any ring has held when it was carried off.
    static uint32_t LargestFill();

private:
    friend class tCachedFileFlusher;
    uint32_t FlushStep(bool force);

    tWin32File file_;
    tRingBuffer ring_;
    std::atomic<uint32_t> lastFlush_{0};
    bool open_ = false;
};
