// Everything here goes through the shared library, loaded by name as a client does it.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <type_traits>

#include "zelaudiolib.h"

namespace {

// What compiled clients rely on.
static_assert(sizeof(tZelTransport) == 40 && offsetof(tZelTransport, to.udp.remote_port) == 16);
// Offsets count bytes from the start of the outer struct, also for nested members. A field that is
// moved, or resized ahead of these, stops the build.
static_assert(offsetof(tZelTransport, to.udp.ipv6) == 34);
static_assert(offsetof(tZelAudioStart, keep_alive) == 44 &&
              offsetof(tZelAudioStart, encrypt) == 48);
static_assert(offsetof(tZelAudioStart, secure_mode) == 72);
static_assert(offsetof(tZelVideoStart, audio_channel) == 48 &&
              offsetof(tZelVideoStart, retransmit_window) == 92);
static_assert(sizeof(tZelNotification) == 24 && sizeof(tZelSdesInfo) == 2320);
static_assert(sizeof(tZelAppRtp) == 24 && offsetof(tZelAppRtcp, data) == 16);

// One row of the export table. A twin has a name of its own but shares the address of `function`;
// for a plain export both texts are equal.
struct Export {
    uint32_t ordinal;
    const char* name;      // null: reached by its number only
    const char* function;  // whose address it has
};
// The macros decide what a row of the included list becomes: data here, typed callers in
// Callers().
constexpr Export kExports[] = {
#define ZEL_EXPORT(ordinal, name) {ordinal, #name, #name},
#define ZEL_TWIN(ordinal, name, function) {ordinal, #name, #function},
#define ZEL_UNNAMED(ordinal, function) {ordinal, nullptr, #function},
#include "engine/export_table.inc"
};

// Loaded once and never closed. RTLD_NOW makes an unresolved function fail here rather than at its
// first call, and RTLD_LOCAL keeps the names out of the global scope, so that they are reached
// through this handle. Null on failure, which SetUp reports.
void* Library() {
    static void* const library = dlopen(ZEL_LIBRARY, RTLD_NOW | RTLD_LOCAL);
    return library;
}

template <typename Function>
Function* Load(const char* name) {
    return reinterpret_cast<Function*>(dlsym(Library(), name));
}
// Takes the signature from the header's declaration without linking to the function; the address
// comes from dlsym and is null when the name isn't exported.
#define LIB(name) Load<decltype(name)>(#name)

class Exports : public testing::Test {
protected:
    void SetUp() override { ASSERT_NE(Library(), nullptr) << dlerror(); }
    // Runs even after SetUp has failed, hence the check. It stops the engine for tests that
    // started one.
    void TearDown() override {
        if (Library()) LIB(ZelExit)();
    }
};

TEST_F(Exports, AreFoundByNumberAndByName) {
    const auto byOrdinal = LIB(ZelGetExportByOrdinal);
    ASSERT_NE(byOrdinal, nullptr);
    std::set<uint32_t> ordinals;
    std::set<tZelExport> functions;
    for (const Export& e : kExports) {
        ordinals.insert(e.ordinal);
        const tZelExport found = byOrdinal(e.ordinal);
        ASSERT_NE(found, nullptr) << e.ordinal;
        functions.insert(found);
        // Exports without a name are stubs that answer a fixed code, 12 or 7, and their function's
        // name must not be visible either.
        if (!e.name) {
            EXPECT_EQ(found(), std::string(e.function) == "ZelNotSupported" ? 12u : 7u);
            EXPECT_EQ(dlsym(Library(), e.function), nullptr);
            continue;
        }
        EXPECT_EQ(reinterpret_cast<void*>(found), dlsym(Library(), e.name)) << e.name;
        EXPECT_EQ(dlsym(Library(), e.name), dlsym(Library(), e.function)) << e.name;
    }
    // Number 0 finds nothing, while every number in the table finds a function. So 238 different
    // ones with 238 as the greatest are exactly 1 to 238, without a gap.
    EXPECT_EQ(ordinals.size(), 238u);
    EXPECT_EQ(*ordinals.rbegin(), 238u);
    // Fewer than the numbers, because twins and unnamed exports can share an address.
    EXPECT_EQ(functions.size(), 198u);
    EXPECT_EQ(byOrdinal(0), nullptr);
    EXPECT_EQ(byOrdinal(239), nullptr);
}

TEST_F(Exports, AreAllThatTheLibraryShows) {
    const std::string command = "nm -D --defined-only " ZEL_LIBRARY;
    const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
    ASSERT_TRUE(pipe);
    std::set<std::string> shown;
    // One byte larger than the widths in the fscanf below, for the closing null.
    char address[64], kind[8], name[256];
    while (fscanf(pipe.get(), "%63s %7s %255s", address, kind, name) == 3) shown.insert(name);

    // The lookup function has no row in the table, so it is added by hand. Comparing whole sets
    // finds missing names as well as ones that leaked out.
    std::set<std::string> expected{"ZelGetExportByOrdinal"};
    for (const Export& e : kExports) {
        if (e.name) expected.insert(e.name);
    }
    EXPECT_EQ(shown, expected);
}

// Each export can be called with arguments of its own types: all null and zero, or pointers to
// zeroed memory and ones.
enum class Arguments { Null, Filled };

template <typename T>
T Argument(Arguments kind) {
    alignas(16) static char zeros[4096];
    if (kind == Arguments::Null) return T{};
    if constexpr (std::is_same_v<T, uint8_t>) {
        return 0;
    } else if constexpr (!std::is_pointer_v<T>) {
        return T{1};
    } else if constexpr (std::is_function_v<std::remove_pointer_t<T>>) {
        // A handler given to a call that is refused must not be called; if it is, the test program
        // dies.
        return reinterpret_cast<T>(+[] { std::abort(); });
    } else {
        // Cleared before each use, since an earlier call may have written into it. Parameters of
        // the same type share this buffer.
        std::fill(std::begin(zeros), std::end(zeros), 0);
        return reinterpret_cast<T>(zeros);
    }
}

struct Caller {
    bool takesPointers = false;
    std::function<uint32_t(Arguments)> call;
};

// The first parameter only lends its type, from which Args is deduced, because dlsym returns an
// untyped address. With no parameters the fold over || is false, so such a function takes no
// pointers.
template <typename... Args>
Caller MakeCaller(uint32_t (*)(Args...), void* function) {
    const auto typed = reinterpret_cast<uint32_t (*)(Args...)>(function);
    return {(std::is_pointer_v<Args> || ...),
            [typed]([[maybe_unused]] Arguments kind) { return typed(Argument<Args>(kind)...); }};
}

const std::map<uint32_t, Caller>& Callers() {
    // Filled at the first call, so the library must be loaded by then, as SetUp ensures. Unnamed
    // exports expand to nothing and have no entry.
    static const std::map<uint32_t, Caller> callers = {
#define ZEL_EXPORT(ordinal, name) \
    {ordinal, MakeCaller(static_cast<decltype(&name)>(nullptr), dlsym(Library(), #name))},
#define ZEL_TWIN(ordinal, name, function) ZEL_EXPORT(ordinal, name)
#define ZEL_UNNAMED(ordinal, function)
#include "engine/export_table.inc"
    };
    return callers;
}

// Work without an engine: modes, level, log folder, ZelInit, ZelExit and ZelRenderNoOp.
const std::set<uint32_t> kNeedNoEngine = {50, 57, 64, 132, 143, 222, 224, 225, 228, 235, 236};

// Take pointers, and are content with null ones.
const std::set<uint32_t> kNullIsFine = {
    2,   16,  29,  53,  54,  66,  73,  82,  84,  87,  90,  98,  99,  100, 101, 103, 104, 106, 109,
    112, 113, 115, 116, 126, 127, 128, 156, 157, 163, 168, 175, 187, 189, 190, 194, 205, 237};

// Exports that answer 4 when their channel doesn't exist. Each needs an entry in Callers(), or
// at() throws.
const std::set<uint32_t> kOfOneChannel = {
    1,   2,   3,   4,   5,   54,  56,  61,  62,  63,  65,  66,  72,  75,  76,  78,  79,  82,
    83,  84,  85,  86,  87,  88,  89,  90,  91,  92,  93,  94,  95,  96,  97,  98,  99,  106,
    107, 108, 110, 111, 112, 113, 114, 115, 116, 119, 120, 121, 126, 131, 137, 141, 142, 146,
    147, 150, 151, 152, 154, 155, 156, 157, 162, 163, 165, 166, 167, 168, 171, 175, 176, 177,
    178, 179, 180, 181, 183, 184, 187, 188, 189, 190, 191, 192, 193, 195, 196, 197, 201, 202,
    204, 205, 206, 213, 214, 215, 216, 217, 223, 229, 230, 231, 232, 233, 234};

TEST_F(Exports, AnswerTwoWithoutAnEngineAndThreeWithoutAnArgument) {
    for (const auto& [ordinal, caller] : Callers()) {
        if (kNeedNoEngine.contains(ordinal)) continue;
        EXPECT_EQ(caller.call(Arguments::Filled), 2u) << ordinal;
        // Null pointers are refused with 3 even without an engine, so arguments are checked before
        // the engine. Number 2 is in kNullIsFine and therefore answers 2 both times.
        const bool refused = caller.takesPointers && !kNullIsFine.contains(ordinal);
        // Renderers are the exception: the engine comes first.
        const bool engineFirst = ordinal == 38 || ordinal == 42;
        EXPECT_EQ(caller.call(Arguments::Null), refused && !engineFirst ? 3u : 2u) << ordinal;
    }
}

TEST_F(Exports, AnswerFourWithoutTheChannel) {
    ASSERT_EQ(LIB(ZelInit)(), 0u);
    for (const uint32_t ordinal : kOfOneChannel) {
        // The engine runs and the arguments are filled, so the missing channel is what remains to
        // be refused: this test never creates one.
        EXPECT_EQ(Callers().at(ordinal).call(Arguments::Filled), 4u) << ordinal;
    }
}

}  // namespace
