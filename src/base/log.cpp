#include "base/log.h"

#include <sys/utsname.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <ctime>

#include "base/cached_file.h"
#include "base/text.h"
#include "platform/per_process.h"
#include "platform/thread.h"

namespace {

constexpr size_t kMaxFolder = 511;  // with its terminator
constexpr size_t kMaxPath = 513;
constexpr size_t kLineRoom = 2044;
constexpr size_t kCallRoom = 1024;
constexpr size_t kMaxCallName = 63;

constexpr const char* kErrorTexts[] = {
    "No error",
    "Function is not implemented",
    "Invalid parameter or function call",
    "Device error",
    "Audio is out of synchronization",
    "Audio is stopped",
    "Invalid encoder",
    "Cannot start vocoder thread",
    "Cannot start audio thread",
    "Operation cannot be completed when Audio Engine is started",
    "Operation cannot be completed when the callibration is active",
    "Cannot open calibration file",
    "Cannot find microphone",
    "Cannot find wave output device",
    "Cannot open log file",
    "Cannot open file for Audio Sample trace",
    "Invalid channel number",
    "Audio Wizard is not started",
    "Operation is not accessible while Audio Wizard action is active",
    "Specified Audio Wizard action is not accessible",
    "Cannot open file for playing",
    "Operation cannot be completed when Audio Engine is not started",
    "Device error: another instance is already running",
    "Can't open audio device because it is used by another application",
    "Can't work with audio device because device driver is too old, not WDM",
};

constexpr int32_t kCannotOpenLog = -14;

struct Folder {
    tLock lock{LockRank::LogFolder, "log folder"};
    std::string path;

    Folder() {
        char program[4096];
        const ssize_t length = readlink("/proc/self/exe", program, sizeof program);
        if (length <= 0) return;
        const std::string_view name(program, static_cast<size_t>(length));
        const size_t slash = name.rfind('/');
        if (slash != name.npos && slash < kMaxFolder) path = name.substr(0, slash);
    }
};

Folder& LogFolder() {
    return PerProcess([] { return new Folder; });
}

std::string SystemName() {
    utsname name;
    if (uname(&name) != 0) return "Linux";
    return std::string(name.sysname) + " " + name.release;
}

}  // namespace

const char* GetErrorText(int32_t code) {
    const size_t index = code <= 0 ? size_t(-int64_t{code}) : std::size(kErrorTexts);
    return index < std::size(kErrorTexts) ? kErrorTexts[index] : "Unknown error";
}

const char* GetLogLevelName(uint32_t level) {
    constexpr const char* kNames[] = {"NONE", "ERRORS", "WARNINGS", "FULL"};
    return level < std::size(kNames) ? kNames[level] : "";
}

const char* GetEngineVersion() {
    return "3.2.0.381";
}

bool SetLogFolder(const char* path) {
    Folder& folder = LogFolder();
    const tLockGuard guard(folder.lock);
    folder.path.clear();
    if (!path) return true;
    if (std::strlen(path) >= kMaxFolder) return false;
    folder.path = path;
    return true;
}

void GetLogFolder(char* out, size_t size) {
    Folder& folder = LogFolder();
    const tLockGuard guard(folder.lock);
    SafeStrCpy(out, folder.path.c_str(), size);
}

bool MakeLogFilePath(const char* name, std::string& out) {
    Folder& folder = LogFolder();
    const tLockGuard guard(folder.lock);
    const bool both = !folder.path.empty() && !IsStrEmpty(name);
    out = folder.path + (both ? "/" : "") + (name ? name : "");
    return out.size() + 1 < kMaxPath;
}

tLog::tLog(std::string fileName, std::string title, const Clock& clock, LogRepeats repeats)
    : fileName_(std::move(fileName)), title_(std::move(title)), clock_(clock), repeats_(repeats) {}

tLog::~tLog() = default;

bool tLog::IsLogging(uint32_t level) const {
    return level >= kLogErrors && level <= kLogFull && GetLevel() != kLogNone;
}

bool tLog::SetLevel(uint32_t level) {
    if (level > kLogFull) return false;
    const tLockGuard fileGuard(fileLock_);
    const tLockGuard printGuard(printLock_);
    error_ = 0;

    const uint32_t before = GetLevel();
    if (level == kLogNone) {
        if (!file_) return false;
        WriteRaw((TimeStamp() + "Logging " + GetLogLevelName(before) + " Stopped.\n").c_str());
        level_ = kLogNone;
        file_.reset();
        return true;
    }
    if (level == before) return true;
    if (file_) {
        WriteRaw((std::string("Logging ") + GetLogLevelName(before) + " Restarted To " +
                  GetLogLevelName(level) + ".\n")
                     .c_str());
        level_ = level;
        return true;
    }

    auto file = std::make_unique<tCachedFile>();
    if (!file->Open(fileName_, true)) {
        error_ = kCannotOpenLog;
        return false;
    }
    file_ = std::move(file);
    level_ = level;
    char started[kCallRoom];
    SafeSprintf(started, sizeof started,
                "(GMT) Logging %s Started. Version: \"%s\", File: \"%s\", Handle = %p\n",
                GetLogLevelName(level), GetEngineVersion(), fileName_.c_str(),
                static_cast<const void*>(this));
    WriteRaw(
        (std::string(80, '-') + "\n" + TimeStamp() + started + "Running on: " + SystemName() + "\n")
            .c_str());
    return true;
}

