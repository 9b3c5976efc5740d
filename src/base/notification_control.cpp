#include "base/notification_control.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "base/pool.h"
#include "platform/per_process.h"

namespace {

constexpr uint32_t kIdleMs = 3000;
constexpr uint32_t kTimerShareMs = 50;
constexpr uint32_t kShortestPeriodMs = 10;
constexpr size_t kLargestRecord = 480;

// Ticks wrap.
bool IsLater(uint32_t a, uint32_t b) {
    return static_cast<int32_t>(a - b) > 0;
}

}  // namespace

struct tNotificationControl::Timer {
    uint32_t id;
    tiTimerHandler* handler;
    uint32_t periodMs;
    uint32_t due;
    bool killed = false;
};

// Shared with the queued notifications, which may be delivered after the control is gone.
struct tNotificationControl::Handlers {
    template <typename Function>
    struct Pair {
        Function function = nullptr;
        void* context = nullptr;
    };

    tLock lock{LockRank::Timers, "notification handlers"};
    Pair<GeneralHandler> general;
    Pair<DeviceHandler> audioDevices;
    Pair<DeviceHandler> videoDevices;

    void Deliver(const tNotification& record) {
        std::unique_lock guard(lock);
        const auto all = general;
        Pair<DeviceHandler> devices;
        if (record.code == ZEL_EVENT_AUDIO_DEVICES) devices = audioDevices;
        if (record.code == ZEL_EVENT_VIDEO_DEVICES) devices = videoDevices;
        guard.unlock();

        const tClientCallScope scope(ClientCall::Event);
        if (devices.function) devices.function(devices.context);
        if (all.function) all.function(all.context, &record);
    }

    template <typename Function>
    void Set(Pair<Function>& pair, Function function, void* context) {
        const tLockGuard guard(lock);
        pair = {function, context};
    }
};

// A notification on its way.
struct tNotificationControl::Record {
    std::shared_ptr<Handlers> handlers;
    alignas(8) std::array<std::byte, kLargestRecord> bytes;

    tNotification& Head() { return *reinterpret_cast<tNotification*>(bytes.data()); }

    // What is queued may outlive the engine.
    static tBlockPool& Pool() {
        return PerProcess([] { return new tBlockPool(sizeof(Record)); });
    }
};

tNotificationControl::tNotificationControl(tLog& log, tOwedCalls& events, const Clock& clock)
    : tThread("notifications", LockRank::Events),
      log_(log),
      events_(events),
      clock_(clock),
      handlers_(std::make_shared<Handlers>()) {}

tNotificationControl::~tNotificationControl() {
    Stop();
    SetHandler(nullptr, nullptr);
    SetAudioDeviceHandler(nullptr, nullptr);
    SetVideoDeviceHandler(nullptr, nullptr);
}

bool tNotificationControl::Start() {
    return tThread::Start();
}
void tNotificationControl::Stop() {
    tThread::Stop();
}

bool tNotificationControl::PostEvent(uint32_t code) {
    return PostRecord({sizeof(tNotification), code, 0});
}

bool tNotificationControl::PostChannelEvent(uint32_t code, uint32_t channel, uint32_t parameter) {
    const tChannelNotification record{{sizeof record, code, 0}, channel, parameter};
    return PostRecord(record.head);
}

bool tNotificationControl::PostRecord(const tNotification& record) {
    if (!IsRunning() || record.size < sizeof record || record.size > kLargestRecord) return false;
    void* const memory = Record::Pool().Alloc(sizeof(Record));
    if (!memory) return false;
    auto* const copy = new (memory) Record{handlers_, {}};
    std::memcpy(copy->bytes.data(), &record, record.size);
    copy->Head().timeStamp = clock_.WallMicros();

    // Channel events leave the queue together with what else is owed to their channel.
    const bool ofChannel = record.size == sizeof(tChannelNotification) &&
                           record.code >= ZEL_EVENT_STARTED && record.code < ZEL_EVENT_PLAYER_END;
    const uint32_t owner =
        ofChannel ? reinterpret_cast<const tChannelNotification&>(copy->Head()).channel : 0;
    // One pointer fits into the queue's call, which then takes nothing from the heap.
    events_.Post(
        owner,
        [copy] {
            copy->handlers->Deliver(copy->Head());
            copy->~Record();
            FreeBlock(copy);
        },
        tOwedCalls::Kind::Handler);
    return true;
}

