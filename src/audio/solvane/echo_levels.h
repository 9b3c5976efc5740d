#pragma once

#include <cstddef>
#include <cstdint>

// Levels of the far end, the microphone and what is left of the echo, all at the time of the output
// sample. Energies and floors are in 16.16.
class tEchoLevels {
public:
    // Magnitudes. `residual`: what is sent; `second`: what the double-talk detector's floor
    // follows.
    struct tSample {
        int farEnd;
        int nearEnd;
        int residual;
        int second;
    };
    struct tBlockState {
        bool settled;  // converged, and nobody talks over the far end
        bool farLoud;
        bool farActive;
        bool farSpeech;
    };

    void OnSample(const tSample& sample, bool doubleTalk);
    void EndBlock(const tBlockState& state);

    void RestartEnergies();  // after a soft reset
    void Clear();            // after a divergence

    int GetFar() const { return far_; }
    int GetFarPeak() const { return farPeak_; }  // decays slowly
    int GetNear() const { return near_; }
    int GetResidual() const;

    int32_t GetFarEnergy() const { return farEnergy_; }
    int32_t GetNearEnergy() const { return nearEnergy_; }
    int32_t GetResidualEnergy() const { return residualEnergy_; }
    int GetRoundedResidualEnergy() const;

    int GetNearFloor() const;
    int GetDoubleTalkFloor() const;
    int GetFarFloor() const { return farFloor_ >> 16; }
    int GetFarSpeechFloor() const { return farSpeechFloor_ >> 16; }

private:
    static constexpr int32_t kStartFloor = 250 << 16;
    static constexpr int32_t kHighest = 32767 << 16;

    void FollowFloors(const tBlockState& state);

    int far_ = 0;
    int farPeak_ = 0;
    int near_ = 0;
    int32_t farEnvelope_ = 0;
    int32_t residualEnvelope_ = 0;
    int32_t secondEnvelope_ = 0;
    int32_t farEnergy_ = 0;
    int32_t nearEnergy_ = 0;
    int32_t residualEnergy_ = 0;

    int32_t farMinimum_ = kHighest;
    int32_t residualMinimum_ = kHighest;
    int32_t secondMinimum_ = kHighest;
    int blocks_ = 0;

    int32_t nearFloor_ = kStartFloor;
    int32_t doubleTalkFloor_ = kStartFloor;
    int32_t farFloor_ = kStartFloor;
    int32_t farSpeechFloor_ = kStartFloor;
};
