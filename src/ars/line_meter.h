#pragma once

#include <cstdint>
#include <optional>

#include "ars/packet_history.h"

// Tells from a receiver's reports when packets queue up on the way to it, and what the way takes.
// The queue shows long before packets are lost; losses alone say nothing here.
class tLineMeter {
public:
    // About the newest packet that a report names.
    struct Sample {
        uint32_t arrival;    // ms, by the sender's clock and late by the report's own way
        uint32_t roundTrip;  // ms
        uint32_t sentBytes;  // all that was sent up to it; wraps
        uint16_t sequence;
        uint16_t lost;  // as the receiver counts
    };

    void Push(const Sample& sample);
    // Bit/s that keep the queue from growing and let it drain; nothing while there is none.
    std::optional<uint32_t> GetFittingRate() const;

private:
    tPacketHistory<Sample, 32> samples_;
    float usualTrip_ = 0;  // without a queue; 0: not yet known
};
