#pragma once

#include <string>

// A name that processes share: whoever takes it learns whether another already holds it. It goes
// with its process. One thread at a time.
class DeviceLock {
public:
    enum class Result { First, Shared, Failed };

    DeviceLock() = default;
    ~DeviceLock() { Release(); }
    DeviceLock(const DeviceLock&) = delete;
    DeviceLock& operator=(const DeviceLock&) = delete;

    Result Take(const std::string& name);
    void Release();

private:
    int fd_ = -1;
};
