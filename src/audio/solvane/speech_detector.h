#pragma once

#include <array>
#include <cstdint>
#include <span>

// Tells speech from hum and rumble by how little of the energy lies below 200 Hz.
class tSpeechDetector {
public:
    // `ratio`: the highest share of low frequencies; `level`: the least root mean square.
    void Init(uint32_t rate, float ratio, float level);
    bool Process(std::span<const int16_t> samples);
    bool IsSpeech() const { return speech_; }

private:
    float Filter(float x);

    struct tFilter {
        std::array<float, 5> b;
        std::array<float, 4> a;  // after the leading 1
    };
    static const tFilter kFilter16k;
    static const tFilter kFilter8k;

    const tFilter* filter_ = nullptr;
    std::array<float, 4> state_{};
    float alpha_ = 0;
    float ratio_ = 0;
    float minEnergy_ = 0;
    float allEnergy_ = 0;
    float lowEnergy_ = 0;
    int holdSamples_ = 0;
    int hold_ = 0;
    bool speech_ = false;
};
