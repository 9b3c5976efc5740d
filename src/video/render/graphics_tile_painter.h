#pragma once

#include <memory>
#include <vector>

#include "image/image_converter.h"
#include "video/render/graphics_library.h"
#include "video/render/tile_painter.h"

// Draws with the graphics processor, off screen, and reads the result into the canvas. A picture is
// uploaded once and fills its place, whatever its shape.
class tGraphicsTilePainter final : public tiTilePainter {
public:
    // `convertsYuv`: the graphics processor converts I420 pictures to RGB, else the main one does.
    // Null when the machine has no graphics.
    static std::unique_ptr<tGraphicsTilePainter> Create(bool convertsYuv);
    ~tGraphicsTilePainter() override;

    void Draw(const tCanvas& canvas, std::span<const tTile> tiles) override;

private:
    struct tUploaded {
        tVideoFrameRef frame;
        GLuint textures[3] = {};  // Y, U, V, or RGB and nothing
        bool isYuv = false;
        bool shrinks = false;  // and then needs smaller copies of itself
        tImageFormat format;
        tImageConverter toRgb;
    };
    struct tProgram {
        GLuint name = 0;
        GLint chromaScale = -1;
    };

    tGraphicsTilePainter(const tGraphicsLibrary& library, EGLContext context, bool convertsYuv)
        : library_(library), gl_(library.Gl()), context_(context), convertsYuv_(convertsYuv) {}

    bool Prepare(const tCanvas& canvas);
    tProgram Link(const char* fragmentShader) const;
    bool Upload(const tVideoFrameRef& frame, tUploaded& uploaded);
    bool UploadRgb(const tVideoFrameRef& frame, tUploaded& uploaded);
    void UploadPlane(const tPictureView& picture, uint32_t plane, GLuint texture) const;
    void DrawTile(const tTile& tile, tUploaded& uploaded) const;
    void Filter(tUploaded& uploaded, bool shrinks) const;
    void ReadTile(const tCanvas& canvas, const tTile& tile) const;

    const tGraphicsLibrary& library_;
    const tGl& gl_;
    const EGLContext context_;
    const bool convertsYuv_;
    tProgram yuv_, rgb_;
    GLuint target_ = 0;
    tWindowSize targetSize_;
    std::vector<tUploaded> uploaded_;
};
