#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "base/cached_file.h"
#include "base/log.h"

// The processor's signals as raw 16-bit files in the log folder.
class tSampleTraces {
public:
    enum File { AecRes, Echo, AecRef, AecEcho, Result, Sync, kCount };

    // Anew; what can't be opened is logged and left out.
    static std::unique_ptr<tSampleTraces> Open(tLog& log);

    void Write(File file, std::span<const int16_t> samples);
    // Each file whose trace point (see slv_processor.h) is among `points`.
    void WritePoints(std::span<const int16_t> samples, uint8_t points);

private:
    std::array<tCachedFile, kCount> files_;
};
