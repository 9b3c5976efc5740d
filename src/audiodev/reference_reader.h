#pragma once

#include <cmath>
#include <cstdint>
#include <span>
#include <vector>

#include "audiodev/wave_buffer.h"

// Reads again what the render buffers carried, at the pace of the microphone's clock: each moment
// of it comes a constant while before the microphone can have heard it. The devices' clocks may run
// apart.
class tReferenceReader {
public:
    // `size`: samples of one buffer, `ms` its duration.
    void Open(uint32_t size, double ms);
    void Restart() { isPlaced_ = false; }  // with a new microphone

    void OnWritten() { behindMs_ += bufferMs_; }  // one more buffer

    // Beside a recorded buffer, after whose end `delayMs` of what is written are still to be heard.
    // `isHeard`: the speaker has begun; until then its position tells nothing.
    enum class Place { Kept, Doubtful, FoundAnew };
    Place Follow(double delayMs, bool isHeard);
    uint32_t GetOffMs() const { return uint32_t(std::abs(offMs_)); }  // at the last Follow

    // The next piece. `next`: the buffer that is written next.
    std::span<const int16_t> Read(tWaveBuffers& buffers, uint32_t next);

private:
    void FollowDrift(double leadMs);

    double bufferMs_ = 0;
    double behindMs_ = 0;  // from the place to the end of what is written
    double leadMs_ = 0;    // of the place over what the microphone hears, smoothed
    double offMs_ = 0;
    double wantedMs_ = 0;   // that lead, as it was at first
    uint32_t settled_ = 0;  // buffers since then
    double drift_ = 0;      // what the devices' clocks differ by, as a share
    double pace_ = 1;
    bool isPlaced_ = false;
    uint32_t lost_ = 0;  // buffers in a row
    std::vector<int16_t> near_;
    std::vector<int16_t> sound_;
};
