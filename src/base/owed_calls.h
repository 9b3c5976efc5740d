#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>

#include "platform/event.h"
#include "platform/lock.h"

// Client callbacks that are queued under the engine's locks and made later without them, in the
// order of posting.
class tOwedCalls {
public:
    using Call = std::function<void()>;
    enum class Under {
        RunLock,  // one at a time; whoever finishes the queue waits for it
        NoLock,   // it is left before the call: for handlers that only FenceHandlers awaits
    };

    tOwedCalls(LockRank runRank, const char* name) : run_(runRank, name) {}

    // Signalled by each post, for the thread that runs the calls.
    Event& Posted() { return posted_; }

    // Any thread, under any lock but leaves. `owner` says whom the call concerns: a channel handle
    // or another number that Finish names; 0 for nobody.
    void Post(uint32_t owner, Call call, Under under = Under::RunLock);

    // Runs the first call; false when there is none. Lets threads in Finish go first.
    bool RunOne();

    // Runs all that is owed until now to one owner, or to all (0). When it returns, those under the
    // run lock have returned, wherever they ran; but for the call itself, when it comes from one.
    void Finish(uint32_t owner = 0);

    // Waits until no call runs under the run lock: after a callback was replaced.
    void Fence();

    // Waits until no handler runs without the lock, except inside a call of this queue.
    void FenceHandlers();

private:
    struct Item {
        uint64_t number;
        uint32_t owner;
        Under under;
        Call call;
    };
    bool Take(uint32_t owner, uint64_t before, Item& out);
    bool RunNext(uint32_t owner, uint64_t before);

    tLock run_;
    tLock queueLock_{LockRank::OwedCallQueue, "owed call queue"};
    std::list<Item> queue_;
    std::list<Item> spare_;  // nodes for later posts, so that these needn't allocate
    uint64_t next_ = 0;
    std::atomic<uint32_t> waiting_{0};
    std::atomic<uint32_t> handlersRunning_{0};
    Event posted_{Event::Reset::Automatic};
};

// What a thread may call while it runs client code.
enum class ClientCall {
    None,    // not in a callback
    Event,   // all exports but ZelExit
    Packet,  // the send callback of an application transport: only PushMediaPacket
    Data,    // under the engine's locks: no export
};

// Marks the calling thread while it runs a client callback. Place one around each such call.
class tClientCallScope {
public:
    explicit tClientCallScope(ClientCall kind);
    ~tClientCallScope();
    tClientCallScope(const tClientCallScope&) = delete;
    tClientCallScope& operator=(const tClientCallScope&) = delete;

    static ClientCall Current();  // the strictest around the calling thread

private:
    const ClientCall before_;
};
