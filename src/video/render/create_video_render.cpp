/*
 * Picks the tile painter for a client's render type and opens a renderer with it; where the
 * graphics library doesn't load, the two shader types are neither reported nor created, and the
 * plain painter remains.
 */
#include "video/render/create_video_render.h"

#include "video/render/graphics_tile_painter.h"
#include "video/render/plain_tile_painter.h"

namespace {

std::unique_ptr<tiTilePainter> CreatePainter(uint32_t type) {
    switch (type) {
        case RENDER_TYPE_GDI:
            return std::make_unique<tPlainTilePainter>();
        case RENDER_TYPE_D3D_SHADER1:
            return tGraphicsTilePainter::Create(false);
        case RENDER_TYPE_D3D_SHADER2:
            return tGraphicsTilePainter::Create(true);
        default:
            return nullptr;
    }
}

}  // namespace

tVideoRenderCaps GetVideoRenderCaps() {
    tVideoRenderCaps caps{RENDER_TYPE_GDI, 0};
    if (tGraphicsLibrary::Get()) caps.types |= RENDER_TYPE_D3D_SHADER1 | RENDER_TYPE_D3D_SHADER2;
    return caps;
}

std::unique_ptr<tVideoRender> CreateVideoRender(tVideoRenderCreateParams& params,
                                                tiRenderSources& sources, tVideoFramePool& pool) {
    // Kept because the next line overwrites an automatic type: Open gets the record as the client
    // filled it in, while the caller sees the type that was taken.
    const tVideoRenderCreateParams asked = params;
    if (params.type == RENDER_TYPE_AUTOMATIC) params.type = RENDER_TYPE_GDI;
    std::unique_ptr<tiTilePainter> painter = CreatePainter(params.type);
    if (!painter) return nullptr;
    auto render =
        std::make_unique<tVideoRender>(sources, pool, CreateX11Window(LockRank::RendererPaint),
                                       std::move(painter), params.type != RENDER_TYPE_GDI);
    // A renderer that fails to open is destroyed here.
    return render->Open(asked) == tWindowSurface::Result::Ok ? std::move(render) : nullptr;
}
