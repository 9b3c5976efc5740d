#pragma once

#include <cstdint>
#include <functional>
#include <utility>

#include "platform/lock.h"

// Where a stream's own clock stands.
struct tClockInfo {
    uint32_t timestamp = 0;
    uint32_t clockRate = 8000;
    bool hasWallClock = false;
    uint64_t wallClock = 0;  // NTP time of the timestamp
};

// Asks an encoder or a participant for its clock, from any thread and also after it is gone. Held
// by std::shared_ptr; the owner detaches it before it takes apart what the function reads.
class tCallbackRef {
public:
    // Takes no lock.
    using Function = std::function<bool(tClockInfo&)>;

    explicit tCallbackRef(Function function) : function_(std::move(function)) {}

    // False when the owner is gone.
    bool Invoke(tClockInfo& info) const {
        tLockGuard guard(lock_);
        return function_ && function_(info);
    }

    // When it returns, the function no longer runs.
    void Detach() {
        tLockGuard guard(lock_);
        function_ = nullptr;
    }

private:
    mutable tLock lock_{LockRank::CallbackReference, "callback reference"};
    Function function_;
};
