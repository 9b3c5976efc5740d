#pragma once

#include <algorithm>
#include <cstdint>

#include "rtp/rtp_address.h"

// Where a source is heard from, and whether packets from elsewhere are still its own: routers give
// a call new ports, and phones change networks. A stranger knows neither when the source falls
// silent nor its number. Its owner's lock guards it.
class tSourceTrack {
public:
    // What a packet says of its source. Only media are numbered on: a keep-alive has the number of
    // the newest.
    struct Number {
        uint32_t ssrc;
        uint16_t sequence;
        bool isKeepAlive;
    };

    // Who moves to another address falls silent at home for so long.
    static constexpr uint32_t kSilentMs = 1000;

    const RTP_Address& Home() const { return home_; }
    bool WasHeardSince(uint32_t ms, uint32_t now) const { return now - heard_ < ms; }

    void OnPacket(const RTP_Address& from, uint32_t now);  // from home, or its new one
    void OnNumber(uint16_t sequence, uint32_t now);

    // Who was heard but has no number yet, as he joined muted, may go on with any.
    bool IsNewest(uint16_t sequence) const {
        return numbered_ ? sequence == sequence_ : heard_ != 0;
    }
    // More than the source can have sent since the newest, and no late one either.
    bool IsWrong(uint16_t sequence, uint32_t now) const;

    // Of a packet from elsewhere: true when home has been silent for `silentMs`, and the source's
    // numbers go on over there, `longEnough` ms after the first one. A keep-alive shows it at once.
    bool HasMoved(const RTP_Address& from, const Number& number, uint32_t longEnough, uint32_t now,
                  uint32_t silentMs = kSilentMs);

private:
    static constexpr int kMostLate = 100;

    int StepTo(uint16_t sequence) const { return static_cast<int16_t>(sequence - sequence_); }
    bool GoesOn(const RTP_Address& from, uint16_t sequence, uint32_t longEnough, uint32_t now);
    // After a long silence nearly any number would do. He was muted then, or is lost anyway.
    int MostSent(uint32_t ms) const {
        constexpr uint32_t kLongestMs = 30'000;
        return static_cast<int>((std::min(ms, kLongestMs) + uint64_t{1000}) * fastest_ / 1000);
    }

    RTP_Address home_;
    uint32_t heard_ = 0;  // 0: never
    bool numbered_ = false;
    uint16_t sequence_ = 0;  // the newest
    uint32_t sequenceTick_ = 0;

    uint32_t fastest_ = 100;  // packets a second, as seen until now
    uint16_t secondsFirst_ = 0;
    uint32_t secondsStart_ = 0;

    bool goesOn_ = false;  // elsewhere, since home was last heard
    RTP_Address elsewhere_;
    uint16_t first_ = 0;  // over there
    uint32_t firstTick_ = 0;
};
