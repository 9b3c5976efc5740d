/*
 * Asks the system for the names of the machine and the effective user, and for the process number.
 */
#include "platform/host_info.h"

#include <pwd.h>
#include <unistd.h>

#include <array>

std::string GetHostName() {
    std::array<char, 1025> name{};
    // A name cut short may lack its end, so the last byte stays zero.
    return gethostname(name.data(), name.size() - 1) == 0 ? name.data() : "";
}

std::string GetLoginName() {
    std::array<char, 4096> texts;
    passwd record{};
    passwd* found = nullptr;
    if (getpwuid_r(geteuid(), &record, texts.data(), texts.size(), &found) != 0 || !found)
        return "";
    return found->pw_name;
}

uint32_t GetProcessId() {
    return static_cast<uint32_t>(getpid());
}
