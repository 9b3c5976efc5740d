#pragma once

#include <cstdint>

#include "base/listener_list.h"
#include "video/frame_source.h"
#include "zelaudiolib.h"

// The client's functions that watch pictures go by.
using tVideoHookList = tListenerList<tZelVideoHookFrame>;

// Shows them the pictures of one source. It costs nothing while there are none.
class tVideoDataHook final : public tiFrameListener {
public:
    // The list lasts longer. Participant 0 is the camera.
    tVideoDataHook(tVideoHookList& clients, uint32_t participant)
        : clients_(clients), participant_(participant) {}

    void OnFrameSourceParamsChanged(uint32_t, const tFrameSourceParams&) override {}
    void OnFrameReady(const tSourceFrame& frame) override;
    void OnFrameSourceClosed() override {}

private:
    tVideoHookList& clients_;
    const uint32_t participant_;
};
