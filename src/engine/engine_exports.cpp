// The engine as a whole: life, logs, notifications, processor load.
#include "engine/export_frame.h"
#include "perf/perf_monitor.h"
#include "video/video_log.h"

uint32_t ZelInit() {
    return Guarded([] { return tMediaEngine::Init(); });
}

uint32_t ZelExit() {
    return Guarded([] { return tMediaEngine::Exit(); });
}

uint32_t zelGetVersion(char* buffer, uint32_t size) {
    if (!buffer) return ZEL_INVALID;
    return WithEngine([&](tMediaEngine&) { return tMediaEngine::GetVersionText({buffer, size}); });
}

// The level is kept globally and not in the engine, so this answers without one.
uint32_t ZelaudioGetLvl(uint32_t* level) {
    if (!level) return ZEL_INVALID;
    *level = GlobalLogLevel();
    return ZEL_OK;
}

uint32_t ZelaudioSetLvl(uint32_t level) {
    // Refused before anything is stored, so ZEL_NOT_ALLOWED leaves the old level in force.
    if (!MayTakeApiLock()) return ZEL_NOT_ALLOWED;
    GlobalLogLevel() = level;
    // The result is dropped: without an engine the global level is enough, since the audio part
    // hands it to its hub on opening.
    WithEngine([&](auto& engine) { return engine.SetLogLevel(level); });
    return ZEL_OK;
}

uint32_t zelGetLogPath(char* buffer, uint32_t size) {
    if (!buffer) return ZEL_INVALID;
    GetLogFolder(buffer, size);
    return ZEL_OK;
}

uint32_t zelSetLogPath(const char* path) {
    return Guarded([&] {
        // The folder is set first so that the video log moves after the change. MoveVideoLog
        // stands first in the condition and so runs even if the folder was refused.
        const bool isSet = SetLogFolder(path);
        return MoveVideoLog() && isSet ? ZEL_OK : ZEL_FAILED;
    });
}

uint32_t zelGetSampleTrace(uint8_t* on) {
    if (!on) return ZEL_INVALID;
    return WithEngine([&](auto& engine) {
        *on = engine.GetSampleTrace();
        return ZEL_OK;
    });
}

uint32_t zelSetSampleTrace(uint32_t on) {
    return WithEngine([&](auto& engine) { return engine.SetSampleTrace(on != 0); });
}

uint32_t zelSetNotificationHandler(tZelNotificationHandler handler, void* context) {
    const uint32_t result = WithEngine([&](auto& engine) {
        // The same function: only its record is known by name there.
        engine.GetNotifications().SetHandler(
            reinterpret_cast<tNotificationControl::GeneralHandler>(handler), context);
        return ZEL_OK;
    });
    // Comes after the new handler is in place and outside the call into the engine, and is left
    // out if that call failed.
    if (result == ZEL_OK) EngineEvents().FenceHandlers();
    return result;
}

namespace {

// The monitor needs neither the engine nor the API lock.
template <typename Call>
uint32_t WithMonitor(Call&& call) {
    return Guarded([&]() -> uint32_t {
        const auto monitor = tPerfMonitor::Instance();
        if (!monitor) return ZEL_NO_ENGINE;
        return call(*monitor);
    });
}

// The monitor works in fractions and the client in percent: 0.25 becomes 25. zelCPUMonSetParams
// divides by 100 on the way back.
tCPUMonParams ToPercent(bool on, const tPerfMonitor::tLoads& loads) {
    return {on, loads.system * 100, loads.process * 100};
}

}  // namespace

uint32_t zelCPUMonGetParams(tCPUMonParams* params) {
    if (!params) return ZEL_INVALID;
    return WithMonitor([&](tPerfMonitor& monitor) {
        *params = ToPercent(monitor.IsRunning(), monitor.GetThresholds());
        return ZEL_OK;
    });
}

uint32_t zelCPUMonGetState(tCPUMonParams* state) {
    if (!state) return ZEL_INVALID;
    return WithMonitor([&](tPerfMonitor& monitor) {
        *state = ToPercent(monitor.IsRunning(), monitor.GetLoads());
        return ZEL_OK;
    });
}

uint32_t zelCPUMonSetParams(const tCPUMonParams* params) {
    if (!params) return ZEL_INVALID;
    // It waits for the monitor's thread, which may be waiting for the callback.
    if (!MayTakeApiLock()) return ZEL_NOT_ALLOWED;
    return WithMonitor([&](tPerfMonitor& monitor) -> uint32_t {
        // Switching off leaves the thresholds in the record unread.
        if (!params->on) {
            monitor.Stop();
            return ZEL_OK;
        }
        // Start is called for a mere change of thresholds too, so it must also succeed while the
        // monitor runs. The thresholds are handed over only after that; 80 percent arrives as 0.8.
        const bool taken =
            monitor.Start() && monitor.SetThresholds({params->process / 100, params->system / 100});
        return taken ? uint32_t{ZEL_OK} : uint32_t{ZEL_FAILED};
    });
}

namespace {

// Enumerates a list of one. count must offer room on entry and becomes 1. A start beyond 0 gives
// ZEL_BAD_VALUE and not an empty answer, so a client has to take that as the end.
uint32_t EnumOneMode(uint32_t mode, uint32_t* count, uint32_t* list, uint32_t start) {
    if (!count || !list) return ZEL_INVALID;
    if (*count == 0 || start != 0) return ZEL_BAD_VALUE;
    list[0] = mode;
    *count = 1;
    return ZEL_OK;
}

}  // namespace

uint32_t ZelaudioEnumModes(uint32_t* count, uint32_t* list, uint32_t start) {
    return EnumOneMode(0, count, list, start);
}

uint32_t ZelVideoEnumModes(uint32_t* count, uint32_t* list, uint32_t start) {
    return EnumOneMode(3, count, list, start);
}
