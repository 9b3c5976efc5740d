/*
 * Starts an X server through a script, which leaves the display's name and the process number as
 * files in a temporary folder, and points DISPLAY at it until destruction.
 */
#pragma once

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <utility>

// An X server for one test alone, which may kill it. While it lives, this process' DISPLAY names
// it.
class X11Server {
public:
    // before_ copies the old value before setenv replaces it.
    explicit X11Server(const std::string& options = {}) : before_(getenv("DISPLAY")) {
        char name[] = "/tmp/x11_XXXXXX";
        folder_ = mkdtemp(name);
        const std::string script = ZEL_TEST_DATA "/../../script/start-xvfb ";
        if (std::system((script + folder_ + " " + options).c_str()) != 0)
            throw std::runtime_error("no X server");
        std::string display;
        std::ifstream(folder_ + "/display") >> display;
        std::ifstream(folder_ + "/pid") >> pid_;
        setenv("DISPLAY", display.c_str(), 1);
    }
    ~X11Server() {
        Kill();
        setenv("DISPLAY", before_.c_str(), 1);
        // With an error code a failed removal doesn't throw, as a destructor must not.
        std::error_code ignored;
        std::filesystem::remove_all(folder_, ignored);
    }
    X11Server(const X11Server&) = delete;
    X11Server& operator=(const X11Server&) = delete;

    void Kill() {
        // The exchange makes a second call do nothing, as when the destructor follows a test's
        // Kill. A number of 0 would signal this process' own group.
        if (pid_ > 1) kill(std::exchange(pid_, 0), SIGKILL);
    }

private:
    const std::string before_;
    std::string folder_;
    pid_t pid_ = 0;
};
