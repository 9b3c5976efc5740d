#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>

#include "platform/thread.h"

class tStreamRecorder;

// Moves sound from the mixer into the sinks of all recorders. Its thread runs while there is one.
class tStreamPump final : private tThread {
public:
    tStreamPump() : tThread("recorders", LockRank::Mixer) {}
    ~tStreamPump() override { Close(); }

    // False when there is no thread for it.
    bool Add(std::shared_ptr<tStreamRecorder> recorder);
    // When it returns, no step of the recorder runs, except on the pump's own thread.
    void Remove(const tStreamRecorder& recorder);
    void Close();  // stops all recorders

private:
    void ThreadProc() override;
    std::shared_ptr<tStreamRecorder> TakeNext(size_t& count);

    tLock lock_{LockRank::PumpList, "recorder list"};
    std::deque<std::shared_ptr<tStreamRecorder>> recorders_;
    const tStreamRecorder* stepping_ = nullptr;
    std::atomic<uint32_t> stepsEnded_{0};
};
