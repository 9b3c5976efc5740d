/*
 * Loads EGL and the OpenGL ES functions at run time, so that a machine without them merely gets a
 * null library. The first call of Get finds the entry points, opens a display without a screen and
 * proves the whole with a trial context. Later calls return the same outcome, and CreateContext
 * then makes a separate context for each caller. Loading, and making and destroying contexts, run
 * with floating-point traps off.
 */
#include "video/render/graphics_library.h"

#include <EGL/eglext.h>
#include <dlfcn.h>

#include <cfenv>
#include <utility>

namespace {

// Drivers make floating-point errors, and the caller's thread may trap them. The threads that they
// start take after it.
class tNoTraps {
public:
    // Saves the thread's floating-point state, clears its flags and turns traps off. The
    // destructor puts the saved state back, so errors raised in between leave no flags.
    tNoTraps() { std::feholdexcept(&before_); }
    ~tNoTraps() { std::fesetenv(&before_); }
    tNoTraps(const tNoTraps&) = delete;
    tNoTraps& operator=(const tNoTraps&) = delete;

private:
    std::fenv_t before_;
};

}  // namespace

const tGraphicsLibrary* tGraphicsLibrary::Get() {
    // Initialised once, even when several threads ask together. A failure is kept as well, so
    // loading isn't tried again.
    static const auto [library, works] = [] {
        auto* const loaded = new tGraphicsLibrary;
        return std::pair(loaded, loaded->Load());
    }();
    return works ? library : nullptr;
}

bool tGraphicsLibrary::Load() {
    const tNoTraps noTraps;
    void* const egl = dlopen("libEGL.so.1", RTLD_NOW | RTLD_LOCAL);
    if (!egl) return false;
    const auto find = [egl](auto& function, const char* name) {
        function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(egl, name));
        return function != nullptr;
    };
    decltype(&eglGetProcAddress) getProcAddress;
    decltype(&eglGetPlatformDisplay) getPlatformDisplay;
    decltype(&eglInitialize) initialize;
    if (!find(getProcAddress, "eglGetProcAddress") ||
        !find(getPlatformDisplay, "eglGetPlatformDisplay") || !find(initialize, "eglInitialize") ||
        !find(createContext_, "eglCreateContext") || !find(destroyContext_, "eglDestroyContext") ||
        !find(makeCurrent_, "eglMakeCurrent") || !find(chooseConfig_, "eglChooseConfig") ||
        !find(bindApi_, "eglBindAPI") || !find(queryApi_, "eglQueryAPI")) {
        return false;
    }
// The return leaves Load itself: a single function that can't be found makes the library unusable.
#define ZEL_GL_LOAD(name)                                                        \
    gl_.name = reinterpret_cast<decltype(gl_.name)>(getProcAddress("gl" #name)); \
    if (!gl_.name) return false;
    ZEL_GL_FUNCTIONS(ZEL_GL_LOAD)
#undef ZEL_GL_LOAD

    display_ = getPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
    if (display_ == EGL_NO_DISPLAY || !initialize(display_, nullptr, nullptr)) return false;
    // An initialised display may still lack a fitting configuration, which shows when a context is
    // made.
    const EGLContext context = CreateContext();
    if (!context) return false;
    DestroyContext(context);
    return true;
}

EGLContext tGraphicsLibrary::CreateContext() const {
    const tNoTraps noTraps;
    // The caller may be a client's thread that draws with a library of its own.
    const EGLenum before = queryApi_();
    if (!bindApi_(EGL_OPENGL_ES_API)) return EGL_NO_CONTEXT;
    constexpr EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE,
                                 EGL_OPENGL_ES3_BIT, EGL_NONE};
    constexpr EGLint version[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_NONE};
    EGLConfig config;
    EGLint count = 0;
    EGLContext context = EGL_NO_CONTEXT;
    // eglChooseConfig also succeeds when nothing matches, so the count tells whether config was
    // filled in.
    if (chooseConfig_(display_, wanted, &config, 1, &count) && count > 0)
        context = createContext_(display_, config, EGL_NO_CONTEXT, version);
    if (before != EGL_NONE) bindApi_(before);
    return context;
}

void tGraphicsLibrary::DestroyContext(EGLContext context) const {
    const tNoTraps noTraps;
    destroyContext_(display_, context);
}
