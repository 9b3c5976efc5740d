/*
 * Holds packets in a doubly linked list, feedback in front and media behind, each part in order of
 * arrival. PushMediaPacket copies a packet into one pool block and links it in; PopMediaPacket
 * takes the head if it is feedback or if the pacer releases it, and hands it to the sink outside
 * the lock. The same lock guards the list, the pacer and the changes of the event, so the event is
 * set while the list holds something.
 */
#include "rtp/outgoing_queue.h"

#include <new>

#include "base/codec_types.h"

namespace {

constexpr uint32_t kPacketOverhead = 64;  // what the pacer counts for a packet beside its payload

}  // namespace

// One block of the pool; the packet's bytes stand behind it.
struct tOutgoingQueue::Entry {
    Entry* next = nullptr;
    Entry* previous = nullptr;
    uint32_t pushed = 0;
    tSendPacer::Item paced{};
    RTP_Packet packet;

    bool IsFeedback() const { return packet.codecType == TAV_STAT; }
};

tOutgoingQueue::tOutgoingQueue(tiAllocator& pool, uint32_t channel, const Clock& clock)
    : pool_(pool),
      clock_(clock),
      log_("OutgoingQueue." + std::to_string(channel) + ".log", "Outgoing Queue", clock,
           LogRepeats::All) {}

tOutgoingQueue::~tOutgoingQueue() {
    Flush();
}

tOutgoingQueue::Entry* tOutgoingQueue::MakeEntry(const RTP_Packet& packet) {
    const uint32_t room = RTP_WireSize(packet);
    void* const block = pool_.Alloc(sizeof(Entry) + room);
    if (!block) return nullptr;
    auto* const entry = new (block) Entry;
    // The record and its bytes share the block, so one FreeBlock returns both.
    entry->packet.buffer = static_cast<uint8_t*>(block) + sizeof(Entry);
    entry->packet.packetSize = room;
    if (RTP_CopyPacket(entry->packet, packet, false)) return entry;
    FreeBlock(block);
    return nullptr;
}

bool tOutgoingQueue::PushMediaPacket(RTP_Packet& packet) {
    Entry* const entry = MakeEntry(packet);
    if (!entry) {
        log_.Print(kLogErrors, "PushMediaPacket|id:%08X|%8hd - failed", packet.source,
                   static_cast<int16_t>(packet.sequence));
        return false;
    }
    {
        const tLockGuard guard(lock_);
        // Read under the lock, so that media stands in the list in the order of its ticks.
        const uint32_t now = clock_.TickMs();
        entry->pushed = now;
        if (entry->IsFeedback()) {
            // Behind feedback that already waits and ahead of all media; with no media that is the
            // tail.
            InsertBefore(FirstMedia(), entry);
        } else {
            entry->paced = {now, packet.payloadSize + kPacketOverhead};
            // Asked before the insertion, else this packet could be taken for one that already
            // waits.
            const tSendPacer::Item* const waiting = OldestWaiting();
            // A pause saves up nothing: this picture would leave as a burst.
            if (delayed_ && !waiting) pacer_.Release(now, nullptr);
            pacer_.AddMade(entry->paced, waiting);
            InsertBefore(nullptr, entry);
        }
        ready_.Set();
    }
    // Logs from the caller's packet: once the lock is free, another thread may have popped and
    // freed the entry.
    LogPrintfSafe(&log_, kLogFull, "PushMediaPacket|id:%08X|%8hd", packet.source,
                  static_cast<int16_t>(packet.sequence));
    return true;
}

int32_t tOutgoingQueue::PopMediaPacket(tiPacketSink& sink) {
    int32_t result;
    Entry* const entry = TakeDue(result);
    if (!entry) return result;

    // Frees the block on return, after the sink and the log line have used it.
    const tBlockPtr<Entry> owner(entry);
    sink.PushMediaPacket(entry->packet);
    LogPrintfSafe(&log_, kLogFull, "PopMediaPacket|id:%08X|%8u|dt:%u", entry->packet.source,
                  entry->packet.sequence, clock_.TickMs() - entry->pushed);
    return kSent;
}

