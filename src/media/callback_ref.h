#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <utility>

#include "platform/lock.h"

// Where a stream's own clock stands.
struct tClockInfo {
    uint32_t timestamp = 0;
    uint32_t clockRate = 8000;
    std::optional<uint64_t> wallClock{};  // NTP, of the last packet that got a time
};

// Asks an encoder or a participant for its clock, from any thread and also when it is gone. The
// owner detaches it before it takes apart what the function reads.
class tCallbackRef {
public:
    using Function = std::function<tClockInfo()>;  // takes no lock

    explicit tCallbackRef(Function function) : function_(std::move(function)) {}

    // False when the owner is gone.
    bool Invoke(tClockInfo& info) const {
        const tLockGuard guard(lock_);
        if (function_) info = function_();
        return function_ != nullptr;
    }

    // When it returns, the function no longer runs.
    void Detach() {
        const tLockGuard guard(lock_);
        function_ = nullptr;
    }

private:
    mutable tLock lock_{LockRank::CallbackReference, "callback reference"};
    Function function_;
};
