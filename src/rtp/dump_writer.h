#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>

#include "platform/lock.h"

// Packet dumps: for each packet its time in 1/8 ms, its length and its bytes.
std::array<uint8_t, 6> MakeDumpHeader(uint32_t tickMs, size_t length);
constexpr size_t kLongestDumped = 65535;

class tDumpWriter;

// Dump files that are written on threads of their own, so that no packet waits for the disk.
class tDumpWriterManager {
public:
    static tDumpWriterManager& Instance();

    tDumpWriterManager();
    ~tDumpWriterManager();

    uint32_t Open(const std::string& fileName);  // 0 when it can't be written
    void Write(uint32_t id, std::span<const uint8_t> packet);
    void Close(uint32_t id);  // waits until all is written

private:
    tLock lock_{LockRank::DumpManager, "dump manager"};
    uint32_t nextId_ = 1;
    std::map<uint32_t, std::unique_ptr<tDumpWriter>> writers_;
};
