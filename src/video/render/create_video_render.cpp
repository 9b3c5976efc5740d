#include "video/render/create_video_render.h"

#include "video/render/plain_tile_painter.h"

tVideoRenderCaps GetVideoRenderCaps() {
    return {RENDER_TYPE_GDI, 0};
}

std::unique_ptr<tVideoRender> CreateVideoRender(tVideoRenderCreateParams& params,
                                                tiRenderSources& sources, tVideoFramePool& pool) {
    if (params.type == RENDER_TYPE_AUTOMATIC) params.type = RENDER_TYPE_GDI;
    if (params.type != RENDER_TYPE_GDI) return nullptr;
    auto render =
        std::make_unique<tVideoRender>(sources, pool, CreateX11Window(LockRank::RendererPaint),
                                       std::make_unique<tPlainTilePainter>(), false);
    return render->Open(params) == tWindowSurface::Result::Ok ? std::move(render) : nullptr;
}
