#pragma once

#include <cstdint>
#include <span>

// Follows level and noise of the untouched microphone, for the choice of the duplex mode.
class tNearEndTracker {
public:
    void Init(uint32_t rate);
    void Process(std::span<const int16_t> samples);

    bool IsSpeech() const { return speech_; }
    int GetNoise() const { return noise_ >> 16; }  // measured in pauses only

private:
    void FollowNoise();

    int fast_ = 0;
    int slow_ = 0;
    int minimum_ = 32767;
    int window_ = 0;
    int32_t speechFloor_ = 250 << 16;  // 16.16
    int32_t noise_ = 0;                // 16.16
    int hangoverSamples_ = 0;
    int hangover_ = 0;
    bool speech_ = false;
};
