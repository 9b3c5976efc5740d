#include "vcodec/parallel_loop.h"

#include <algorithm>
#include <thread>

tParallelLoop::tParallelLoop(int threads) {
    if (threads <= 0) threads = std::clamp(int(std::thread::hardware_concurrency()), 1, 8);
    for (int i = 1; i < threads; ++i) {
        auto worker = std::make_unique<tWorker>();
        worker->thread = std::make_unique<tFunctionThread>(
            "video slices", LockRank::None, [this, start = &worker->start](Event& stop) {
                while (WaitAny({&stop, start}, Event::kForever) == 2) {
                    if (RunWhatIsLeft()) done_.Set();
                }
            });
        // With fewer threads than asked for, each does more.
        if (!worker->thread->Start()) break;
        workers_.push_back(std::move(worker));
    }
}

// True for the thread that finishes the last index.
bool tParallelLoop::RunWhatIsLeft() {
    bool was_last = false;
    int left = left_.load(std::memory_order_acquire);
    while (left > 0) {
        if (!left_.compare_exchange_weak(left, left - 1, std::memory_order_acq_rel)) continue;
        call_(context_, left - 1);
        was_last = unfinished_.fetch_sub(1, std::memory_order_acq_rel) == 1;
        left = left_.load(std::memory_order_acquire);
    }
    return was_last;
}

void tParallelLoop::RunAll(int count, tCall call, const void* context) {
    if (count <= 0) return;
    call_ = call;
    context_ = context;
    unfinished_.store(count, std::memory_order_relaxed);
    left_.store(count, std::memory_order_release);
    const size_t helpers = std::min(workers_.size(), size_t(count) - 1);
    for (size_t i = 0; i < helpers; ++i) workers_[i]->start.Set();
    if (!RunWhatIsLeft()) done_.Wait();
}
