#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

// Finds key tones in sound, and takes them out of it when asked to. One for each source of sound;
// its owner's lock guards it.
class tInBandDtmfDetector {
public:
    // Called from Process, with duration 0 when a key begins, and with its length in 1/8000 s (at
    // least 1) when it ends. Events are numbered as in dtmf_events.h.
    using Listener = std::function<void(uint32_t event, uint32_t duration)>;

    explicit tInBandDtmfDetector(Listener listener, bool suppress = false);
    ~tInBandDtmfDetector();

    // On: sound is faded out while a key is heard.
    void SetSuppress(bool suppress);

    // Forgets everything heard, without telling.
    void Reset();

    // Samples in place, at any rate (base/rate_codes.h).
    void Process(uint32_t rateCode, std::span<int16_t> samples);

private:
    struct State;
    std::unique_ptr<State> state_;
};
