#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/dtmf_events.h"

class tToneGenerator;

class tiTelephoneEventOutput {
public:
    // Before the first of a row of keys, and after the last.
    virtual void OnEventState(bool started) = 0;
    virtual void SendEventPacket(uint32_t timestamp, std::span<const uint8_t> payload,
                                 bool marker) = 0;

protected:
    ~tiTelephoneEventOutput() = default;
};

// The keys that wait to be sent, and the one that is on its way: as packets in place of voice, or
// as tones. Durations and timestamps are in 1/8000 s. Its owner's lock guards it.
class tTelephoneEventSender {
public:
    static constexpr uint32_t kMaxQueued = 64;

    explicit tTelephoneEventSender(tiTelephoneEventOutput& output) : output_(output) {}

    // Duration 0: until Stop, or until other keys wait behind it. False when the queue is full.
    bool Push(uint32_t event, uint32_t duration, uint8_t volume);

    // Duration 0 ends the current key and drops those that wait; otherwise the latest key is cut to
    // it. A key that was held for less than a packet is sent all the same.
    void Stop(uint32_t duration);

    // Forgets all keys; nothing more is sent for the current one.
    void Reset();

    // Once for each frame. True: the frame belongs to a key, send no voice for it.
    bool PacketizeFrame(uint32_t timestamp, uint32_t frameDuration);

    // Writes tones over the frame. False when there were none to write.
    bool GenerateInBand(uint32_t timestamp, tToneGenerator& generator, uint32_t rateCode,
                        std::span<int16_t> samples);

private:
    enum class State { Idle, Pending, Running, Stopping };

    struct tKey {
        uint32_t duration;
        uint32_t event;
        uint8_t volume;
    };

    void Clear(State state);
    bool TakeNext(uint32_t timestamp);
    bool KeepApart(uint32_t timestamp);
    uint32_t& LastQueuedDuration();
    bool MustYield() const;
    void SendPacket(bool end, bool marker);
    void SendUpdate();
    void SendEnd();

    tiTelephoneEventOutput& output_;
    State state_ = State::Idle;
    bool inProgress_ = false;
    uint32_t start_ = 0;
    uint32_t elapsed_ = 0;
    uint32_t packets_ = 0;
    tKey current_{};
    uint32_t lastEvent_ = kDtmfPause;  // sent as packets
    uint32_t lastEnd_ = 0;

    std::array<tKey, kMaxQueued> queue_{};
    uint32_t first_ = 0;
    uint32_t queued_ = 0;
};
