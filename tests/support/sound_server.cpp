/*
 * Starts a sound server by script in a new folder under /tmp and points PULSE_SERVER at its socket
 * there. The destructor kills the server, restores the variable and removes the folder. Kill()
 * finds the process by the file "pid" in that folder.
 */
#include "support/sound_server.h"

#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <utility>

namespace {

// Three levels up from this source file, so the source tree must still be there when the test
// runs.
const std::string kScripts =
    std::filesystem::path(__FILE__).parent_path().parent_path().parent_path() / "script/start-";

}  // namespace

bool SoundServer::IsWanted() {
    return getenv("PULSE_SERVER") != nullptr;
}

// PULSE_SERVER must be set, as before_ is made from it; ask IsWanted() first.
SoundServer::SoundServer(std::string kind, std::string arguments)
    : kind_(std::move(kind)), arguments_(std::move(arguments)), before_(getenv("PULSE_SERVER")) {
    char name[] = "/tmp/pulse_XXXXXX";
    folder_ = mkdtemp(name);
    setenv("PULSE_SERVER", ("unix:" + folder_ + "/native").c_str(), 1);
    Start();
}

SoundServer::~SoundServer() {
    Kill();
    setenv("PULSE_SERVER", before_.c_str(), 1);
    std::error_code ignored;
    std::filesystem::remove_all(folder_, ignored);
}

void SoundServer::Start() {
    const std::string command = kScripts + kind_ + " " + folder_ + " " + arguments_;
    if (std::system(command.c_str()) != 0) throw std::runtime_error("no sound server");
}

void SoundServer::Kill() {
    pid_t pid = 0;
    std::ifstream(folder_ + "/pid") >> pid;
    // With the file gone, a second Kill(), such as the destructor's, does nothing.
    std::filesystem::remove(folder_ + "/pid");
    // No file leaves 0 here, and kill() with 0 would hit the test's own process group.
    if (pid <= 1) return;
    // Becomes readable when the process ends, even if it is no child of ours. Kill() thus returns
    // once the server is gone, or after 2 seconds.
    const int process = int(syscall(SYS_pidfd_open, pid, 0));
    kill(pid, SIGKILL);
    pollfd ended{process, POLLIN, 0};
    poll(&ended, 1, 2000);
    close(process);
}

std::string SoundServer::Control(const std::string& command) const {
    std::string output;
    // pactl inherits PULSE_SERVER and so talks to this server.
    FILE* const pipe = popen(("pactl " + command).c_str(), "r");
    std::array<char, 4096> part;
    while (const size_t size = fread(part.data(), 1, part.size(), pipe))
        output.append(part.data(), size);
    pclose(pipe);
    return output;
}
