/*
 * Pumps its players in turn on one thread, which the first Play starts; while there are players it
 * pumps again after 20 ms or sooner, else it sleeps until wake_.
 */
#include "audio/playback/playback_thread.h"

namespace {

constexpr uint32_t kPumpMs = 20;

}  // namespace

bool tPlaybackThread::Play(uint32_t handle, std::unique_ptr<tWaveOutPlayer> player) {
    if (!IsRunning() && !tThread::Start()) return false;
    const tLockGuard guard(lock_);
    players_[handle] = std::move(player);
    // Ends the endless wait that holds while there are no players.
    wake_.Set();
    return true;
}

void tPlaybackThread::Stop(uint32_t handle) {
    // PumpAll holds the same lock, so once this returns the player is gone and no longer pumped.
    const tLockGuard guard(lock_);
    players_.erase(handle);
}

void tPlaybackThread::StopAllBut(uint32_t handle) {
    const tLockGuard guard(lock_);
    std::erase_if(players_, [handle](auto& entry) { return entry.first != handle; });
}

void tPlaybackThread::ThreadProc() {
    SetThreadPriority(ThreadPriority::Highest);
    constexpr int kStop = 1;
    while (WaitAny({&StopEvent(), &wake_}, PumpAll() ? kPumpMs : Event::kForever) != kStop) {
    }
}

// Whether any goes on.
bool tPlaybackThread::PumpAll() {
    const tLockGuard guard(lock_);
    std::erase_if(players_, [](auto& entry) {
        bool goesOn = true;
        TryStep([&] { goesOn = entry.second->Pump(); });
        return !goesOn;
    });
    return !players_.empty();
}
