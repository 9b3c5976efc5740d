#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/listener_list.h"
#include "dsp/rate_converter.h"
#include "zelaudiolib.h"

class tFrameClassifier;

// A place where clients watch the sound go by, and may have it classified. Any thread may call.
class tAudioDataHook {
public:
    explicit tAudioDataHook(uint32_t id);
    ~tAudioDataHook();
    tAudioDataHook(const tAudioDataHook&) = delete;
    tAudioDataHook& operator=(const tAudioDataHook&) = delete;

    // As for tListenerList.
    bool AddSink(tZelAudioHookCallback function, void* context, uint32_t flags) {
        return sinks_.Add(function, context, flags);
    }
    bool RemoveSink(tZelAudioHookCallback function, void* context);

    bool HasSinks() const { return sinks_.HasAny(); }

    // Fill rate, format, count and samples, `source` where there is one, and class with its flag
    // where it is known; the hook sets the rest.
    void Dispatch(tAudioHookBlock& block);
    void Dispatch(std::span<const int16_t> samples, uint32_t rateCode, uint32_t source = 0);

    uint32_t GetId() const { return sinks_.GetHook(); }

private:
    void Classify(tAudioHookBlock& block);
    std::span<const int16_t> AsInt16(const tAudioHookBlock& block);

    tListenerList<tAudioHookBlock> sinks_;

    // Under the sinks' lock, for those that want the class. The buffers only grow.
    std::unique_ptr<tFrameClassifier> classifier_;
    tRateConverter to8k_;
    std::vector<int16_t> converted_;
    std::vector<int16_t> narrow_;
};
