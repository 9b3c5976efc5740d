#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base/rate_codes.h"
#include "media/extended_io.h"
#include "media/quelta_encoder.h"

class tMediaChannel;

// Brings a channel's sound from the mixer into its encoder, and silence while the channel is muted
// or held. The microphone's samples count the time. Where there are none for long, because it is
// closed or this process stood still, the clock does, until there are some again.
// Of the encode thread; the others may call SetRate, and Start and Reset while that one rests.
class tEncoderFeed {
public:
    // Whoever only stumbled makes up for what he missed. Older speech is neither sent nor played.
    static constexpr uint32_t kLongestPauseMs = 300;

    tEncoderFeed(const tMediaChannel& channel, tExtendedInput& input, tQueltaEncoder& encoder)
        : channel_(channel), input_(input), encoder_(encoder) {}

    void SetRate(uint32_t rateCode) { rate_ = rateCode; }  // of the input
    void Start();
    void Reset() { hasInput_ = true; }
    void Push(bool signalled);  // signalled: the input has samples

private:
    void Encode(std::span<const int16_t> samples, bool mute);
    void EncodeSilence(size_t count);
    size_t CountSamples(uint32_t ms);  // what is left of one counts the next time

    const tMediaChannel& channel_;
    tExtendedInput& input_;
    tQueltaEncoder& encoder_;
    std::atomic<uint32_t> rate_{kRateNone};
    uint32_t lastInputMs_ = 0;
    bool hasInput_ = true;  // else the clock stands in for the microphone
    bool muted_ = false;
    uint64_t restOfSample_ = 0;  // in 1/10000
};
