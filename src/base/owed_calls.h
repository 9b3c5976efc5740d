#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>

#include "platform/event.h"
#include "platform/lock.h"

// Client code that is queued under the engine's locks and called later without them, in the order
// of posting: callbacks, which whoever ends what they belong to may run himself, and handlers,
// which leave the queue on its own thread alone.
class tOwedCalls {
public:
    using Call = std::function<void()>;
    enum class Kind {
        Callback,  // under the run lock; whoever finishes the queue waits for it
        Handler,   // without it: only FenceHandlers waits
    };

    tOwedCalls(LockRank runRank, const char* name) : run_(runRank, name) {}

    // Signalled by each post, for the thread that runs the calls.
    Event& Posted() { return posted_; }

    // Any thread, under any lock but leaves. `owner` says whom the call concerns: a channel handle
    // or another number that Finish names; 0 for nobody.
    void Post(uint32_t owner, Call call, Kind kind = Kind::Callback);

    // For the one thread that runs handlers. Runs the first call; false when there is none. Lets
    // threads in Finish go first.
    bool RunOne();
    // Runs what is queued now.
    void RunAll();

    // Runs the callbacks that are owed until now to one owner, or to all (0). When it returns they
    // have returned, wherever they ran; but for the caller itself, when it is one.
    void Finish(uint32_t owner = 0);

    // Waits until no callback runs: after one was replaced.
    void Fence();

    // Waits until no handler runs, except inside a call of this queue.
    void FenceHandlers();

private:
    struct Item {
        uint64_t number;
        uint32_t owner;
        Kind kind;
        Call call;
    };
    // What a thread may take from the queue.
    struct Share {
        uint32_t owner;  // 0: everybody's
        uint64_t before;
        bool handlers;
    };
    uint64_t End();
    bool Take(const Share& share, Item& out);
    bool RunNext(const Share& share);

    tLock run_;
    tLock queueLock_{LockRank::OwedCallQueue, "owed call queue"};
    std::list<Item> queue_;
    std::list<Item> spare_;  // nodes for later posts, so that these needn't allocate
    uint64_t next_ = 0;
    std::atomic<uint32_t> waiting_{0};
    std::atomic<bool> handlerRuns_{false};
    std::atomic<uint32_t> handlersEnded_{0};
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
