#pragma once

#include <functional>
#include <string>

#include "platform/thread.h"

// Tells when files of a folder came, went or changed, by the beginning of their names.
class FolderWatch {
public:
    // Called on a thread of its own once things have calmed down: post a message and return.
    FolderWatch(const std::string& folder, std::string prefix, std::function<void()> changed);
    ~FolderWatch();
    FolderWatch(const FolderWatch&) = delete;
    FolderWatch& operator=(const FolderWatch&) = delete;

private:
    void Run(Event& stop);
    bool ReadEvents();

    const int fd_;
    const std::string prefix_;
    const std::function<void()> changed_;
    tFunctionThread thread_;
};
