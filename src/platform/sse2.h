#pragma once

// The vectors of SSE2 on every processor: elsewhere SIMDe turns them into the processor's own.
#if defined(__SSE2__)
#include <emmintrin.h>
#else
#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/x86/sse2.h>
#endif
