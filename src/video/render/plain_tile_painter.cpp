/*
 * Scales and converts each tile's picture on the processor into the canvas, with converters that
 * are kept per tile index and set up again only when the picture's format or the tile's size
 * changes or the last attempt failed.
 */
#include "video/render/plain_tile_painter.h"

#include "video/render/canvas_image.h"

void tPlainTilePainter::Draw(const tCanvas& canvas, std::span<const tTile> tiles) {
    if (ways_.size() < tiles.size()) ways_.resize(tiles.size());
    for (size_t i = 0; i < tiles.size(); ++i) DrawTile(canvas, tiles[i], ways_[i]);
}

bool tPlainTilePainter::tWay::Prepare(const tImageFormat& picture, const tImageFormat& target) {
    if (works && picture == from && target == to) return true;
    works = false;
    from = picture;
    to = target;
    const tImageConverter::tOptions options{.keepAspect = true};
    tImageFormat between = picture;
    shrinks = uint64_t{to.width} * to.height < uint64_t{from.width} * from.height;
    // An I420 picture of 1920x1080 for a tile of 640x360 is first scaled as I420, so only 640x360
    // pixels need converting.
    if (shrinks) between = MakeImageFormat(from.format, to.width, to.height);
    works = (!shrinks || shrink.Init(from, between, options)) && convert.Init(between, to, options);
    return works;
}

void tPlainTilePainter::DrawTile(const tCanvas& canvas, const tTile& tile, tWay& way) {
    const tVideoRenderRect& place = tile.place;
    const tVideoRenderRect visible = ClipToCanvas(canvas, place);
    if (!tile.frame || visible.right == 0) return;
    const auto [width, height] = SizeOf(place);
    if (!way.Prepare(tile.frame->image, MakeImageFormat(kRgb32, width, height))) return;

    tPictureView picture = tile.frame->image.View();
    if (way.shrinks) {
        const auto shrunk = way.shrink.Convert(picture);
        if (!shrunk) return;
        picture = *shrunk;
    }
    const tImage part = PartOfCanvas(canvas, visible);
    // A tile wholly within the canvas is converted straight into it; a cut one is converted whole
    // first.
    if (part.width == width && part.height == height) {
        way.convert.ConvertTo(picture, part);
    } else if (const auto whole = way.convert.Convert(picture)) {
        // How much is hidden on the left and above: a place that starts at -50 and is visible from
        // 0 gives x = 50.
        const auto [x, y] = SizeOf({place.left, place.top, visible.left, visible.top});
        CopyImage(CropPicture(*whole, x, y, part.width, part.height), part);
    }
}
