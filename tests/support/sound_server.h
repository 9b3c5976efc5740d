#pragma once

#include <string>

// A sound server for one test alone, which may change its devices and kill it. See
// script/start-pulse for what it has; script/start-pipewire has the same. While it lives, this
// process' PULSE_SERVER names it. Only where the caller has set PULSE_SERVER to say that such tests
// can run:
//     if (!SoundServer::IsWanted()) GTEST_SKIP();
class SoundServer {
public:
    static bool IsWanted();

    // What comes after `script/start-`, and after the folder.
    explicit SoundServer(std::string kind = "pulse", std::string arguments = "");
    ~SoundServer();
    SoundServer(const SoundServer&) = delete;
    SoundServer& operator=(const SoundServer&) = delete;

    void Start();  // again after Kill
    void Kill();

    // What `pactl COMMAND` prints.
    std::string Control(const std::string& command) const;

private:
    const std::string kind_;
    const std::string arguments_;
    std::string folder_;
    std::string before_;
};
