#pragma once

#include <cstddef>
#include <functional>

// What the engine asks of the kernel's camera drivers, as the system calls of these names do: a
// table, so that tests can stand in for a driver. poll() and munmap() are called directly.
struct V4l2Calls {
    std::function<int(const char* path, int flags)> open;
    std::function<int(int fd, unsigned long request, void* argument)> ioctl;
    std::function<void*(size_t length, int fd, size_t offset)> mmap;  // shared, to read and write
    std::function<int(int fd)> close;

    static const V4l2Calls& System();

    // Repeats a call that a signal interrupted. False, with errno, when it failed.
    bool Ask(int fd, unsigned long request, void* argument) const;
};
