#pragma once

#include <cstdint>
#include <optional>

#include "ars/packet_history.h"

// Tells from a receiver's reports when packets queue up on the way to it, and what the way takes.
// The queue shows long before packets are lost.
class tLineMeter {
public:
    // About the newest packet that a report names.
    struct Sample {
        uint32_t reported;   // ms, when the report came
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

    // Bit/s that let a queue drain, and once it has, those that keep it from coming back. Nothing
    // while the line isn't full.
    std::optional<uint32_t> GetFittingRate();
    // The way back fills up and fewer than so many reports came in the last half second: nobody
    // knows what becomes of our packets.
    bool IsBlind(uint32_t now, size_t reports) const;

private:
    // What a way usually takes, in ms.
    struct Usual {
        void Follow(double now, uint32_t elapsed);
        uint32_t GetQueue(double now) const;
        uint32_t GetLimit() const;
        double time = 0;
        double spread = 20;
    };

    uint32_t GetSpan(size_t from) const {
        return samples_.Newest().arrival - samples_[from].arrival;
    }
    uint32_t GetReturnQueue(uint32_t now) const;  // ms
    double GetLostShare(size_t from) const;
    uint32_t GetReceivedRate(size_t from) const;
    size_t FindHeavyLoss() const;
    size_t FindQueue() const;

    tPacketHistory<Sample, 32> samples_;
    Usual trip_;
    uint32_t highestRate_ = 0;  // that came through the full line
    uint32_t lineRate_ = 0;     // 0: it isn't full

    // The way back, against its beginning.
    bool received_ = false;
    uint32_t lastArrival_ = 0;
    uint32_t lastTimestamp_ = 0;
    double return_ = 0;
    Usual usualReturn_;
};
