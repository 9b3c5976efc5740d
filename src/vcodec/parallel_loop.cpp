#include "vcodec/parallel_loop.h"

#include <algorithm>
#include <thread>

tParallelLoop::tParallelLoop(int threads) {
    if (threads <= 0) threads = std::clamp(int(std::thread::hardware_concurrency()), 1, 8);
    // With fewer threads than asked for, each does more.
    TryStep([&] {
        workers_.reserve(size_t(threads));
        while (int(workers_.size()) + 1 < threads) {
            auto worker = std::make_unique<tFunctionThread>("video slices", LockRank::None,
                                                            [this](Event&) { Work(); });
            if (!worker->Start()) break;
            workers_.push_back(std::move(worker));
        }
    });
}

tParallelLoop::~tParallelLoop() {
    is_ending_ = true;
    ++round_;
    round_.notify_all();
}

void tParallelLoop::Work() {
    uint32_t seen = 0;
    for (;;) {
        round_.wait(seen);
        seen = round_;
        if (is_ending_) return;
        RunWhatIsLeft();
    }
}

void tParallelLoop::RunWhatIsLeft() {
    int left = left_.load(std::memory_order_acquire);
    while (left > 0) {
        if (!left_.compare_exchange_weak(left, left - 1, std::memory_order_acq_rel)) continue;
        bool done = false;
        TryStep([&] {
            call_(context_, left - 1);
            done = true;
        });
        if (!done) has_failed_ = true;
        if (unfinished_.fetch_sub(1, std::memory_order_acq_rel) == 1) unfinished_.notify_one();
        left = left_.load(std::memory_order_acquire);
    }
}

void tParallelLoop::RunAll(int count, tCall call, const void* context) {
    if (count <= 0) return;
    call_ = call;
    context_ = context;
    unfinished_.store(count, std::memory_order_relaxed);
    left_.store(count, std::memory_order_release);
    if (count > 1 && !workers_.empty()) {
        ++round_;
        round_.notify_all();
    }
    RunWhatIsLeft();
    while (const int unfinished = unfinished_.load(std::memory_order_acquire)) {
        unfinished_.wait(unfinished, std::memory_order_acquire);
    }
    if (has_failed_.exchange(false)) throw std::bad_alloc();
}
