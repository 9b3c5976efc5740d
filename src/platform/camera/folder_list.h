#pragma once

#include <string>
#include <vector>

// The paths of what is in a folder, in any order. Where memory is lacking it throws:
// std::filesystem's iterators would end the process.
std::vector<std::string> ListFolder(const std::string& folder);
