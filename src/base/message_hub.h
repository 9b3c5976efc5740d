#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <list>

#include "base/log.h"
#include "platform/thread.h"

// Messages of the system's watchers: devices come and go, volumes move.
enum SystemMessage : uint32_t {
    kDeviceChange = 0x219,
    kMixerControlChange = 0x3D1,
    kSoundServerChange = 0x8001,  // the sound server's lists or defaults changed
    kCameraChange = 0x8002,       // cameras came or went
};

class tiMessageHandler {
public:
    virtual ~tiMessageHandler() = default;
    virtual void OnMessage(uint32_t message, uintptr_t first, uintptr_t second) = 0;
};

// Fans messages out to subscribers on a thread of its own, with no lock held. Watchers only post,
// so that no thread of the system ever enters the engine.
class tMessageHub final : private tThread {
public:
    explicit tMessageHub(tLog* log);
    ~tMessageHub() override;

    bool Start();
    void Stop();

    void Post(uint32_t message, uintptr_t first = 0, uintptr_t second = 0);

    // Subscribers of one message are called in the order they came. The cookie is never 0.
    uint32_t Subscribe(tiMessageHandler& handler, uint32_t message);
    // After these return, the handler is not called again; they wait for a call that is running,
    // except from inside it.
    bool Unsubscribe(uint32_t cookie);
    uint32_t UnsubscribeAll(tiMessageHandler& handler);

private:
    struct Subscriber {
        uint32_t cookie;
        uint32_t message;
        tiMessageHandler* handler;
    };
    struct Message {
        uint32_t message;
        uintptr_t first;
        uintptr_t second;
    };

    void ThreadProc() override;
    void Dispatch(const Message& message);
    void WaitForCall(uint32_t ended);

    tLog* const log_;
    tLock lock_{LockRank::MessageSubscribers, "message subscribers"};
    std::list<Subscriber> subscribers_;
    std::deque<Message> queue_;
    uint32_t lastCookie_ = 0;
    uint32_t calling_ = 0;  // the cookie whose handler runs
    const tiMessageHandler* callingHandler_ = nullptr;
    Event wake_{Event::Reset::Automatic};
    std::atomic<uint32_t> callsEnded_{0};
};
