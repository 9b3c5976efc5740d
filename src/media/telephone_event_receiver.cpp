#include "media/telephone_event_receiver.h"

#include "base/big_endian.h"
#include "zelaudiolib.h"

namespace {

constexpr uint32_t kOvertakenMs = 2000;

}  // namespace

bool tTelephoneEventReceiver::Parse(std::span<const uint8_t> payload, uint32_t rtpTimestamp,
                                    uint32_t nowMs) {
    if (payload.size() < 4) return false;
    const uint32_t event = payload[0];
    const bool end = payload[1] & 0x80;
    const uint16_t duration = ReadBig16(&payload[2]);

    // Packets of an older key that were overtaken. Later on it is the sender's clock that began
    // anew.
    const bool isOlder = event_ != kNoEvent && static_cast<int32_t>(timestamp_ - rtpTimestamp) > 0;
    if (isOlder && nowMs - firstPacketMs_ < kOvertakenMs) return true;
    if (event == event_ && rtpTimestamp == timestamp_) {
        lastPacketMs_ = nowMs;
        if (active_) Continue(duration, end);  // otherwise one more copy of an end packet
        return true;
    }
    if (active_) End();

    active_ = !end;
    event_ = event;
    timestamp_ = rtpTimestamp;
    duration_ = duration;
    firstPacketMs_ = lastPacketMs_ = nowMs;
    listener_(event, duration, end ? ZEL_KEY_PRESSED : ZEL_KEY_DOWN);
    return true;
}

void tTelephoneEventReceiver::Continue(uint16_t duration, bool end) {
    // Packets carry the low 16 bits of a length that may have grown past them.
    const auto growth = static_cast<int16_t>(duration - static_cast<uint16_t>(duration_));
    if (growth > 0) duration_ += static_cast<uint32_t>(growth);
    if (end) End();
}

void tTelephoneEventReceiver::End() {
    active_ = false;
    listener_(event_, duration_, ZEL_KEY_UP);
}

void tTelephoneEventReceiver::CheckTimeout(uint32_t nowMs) {
    constexpr uint32_t kPatienceMs = 1000;
    if (active_ && nowMs - firstPacketMs_ >= duration_ / 8 + kPatienceMs &&
        nowMs - lastPacketMs_ >= kPatienceMs) {
        End();
    }
}
