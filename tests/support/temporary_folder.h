/*
 * Makes a uniquely named folder under the system's temporary directory and deletes it with its
 * contents on destruction.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

// An empty folder that goes when it does.
class TemporaryFolder {
public:
    TemporaryFolder() {
        // mkdtemp replaces the six X in place, hence a writable string and not a literal.
        std::string name = std::filesystem::temp_directory_path() / "zel-XXXXXX";
        path_ = mkdtemp(name.data());
    }
    ~TemporaryFolder() { std::filesystem::remove_all(path_); }
    // A copy would delete the same folder a second time.
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    std::string operator/(const std::string& name) const { return path_ / name; }
    const std::string Path() const { return path_; }

    void Write(const std::string& name, const std::string& content) const {
        std::ofstream(path_ / name, std::ios::binary) << content;
    }
    void Remove(const std::string& name) const { std::filesystem::remove(path_ / name); }

private:
    std::filesystem::path path_;
};
