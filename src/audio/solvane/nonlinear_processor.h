#pragma once

#include <cstdint>

#include "audio/solvane/echo_levels.h"

// The last stage against the echo, in the time domain: turns the output down while only echo is
// left in it, and fills up with comfort noise.
class tNonlinearProcessor {
public:
    enum class Kind {
        Pass,
        Release,    // both ends talk: back to full gain
        Attenuate,  // a trusted filter: the rest of its echo
        Switch,     // no trusted filter yet, or half duplex: one direction at a time
    };
    struct tState {
        Kind kind = Kind::Pass;
        bool converged = false;
        bool doubleTalk = false;
        bool farLoud = false;
        bool comfortNoise = false;
        int16_t floor = 3276;  // the lowest gain, Q15
    };

    void Init(bool muted) { *this = {}, gain_ = muted ? kSwitchFloor : kFull; }

    // `noise`: the comfort noise at full level.
    int16_t Process(int16_t sample, int16_t noise, const tState& state, const tEchoLevels& levels);

private:
    static constexpr int32_t kFull = 0x7FFF0000;
    static constexpr int32_t kSwitchFloor = 0x670000;

    void Raise(int shift);
    void Lower(int shift, int32_t floor);
    bool MustSwitchOff(const tState& state, const tEchoLevels& levels) const;
    int16_t Apply(int16_t sample, int fill) const;

    int32_t gain_ = kFull;  // Q31
    int residualPeak_ = 0;
};
