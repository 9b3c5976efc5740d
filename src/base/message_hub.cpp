#include "base/message_hub.h"

#include <algorithm>

tMessageHub::tMessageHub(tLog* log) : tThread("messages", LockRank::AudioPart), log_(log) {}

tMessageHub::~tMessageHub() {
    Stop();
}

bool tMessageHub::Start() {
    return tThread::Start();
}
void tMessageHub::Stop() {
    tThread::Stop();
}

void tMessageHub::Post(uint32_t message, uintptr_t first, uintptr_t second) {
    {
        const tLockGuard guard(lock_);
        queue_.push_back({message, first, second});
    }
    wake_.Set();
}

uint32_t tMessageHub::Subscribe(tiMessageHandler& handler, uint32_t message) {
    const tLockGuard guard(lock_);
    if (++lastCookie_ == 0) ++lastCookie_;
    subscribers_.push_back({lastCookie_, message, &handler});
    return lastCookie_;
}

bool tMessageHub::Unsubscribe(uint32_t cookie) {
    std::unique_lock guard(lock_);
    if (std::erase_if(subscribers_, [&](const auto& s) { return s.cookie == cookie; }) == 0) {
        return false;
    }
    const bool wait = calling_ == cookie && !IsCurrent();
    const uint32_t ended = callsEnded_;
    guard.unlock();
    if (wait) WaitForCall(ended);
    return true;
}

uint32_t tMessageHub::UnsubscribeAll(tiMessageHandler& handler) {
    std::unique_lock guard(lock_);
    const auto removed =
        std::erase_if(subscribers_, [&](const auto& s) { return s.handler == &handler; });
    const bool wait = callingHandler_ == &handler && !IsCurrent();
    const uint32_t ended = callsEnded_;
    guard.unlock();
    if (wait) WaitForCall(ended);
    return static_cast<uint32_t>(removed);
}

// Until one more call has ended than the given number.
void tMessageHub::WaitForCall(uint32_t ended) {
    CheckMayWaitFor(LockRank::AudioPart, "messages");
    callsEnded_.wait(ended);
}

void tMessageHub::ThreadProc() {
    const tLogScope scope(log_, kLogWarnings, "tHiddenWnd::ThreadProc()");
    while (WaitAny({&StopEvent(), &wake_}, Event::kForever) != 1) {
        std::unique_lock guard(lock_);
        while (!queue_.empty() && !StopEvent().IsSet()) {
            const Message message = queue_.front();
            queue_.pop_front();
            guard.unlock();
            Dispatch(message);
            guard.lock();
        }
    }
}

// Cookies rise in the order of subscription, so the last one called marks the place in the list
// whatever a handler did to it.
void tMessageHub::Dispatch(const Message& message) {
    std::unique_lock guard(lock_);
    uint32_t last = 0;
    for (;;) {
        const auto next = std::find_if(
            subscribers_.begin(), subscribers_.end(),
            [&](const auto& s) { return s.cookie > last && s.message == message.message; });
        if (next == subscribers_.end()) return;
        last = calling_ = next->cookie;
        tiMessageHandler* const handler = next->handler;
        callingHandler_ = handler;
        guard.unlock();
        TryStep([&] { handler->OnMessage(message.message, message.first, message.second); });
        guard.lock();
        calling_ = 0;
        callingHandler_ = nullptr;
        ++callsEnded_;
        callsEnded_.notify_all();
    }
}
