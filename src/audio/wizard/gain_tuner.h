#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "audio/wizard/thd_meter.h"

// Plays two tones at each pair of gains in turn and finds the pair that distorts them least, where
// loud is better than quiet. Works at 16 kHz: 2.4 s for each gain of the microphone.
class tGainTuner {
public:
    tGainTuner();

    // The audio thread's: what the speaker plays.
    void Generate(std::span<int16_t> out);

    // All else belongs to the thread that listens. Both spans have the same length.
    void Listen(std::span<const int16_t> reference, std::span<const int16_t> microphone);
    bool IsDone() const { return done_; }
    uint16_t GetMicGain() const { return micGain_; }  // to be applied now
    uint16_t GetSpeakerGain() const { return speakerGain_; }
    uint32_t GetProgress() const;  // percent
    double GetBestFigure() const { return bestFigure_; }

private:
    bool IsHeard(int16_t reference);
    void Collect(int16_t sample);
    void JudgeSpeakerGain();
    void BeginRound();

    // Counts the rounds. The audio thread begins anew when it sees another one.
    std::atomic<uint32_t> round_{0};
    std::atomic<bool> done_{false};
    uint32_t playedRound_ = 0;  // the audio thread's, with its counter
    int32_t played_;

    int32_t counter_;
    int32_t waited_ = 0;
    size_t micStep_ = 0;
    size_t speakerStep_ = 0;
    uint16_t micGain_;
    uint16_t speakerGain_;
    tThdMeter meter_;
    std::vector<int16_t> block_;

    double bestFigure_ = 0;
    uint16_t bestMicGain_;
    uint16_t bestSpeakerGain_;
};
