#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "platform/lock.h"
#include "video/receive/participant_sink.h"

// The receiving side of one video channel: a participant for each remote source. It has no thread;
// the channel makes its decode steps. Any thread may call.
class tQLDecoderImpl {
public:
    explicit tQLDecoderImpl(const tVideoReceiveServices& services,
                            const Clock& clock = Clock::System());
    ~tQLDecoderImpl();
    tQLDecoderImpl(const tQLDecoderImpl&) = delete;
    tQLDecoderImpl& operator=(const tQLDecoderImpl&) = delete;

    // One that exists stays as it is.
    std::shared_ptr<tParticipantSink> RegisterParticipant(uint32_t id);
    void RemoveParticipant(uint32_t id);
    void RemoveAllParticipants();
    // Null for an unknown one. A renderer may keep it beyond the participant's end.
    std::shared_ptr<tParticipantSink> GetParticipant(uint32_t id) const;
    std::vector<uint32_t> GetParticipantList() const;  // ascending

    // Media and parity packets; false when it isn't taken. Never waits for decoding.
    bool PushMediaPacket(const RTP_Packet& packet);

    // For one thread. It calls the services, so the caller holds no lock. The next step is due when
    // a packet event comes, at the latest after as many ms as it returns.
    uint32_t ProcessDecode();
    Event& GetPacketEvent() { return context_->nextPacket; }

    void ResetParticipants();

    tVideoCodecManagerImpl& GetCodecManager() { return context_->codecs; }

private:
    const std::shared_ptr<tVideoReceiveContext> context_;
    mutable tLock lock_{LockRank::VideoDecoder, "video decoder"};
    std::map<uint32_t, std::shared_ptr<tParticipantSink>> participants_;
    std::vector<std::shared_ptr<tParticipantSink>> step_;  // of the decode thread, used again
};
