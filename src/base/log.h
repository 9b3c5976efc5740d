#pragma once

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "platform/clock.h"
#include "platform/lock.h"

class tCachedFile;

enum LogLevel : uint32_t { kLogNone = 0, kLogErrors = 1, kLogWarnings = 2, kLogFull = 3 };

const char* GetErrorText(int32_t code);  // of the internal error codes 0 to -24
const char* GetLogLevelName(uint32_t level);
const char* GetEngineVersion();

// The folder of all log, trace and dump files: at first the host program's own.
bool SetLogFolder(const char* folder);  // null: none
void GetLogFolder(char* out, size_t size);
bool MakeLogFilePath(const char* name, std::string& out);

// Strangers' packets cause lines too, so a text comes kMostRepeats times at once, then five times a
// second; what is left out is counted. Lists of packets have every line.
enum class LogRepeats { Few, All };

// A text log: one file, a level, and for each thread the depth of its calls. Any thread may print,
// at any time; a line below the level costs one atomic load.
class tLog {
public:
    static constexpr uint32_t kMostRepeats = 200;

    explicit tLog(std::string fileName, std::string title = {},
                  const Clock& clock = Clock::System(), LogRepeats repeats = LogRepeats::Few);
    ~tLog();
    tLog(const tLog&) = delete;
    tLog& operator=(const tLog&) = delete;

    // Opens the file when it leaves 0 and closes it when it returns there.
    bool SetLevel(uint32_t level);
    uint32_t GetLevel() const { return level_.load(std::memory_order_relaxed); }
    // Whether there is such a level and the file is open, for clients of the log that show it. Who
    // writes an entry asks Wants.
    bool IsLogging(uint32_t level) const;
    bool Wants(uint32_t level) const { return level != 0 && level <= GetLevel(); }

    int32_t GetError() const { return error_.load(std::memory_order_relaxed); }
    int32_t SetError(int32_t code) { return error_.exchange(code); }

    // The format is a literal: its address tells texts apart.
    void Print(uint32_t level, const char* format, ...) __attribute__((format(printf, 3, 4)));
    void VPrint(uint32_t level, const char* format, va_list arguments,
                const std::string& before = {});

private:
    friend class tLogScope;
    bool BeginCall(uint32_t level, std::string& name, const char* format, va_list arguments);
    void EndCall(const std::string& name);
    bool MayRepeat(uint32_t level, const char* format);
    void WriteLine(uint32_t level, const char* text);
    void WriteRaw(const char* text);
    std::string TimeStamp() const;

    const std::string fileName_;
    const std::string title_;
    const Clock& clock_;
    const LogRepeats repeats_;
    std::atomic<uint32_t> level_{0};
    std::atomic<int32_t> error_{0};
    tLock fileLock_{LockRank::LogFile, "log file"};
    mutable tLock printLock_{LockRank::LogPrint, "log print"};
    std::unique_ptr<tCachedFile> file_;
    std::map<uint32_t, uint32_t> depths_;
    struct Repeated {
        uint32_t since;  // tick: each line moves it on by its share of a second
        uint32_t leftOut = 0;
    };
    std::map<const char*, Repeated> repeated_;
};

// Does nothing for a null log.
#define LogPrintfSafe(log, level, ...)                                         \
    do {                                                                       \
        tLog* const zelLog = (log);                                            \
        if (zelLog && zelLog->Wants(level)) zelLog->Print(level, __VA_ARGS__); \
    } while (0)

// Writes "Call beg: " now and "Call end: " when it goes; lines between them stand indented.
// Null logs are fine.
class tLogScope {
public:
    tLogScope(tLog* log, uint32_t level, const char* format, ...)
        __attribute__((format(printf, 4, 5)));
    ~tLogScope();
    tLogScope(const tLogScope&) = delete;
    tLogScope& operator=(const tLogScope&) = delete;

    void Printf(uint32_t level, const char* format, ...) __attribute__((format(printf, 3, 4)));

private:
    tLog* log_;
    bool begun_ = false;
    std::string name_;
};
