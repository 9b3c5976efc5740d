/*
 * Draws tiles with OpenGL ES into an off-screen renderbuffer as large as the canvas, then copies
 * the visible parts into the canvas. Draw makes the context current, Prepare sets up the target,
 * Upload fills a slot's textures from the frame, DrawTile scales them into place and ReadTile
 * fetches the pixels. Slot i of uploaded_ belongs to tile i and outlives the call, so an unchanged
 * picture isn't uploaded again. The helpers that Draw calls need the context to be current.
 */
#include "video/render/graphics_tile_painter.h"

#include <algorithm>

#include "video/render/canvas_image.h"

namespace {

// Two triangles over the whole viewport. The picture's first row is the lowest one, which is read
// first.
constexpr const char* kVertexShader = R"(#version 300 es
out vec2 place;
void main() {
    place = vec2(gl_VertexID & 1, gl_VertexID >> 1);
    gl_Position = vec4(place * 2.0 - 1.0, 0.0, 1.0);
})";

// Studio range to RGB. Both leave blue in the place of red, as windows want it.
constexpr const char* kYuvShader = R"(#version 300 es
precision highp float;
uniform sampler2D luma, first, second;
uniform vec2 chromaScale;
in vec2 place;
out vec4 colour;
void main() {
    float y = 1.1643 * (texture(luma, place).r - 0.0625);
    float u = texture(first, place * chromaScale).r - 0.5;
    float v = texture(second, place * chromaScale).r - 0.5;
    colour = vec4(y + 2.017 * u, y - 0.39173 * u - 0.8129 * v, y + 1.5958 * v, 1.0);
})";

// The bytes were uploaded in the order in which they are read.
constexpr const char* kRgbShader = R"(#version 300 es
precision highp float;
uniform sampler2D luma;
in vec2 place;
out vec4 colour;
void main() { colour = vec4(texture(luma, place).rgb, 1.0); })";

}  // namespace

std::unique_ptr<tGraphicsTilePainter> tGraphicsTilePainter::Create(bool convertsYuv) {
    const tGraphicsLibrary* const library = tGraphicsLibrary::Get();
    const EGLContext context = library ? library->CreateContext() : EGL_NO_CONTEXT;
    if (!context) return nullptr;
    return std::unique_ptr<tGraphicsTilePainter>(
        new tGraphicsTilePainter(*library, context, convertsYuv));
}

// All that was made in the context goes with it.
tGraphicsTilePainter::~tGraphicsTilePainter() {
    library_.DestroyContext(context_);
}

void tGraphicsTilePainter::Draw(const tCanvas& canvas, std::span<const tTile> tiles) {
    uploaded_.resize(std::max(uploaded_.size(), tiles.size()));
    if (!library_.Use(context_)) return;
    if (Prepare(canvas)) {
        // A visible part has a width and starts at column 0 or later, so its right edge is at
        // least 1; 0 means that there is nothing to show.
        const auto isVisible = [&](const tTile& tile) {
            return tile.frame && ClipToCanvas(canvas, tile.place).right != 0;
        };
        for (size_t i = 0; i < tiles.size(); ++i) {
            if (isVisible(tiles[i]) && Upload(tiles[i].frame, uploaded_[i]))
                DrawTile(tiles[i], uploaded_[i]);
        }
        // A pass of its own, because reading pixels waits for the drawing to finish; reading after
        // each tile would make the processor wait again and again.
        for (const tTile& tile : tiles) {
            if (isVisible(tile)) ReadTile(canvas, tile);
        }
    }
    // So that the context can be destroyed by another thread.
    library_.Use(EGL_NO_CONTEXT);
}

