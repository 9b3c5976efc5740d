#pragma once

#include <cstdint>

// Decides by the pictures' own times which of them are taken, so that no more than the target rate
// passes. A slower source loses none. Not locked.
class tFrameRateControl {
public:
    void SetFrameRate(float framesPerSecond);  // above 0

    bool Accept(uint32_t timeMs);

private:
    uint32_t offered_ = 0;
    uint32_t lastTime_ = 0;
    float rate_ = 30.0f;
    float interval_ = 1000 / 30.0f;  // ms
    // Since counting began: pictures taken, and target intervals that ended up to `base_`.
    uint32_t taken_ = 0;
    uint32_t elapsed_ = 0;
    uint32_t base_ = 0;
};
