/*
 * Builds tab-separated lines of clock, module name, label and value for the host. The overloads
 * for numbers format into a small buffer and pass it to the one for text, which alone checks the
 * module's level.
 */
#include "audio/solvane/slv_log.h"

#include "base/text.h"

namespace {

constexpr const char* kModuleNames[kSlvModuleCount] = {
    "SLV_MODULE_FULL", "SLV_MODULE_GEN",       "SLV_MODULE_PCM_TRACING", "SLV_MODULE_AEC",
    "SLV_MODULE_AGC",  "SLV_MODULE_AUTO_MODE", "SLV_MODULE_REINIT"};

}  // namespace

void tSlvLog::SetLevel(uint32_t module, uint32_t level) {
    // Level 0 silences a module, since IsOn wants at least 1; a number of 7 or more matches
    // neither branch.
    if (module == kSlvModuleFull) {
        levels_.fill(level);
    } else if (module < kSlvModuleCount) {
        levels_[module] = level;
    }
}

void tSlvLog::Write(SlvModule module, const char* label, const char* text) {
    if (!IsOn(module)) return;
    char line[160];
    SafeSprintf(line, sizeof line, "%u\t%s\t%s\t%s", clock_, kModuleNames[module], label, text);
    host_.WriteLog(line);
}

void tSlvLog::Write(SlvModule module, const char* label, int value) {
    char text[16];
    SafeSprintf(text, sizeof text, "%d", value);
    Write(module, label, text);
}

void tSlvLog::Write(SlvModule module, const char* label, double value) {
    char text[64];
    SafeSprintf(text, sizeof text, "%f", value);
    Write(module, label, text);
}
