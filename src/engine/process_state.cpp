/*
 * Supplies the process-wide objects through PerProcess(), each made with new and not deleted here.
 */
#include "engine/process_state.h"

#include "platform/per_process.h"

tLock& LifeLock() {
    return PerProcess([] { return new tLock(LockRank::Life, "life"); });
}

tFairLock& ApiLock() {
    return PerProcess([] { return new tFairLock(LockRank::Api, "API"); });
}

tOwedCalls& EngineEvents() {
    return PerProcess([] { return new tOwedCalls(LockRank::Events, "events"); });
}

tChannelTable& Channels() {
    return PerProcess([] { return new tChannelTable; });
}

// A plain static is enough, as this atomic has no destructor that does anything at exit. The level
// is 0 until it is set.
std::atomic<uint32_t>& GlobalLogLevel() {
    static std::atomic<uint32_t> level{0};
    return level;
}
