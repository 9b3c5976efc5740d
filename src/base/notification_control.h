#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>

#include "base/log.h"
#include "base/owed_calls.h"
#include "platform/thread.h"
#include "zelaudiolib.h"

// Client code reads these records as they stand.
struct tNotification {
    uint32_t size;
    uint32_t code;
    uint64_t timeStamp;  // microseconds since 1970, set when it is queued
};
struct tChannelNotification {
    tNotification head;
    uint32_t channel;
    uint32_t parameter;
};
static_assert(sizeof(tNotification) == 16 && sizeof(tChannelNotification) == 24);

// What components need in order to tell the client something. Any thread, under any lock.
class tiNotificationPost {
public:
    virtual ~tiNotificationPost() = default;
    virtual bool PostEvent(uint32_t code) = 0;
    virtual bool PostChannelEvent(uint32_t code, uint32_t channel, uint32_t parameter) = 0;
    virtual bool PostRecord(const tNotification& record) = 0;  // record.size bytes are copied
};

// Called on the notification thread with no lock held. True keeps the timer.
class tiTimerHandler {
public:
    virtual ~tiTimerHandler() = default;
    virtual bool OnTimer(uint32_t id) = 0;
};

class tiTimers {
public:
    virtual ~tiTimers() = default;
    virtual uint32_t AddTimer(tiTimerHandler& handler, uint32_t periodMs, uint32_t firstMs) = 0;
    // Waits for a handler that is running, unless called from inside it.
    virtual bool KillTimer(uint32_t id) = 0;
    // For callers whose lock the handler wants: a handler that runs now may still be running.
    virtual bool DropTimer(uint32_t id) = 0;
    virtual uint32_t KillTimersOf(tiTimerHandler& handler) = 0;
};

// The engine's event thread: runs the client's handlers, which run nowhere else, owed callbacks and
// timers, in no one's lock.
class tNotificationControl final : public tiNotificationPost, public tiTimers, private tThread {
public:
    using GeneralHandler = void (*)(void* context, const void* record);
    using DeviceHandler = void (*)(void* context);

    // `events`: the process-wide queue that carries notifications and owed callbacks in one order.
    // What is queued there may outlive this object, and then reaches nobody.
    tNotificationControl(tLog& log, tOwedCalls& events, const Clock& clock = Clock::System());
    ~tNotificationControl() override;

    // Under the life lock. Posting is refused while the thread is stopped.
    bool Start();
    void Stop();  // when the client has heard what is queued

    bool PostEvent(uint32_t code) override;
    bool PostChannelEvent(uint32_t code, uint32_t channel, uint32_t parameter) override;
    bool PostRecord(const tNotification& record) override;

    // A null function disables the handler. The old one may still be running: who promises the
    // client more calls FenceHandlers of the events queue, without locks that a handler may want.
    void SetHandler(GeneralHandler function, void* context);
    void SetAudioDeviceHandler(DeviceHandler function, void* context);
    void SetVideoDeviceHandler(DeviceHandler function, void* context);

    uint32_t AddTimer(tiTimerHandler& handler, uint32_t periodMs, uint32_t firstMs) override;
    bool KillTimer(uint32_t id) override;
    bool DropTimer(uint32_t id) override;
    uint32_t KillTimersOf(tiTimerHandler& handler) override;

private:
    struct Timer;
    struct Handlers;
    struct Record;

    void ThreadProc() override;
    uint32_t RunTimers();  // ms until the next is due
    void Insert(std::unique_ptr<Timer> timer);
    void WaitForHandler(tLockGuard& guard);

    tLog& log_;
    tOwedCalls& events_;
    const Clock& clock_;
    const std::shared_ptr<Handlers> handlers_;
    tLock timerLock_{LockRank::Timers, "timers"};
    std::list<std::unique_ptr<Timer>> timers_;
    uint32_t lastTimer_ = 0;
    std::unique_ptr<Timer> running_;  // off the list while its handler is called
    std::atomic<uint32_t> handlersEnded_{0};
};
