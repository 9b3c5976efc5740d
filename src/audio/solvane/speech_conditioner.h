#pragma once

#include <array>
#include <cstdint>
#include <span>

// Brings a signal to an even level for the detectors behind it; nobody hears its output.
class tSpeechConditioner {
public:
    void Init(uint32_t rate);
    void Process(std::span<const int16_t> in, std::span<int16_t> out);

private:
    static constexpr size_t kTaps = 15;

    float HighPass(float x);
    void FollowLevels(float input, float output);
    void MoveGain();

    float rate_ = 16000;
    float fastDecay_ = 0;
    float slowDecay_ = 0;
    int holdSamples_ = 0;

    std::array<float, kTaps> history_{};  // a ring
    size_t next_ = 0;
    float gain_ = 1;
    float cap_ = 1;
    float filteredPeak_ = 0;
    float inputPeak_ = 0;
    float slowPeak_ = 0;
    float floor_ = 0.3f;
    float background_ = 0;
    bool active_ = false;
    int hold_ = 0;
    int countdown_ = 0;
};
