#pragma once

#include <cstdint>
#include <map>

#include "audio/playback/wave_out_player.h"
#include "platform/thread.h"

// Keeps the players going that have a device of their own. Any thread may call.
class tPlaybackThread final : private tThread {
public:
    tPlaybackThread() : tThread("ringing", LockRank::Playback) {}
    ~tPlaybackThread() override { tThread::Stop(); }

    // False when there is no thread for it. A player of the same handle ends.
    bool Play(uint32_t handle, std::unique_ptr<tWaveOutPlayer> player);
    void Stop(uint32_t handle);
    void StopAllBut(uint32_t handle);

private:
    void ThreadProc() override;
    bool PumpAll();

    tLock lock_{LockRank::Playback, "ringing"};
    std::map<uint32_t, std::unique_ptr<tWaveOutPlayer>> players_;
    Event wake_{Event::Reset::Automatic};
};
