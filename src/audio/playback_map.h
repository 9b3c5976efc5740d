#pragma once

#include <atomic>
#include <cstdint>

#include "base/log.h"
#include "platform/thread.h"

// Starts and stops the devices for players.
class tiAudioRunControl {
public:
    virtual void RunForPlayback() = 0;
    virtual void StopAfterPlayback() = 0;  // unless the engine wants them

protected:
    ~tiAudioRunControl() = default;
};

// Keeps the devices running while there are players, and a moment longer.
class tPlaybackMap final : private tThread {
public:
    tPlaybackMap(tLog& log, tiAudioRunControl& run)
        : tThread("zel playback", LockRank::AudioControl), log_(log), run_(run) {}
    ~tPlaybackMap() override { tThread::Stop(); }

    using tThread::Start;
    using tThread::Stop;

    // Any thread, under any lock.
    void OnSpecialOutputs(int change);
    void OnLastEndpointGone();

private:
    void ThreadProc() override;

    tLog& log_;
    tiAudioRunControl& run_;
    std::atomic<int> specialOutputs_{0};
    std::atomic<bool> lastEndpointGone_{false};
    Event wake_{Event::Reset::Automatic};
};