tOutgoingQueue::Entry* tOutgoingQueue::TakeDue(int32_t& result) {
    const tLockGuard guard(lock_);
    if (!head_) {
        if (delayed_) pacer_.Release(clock_.TickMs(), nullptr);
        ready_.Clear();
        result = kEmpty;
        return nullptr;
    }
    Entry* const entry = head_;
    // Looking at the head is enough: when media stands there, no feedback waits behind it, so none
    // is held up.
    if (!entry->IsFeedback() && !MayLeave(*entry)) {
        result = kHeldBack;
        return nullptr;
    }
    Unlink(entry);
    if (!head_) ready_.Clear();
    return entry;
}

bool tOutgoingQueue::MayLeave(const Entry& entry) {
    const uint32_t now = clock_.TickMs();
    return delayed_ ? pacer_.Release(now, &entry.paced) : pacer_.ReleaseFixed(now, entry.paced);
}

tOutgoingQueue::Entry* tOutgoingQueue::FirstMedia() const {
    Entry* entry = head_;
    while (entry && entry->IsFeedback()) entry = entry->next;
    return entry;
}

const tSendPacer::Item* tOutgoingQueue::OldestWaiting() const {
    // Null with delayed sending off, even when media waits.
    const Entry* const entry = delayed_ ? FirstMedia() : nullptr;
    return entry ? &entry->paced : nullptr;
}

void tOutgoingQueue::InsertBefore(Entry* place, Entry* entry) {
    entry->next = place;
    // In an empty list the place and tail_ are both null, so head_ and tail_ come to point at the
    // entry.
    entry->previous = place ? place->previous : tail_;
    (entry->previous ? entry->previous->next : head_) = entry;
    (place ? place->previous : tail_) = entry;
}

void tOutgoingQueue::Unlink(Entry* entry) {
    (entry->previous ? entry->previous->next : head_) = entry->next;
    (entry->next ? entry->next->previous : tail_) = entry->previous;
}

void tOutgoingQueue::Flush() {
    const tLockGuard guard(lock_);
    while (Entry* const entry = head_) {
        Unlink(entry);
        FreeBlock(entry);
    }
    ready_.Clear();
    pacer_.Restart();
}

void tOutgoingQueue::SetDelayedSending(bool on) {
    const tLockGuard guard(lock_);
    if (delayed_ == on) return;
    delayed_ = on;
    pacer_.Restart();
    const uint32_t now = clock_.TickMs();
    // Media queued earlier gets the time of the switch in place of its own, so its wait before
    // that doesn't count.
    for (Entry* entry = head_; on && entry; entry = entry->next) entry->paced.tick = now;
    LogPrintfSafe(&log_, kLogFull, "Delayed sending is %s.", on ? "enabled" : "disabled");
}

void tOutgoingQueue::SetFixedRate(uint32_t rate) {
    const tLockGuard guard(lock_);
    pacer_.SetFixedRate(rate);
}

void tOutgoingQueue::SetMeantRate(uint32_t rate) {
    const tLockGuard guard(lock_);
    pacer_.SetMeantRate(rate);
}

void tOutgoingQueue::AddSentBytes(uint32_t bytes) {
    const tLockGuard guard(lock_);
    const uint32_t now = clock_.TickMs();
    // These bytes have no entry in the list, so a record is made up on the spot with the time of
    // the call.
    pacer_.AddMade({now, bytes, true}, OldestWaiting());
    pacer_.OnSentAgain(now);
    if (delayed_) pacer_.AddCredit(bytes);
}

void tOutgoingQueue::OnKeyRequest() {
    const tLockGuard guard(lock_);
    pacer_.OnKeyRequest(clock_.TickMs());
}
