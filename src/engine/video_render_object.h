#pragma once

#include <cstdint>
#include <memory>

#include "engine/api_object.h"
#include "video/render/render_sources.h"
#include "video/render/video_render.h"
#include "zelaudiolib.h"

class tMediaEngine;

// A renderer that a client created, with what it asks of the engine. Its window's thread asks too.
class tVideoRenderObject final : public tApiObject, private tiRenderSources {
public:
    static constexpr ApiObjectType kType = ApiObjectType::VideoRender;

    // Registers the new renderer with the engine's objects, and puts the type that was chosen into
    // the record. A result code.
    static uint32_t Create(tMediaEngine& engine, tVideoRenderCreateParams& params, uint32_t& id);

    explicit tVideoRenderObject(tMediaEngine& engine) : tApiObject(kType), engine_(engine) {}

    tVideoRender& GetRender() { return *render_; }

private:
    void OnStop() override { render_->Close(); }

    std::shared_ptr<tiFrameSource> FindRenderSource(uint32_t channel,
                                                    uint32_t participant) override;
    std::optional<std::vector<tRenderParticipant>> ListRenderParticipants(
        uint32_t channel) override;

    tMediaEngine& engine_;
    std::unique_ptr<tVideoRender> render_;
};
