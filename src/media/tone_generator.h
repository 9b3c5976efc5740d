#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Writes one key's tones over speech: speech fades out, a gap, the tones, a gap. Durations in
// 1/8000 s. Its owner's lock guards it.
class tToneGenerator {
public:
    static constexpr uint32_t kMinimumDuration = 320;

    // Duration 0: until Stop. False for a key without tones; the generator is idle then.
    bool Start(uint32_t event, uint32_t duration, int16_t amplitude, bool fadeFirst);

    // Overwrites samples at the given rate and returns how many; fewer than asked for when the key
    // is done. Also 0 for an unknown rate.
    size_t Process(uint32_t rateCode, std::span<int16_t> samples);

    // Lets a tone last its minimum and fade out, or ends it at once.
    void Stop(bool immediate);

    bool IsEndless() const { return duration_ == 0; }
    uint32_t RateX10() const { return rateX10_; }

private:
    enum class State { Idle, FadeSpeech, GapBefore, RampUp, Steady, RampDown, GapAfter };

    // A unit vector that turns by the same angle with each sample.
    struct tOscillator {
        float x = 0, y = 1;
        float cosine = 0, sine = 0;
        float envelope = 0, step = 0;

        void SetFrequency(uint32_t hz, uint32_t rateX10);
        float Next();
        float NextRamped(float direction);
        void Scale(float gain);
    };

    bool SetRate(uint32_t rateCode);
    void Enter(State state, uint32_t length);
    void Leave();
    void Write(std::span<int16_t> samples);
    uint32_t ToSamples(uint32_t ticks) const;

    uint32_t duration_ = 0;
    uint32_t event_ = 0;
    uint32_t rateCode_ = 0;
    uint32_t rateX10_ = 80000;
    State state_ = State::Idle;
    uint32_t position_ = 0;
    uint32_t length_ = 0;
    tOscillator high_, low_;
};
