#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "base/codec_types.h"
#include "base/log.h"
#include "platform/lock.h"
#include "rtp/rtp_library.h"

// The RTP library as one session uses it: the session's channel there, and what payload types mean.
// It has a lock of its own, since encoders and decoders ask it under locks that come after the
// session's. Whoever changes it holds both, so that either is enough to read.
class tSessionLibrary {
public:
    tSessionLibrary(tLog& log, const Clock& clock) : log_(log), clock_(clock) {}

    bool Open(RTP_Callbacks& callbacks, const tPayloadMap& map);
    void Close();
    bool IsOpen() const { return channel_ != nullptr; }
    RTP_Channel& Channel() const { return *channel_; }  // to read

    const tPayloadMap& PeerMap() const { return peerMap_; }  // reads received packets
    const tPayloadMap& OwnMap() const { return ownMap_; }    // for sending
    bool SetMaps(const tPayloadMap& peerMap, tPayloadMap ownMap);
    void AddToMaps(uint32_t payloadType, const tPayloadMapEntry& entry);
    void RemoveFromMaps(uint32_t payloadType, uint32_t codecType);  // from those that have it there

    // A call of the library, under the lock.
    template <typename Call, typename... Args>
    auto Run(Call call, Args&&... args) {
        const tLockGuard guard(lock_);
        return call(*channel_, std::forward<Args>(args)...);
    }
    bool Check(const char* name, RTP_Error error);  // false after an error, which it logs

    // Under any lock but leaves.
    uint32_t GetSSRC();
    bool PrepareBeforeFEC(RTP_Packet& packet);
    bool ProcessAfterFEC(RTP_Packet& packet);

private:
    using FecCall = RTP_Error(RTP_Channel&, RTP_Packet&, uint32_t now);
    bool RunWithFec(const char* name, FecCall* call, RTP_Packet& packet);

    tLog& log_;
    const Clock& clock_;
    tLock lock_{LockRank::RtpLibrary, "RTP library"};
    std::unique_ptr<RTP_MultiSession> library_;
    RTP_Channel* channel_ = nullptr;
    tPayloadMap peerMap_{};
    tPayloadMap ownMap_{};
};
