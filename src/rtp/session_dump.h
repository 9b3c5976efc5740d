#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "platform/file.h"

class tDumpWriter;

// Writes a session's packets down: in two files of the log folder, one for each direction, and all
// of them in one that the client names. Its owner's lock guards it.
class tSessionDump {
public:
    explicit tSessionDump(uint32_t channelId);
    ~tSessionDump();

    void Open(uint32_t id);  // a session begins
    void Close();
    void Enable(bool on);            // the files of the log folder
    bool SetFile(const char* name);  // the client's; null ends it

    // `packet` is changed only meanwhile.
    void Received(std::span<uint8_t> packet, uint32_t codecType, uint32_t now) {
        Write(input_, packet, codecType, now);
    }
    void Sent(std::span<uint8_t> packet, uint32_t codecType, uint32_t now) {
        Write(output_, packet, codecType, now);
    }
    void Rtcp(std::span<const uint8_t> compound);

private:
    void Write(tWin32File& file, std::span<uint8_t> packet, uint32_t codecType, uint32_t now);

    const uint32_t channelId_;
    uint32_t id_ = 0;  // 0: no session
    bool enabled_ = false;
    tWin32File input_;
    tWin32File output_;
    std::unique_ptr<tDumpWriter> writer_;
};
