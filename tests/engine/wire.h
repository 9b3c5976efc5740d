/*
 * Joins two audio channels in memory and keeps a copy of what passes. Connect() links both ends,
 * the engine hands each outgoing packet to OnSend, and that asks the filter, pushes the packet
 * into the other channel and records it for TakeSent(). Packets that the filter refuses are
 * neither delivered nor recorded.
 */
#pragma once

// Channels that are connected by an application transport: the client is the network.

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <utility>
#include <vector>

#include "zelaudiolib.h"

// The readers below expect a complete RTP header in network byte order and don't check the length,
// so ask IsRtp() first.
struct SentPacket {
    uint32_t kind = 0;
    std::vector<uint8_t> bytes;

    bool IsRtp() const { return kind == ZEL_PACKET_RTP; }
    // The top bit of this byte is the RTP marker.
    uint8_t PayloadType() const { return bytes[1] & 0x7F; }
    uint32_t Sequence() const { return bytes[2] << 8 | bytes[3]; }
    uint32_t Timestamp() const { return Word(4); }
    size_t PayloadSize() const {
        // The fixed header has 12 bytes, and the low four bits of the first byte count further
        // sources of 4 bytes each.
        const size_t extension = 12 + 4 * (bytes[0] & 15);
        // An extension has a 4-byte head whose lower half gives its length in words. With one word
        // and no further sources, 172 bytes leave 172 - 12 - 8 = 152.
        return bytes.size() - extension -
               (bytes[0] & 0x10 ? 4 + 4 * (Word(extension) & 0xFFFF) : 0);
    }
    uint32_t Word(size_t at) const {
        return uint32_t{bytes[at]} << 24 | bytes[at + 1] << 16 | bytes[at + 2] << 8 | bytes[at + 3];
    }
};

// One end: an audio channel of its own, whose packets go to another channel.
class WireEnd {
public:
    WireEnd() { ZelaudioCreateChannel(&channel); }
    // Runs before the members are destroyed, so callbacks during the deletion still find them.
    ~WireEnd() { ZelaudioDeleteChannel(channel); }
    WireEnd(const WireEnd&) = delete;
    WireEnd& operator=(const WireEnd&) = delete;

    void Connect(WireEnd& other) { to_ = other.channel, other.to_ = channel; }
    // Lets packets through or not; called on the send thread.
    void SetFilter(std::function<bool(const SentPacket&)> filter) { filter_ = std::move(filter); }

    // Separate from Start(), so a test can change the record and start the channel itself.
    tZelAudioStart StartRecord() {
        tZelAudioStart start{};
        start.transport.kind = ZEL_TRANSPORT_APPLICATION;
        start.transport.to.application = {&WireEnd::OnSend, &WireEnd::OnRelease, this};
        return start;
    }
    uint32_t Start() {
        const tZelAudioStart start = StartRecord();
        return ZelaudioStartChannel(channel, &start);
    }

    // What was sent since the last call.
    std::vector<SentPacket> TakeSent() {
        const std::lock_guard guard(mutex_);
        return std::exchange(sent_, {});
    }

    uint32_t channel = 0;
    std::atomic<uint32_t> released{0};

private:
    static void OnSend(void* context, uint32_t kind, const void* data, uint32_t length, uint32_t) {
        auto& self = *static_cast<WireEnd*>(context);
        const auto* const bytes = static_cast<const uint8_t*>(data);
        SentPacket packet{kind, {bytes, bytes + length}};
        if (self.filter_ && !self.filter_(packet)) return;
        // Done without the mutex, so TakeSent() needn't wait for the other channel. A packet may
        // thus arrive there before it is recorded here.
        ZelaudioPushMediaPacket(self.to_, kind, data, length);
        const std::lock_guard guard(self.mutex_);
        self.sent_.push_back(std::move(packet));
    }
    static void OnRelease(void* context, uint32_t) { ++static_cast<WireEnd*>(context)->released; }

    // Atomic because the send callback reads it while a test may call Connect().
    std::atomic<uint32_t> to_{0};
    // Not guarded by mutex_, so set it before the channel starts to send.
    std::function<bool(const SentPacket&)> filter_;
    std::mutex mutex_;
    std::vector<SentPacket> sent_;
};
