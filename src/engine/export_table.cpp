#include "zelaudiolib.h"

namespace {

// What stands behind numbers whose functions this system doesn't have.
extern "C" uint32_t ZelNotSupported() {
    return ZEL_NOT_SUPPORTED;
}
extern "C" uint32_t ZelNotApplicable() {
    return ZEL_NOT_APPLICABLE;
}

template <typename Function>
tZelExport AsExport(Function* function) {
    return reinterpret_cast<tZelExport>(reinterpret_cast<void (*)()>(function));
}

}  // namespace

tZelExport ZelGetExportByOrdinal(uint32_t ordinal) {
    switch (ordinal) {
#define ZEL_EXPORT(number, name) \
    case number:                 \
        return AsExport(&name);
#define ZEL_TWIN(number, name, function) ZEL_EXPORT(number, name)
#define ZEL_UNNAMED(number, function) ZEL_EXPORT(number, function)
#include "engine/export_table.inc"
    }
    return nullptr;
}
