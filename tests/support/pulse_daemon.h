#pragma once

#include <string>

// A sound server for one test alone, which may change its devices and kill it. See
// script/start-pulse for what it has. While it lives, this process' PULSE_SERVER names it.
// Only where the caller has set PULSE_SERVER to say that such tests can run:
//     if (!PulseDaemon::IsWanted()) GTEST_SKIP();
class PulseDaemon {
public:
    static bool IsWanted();

    PulseDaemon();
    ~PulseDaemon();
    PulseDaemon(const PulseDaemon&) = delete;
    PulseDaemon& operator=(const PulseDaemon&) = delete;

    void Start();  // again after Kill
    void Kill();

    // What `pactl COMMAND` prints.
    std::string Control(const std::string& command) const;

private:
    std::string folder_;
    std::string before_;
};
