#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <vector>

#include "platform/thread.h"

// Runs the same function for several indexes at once, on a few threads of its own that sleep in
// between. Used from one thread.
class tParallelLoop {
public:
    // The caller counts as one of the threads. 0 = one for each processor, at most 8.
    explicit tParallelLoop(int threads = 0);
    ~tParallelLoop();

    // Calls function(index) for 0 to count - 1 and returns when all are done. The caller takes part
    // from the start, so that on a busy machine it doesn't wait for threads that get no processor.
    // Throws std::bad_alloc when one of them did.
    template <class Function>
    void Run(int count, Function&& function) {
        using tFunction = std::remove_reference_t<Function>;
        RunAll(
            count,
            [](const void* context, int index) {
                (*const_cast<tFunction*>(static_cast<const tFunction*>(context)))(index);
            },
            &function);
    }

private:
    using tCall = void (*)(const void* context, int index);

    void Work();
    void RunAll(int count, tCall call, const void* context);
    void RunWhatIsLeft();

    // Indexes that nobody has taken yet. Who takes one may read the call until it is done.
    std::atomic<int> left_{0};
    std::atomic<int> unfinished_{0};
    std::atomic<bool> has_failed_{false};
    tCall call_ = nullptr;
    const void* context_ = nullptr;

    // The threads sleep until it changes; one call of the system wakes them all.
    std::atomic<uint32_t> round_{0};
    std::atomic<bool> is_ending_{false};
    std::vector<std::unique_ptr<tFunctionThread>> workers_;
};
