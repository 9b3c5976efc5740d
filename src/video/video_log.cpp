/*
 * Shares one log among its holders and remembers the level for it. Only a weak pointer is kept, so
 * the log ends with its last holder, and the next AcquireVideoLog makes another at the remembered
 * level. One lock covers pointer and level together, so a new log can't miss a change of level
 * made at the same time.
 */
#include "video/video_log.h"

#include "base/log.h"
#include "platform/lock.h"
#include "platform/per_process.h"

namespace {

struct VideoLog {
    tLock lock{LockRank::VideoLog, "video log"};
    std::weak_ptr<tLog> log;
    uint32_t level = kLogNone;
};

VideoLog& Video() {
    return PerProcess([] { return new VideoLog; });
}

}  // namespace

std::shared_ptr<tLog> AcquireVideoLog() {
    VideoLog& video = Video();
    const tLockGuard guard(video.lock);
    std::shared_ptr<tLog> log = video.log.lock();
    if (log) return log;
    log = std::make_shared<tLog>("VideoEngine.log", "Video");
    log->SetLevel(video.level);
    video.log = log;
    return log;
}

bool SetVideoLogLevel(uint32_t level) {
    if (level > kLogFull) return false;
    VideoLog& video = Video();
    const tLockGuard guard(video.lock);
    const std::shared_ptr<tLog> log = video.log.lock();
    // An unchanged level is not set again, and one that the log refuses is not remembered.
    if (log && log->GetLevel() != level && !log->SetLevel(level)) return false;
    video.level = level;
    return true;
}

bool MoveVideoLog() {
    VideoLog& video = Video();
    const tLockGuard guard(video.lock);
    const std::shared_ptr<tLog> log = video.log.lock();
    if (!log || video.level == kLogNone) return true;
    log->SetLevel(kLogNone);
    return log->SetLevel(video.level);
}

uint32_t GetVideoLogLevel() {
    VideoLog& video = Video();
    const tLockGuard guard(video.lock);
    return video.level;
}
