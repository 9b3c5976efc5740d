#include "base/owed_calls.h"

namespace {

thread_local ClientCall currentCall = ClientCall::None;

// The queues whose calls run on this thread, innermost first.
struct Running {
    const tOwedCalls* queue;
    const Running* outer;
};
thread_local const Running* running = nullptr;

bool RunsHere(const tOwedCalls* queue) {
    for (const Running* r = running; r; r = r->outer) {
        if (r->queue == queue) return true;
    }
    return false;
}

class RunningScope {
public:
    explicit RunningScope(const tOwedCalls* queue) : record_{queue, running} { running = &record_; }
    ~RunningScope() { running = record_.outer; }

private:
    const Running record_;
};

}  // namespace

void tOwedCalls::Post(uint32_t owner, Call call, Under under) {
    {
        const std::lock_guard guard(queueLock_);
        if (spare_.empty()) spare_.emplace_back();
        spare_.front() = {next_++, owner, under, std::move(call)};
        queue_.splice(queue_.end(), spare_, spare_.begin());
    }
    posted_.Set();
}

bool tOwedCalls::Take(uint32_t owner, uint64_t before, Item& out) {
    const std::lock_guard guard(queueLock_);
    for (auto item = queue_.begin(); item != queue_.end() && item->number < before; ++item) {
        if (owner != 0 && item->owner != owner) continue;
        out = std::move(*item);
        item->call = nullptr;
        spare_.splice(spare_.begin(), queue_, item);
        return true;
    }
    return false;
}

bool tOwedCalls::RunNext(uint32_t owner, uint64_t before) {
    std::unique_lock guard(run_);
    Item item;
    if (!Take(owner, before, item)) return false;
    const RunningScope scope(this);
    if (item.under == Under::RunLock) {
        item.call();
        return true;
    }
    ++handlersRunning_;
    guard.unlock();
    item.call();
    --handlersRunning_;
    handlersRunning_.notify_all();
    return true;
}

bool tOwedCalls::RunOne() {
    // An export that finishes the queue is somebody's call; this thread has time.
    for (uint32_t waiting; (waiting = waiting_) != 0;) waiting_.wait(waiting);
    return RunNext(0, UINT64_MAX);
}

void tOwedCalls::Finish(uint32_t owner) {
    uint64_t until;
    {
        const std::lock_guard guard(queueLock_);
        until = next_;
    }
    ++waiting_;
    while (RunNext(owner, until)) {
    }
    --waiting_;
    waiting_.notify_all();
}

void tOwedCalls::Fence() {
    const std::lock_guard guard(run_);
}

void tOwedCalls::FenceHandlers() {
    if (RunsHere(this)) return;
    for (uint32_t count; (count = handlersRunning_) != 0;) handlersRunning_.wait(count);
}

tClientCallScope::tClientCallScope(ClientCall kind) : before_(currentCall) {
    if (kind > currentCall) currentCall = kind;
}

tClientCallScope::~tClientCallScope() { currentCall = before_; }

ClientCall tClientCallScope::Current() { return currentCall; }
