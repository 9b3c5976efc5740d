#include "base/ids.h"

#include <atomic>

uint32_t NextSourceId() {
    static std::atomic<uint32_t> last{0};
    uint32_t id;
    do {
        id = last.fetch_add(1, std::memory_order_relaxed) + 1;
    } while (id == 0);
    return id;
}
