#pragma once

#include <optional>
#include <span>
#include <vector>

#include "zelaudiolib.h"

class tMediaChannel;
class tSession;
struct tPayloadTypeItem;

// The payload types of a channel and the names of their codecs.
class tChannelPayloads {
public:
    explicit tChannelPayloads(tMediaChannel& channel);

    // For clients, under the API lock. Answers are result codes.
    uint32_t GetDecoderPayload(const char* codec, uint8_t& payloadType);
    uint32_t SetDecoderPayload(const char* codec, uint8_t payloadType);
    uint32_t SetPayloadTypes(std::span<const tZelPayloadType> receive,
                             std::span<const tZelPayloadType> send, uint32_t keep);
    uint32_t GetPayloadNames(tZelPayloadType* receive, uint32_t* receiveCount,
                             tZelPayloadType* send, uint32_t* sendCount);

    // For the channel and its part, under the channel lock; Find also under the session lock alone.
    bool Assign(uint32_t codecType, uint32_t payloadType);  // for both directions
    void Forget(uint32_t codecType);                        // the codec is no more
    std::optional<uint8_t> Find(uint32_t codecType);        // for sending
    uint32_t GetClockRate(uint32_t payloadType);            // of what arrives; 0: none
    uint32_t GetSentClockRate(uint32_t codecType);          // 0: it has no payload type

private:
    struct tPayloadLists;

    uint32_t FindCodecByName(const char* name, uint32_t payloadType, uint32_t& codecType);
    const char* GetPayloadName(uint32_t codecType);  // null: none
    uint32_t ResolveNames(std::span<const tZelPayloadType> names,
                          std::vector<tPayloadTypeItem>& items);
    bool GetPayloadLists(tPayloadLists& lists);

    tMediaChannel& channel_;
    tSession& session_;
};
