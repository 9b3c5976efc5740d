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

    explicit Event(Reset reset, bool signalled = false) : reset_(reset), signalled_(signalled) {}
    ~Event();
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    void Set();
    void Clear();
    bool IsSet() const { return signalled_.load(std::memory_order_acquire); }

    // False when the time runs out.
    bool Wait(uint32_t ms = kForever);

    // For poll() beside sockets: readable while the event is signalled. An event has a descriptor
    // only from the first call of OpenDescriptor on; false when the system has none left.
    bool OpenDescriptor();
    int Descriptor() const { return fd_; }

private:
    struct Link;  // to a thread that sleeps until the event is signalled
    friend int WaitAnyUntil(std::span<Event* const> events, int64_t end);
    bool Take();
    void Enter(Link& link);
    void Leave(Link& link);

    std::mutex mutex_;
    const Reset reset_;
    std::atomic<bool> signalled_;
    Link* links_ = nullptr;
    std::atomic<int> fd_{-1};
};

// Waits until one of the events is signalled: its index + 1, the lowest first, or 0 when the time
// runs out. Only the returned event loses an automatic signal. Null entries are passed over. At
// most 16 events.
int WaitAny(std::span<Event* const> events, uint32_t ms);
// The same until a moment of CLOCK_MONOTONIC, in nanoseconds.
int WaitAnyUntil(std::span<Event* const> events, int64_t end);
inline int WaitAny(std::initializer_list<Event*> events, uint32_t ms) {
    return WaitAny(std::span<Event* const>(events.begin(), events.size()), ms);
}