void tNotificationControl::SetHandler(GeneralHandler function, void* context) {
    handlers_->Set(handlers_->general, function, context);
}

void tNotificationControl::SetAudioDeviceHandler(DeviceHandler function, void* context) {
    handlers_->Set(handlers_->audioDevices, function, context);
}

void tNotificationControl::SetVideoDeviceHandler(DeviceHandler function, void* context) {
    handlers_->Set(handlers_->videoDevices, function, context);
}

uint32_t tNotificationControl::AddTimer(tiTimerHandler& handler, uint32_t periodMs,
                                        uint32_t firstMs) {
    if (periodMs != 0) periodMs = std::max(periodMs, kShortestPeriodMs);
    uint32_t id;
    {
        const tLockGuard guard(timerLock_);
        if (++lastTimer_ == 0) ++lastTimer_;
        id = lastTimer_;
        Insert(std::make_unique<Timer>(Timer{id, &handler, periodMs, clock_.TickMs() + firstMs}));
    }
    events_.Posted().Set();
    return id;
}

// Equal due times keep their order of insertion.
void tNotificationControl::Insert(std::unique_ptr<Timer> timer) {
    const auto place = std::find_if(timers_.begin(), timers_.end(),
                                    [&](const auto& t) { return IsLater(t->due, timer->due); });
    timers_.insert(place, std::move(timer));
}

bool tNotificationControl::DropTimer(uint32_t id) {
    const tLockGuard guard(timerLock_);
    if (running_ && running_->id == id) {
        running_->killed = true;
        return true;
    }
    return std::erase_if(timers_, [&](const auto& t) { return t->id == id; }) != 0;
}

bool tNotificationControl::KillTimer(uint32_t id) {
    std::unique_lock guard(timerLock_);
    if (running_ && running_->id == id) {
        WaitForHandler(guard);
        return true;
    }
    return std::erase_if(timers_, [&](const auto& t) { return t->id == id; }) != 0;
}

uint32_t tNotificationControl::KillTimersOf(tiTimerHandler& handler) {
    std::unique_lock guard(timerLock_);
    const auto removed =
        std::erase_if(timers_, [&](const auto& t) { return t->handler == &handler; });
    if (running_ && running_->handler == &handler) WaitForHandler(guard);
    return static_cast<uint32_t>(removed);
}

// Kills the timer that is running.
void tNotificationControl::WaitForHandler(tLockGuard& guard) {
    running_->killed = true;
    const uint32_t ended = handlersEnded_;
    guard.unlock();
    if (IsCurrent()) return;
    CheckMayWaitFor(LockRank::Events, "notifications");
    handlersEnded_.wait(ended);
}

void tNotificationControl::ThreadProc() {
    const tLogScope scope(&log_, kLogWarnings, "tNotificationControl::ThreadProc()");
    uint32_t timeout = kIdleMs;
    while (WaitAny({&StopEvent(), &events_.Posted()}, timeout) != 1) {
        while (!StopEvent().IsSet() && events_.RunOne()) {
        }
        timeout = std::min(RunTimers(), kIdleMs);
    }
    events_.RunAll();
}

uint32_t tNotificationControl::RunTimers() {
    const uint32_t begun = clock_.TickMs();
    std::unique_lock guard(timerLock_);
    for (;;) {
        if (timers_.empty()) return kIdleMs;
        const uint32_t now = clock_.TickMs();
        if (IsLater(timers_.front()->due, now)) return timers_.front()->due - now;
        // Notifications go before more timers.
        if (now - begun >= kTimerShareMs) return 1;

        running_ = std::move(timers_.front());
        timers_.pop_front();
        guard.unlock();
        bool keep = true;
        TryStep([&] { keep = running_->handler->OnTimer(running_->id); });
        guard.lock();
        auto timer = std::exchange(running_, nullptr);
        if (keep && timer->periodMs != 0 && !timer->killed) {
            const uint32_t late = clock_.TickMs() - timer->due;
            timer->due += late - late % timer->periodMs + timer->periodMs;
            Insert(std::move(timer));
        }
        ++handlersEnded_;
        handlersEnded_.notify_all();
    }
}
