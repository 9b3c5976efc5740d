#pragma once

#include <EGL/egl.h>
#include <GLES3/gl3.h>

// The functions of OpenGL that we use.
// clang-format off
#define ZEL_GL_FUNCTIONS(X)                                                                       \
    X(ActiveTexture)                                                                              \
    X(AttachShader) X(BindFramebuffer) X(BindRenderbuffer) X(BindTexture)                         \
        X(CheckFramebufferStatus) X(CompileShader) X(CreateProgram) X(CreateShader) X(DrawArrays) \
            X(FramebufferRenderbuffer) X(GenFramebuffers) X(GenRenderbuffers) X(GenTextures)      \
                X(GenerateMipmap) X(GetProgramiv) X(GetUniformLocation) X(LinkProgram)            \
                    X(PixelStorei) X(ReadPixels) X(RenderbufferStorage) X(ShaderSource)           \
                        X(TexImage2D) X(TexParameteri) X(Uniform1i) X(Uniform2f) X(UseProgram)    \
                            X(Viewport)
// clang-format on

struct tGl {
#define ZEL_GL_MEMBER(name) decltype(&::gl##name) name = nullptr;
    ZEL_GL_FUNCTIONS(ZEL_GL_MEMBER)
#undef ZEL_GL_MEMBER
};

// OpenGL without a screen, through EGL. Loaded when it is first asked for, which takes a while and
// much memory, and never unloaded.
class tGraphicsLibrary {
public:
    // Null when the machine has none.
    static const tGraphicsLibrary* Get();

    const tGl& Gl() const { return gl_; }

    // Null on failure. Leaves the state of the calling thread alone.
    EGLContext CreateContext() const;
    void DestroyContext(EGLContext context) const;
    // For the calling thread; a null context for none.
    bool Use(EGLContext context) const {
        return makeCurrent_(display_, EGL_NO_SURFACE, EGL_NO_SURFACE, context) == EGL_TRUE;
    }

private:
    bool Load();

    tGl gl_;
    EGLDisplay display_ = EGL_NO_DISPLAY;
    decltype(&eglCreateContext) createContext_ = nullptr;
    decltype(&eglDestroyContext) destroyContext_ = nullptr;
    decltype(&eglMakeCurrent) makeCurrent_ = nullptr;
    decltype(&eglChooseConfig) chooseConfig_ = nullptr;
    decltype(&eglBindAPI) bindApi_ = nullptr;
    decltype(&eglQueryAPI) queryApi_ = nullptr;
};
