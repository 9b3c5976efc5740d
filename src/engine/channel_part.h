#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "ars/ars_stream_binding.h"
#include "rtp/rtp_packet.h"
#include "rtp/session.h"

class Event;
class tMediaChannel;

// What a channel leaves to its medium: tChannelAudio knows sound, tChannelVideo pictures. A part
// may use all of its channel that is public, from its construction on.
//
// Locks: "API" is the API lock alone, so that the part may wait for threads of its own; "channel"
// is the API and the channel lock; "session" is the session lock, mostly below the channel lock.
// The methods of tiArsChannel, tiCodecClockInfo and tiPlayoutInfo are called under the session
// lock. Answers are result codes.
class tChannelPart : public tiArsChannel, public tiCodecClockInfo, public tiPlayoutInfo {
public:
    explicit tChannelPart(tMediaChannel& channel) : channel_(channel) {}
    virtual ~tChannelPart() = default;
    tChannelPart(const tChannelPart&) = delete;
    tChannelPart& operator=(const tChannelPart&) = delete;

    virtual uint32_t Open() = 0;                   // channel; a failure leaves nothing open
    virtual void Close() = 0;                      // channel
    virtual void SetLogLevel(uint32_t level) = 0;  // channel, while open

    // The devices and threads of a call. Where Start fails, it has undone what it did.
    virtual uint32_t Start() = 0;  // channel
    virtual void Stop() = 0;       // API; the channel is as muted and held as before
    virtual void Reset() = 0;      // channel; for the next call, when all threads have ended

    // Of a started channel, when it changes; the channel shows the new state already, but for a
    // hold that ends: it is over when this has succeeded.
    virtual uint32_t SetMute(bool mute) = 0;  // API
    virtual uint32_t SetHold(bool hold) = 0;  // API

    // On the encode thread without locks, from Start to Stop: after each signal of the event;
    // sound's also at least every 20 ms.
    virtual Event& GetEncodeEvent() = 0;
    virtual void EncodeStep(bool signalled) = 0;
    // On the send thread without locks: nobody wants to have the packet any more.
    virtual bool IsOutdated(const RTP_Packet&) const { return false; }

    virtual void AddParticipant(uint32_t id) = 0;     // session
    virtual void RemoveParticipant(uint32_t id) = 0;  // session
    virtual void SetAside(uint32_t /*id*/) {}         // session; he is silent, and others speak
    virtual void PushReceivedPacket(const RTP_Packet& packet) = 0;  // session
    virtual void ResetStatistics(uint32_t participant) = 0;         // channel
    // In both directions, so that a dump begins with pictures that can be decoded. Channel.
    virtual void RequestKeyPictures() {}

    // The codecs of this medium. Names are compared without regard to case.
    virtual uint32_t FindCodecByName(const char* name, uint32_t& codecType) = 0;  // API
    virtual const char* GetCodecName(uint32_t codecType) = 0;  // channel; null for an unknown one

    // The RTP time of the own stream, and of what was last decoded of a participant. Channel.
    virtual bool GetTimestamp(uint32_t& timestamp) = 0;
    virtual bool GetParticipantTimestamp(uint32_t participant, uint32_t& timestamp) = 0;

    tArsStreamBinding& RateControl() { return *rateControl_; }  // session, while open

    uint32_t GetLocalSSRC() final;
    bool SendArsPacket(std::span<uint8_t> report) final;

protected:
    tMediaChannel& channel_;
    std::unique_ptr<tArsStreamBinding> rateControl_;  // there while the part is open
};
