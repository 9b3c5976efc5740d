#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <utility>

// Turns the telephone-event packets of one source into key presses: each is told once when it
// begins and once when it ends, also when packets are lost, repeated or late. Its owner's lock
// guards it.
class tTelephoneEventReceiver {
public:
    // `duration` in 1/8000 s; `state` is a ZEL_KEY_...
    using Listener = std::function<void(uint32_t event, uint32_t duration, uint32_t state)>;

    explicit tTelephoneEventReceiver(Listener listener) : listener_(std::move(listener)) {}

    // False for a payload that is no telephone event.
    bool Parse(std::span<const uint8_t> payload, uint32_t rtpTimestamp, uint32_t nowMs);

    // Ends a key whose last packets were lost. To be called every 100 ms or so.
    void CheckTimeout(uint32_t nowMs);

private:
    static constexpr uint32_t kNoEvent = 0xFFFFFFFF;

    void Continue(uint16_t duration, bool end);
    void End();

    const Listener listener_;
    bool active_ = false;
    uint32_t event_ = kNoEvent;  // the current or last one
    uint32_t timestamp_ = 0;
    uint32_t duration_ = 0;
    uint32_t firstPacketMs_ = 0;
    uint32_t lastPacketMs_ = 0;
};