bool tGraphicsTilePainter::Prepare(const tCanvas& canvas) {
    // Done once. The bindings belong to the context and last, so later calls needn't repeat them.
    // A failed link isn't tried again either.
    if (target_ == 0) {
        yuv_ = Link(kYuvShader);
        rgb_ = Link(kRgbShader);
        GLuint frameBuffer;
        gl_.GenFramebuffers(1, &frameBuffer);
        gl_.BindFramebuffer(GL_FRAMEBUFFER, frameBuffer);
        gl_.GenRenderbuffers(1, &target_);
        gl_.BindRenderbuffer(GL_RENDERBUFFER, target_);
    }
    if (targetSize_ != tWindowSize{canvas.width, canvas.height}) {
        targetSize_ = {canvas.width, canvas.height};
        gl_.RenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, static_cast<GLsizei>(canvas.width),
                                static_cast<GLsizei>(canvas.height));
        gl_.FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, target_);
    }
    return yuv_.name != 0 && rgb_.name != 0 &&
           gl_.CheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
}

tGraphicsTilePainter::tProgram tGraphicsTilePainter::Link(const char* fragmentShader) const {
    const GLuint program = gl_.CreateProgram();
    const std::pair<GLenum, const char*> parts[] = {{GL_VERTEX_SHADER, kVertexShader},
                                                    {GL_FRAGMENT_SHADER, fragmentShader}};
    for (const auto& [kind, source] : parts) {
        const GLuint shader = gl_.CreateShader(kind);
        gl_.ShaderSource(shader, 1, &source, nullptr);
        gl_.CompileShader(shader);
        gl_.AttachShader(program, shader);
    }
    gl_.LinkProgram(program);
    // A shader that didn't compile makes the link fail, so this one check covers both. The empty
    // program has the name 0, which Prepare tests for.
    GLint linked = 0;
    gl_.GetProgramiv(program, GL_LINK_STATUS, &linked);
    if (!linked) return {};

    gl_.UseProgram(program);
    const char* const samplers[] = {"luma", "first", "second"};
    // Units 0, 1 and 2 match the order Y, U, V of the textures. The RGB shader has no `first` or
    // `second`, and their location is -1.
    for (GLint unit = 0; unit < 3; ++unit) {
        const GLint location = gl_.GetUniformLocation(program, samplers[unit]);
        if (location >= 0) gl_.Uniform1i(location, unit);
    }
    return {program, gl_.GetUniformLocation(program, "chromaScale")};
}

bool tGraphicsTilePainter::Upload(const tVideoFrameRef& frame, tUploaded& uploaded) {
    if (uploaded.frame == frame) return true;
    if (uploaded.textures[0] == 0) gl_.GenTextures(3, uploaded.textures);
    uploaded.isYuv = convertsYuv_ && frame->image.format == kI420;
    // New pixels make the smaller copies stale, so Filter has to generate them again.
    uploaded.shrinks = false;
    if (uploaded.isYuv) {
        for (uint32_t plane = 0; plane < 3; ++plane)
            UploadPlane(frame->image.View(), plane, uploaded.textures[plane]);
    } else if (!UploadRgb(frame, uploaded)) {
        return false;
    }
    uploaded.frame = frame;
    return true;
}

bool tGraphicsTilePainter::UploadRgb(const tVideoFrameRef& frame, tUploaded& uploaded) {
    const tImage& image = frame->image;
    if (uploaded.format != image) {
        // Cleared before Init, so that after a failure the converter is set up anew for the next
        // picture instead of being used half ready.
        uploaded.format = {};
        const tImageFormat rgb = MakeImageFormat(kRgb32, image.width, image.height);
        if (!uploaded.toRgb.Init(image, rgb, {})) return false;
        uploaded.format = image;
    }
    const auto picture = uploaded.toRgb.Convert(image.View());
    if (picture) UploadPlane(*picture, 0, uploaded.textures[0]);
    return picture.has_value();
}

