#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>

// Looks for the sixteen key tones in 8 kHz sound, in blocks of 12.5 ms: the level at 20 frequencies
// must fit a key's mask, and the two tones must hold most of the sound. Its owner's lock guards it.
class tToneDetectorCore {
public:
    enum class Report {
        Began,
        Broken,  // the tone stopped, or something else covers it
        Ended,   // silence followed it
    };
    using Listener = std::function<void(uint32_t event, Report report)>;

    explicit tToneDetectorCore(Listener listener) : listener_(std::move(listener)) {}

    void Process(std::span<const int16_t> samples);
    void Reset();

private:
    static constexpr size_t kBlock = 100;
    static constexpr size_t kFilters = 20;
    static constexpr size_t kKeys = 16;
    using tLevels = std::array<float, kFilters>;

    enum class Phase { Waiting, Tone, GapExpected, Gap, Done };

    struct tKeyState {
        Phase phase = Phase::Waiting;
        uint32_t lengthMs = 0;
        bool missed = false;  // one block between tone and gap may be neither
        float noiseFloor = 127;
    };

    void UpdateSoundLevel(std::span<const int16_t> samples);
    tLevels MeasureBlock() const;
    void EvaluateBlock();
    void Evaluate(size_t key, size_t pattern, const tLevels& levels);
    bool IsTone(size_t key, const tLevels& levels);
    bool IsGap(const tKeyState& state, const tLevels& levels) const;
    void Tell(size_t key, Report report) const;

    const Listener listener_;
    std::array<int16_t, kBlock> block_{};
    size_t filled_ = 0;
    float soundLevel_ = 0;
    std::array<tKeyState, kKeys> keys_{};
};
