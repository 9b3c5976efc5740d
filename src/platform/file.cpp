#include "platform/file.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "platform/clock.h"

namespace {

// How long a named pipe may keep us waiting: until its writer has started, and later, when the
// voice of all calls waits too.
constexpr int kFirstInputMs = 500;
constexpr int kNextInputMs = 100;

// Files always have some.
bool WaitForInput(int fd, int ms) {
    const Clock& clock = Clock::System();
    const uint32_t start = clock.TickMs();
    pollfd waited{fd, POLLIN, 0};
    int result = 0;
    do {
        result = poll(&waited, 1, std::max(ms - static_cast<int>(clock.TickMs() - start), 0));
    } while (result < 0 && errno == EINTR);
    return result > 0;
}

}  // namespace

tWin32File::~tWin32File() {
    Close();
}

bool tWin32File::Open(const std::string& path, Mode mode, bool text, unsigned permissions) {
    Close();
    text_ = text;
    const bool writes = mode == Mode::Write;
    const int flags = O_CLOEXEC | O_NONBLOCK | (writes ? O_WRONLY | O_CREAT : O_RDONLY);
    const int fd = open(path.c_str(), flags, permissions);
    if (fd < 0) return false;
    // Emptied only once the lock is held: another instance may be writing this very file. Some file
    // systems have no locks.
    const bool isTaken = writes && flock(fd, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    const bool isReady = writes ? !isTaken && (ftruncate(fd, 0) == 0 || errno == EINVAL)
                                : WaitForInput(fd, kFirstInputMs);
    if (!isReady) {
        close(fd);
        return false;
    }
    fd_ = fd;
    return true;
}

bool tWin32File::Close() {
    return fd_ < 0 || close(std::exchange(fd_, -1)) == 0;
}

size_t tWin32File::Read(std::span<std::byte> out) {
    size_t done = 0;
    while (done < out.size()) {
        const ssize_t got = read(fd_, out.data() + done, out.size() - done);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0 && errno == EAGAIN && WaitForInput(fd_, kNextInputMs)) continue;
        if (got <= 0) break;
        done += static_cast<size_t>(got);
    }
    return done;
}

bool tWin32File::WriteAll(const std::byte* data, size_t size) {
    while (size > 0) {
        const ssize_t put = write(fd_, data, size);
        if (put < 0 && errno == EINTR) continue;
        if (put < 0) return false;
        data += put;
        size -= static_cast<size_t>(put);
    }
    return true;
}

// What was begun would stand between the data before it and what is written when the disk has room
// again.
void tWin32File::TakeBack(uint64_t start) {
    const bool isLast = lseek(fd_, 0, SEEK_CUR) == lseek(fd_, 0, SEEK_END);
    [[maybe_unused]] const bool cut = isLast && ftruncate(fd_, static_cast<off_t>(start)) == 0;
    Seek(start);
}

size_t tWin32File::Write(std::span<const std::byte> data) {
    if (!text_) {
        const uint64_t start = Position();
        if (WriteAll(data.data(), data.size())) return data.size();
        TakeBack(start);
        return 0;
    }

    static constexpr std::byte kCrLf[] = {std::byte{'\r'}, std::byte{'\n'}};
    size_t done = 0;
    while (done < data.size()) {
        const auto* line = data.data() + done;
        const auto* feed = static_cast<const std::byte*>(memchr(line, '\n', data.size() - done));
        const size_t length = feed ? size_t(feed - line) : data.size() - done;
        if (!WriteAll(line, length)) break;
        done += length;
        if (feed) {
            if (!WriteAll(kCrLf, sizeof kCrLf)) break;
            ++done;
        }
    }
    return done;
}

bool tWin32File::Seek(uint64_t position) {
    return lseek(fd_, static_cast<off_t>(position), SEEK_SET) >= 0;
}

uint64_t tWin32File::Position() const {
    const off_t position = lseek(fd_, 0, SEEK_CUR);
    return position < 0 ? 0 : static_cast<uint64_t>(position);
}
