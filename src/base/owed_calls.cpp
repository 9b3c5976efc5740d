#include "base/owed_calls.h"

#include "platform/thread.h"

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

void tOwedCalls::Post(uint32_t owner, Call call, Kind kind) {
    {
        const tLockGuard guard(queueLock_);
        if (spare_.empty()) spare_.emplace_back();
        spare_.front() = {next_++, owner, kind, std::move(call)};
        queue_.splice(queue_.end(), spare_, spare_.begin());
    }
    posted_.Set();
}

uint64_t tOwedCalls::End() {
    const tLockGuard guard(queueLock_);
    return next_;
}

bool tOwedCalls::Take(const Share& share, Item& out) {
    const tLockGuard guard(queueLock_);
    for (auto item = queue_.begin(); item != queue_.end() && item->number < share.before; ++item) {
        if (share.owner != 0 && item->owner != share.owner) continue;
        if (item->kind == Kind::Handler && !share.handlers) continue;
        out = std::move(*item);
        item->call = nullptr;
        spare_.splice(spare_.begin(), queue_, item);
        return true;
    }
    return false;
}

bool tOwedCalls::RunNext(const Share& share) {
    std::unique_lock guard(run_);
    Item item;
    if (!Take(share, item)) return false;
    const RunningScope scope(this);
    if (item.kind == Kind::Callback) {
        TryStep(item.call);
        return true;
    }
    guard.unlock();
    handlerRuns_ = true;
    TryStep(item.call);
    handlerRuns_ = false;
    ++handlersEnded_;
    handlersEnded_.notify_all();
    return true;
}

bool tOwedCalls::RunOne() {
    // An export that finishes the queue is somebody's call; this thread has time.
    for (uint32_t waiting; (waiting = waiting_) != 0;) waiting_.wait(waiting);
    return RunNext({.owner = 0, .before = UINT64_MAX, .handlers = true});
}

void tOwedCalls::RunAll() {
    const Share all{.owner = 0, .before = End(), .handlers = true};
    while (RunNext(all)) {
    }
}

void tOwedCalls::Finish(uint32_t owner) {
    const Share callbacks{.owner = owner, .before = End(), .handlers = false};
    ++waiting_;
    while (RunNext(callbacks)) {
    }
    --waiting_;
    waiting_.notify_all();
}

void tOwedCalls::Fence() {
    const tLockGuard guard(run_);
}

void tOwedCalls::FenceHandlers() {
    if (RunsHere(this)) return;
    const uint32_t ended = handlersEnded_;
    if (handlerRuns_) handlersEnded_.wait(ended);
}

tClientCallScope::tClientCallScope(ClientCall kind) : before_(currentCall) {
    if (kind > currentCall) currentCall = kind;
}

tClientCallScope::~tClientCallScope() {
    currentCall = before_;
}

ClientCall tClientCallScope::Current() {
    return currentCall;
}
