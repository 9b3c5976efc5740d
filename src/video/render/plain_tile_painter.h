#pragma once

#include <vector>

#include "image/image_converter.h"
#include "video/render/tile_painter.h"

// Draws with the processor. What doesn't fit a tile's shape is cut off on both sides.
class tPlainTilePainter final : public tiTilePainter {
public:
    void Draw(const tCanvas& canvas, std::span<const tTile> tiles) override;

private:
    // Large pictures are scaled before their colours are converted, small ones after it.
    struct tWay {
        tImageFormat from, to;
        bool works = false;
        bool shrinks = false;
        tImageConverter shrink, convert;

        bool Prepare(const tImageFormat& picture, const tImageFormat& target);
    };

    static void DrawTile(const tCanvas& canvas, const tTile& tile, tWay& way);

    std::vector<tWay> ways_;
};
