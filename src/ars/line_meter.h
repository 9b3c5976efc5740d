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

    void Push(Sample sample);
    // A packet of the receiver's own stream has come. It travelled the way of the reports: what
    // queues up there is no fault of ours.
    void OnPacketReceived(uint32_t arrival, uint32_t timestamp);
    // Bit/s that keep the queue from growing and let it drain; nothing while there is none.
    std::optional<uint32_t> GetFittingRate() const;

private:
    tPacketHistory<Sample, 32> samples_;
    double usualTrip_ = 0;  // without a queue; 0: not yet known

    // The way back, against its beginning.
    bool received_ = false;
    uint32_t lastArrival_ = 0;
    uint32_t lastTimestamp_ = 0;
    double return_ = 0;
    double usualReturn_ = 0;
};
