#pragma once

#include <array>
#include <cstddef>

// Follows the lowest and the highest of a feature's values, so that it can be judged on a scale of
// its own.
class tMinMaxTracker {
public:
    constexpr tMinMaxTracker(float fastRate, float slowRate) : fast_(fastRate), slow_(slowRate) {}

    void Update(float x);
    void UpdateFlagged(float x, bool isHigh);  // the caller knows to which end a value belongs
    void UpdateSplit(float x);                 // it belongs to the nearer end

    float Normalize(float x) const;  // 0 to 1
    float High() const { return high_; }

private:
    void Approach(float& bound, float x, float rate) { bound += rate * (x - bound); }

    float fast_;
    float slow_;
    float low_ = 0;
    float high_ = 0;
    bool first_ = true;
};

// The newest value first. Positions past its end read as the oldest.
template <typename T>
class tHistory100 {
public:
    static constexpr size_t kSize = 100;

    void Push(T value) {
        start_ = (start_ == 0 ? kSize : start_) - 1;
        values_[start_] = value;
    }
    T operator[](size_t age) const {
        return values_[(start_ + (age < kSize ? age : kSize - 1)) % kSize];
    }

private:
    std::array<T, kSize> values_{};
    size_t start_ = 0;
};

// How loud the speaker usually is, in dB. Levels are per frame.
class tLevelTracker {
public:
    static constexpr float kNoLevel = 1e-12f;

    void PushWarmup(float level, bool speech);
    void Push(float level, bool speech);
    void EndOfTalkspurt(size_t frames);
    void UpdateRatio(bool speech);
    float SpeechLevel() const;

private:
    struct tFrame {
        float level = 0;
        bool speech = false;
    };

    tHistory100<tFrame> frames_;
    tMinMaxTracker perFrame_{0.1f, 0.01f};
    tMinMaxTracker perTalkspurt_{0.5f, 0.3f};
    float speechRatio_ = 0;
};

// Whether there was a voice with a pitch lately.
class tPeriodicityTracker {
public:
    void PushWarmup(float pitchGain);
    void Push(float pitchGain);
    bool IsPeriodic(size_t frames) const;

private:
    tHistory100<float> gains_;
    tMinMaxTracker range_{0.1f, 0.01f};
};
