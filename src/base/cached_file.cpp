#include "base/cached_file.h"

#include <array>
#include <vector>

#include "base/log.h"
#include "platform/clock.h"
#include "platform/per_process.h"
#include "platform/thread.h"

namespace {

constexpr uint32_t kRingBytes = 0x100000;
constexpr uint32_t kPieceBytes = 32768;
constexpr uint32_t kQuietMs = 5000;
constexpr uint32_t kWakeMs = 1000;

std::atomic<uint32_t> largestFill{0};

}  // namespace

// Carries the rings of all open files to the disk. Its thread runs while there is one.
class tCachedFileFlusher final : private tThread {
public:
    static tCachedFileFlusher& Instance() {
        return PerProcess([] { return new tCachedFileFlusher; });
    }

    void Register(tCachedFile& file) {
        const std::lock_guard owner(startStop_);
        {
            const tLockGuard guard(lock_);
            files_.push_back(&file);
        }
        if (!IsRunning()) Start();
    }

    void Unregister(tCachedFile& file) {
        const std::lock_guard owner(startStop_);
        bool last;
        {
            const tLockGuard guard(lock_);
            while (file.FlushStep(true) > 0) {
            }
            std::erase(files_, &file);
            last = files_.empty();
        }
        if (last) Stop();
    }

private:
    tCachedFileFlusher() : tThread("flusher", LockRank::Flusher) {}

    void ThreadProc() override {
        SetThreadPriority(ThreadPriority::BelowNormal);
        while (!StopEvent().Wait(kWakeMs)) {
            const tLockGuard guard(lock_);
            for (tCachedFile* file : files_) {
                while (file->FlushStep(false) > 0) {
                }
            }
        }
    }

    std::mutex startStop_;  // of the platform kind: no code but this holds it
    tLock lock_{LockRank::Flusher, "flusher"};
    std::vector<tCachedFile*> files_;
};

bool tCachedFile::Open(const std::string& name, bool text) {
    Close();
    std::string path;
    if (!MakeLogFilePath(name.c_str(), path)) path = name;
    // Logs and traces hold keys and what was said.
    if (!file_.Open(path, tWin32File::Mode::Write, text, 0600)) return false;
    ring_.Init(kRingBytes);
    lastFlush_ = 0;
    open_ = true;
    tCachedFileFlusher::Instance().Register(*this);
    return true;
}

void tCachedFile::Close() {
    if (!open_) return;
    tCachedFileFlusher::Instance().Unregister(*this);
    open_ = false;
    file_.Close();
    ring_.Free();
}

uint32_t tCachedFile::Write(const void* data, uint32_t length) {
    if (!open_) return 0;
    uint32_t never = 0;
    lastFlush_.compare_exchange_strong(never, Clock::System().TickMs());
    return ring_.Write(data, length);
}

uint32_t tCachedFile::FlushStep(bool force) {
    const uint32_t fill = ring_.GetFill();
    if (fill > largestFill.load(std::memory_order_relaxed)) largestFill = fill;
    if (fill == 0) return 0;

    const uint32_t now = Clock::System().TickMs();
    if (!force && fill < kPieceBytes && now - lastFlush_ < kQuietMs) return 0;

    std::array<std::byte, kPieceBytes> piece;
    const uint32_t taken = ring_.Read(piece.data(), kPieceBytes);
    lastFlush_ = now;
    file_.Write({piece.data(), taken});
    return taken;
}

uint32_t tCachedFile::LargestFill() {
    return largestFill;
}
