#pragma once

#include <cstdint>

#include "platform/lock.h"

class tMediaEngine;

// A part of the engine that several users open and start: the first one really does it, the last
// one undoes it. The hooks run under the part's lock and answer result codes.
class tEngineComponent {
public:
    tEngineComponent(tMediaEngine& engine, LockRank rank, const char* name)
        : engine_(engine), lock_(rank, name) {}
    virtual ~tEngineComponent() = default;
    tEngineComponent(const tEngineComponent&) = delete;
    tEngineComponent& operator=(const tEngineComponent&) = delete;

    uint32_t Open();
    void Close();
    void CloseAll();  // whoever has it open
    uint32_t Start();
    void Stop();
    bool IsStarted() {
        const tLockGuard guard(lock_);
        return started_ != 0;
    }

protected:
    virtual uint32_t OpenImpl() = 0;
    virtual void CloseImpl() = 0;
    virtual uint32_t StartImpl() = 0;
    virtual void StopImpl() = 0;

    tMediaEngine& engine_;
    tLock lock_;

private:
    uint32_t opened_ = 0;
    uint32_t started_ = 0;
};
