#pragma once

#include <cstdint>
#include <string>

// Who and where this program is. Empty texts when the system doesn't tell.
std::string GetHostName();
std::string GetLoginName();  // of the process's user
uint32_t GetProcessId();
