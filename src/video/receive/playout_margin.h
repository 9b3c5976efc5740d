#pragma once

#include <cstdint>

// How long after its expected arrival a packet plays, so that playing stays even although packets
// come unevenly. It follows jitter up within a few pictures and down within seconds. Its owner's
// lock guards it.
class tPlayoutMargin {
public:
    // For one packet. Follow makes its figures those that the next packets are measured by.
    struct Plan {
        float delay = 0;  // ms from its arrival; negative when it came too late
        float margin = 0;
        uint32_t timestamp = 0;
        uint32_t arrival = 0;
        double lateness = 0;
    };

    void Start(uint32_t timestamp, uint32_t arrival);
    // Before the first plan: the packet that was on its way for the shortest time sets the pace.
    void StartFaster(uint32_t timestamp, uint32_t arrival);

    // `timestamp` in 90 kHz, `arrival` as a tick in ms, like below; the margin at least `least`.
    Plan MakePlan(uint32_t timestamp, uint32_t arrival, float least) const;
    void Follow(const Plan& plan);

    // How much later than expected it came, in ms: the margin that it needs. Negative when early.
    double Lateness(uint32_t timestamp, uint32_t arrival) const;

private:
    static constexpr float kFirstMargin = 40;

    // The last packet followed, and how much later than expected it came.
    uint32_t timestamp_ = 0;
    uint32_t arrival_ = 0;
    double lateness_ = 0;
    float margin_ = kFirstMargin;
    bool catchingUp_ = false;  // with the packet that set the pace
};