void tLog::Print(uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    VPrint(level, format, arguments);
    va_end(arguments);
}

void tLog::VPrint(uint32_t level, const char* format, va_list arguments,
                  const std::string& before) {
    if (!Wants(level)) return;
    const tLockGuard guard(printLock_);
    if (!MayRepeat(level, format)) return;
    char text[kLineRoom];
    std::vsnprintf(text, sizeof text, format, arguments);
    WriteLine(level, before.empty() ? text : (before + text).c_str());
}

// Under the print lock.
bool tLog::MayRepeat(uint32_t level, const char* format) {
    if (repeats_ == LogRepeats::All) return true;
    constexpr uint32_t kShareMs = 200;
    constexpr uint32_t kRoomMs = kShareMs * kMostRepeats;
    const uint32_t now = clock_.TickMs();
    Repeated& text = repeated_.try_emplace(format, Repeated{now - kRoomMs}).first->second;
    const uint32_t room = now - text.since;
    if (room < kShareMs) {
        ++text.leftOut;
        return false;
    }
    text.since = now - std::min(room, kRoomMs) + kShareMs;
    if (text.leftOut != 0) {
        char note[kCallRoom];
        SafeSprintf(note, sizeof note, "%u lines like the next one were left out", text.leftOut);
        text.leftOut = 0;
        WriteLine(level, note);
    }
    return true;
}

bool tLog::BeginCall(uint32_t level, std::string& name, const char* format, va_list arguments) {
    if (!Wants(level)) return false;
    char text[kCallRoom] = "Call beg: ";
    constexpr size_t kPrefix = sizeof "Call beg: " - 1;
    std::vsnprintf(text + kPrefix, sizeof text - kPrefix, format, arguments);
    name.assign(text + kPrefix, std::min(std::strcspn(text + kPrefix, "|("), kMaxCallName));

    const tLockGuard guard(printLock_);
    WriteLine(GetLevel(), text);
    ++depths_[CurrentThreadId()];
    return true;
}

void tLog::EndCall(const std::string& name) {
    const tLockGuard guard(printLock_);
    const auto depth = depths_.find(CurrentThreadId());
    if (depth != depths_.end() && --depth->second == 0) depths_.erase(depth);

    char text[kCallRoom];
    const size_t length = SafeSprintfLen(text, sizeof text, "Call end: %s", name.c_str());
    if (GetError() != 0) {
        SafeSprintf(text + length, sizeof text - length, "; Error = %d", GetError());
    }
    WriteLine(GetLevel(), text);
}

// Under the print lock.
void tLog::WriteLine(uint32_t level, const char* text) {
    if (!file_ || !Wants(level)) return;
    std::string line = TimeStamp();
    const size_t room = kLineRoom - (title_.empty() ? 0 : title_.size() + 2);
    const auto depth = depths_.find(CurrentThreadId());
    if (depth != depths_.end()) {
        line.append(std::min<size_t>(depth->second, room - line.size() - 1), '.');
        line += ' ';
    }
    line.append(text, strnlen(text, room - line.size()));
    line += '\n';
    file_->Write(line.data(), static_cast<uint32_t>(line.size()));
}

void tLog::WriteRaw(const char* text) {
    file_->Write(text, static_cast<uint32_t>(std::strlen(text)));
}

std::string tLog::TimeStamp() const {
    const uint64_t now = clock_.WallMicros();
    const time_t seconds = static_cast<time_t>(now / 1'000'000);
    tm local;
    localtime_r(&seconds, &local);
    char text[64];
    SafeSprintf(text, sizeof text, "%02d.%02d.%04d %02d:%02d:%02d.%03d [%04u] ", local.tm_mday,
                local.tm_mon + 1, local.tm_year + 1900, local.tm_hour, local.tm_min, local.tm_sec,
                static_cast<int>(now / 1000 % 1000), CurrentThreadId());
    return text;
}

tLogScope::tLogScope(tLog* log, uint32_t level, const char* format, ...) : log_(log) {
    if (!log_ || !log_->Wants(level)) return;
    va_list arguments;
    va_start(arguments, format);
    begun_ = log_->BeginCall(level, name_, format, arguments);
    va_end(arguments);
}

tLogScope::~tLogScope() {
    if (begun_) log_->EndCall(name_);
}

void tLogScope::Printf(uint32_t level, const char* format, ...) {
    if (!log_) return;
    va_list arguments;
    va_start(arguments, format);
    log_->VPrint(level, format, arguments);
    va_end(arguments);
}
