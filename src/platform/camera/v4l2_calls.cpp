/*
 * Binds the table to the real system calls and adds the repeat after a signal, so that callers of
 * Ask don't see EINTR.
 */
#include "platform/camera/v4l2_calls.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

const V4l2Calls& V4l2Calls::System() {
    // Lives until the program ends, so a camera may keep a reference to it.
    static const V4l2Calls calls{
        .open = [](const char* path, int flags) { return ::open(path, flags); },
        .ioctl = [](int fd, unsigned long request,
                    void* argument) { return ::ioctl(fd, request, argument); },
        .mmap =
            [](size_t length, int fd, size_t offset) {
                return ::mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, fd,
                              static_cast<off_t>(offset));
            },
        .close = [](int fd) { return ::close(fd); },
    };
    return calls;
}

bool V4l2Calls::Ask(int fd, unsigned long request, void* argument) const {
    int result;
    do {
        // This is the table's member, not the global function, so a test's driver is repeated too.
        result = ioctl(fd, request, argument);
    } while (result < 0 && errno == EINTR);
    return result >= 0;
}
