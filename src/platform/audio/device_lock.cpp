#include "platform/audio/device_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace {

// The session's own folder, else one in /tmp that nobody else may have made.
std::string Folder() {
    if (const char* const session = secure_getenv("XDG_RUNTIME_DIR"); session && *session == '/') {
        return session;
    }
    const std::string own = "/tmp/zelaudio-" + std::to_string(geteuid());
    mkdir(own.c_str(), 0700);
    struct stat state;
    const bool isOurs = lstat(own.c_str(), &state) == 0 && S_ISDIR(state.st_mode) &&
                        state.st_uid == geteuid() && (state.st_mode & 077) == 0;
    return isOurs ? own : "";
}

// Names may be longer than a file's may: then their end becomes a number.
std::string FileName(const std::string& name) {
    constexpr size_t kLongest = 200;
    if (name.size() <= kLongest) return name;
    uint64_t hash = 0xCBF29CE484222325;
    for (const char c : name) hash = (hash ^ uint8_t(c)) * 0x100000001B3;
    char end[17];
    std::snprintf(end, sizeof(end), "%016llX", static_cast<unsigned long long>(hash));
    return name.substr(0, kLongest) + end;
}

}  // namespace

DeviceLock::Result DeviceLock::Take(const std::string& name) {
    Release();
    const std::string folder = Folder();
    if (folder.empty()) return Result::Failed;
    const std::string path = folder + "/" + FileName(name);
    fd_ = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (fd_ < 0) return Result::Failed;
    const bool isFirst = flock(fd_, LOCK_EX | LOCK_NB) == 0;
    // All holders share it, so that it stays taken when the first one leaves.
    if (flock(fd_, LOCK_SH | LOCK_NB) != 0 && isFirst) return Result::Failed;
    return isFirst ? Result::First : Result::Shared;
}

void DeviceLock::Release() {
    if (fd_ >= 0) close(fd_);
    fd_ = -1;
}