void tGraphicsTilePainter::UploadPlane(const tPictureView& picture, uint32_t plane,
                                       GLuint texture) const {
    const bool isRgb = picture.format == kRgb32;
    const uint32_t pixelBytes = isRgb ? 4 : 1;
    gl_.BindTexture(GL_TEXTURE_2D, texture);
    gl_.PixelStorei(GL_UNPACK_ALIGNMENT, 1);
    // Counted in pixels, not bytes: a stride of 2560 bytes is 640 pixels of RGB32 but 2560 of a Y
    // plane.
    gl_.PixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(picture.stride[plane] / pixelBytes));
    gl_.TexImage2D(
        GL_TEXTURE_2D, 0, isRgb ? GL_RGBA8 : GL_R8,
        static_cast<GLsizei>(GetPlaneRowBytes(picture.format, plane, picture.width) / pixelBytes),
        static_cast<GLsizei>(GetPlaneRows(picture.format, plane, picture.height)), 0,
        isRgb ? GL_RGBA : GL_RED, GL_UNSIGNED_BYTE, picture.plane[plane]);
}

void tGraphicsTilePainter::DrawTile(const tTile& tile, tUploaded& uploaded) const {
    const tImage& image = tile.frame->image;
    const tProgram& program = uploaded.isYuv ? yuv_ : rgb_;
    const auto [width, height] = SizeOf(tile.place);
    // A picture 1280 wide is averaged at a width of 639 but not at 640. One short side is enough.
    Filter(uploaded, width < image.width / 2 || height < image.height / 2);
    gl_.UseProgram(program.name);
    if (uploaded.isYuv) {
        // Of an odd picture the last column of chroma is only half covered.
        const auto scale = [](uint32_t length) {
            // A width of 5 gives 5/6, since its three chroma columns span six of luma; an even
            // width gives 1.
            return static_cast<float>(length) / static_cast<float>(length + length % 2);
        };
        gl_.Uniform2f(program.chromaScale, scale(image.width), scale(image.height));
    }
    // The whole place, even where it reaches beyond the canvas: OpenGL cuts off the rest, and the
    // scale stays that of the full tile.
    gl_.Viewport(tile.place.left, tile.place.top, static_cast<GLsizei>(width),
                 static_cast<GLsizei>(height));
    // No vertex buffer is needed: the shader makes the corners from gl_VertexID 0 to 3, for
    // instance place (0, 1) from 2.
    gl_.DrawArrays(GL_TRIANGLE_STRIP, 0, 4);
}

// Binds the textures. A picture that is shown at less than half its size is averaged first.
void tGraphicsTilePainter::Filter(tUploaded& uploaded, bool shrinks) const {
    for (GLuint unit = 0; unit < (uploaded.isYuv ? 3 : 1); ++unit) {
        gl_.ActiveTexture(GL_TEXTURE0 + unit);
        gl_.BindTexture(GL_TEXTURE_2D, uploaded.textures[unit]);
        if (shrinks && !uploaded.shrinks) gl_.GenerateMipmap(GL_TEXTURE_2D);
        // The mipmap filter is chosen only when the smaller copies exist; without them the texture
        // would be incomplete and sample as black.
        gl_.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER,
                          shrinks ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR);
        gl_.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        gl_.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        gl_.TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    }
    gl_.ActiveTexture(GL_TEXTURE0);
    uploaded.shrinks |= shrinks;
}

void tGraphicsTilePainter::ReadTile(const tCanvas& canvas, const tTile& tile) const {
    const tVideoRenderRect visible = ClipToCanvas(canvas, tile.place);
    const tImage part = PartOfCanvas(canvas, visible);
    // Also in pixels. It puts each row of a narrow part one canvas row below the last and leaves
    // the pixels beside it alone.
    gl_.PixelStorei(GL_PACK_ROW_LENGTH, static_cast<GLint>(canvas.stride / 4));
    // Row `top` of the target is row `top` of the canvas, because the vertex shader puts the
    // picture's first row lowest; no flipping is needed.
    gl_.ReadPixels(visible.left, visible.top, static_cast<GLsizei>(part.width),
                   static_cast<GLsizei>(part.height), GL_RGBA, GL_UNSIGNED_BYTE, part.plane[0]);
}
