#pragma once

#include <algorithm>
#include <cstdint>

#include "rtp/rtp_address.h"

// Where a source is heard from, and whether packets from elsewhere are still its own: routers give
// a call new ports, and phones change networks. A stranger knows neither when the source falls
// silent nor its number. Its owner's lock guards it.
class tSourceTrack {
public:
    const RTP_Address& Home() const { return home_; }
    bool WasHeardSince(uint32_t ms, uint32_t now) const { return now - heard_ < ms; }

    // A packet that was accepted. Only media are numbered on.
    void OnPacket(const RTP_Address& from, uint32_t now);
    void OnMedia(uint16_t sequence, uint32_t now);

    bool IsNewest(uint16_t sequence) const { return numbered_ && sequence == sequence_; }

    // Of a packet from elsewhere: true when it is the second in a row that goes on from the last
    // one at home. The caller asks once home is silent.
    bool GoesOn(const RTP_Address& from, uint16_t sequence, uint32_t now);

private:
    // After a long silence nearly any number would do. He was muted then, or is lost anyway.
    uint32_t MostSent(uint32_t ms) const {
        constexpr uint32_t kLongestMs = 30'000;
        return static_cast<uint32_t>((std::min(ms, kLongestMs) + uint64_t{1000}) * fastest_ / 1000);
    }

    RTP_Address home_;
    uint32_t heard_ = 0;
    bool numbered_ = false;
    uint16_t sequence_ = 0;  // the newest
    uint32_t sequenceTick_ = 0;

    uint32_t fastest_ = 100;  // packets a second, as seen until now
    uint16_t secondsFirst_ = 0;
    uint32_t secondsStart_ = 0;

    RTP_Address elsewhere_;  // of the first that went on
    uint16_t next_ = 0;
    bool waiting_ = false;  // for the next one from there
};
