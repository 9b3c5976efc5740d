#include "platform/file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

tWin32File::~tWin32File() { Close(); }

bool tWin32File::Open(const std::string& path, Mode mode, bool text, unsigned permissions) {
    Close();
    text_ = text;
    int flags = O_CLOEXEC;
    switch (mode) {
        case Mode::Read: flags |= O_RDONLY; break;
        case Mode::Write: flags |= O_WRONLY | O_CREAT; break;
        case Mode::Temporary: flags |= O_RDWR | O_CREAT; break;
    }
    const int fd = open(path.c_str(), flags, permissions);
    if (fd < 0) {
        error_ = errno;
        return false;
    }
    // Emptied only once the lock is held: another instance may be writing this very file.
    const bool mine = mode == Mode::Read ||
                      (flock(fd, LOCK_EX | LOCK_NB) == 0 && (ftruncate(fd, 0) == 0 || errno == EINVAL));
    if (!mine) {
        error_ = errno;
        close(fd);
        return false;
    }
    if (mode == Mode::Temporary) unlink(path.c_str());
    fd_ = fd;
    return true;
}

bool tWin32File::Close() {
    if (fd_ < 0) return true;
    const int fd = fd_;
    fd_ = -1;
    if (close(fd) == 0) return true;
    error_ = errno;
    return false;
}

size_t tWin32File::Read(std::span<std::byte> out) {
    size_t done = 0;
    while (done < out.size()) {
        const ssize_t got = read(fd_, out.data() + done, out.size() - done);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) error_ = errno;
        if (got <= 0) break;
        done += static_cast<size_t>(got);
    }
    return done;
}

bool tWin32File::WriteAll(const std::byte* data, size_t size) {
    while (size > 0) {
        const ssize_t put = write(fd_, data, size);
        if (put < 0 && errno == EINTR) continue;
        if (put < 0) {
            error_ = errno;
            return false;
        }
        data += put;
        size -= static_cast<size_t>(put);
    }
    return true;
}

size_t tWin32File::Write(std::span<const std::byte> data) {
    if (!text_) return WriteAll(data.data(), data.size()) ? data.size() : 0;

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
    if (lseek(fd_, static_cast<off_t>(position), SEEK_SET) >= 0) return true;
    error_ = errno;
    return false;
}

uint64_t tWin32File::Position() const {
    const off_t position = lseek(fd_, 0, SEEK_CUR);
    return position < 0 ? 0 : static_cast<uint64_t>(position);
}

uint64_t tWin32File::Size() const {
    struct stat status;
    return fstat(fd_, &status) == 0 ? static_cast<uint64_t>(status.st_size) : 0;
}
