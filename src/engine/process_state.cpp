#include "engine/process_state.h"

tLock& LifeLock() {
    static auto& lock = *new tLock(LockRank::Life, "life");
    return lock;
}

tLock& ApiLock() {
    static auto& lock = *new tLock(LockRank::Api, "API");
    return lock;
}

tOwedCalls& EngineEvents() {
    static auto& events = *new tOwedCalls(LockRank::Events, "events");
    return events;
}

tChannelTable& Channels() {
    static auto& table = *new tChannelTable;
    return table;
}

std::atomic<uint32_t>& GlobalLogLevel() {
    static std::atomic<uint32_t> level{0};
    return level;
}
