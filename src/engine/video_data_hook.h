#pragma once

#include <cstdint>
#include <functional>
#include <utility>

#include "base/listener_list.h"
#include "video/frame_source.h"
#include "zelaudiolib.h"

// The client's functions that watch pictures go by.
using tVideoHookList = tListenerList<tZelVideoHookFrame>;

// Shows them the pictures of one source. It costs nothing while there are none.
class tVideoDataHook final : public tiFrameListener {
public:
    // The list lasts longer. Participant 0 is the camera. `formatChanged`, which may be null, is
    // called under the source's lock.
    tVideoDataHook(tVideoHookList& clients, uint32_t participant,
                   std::function<void()> formatChanged = nullptr)
        : clients_(clients), participant_(participant), formatChanged_(std::move(formatChanged)) {}

    void OnFrameSourceParamsChanged(uint32_t changed, const tFrameSourceParams& params) override;
    void OnFrameReady(const tSourceFrame& frame) override;
    void OnFrameSourceClosed() override {}

private:
    tVideoHookList& clients_;
    const uint32_t participant_;
    const std::function<void()> formatChanged_;
};
