#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

// A file by its UTF-8 name. One thread at a time.
class tWin32File {
public:
    enum class Mode {
        Read,
        Write,  // created anew; refused while another instance writes it
    };

    tWin32File() = default;
    ~tWin32File();
    tWin32File(const tWin32File&) = delete;
    tWin32File& operator=(const tWin32File&) = delete;

    // A text file writes CR LF for each LF. Permission bits as for open(2). A named pipe is refused
    // when nobody has its other end; one that runs dry has ended, and a full one takes no more.
    bool Open(const std::string& path, Mode mode, bool text = false, unsigned permissions = 0644);
    bool Close();
    bool IsOpen() const { return fd_ >= 0; }

    // The bytes read; fewer at the end of the file or after an error.
    size_t Read(std::span<std::byte> out);
    // The bytes written: all or, after an error, none, and the next write takes their place. In a
    // text the lines before the error stay.
    size_t Write(std::span<const std::byte> data);

    bool Seek(uint64_t position);
    uint64_t Position() const;

private:
    bool WriteAll(const std::byte* data, size_t size);
    void TakeBack(uint64_t start);

    int fd_ = -1;
    bool text_ = false;
};
