/*
 * Creates a client's renderer and answers what that renderer asks of the engine. The object is
 * made first, since the renderer takes it as its source of answers, and is registered only once
 * the renderer exists. Later the renderer asks for a channel's participants and for the frame
 * source of one; both are read under the channel's lock.
 */
#include "engine/video_render_object.h"

#include "engine/media_engine.h"
#include "video/render/create_video_render.h"

uint32_t tVideoRenderObject::Create(tMediaEngine& engine, tVideoRenderCreateParams& params,
                                    uint32_t& id) {
    id = 0;
    const auto object = std::make_shared<tVideoRenderObject>(engine);
    object->render_ = CreateVideoRender(params, *object, engine.GetVideo().GetFramePool());
    // The id is still 0 and nothing has been registered, so the object simply goes away here.
    if (!object->render_) return ZEL_FAILED;
    id = engine.GetObjects().Register(object);
    object->render_->SetId(id);
    return ZEL_OK;
}

std::shared_ptr<tiFrameSource> tVideoRenderObject::FindRenderSource(uint32_t channel,
                                                                    uint32_t participant) {
    // Participant 0 is the camera, whatever the channel, so no channel has to exist.
    if (participant == 0) return engine_.GetVideo().GetCamera();
    const auto found = engine_.FindChannel(channel);
    if (!found || !found->Video()) return nullptr;
    const tLockGuard guard(found->GetLock());
    return found->Video()->GetParticipant(participant);
}

std::optional<std::vector<tRenderParticipant>> tVideoRenderObject::ListRenderParticipants(
    uint32_t channel) {
    std::vector<tRenderParticipant> list;
    const auto found = engine_.FindChannel(channel);
    if (!found) return list;
    // No value means a channel without video; an unknown channel gives an empty list instead.
    if (!found->Video()) return std::nullopt;
    const tLockGuard guard(found->GetLock());
    for (const uint32_t id : found->Video()->GetParticipantList()) {
        const auto participant = found->Video()->GetParticipant(id);
        list.push_back({id, participant && participant->GetInfo().hasPictures});
    }
    return list;
}
