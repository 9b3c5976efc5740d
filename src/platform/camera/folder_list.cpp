/*
 * Lists a folder as full paths, without the entries for itself and its parent; a folder that can't
 * be opened gives an empty list, like an empty one.
 */
#include "platform/camera/folder_list.h"

#include <dirent.h>

#include <memory>
#include <string_view>

std::vector<std::string> ListFolder(const std::string& folder) {
    struct Close {
        void operator()(DIR* opened) const { closedir(opened); }
    };
    std::vector<std::string> paths;
    const std::unique_ptr<DIR, Close> opened(opendir(folder.c_str()));
    if (!opened) return paths;
    while (const dirent* const entry = readdir(opened.get())) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") paths.push_back(folder + "/" + entry->d_name);
    }
    return paths;
}
