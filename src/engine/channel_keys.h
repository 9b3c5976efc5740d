#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "media/decoder.h"
#include "media/quelta_encoder.h"
#include "platform/lock.h"
#include "zelaudiolib.h"

class tMediaChannel;

// The keys that an audio channel sends and hears. Under the API lock; answers are result codes.
class tChannelKeys final : private tiDTMFListener {
public:
    tChannelKeys(tMediaChannel& channel, tQueltaEncoder& encoder, Quelta::tDecoder& decoder);

    uint32_t PushDTMFString(const char* keys, uint32_t duration);
    uint32_t PushDTMFEvent(uint32_t key, uint32_t duration);
    uint32_t StartDTMFEvent(uint32_t key);
    uint32_t StopDTMFEvent();
    uint32_t GetDTMFParams(tZelDtmfParams& params);
    uint32_t SetDTMFParams(const tZelDtmfParams& params);

private:
    // What the client wants to hear, read when an owed call runs.
    struct tClientCallback {
        tLock lock{LockRank::CallbackReference, "key callback"};
        tZelKeyCallback function = nullptr;
        void* context = nullptr;
    };

    void OnDTMF(uint32_t participant, uint32_t event, uint32_t state) override;

    std::optional<uint32_t> FindEvent(uint32_t key) const;  // the number for a character
    bool MaySend() const;

    tMediaChannel& channel_;
    tLog& log_;
    tQueltaEncoder& encoder_;
    Quelta::tDecoder& decoder_;
    const std::shared_ptr<tClientCallback> callback_ = std::make_shared<tClientCallback>();
};
