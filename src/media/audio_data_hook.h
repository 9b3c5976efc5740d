#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "dsp/rate_converter.h"
#include "platform/lock.h"
#include "zelaudiolib.h"

class tFrameClassifier;

// A place where clients watch the sound go by. Any thread may call. Sinks are called as data
// callbacks, under the hook's lock, and can't add or remove sinks.
class tAudioDataHook {
public:
    explicit tAudioDataHook(uint32_t id);
    ~tAudioDataHook();
    tAudioDataHook(const tAudioDataHook&) = delete;
    tAudioDataHook& operator=(const tAudioDataHook&) = delete;

    // False for a null function.
    bool AddSink(tZelAudioHookCallback function, void* context, uint32_t flags);
    // False for a pair that isn't there. When it returns, the sink is no longer called.
    bool RemoveSink(tZelAudioHookCallback function, void* context);

    // Costs one load: ask before you build a block.
    bool HasSinks() const { return hasSinks_.load(std::memory_order_relaxed); }

    // Fill rate, format, count and samples, `source` where there is one, and class with its flag
    // where it is known; the hook sets the rest.
    void Dispatch(tAudioHookBlock& block);
    void Dispatch(std::span<const int16_t> samples, uint32_t rateCode, uint32_t source = 0);

    uint32_t GetId() const { return id_; }

private:
    struct tSink {
        tZelAudioHookCallback function;
        void* context;
        uint32_t flags;
    };
    void Classify(tAudioHookBlock& block);
    std::span<const int16_t> AsInt16(const tAudioHookBlock& block);

    const uint32_t id_;
    tLock lock_{LockRank::HookList, "audio data hook"};
    std::vector<tSink> sinks_;
    uint32_t wanted_ = 0;  // the flags of all sinks
    std::atomic<bool> hasSinks_{false};

    // For sinks that want the class. The buffers only grow.
    std::unique_ptr<tFrameClassifier> classifier_;
    tRateConverter to8k_;
    std::vector<int16_t> converted_;
    std::vector<int16_t> narrow_;
};
