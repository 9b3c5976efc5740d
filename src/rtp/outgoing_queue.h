#pragma once

#include <cstdint>

#include "base/log.h"
#include "base/pool.h"
#include "platform/event.h"
#include "platform/lock.h"
#include "rtp/packet_sink.h"
#include "rtp/rtp_packet.h"
#include "rtp/send_pacer.h"

// Between those who make packets and the channel's thread that sends them. ARS feedback overtakes
// media. Any thread may call.
class tOutgoingQueue final : public tiPacketSink {
public:
    static constexpr int32_t kSent = 0;
    static constexpr int32_t kEmpty = -31;
    static constexpr int32_t kHeldBack = -32;  // not due yet

    // `channel` only names the log file.
    explicit tOutgoingQueue(tiAllocator& pool, uint32_t channel = 0,
                            const Clock& clock = Clock::System());
    ~tOutgoingQueue();

    // Keeps a copy. False when there is no memory for it: the packet is lost.
    bool PushMediaPacket(RTP_Packet& packet) override;

    // Gives the next packet to `sink`, which is called without the queue's lock: one of the results
    // above. The sink may write into the record.
    int32_t PopMediaPacket(tiPacketSink& sink);

    // Signalled while packets are queued, also while they are held back.
    Event& GetEvent() { return ready_; }

    void Flush();

    // On: media leaves as fast as it was made over the last second, and a little faster, in place
    // of bursts.
    void SetDelayedSending(bool on);
    // Off: media leaves at once. Where it has a fixed rate and the line loses it, large bursts are
    // spread out.
    void SetFixedRate(uint32_t rate);
    // The bit rate that media is made for: when it is more for a moment, it waits here.
    void SetMeantRate(uint32_t rate);

    // Accounts for traffic that left past the queue (retransmissions).
    void AddSentBytes(uint32_t bytes);
    // The other end lacks a key picture.
    void OnKeyRequest();

    uint32_t GetLogLevel() const { return log_.GetLevel(); }
    bool SetLogLevel(uint32_t level) { return log_.SetLevel(level); }

private:
    struct Entry;
    Entry* MakeEntry(const RTP_Packet& packet);
    void InsertBefore(Entry* place, Entry* entry);  // null: at the tail
    void Unlink(Entry* entry);
    Entry* TakeDue(int32_t& result);
    bool MayLeave(const Entry& entry);
    Entry* FirstMedia() const;
    const tSendPacer::Item* OldestWaiting() const;

    tiAllocator& pool_;
    const Clock& clock_;
    tLog log_;
    mutable tLock lock_{LockRank::OutgoingQueue, "outgoing queue"};
    Event ready_{Event::Reset::Manual};
    tSendPacer pacer_;
    bool delayed_ = false;
    Entry* head_ = nullptr;
    Entry* tail_ = nullptr;
};
