#pragma once

#include <map>
#include <vector>

#include "perf/perf_records.h"

using tPerfEncoders = std::map<tiEncoderPerfControl*, tPerfEncoderRecord>;

// Makes video encoders cheaper while the machine has too much to do, and gives quality back when
// there has been room for some time. Loads are shares of the machine; a lack is negative.
class tEncoderBalancer {
public:
    explicit tEncoderBalancer(tPerfEncoders& encoders) : encoders_(encoders) {}

    // Once a second, with fresh statistics. `headroom`: how far the loads are below their
    // thresholds.
    void Balance(uint32_t now, double headroom);

private:
    using Chosen = std::vector<tPerfEncoderRecord*>;
    struct HeadroomEntry {
        uint32_t time;
        float headroom;
    };

    double GetEncodeLoad() const;
    double GetEncodeLoadAtCaps() const;
    double GetCapSaving(double rate) const;

    void Reduce(double deficit);
    void Restore(double surplus);
    // Each returns what is left of the deficit or surplus, but for RaiseFrameRateCaps.
    double ReduceEconomyMode(uint8_t mode, double deficit);
    void RestoreEconomyMode(uint8_t mode, double surplus);
    double CapFrameRates(double deficit, double floor);
    double RaiseFrameRateCaps(double surplus, double step);  // the load that it gave out
    double LimitPictureArea(double deficit);
    double RaisePictureArea(double surplus);

    template <class Test>
    Chosen Choose(Test test) const;  // of those that have run for a while

    tPerfEncoders& encoders_;
    std::vector<HeadroomEntry> history_;
    uint32_t now_ = 0;
};
