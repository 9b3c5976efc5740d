#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "video/receive/ql_decoder_impl.h"

class tMediaChannel;
class tMediaEngine;
class tSession;

// Holds the pictures of people back until their voices are heard: lips and words go together.
class tLipSync {
public:
    tLipSync(tMediaEngine& engine, tSession& session) : engine_(engine), session_(session) {}

    // The audio channel with the voices; 0: none. Any thread. Answers are result codes.
    uint32_t GetVoices(uint32_t& channel) const;
    uint32_t SetVoices(uint32_t channel);

    // For all whom the decoder shows. To be called again and again, without locks.
    void Adjust(tQLDecoderImpl& decoder);

private:
    // By how many ms the picture of a person runs ahead of the voice; none while that isn't known.
    std::optional<int32_t> GetLead(uint32_t id, const tVideoParticipantInfo& shown,
                                   tMediaChannel& voices);

    tMediaEngine& engine_;
    tSession& session_;
    std::atomic<uint32_t> voices_{0};
};
