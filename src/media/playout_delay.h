#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "rtp/rx_stat.h"

// How long one source's packets wait before they are played: as unevenly as they arrive, but never
// less than their codec and the client ask for. In ticks of 1/8000 s, which wrap.
// The participant's lock guards it.
class tPlayoutDelay {
public:
    // `arrivals` may be null.
    explicit tPlayoutDelay(std::shared_ptr<const tRxStat> arrivals)
        : arrivals_(std::move(arrivals)) {}

    void SetMinimum(uint32_t ticks) { minimum_ = ticks; }
    // Before each block. `copies`: how much later the copies of lost packets come, as far as that
    // counts at present.
    void Update(uint32_t copies, uint32_t frameTicks);

    uint32_t Target() const { return target_; }
    uint32_t Maximum() const { return maximum_; }

    // Playing stops. When it soon begins again, it begins with the delay that it had.
    void Keep(uint32_t now);
    uint32_t AtStart(uint32_t now) const;

private:
    static constexpr uint32_t kLeast = 160;

    const std::shared_ptr<const tRxStat> arrivals_;
    uint32_t minimum_ = 0;
    uint32_t target_ = kLeast;
    uint32_t maximum_ = kLeast;
    uint32_t kept_ = 0;
    uint32_t keptAt_ = 0;
};
