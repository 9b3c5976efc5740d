#pragma once

#include <cstdlib>
#include <memory>

// What XCB allocates and leaves to the caller to free.
struct tFree {
    void operator()(void* memory) const { std::free(memory); }
};

template <typename Reply>
using tX11Reply = std::unique_ptr<Reply, tFree>;
