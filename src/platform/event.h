#pragma once

#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <mutex>
#include <span>

// A signal between threads that can be waited on together with others.
class Event {
public:
    enum class Reset {
        Manual,     // stays signalled until it is reset
        Automatic,  // one successful wait takes the signal away
    };
    static constexpr uint32_t kForever = 0xFFFFFFFF;

    explicit Event(Reset reset, bool signalled = false);
    ~Event();
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    void Set();
    void Clear();
    bool IsSet() const { return signalled_.load(std::memory_order_acquire); }

    // False when the time runs out.
    bool Wait(uint32_t ms = kForever);

    // For poll() beside sockets and timers; readable while the event is signalled.
    int Descriptor() const { return fd_; }

private:
    friend int WaitAny(std::span<Event* const> events, uint32_t ms);
    bool Take();

    std::mutex mutex_;
    const Reset reset_;
    std::atomic<bool> signalled_;
    int fd_;
};

// Waits until one of the events is signalled: its index + 1, the lowest first, or 0 when the time
// runs out. Only the returned event loses an automatic signal. Null entries are passed over. At
// most 16 events.
int WaitAny(std::span<Event* const> events, uint32_t ms);
inline int WaitAny(std::initializer_list<Event*> events, uint32_t ms) {
    return WaitAny(std::span<Event* const>(events.begin(), events.size()), ms);
}
