#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "video/frame_source.h"

struct tRenderParticipant {
    uint32_t id = 0;
    bool hasPictures = false;  // at least one was shown
};

// What renderers ask the engine. Called without locks from the API lock's rank on up to the
// renderer's, by threads that may take those of channels and sessions.
class tiRenderSources {
public:
    // The camera for participant 0. Null when there is none.
    virtual std::shared_ptr<tiFrameSource> FindRenderSource(uint32_t channel,
                                                            uint32_t participant) = 0;
    // Empty without such a channel; nothing for one that has no video.
    virtual std::optional<std::vector<tRenderParticipant>> ListRenderParticipants(
        uint32_t channel) = 0;

protected:
    ~tiRenderSources() = default;
};
