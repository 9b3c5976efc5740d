/*
 * Writes the processor's signals to one raw file each. Open makes the set, WritePoints spreads a
 * block over the files its bits select, and Write skips files that aren't open, so a failed one
 * doesn't disturb the others.
 */
#include "audio/sample_traces.h"

#include "audio/solvane/slv_processor.h"

namespace {

// In the order of the File enum, which indexes it: AecRef is 2, "slv_aecref.pcm". The assertion
// below checks only the number.
constexpr const char* kNames[] = {"slv_aecres.pcm",  "slv_echo.pcm", "slv_aecref.pcm",
                                  "slv_aececho.pcm", "slv_res.pcm",  "slv_sync.pcm"};
static_assert(std::size(kNames) == tSampleTraces::kCount);

}  // namespace

std::unique_ptr<tSampleTraces> tSampleTraces::Open(tLog& log) {
    auto traces = std::make_unique<tSampleTraces>();
    for (size_t i = 0; i < kCount; ++i) {
        if (!traces->files_[i].Open(kNames[i]))
            log.Print(kLogErrors, "Can't open file '%s'", kNames[i]);
    }
    return traces;
}

void tSampleTraces::Write(File file, std::span<const int16_t> samples) {
    if (files_[file].IsOpen()) {
        files_[file].Write(samples.data(), static_cast<uint32_t>(samples.size_bytes()));
    }
}

void tSampleTraces::WritePoints(std::span<const int16_t> samples, uint8_t points) {
    if (points & kSlvTraceAecRes) Write(AecRes, samples);
    if (points & kSlvTraceEcho) Write(Echo, samples);
    if (points & kSlvTraceAecEcho) Write(AecEcho, samples);
    if (points & kSlvTraceAecRef) Write(AecRef, samples);
    if (points & kSlvTraceResult) Write(Result, samples);
}
