#pragma once

#include <cstdint>
#include <memory>
#include <vector>

// Objects by number from 1 on. A number that became free rests for a long time, so that late
// packets don't find a stranger under it.
template <class T>
class tArsSlots {
public:
    uint32_t Add(uint32_t now) {
        uint32_t freeSlots = 0, longest = 0, oldest = 0;
        for (uint32_t i = 0; i < slots_.size(); ++i) {
            if (slots_[i].object) continue;
            ++freeSlots;
            if (now - slots_[i].freed < longest) continue;
            longest = now - slots_[i].freed;
            oldest = i;
        }
        if (freeSlots <= 100 && (freeSlots <= 10 || longest <= 600000)) {
            oldest = static_cast<uint32_t>(slots_.size());
            slots_.emplace_back();
        }
        slots_[oldest].object = std::make_unique<T>(now);
        return oldest + 1;
    }

    void Remove(uint32_t now, uint32_t id) {
        if (!Find(id)) return;
        slots_[id - 1] = {nullptr, now};
    }

    T* Find(uint32_t id) const {
        return id - 1 < slots_.size() ? slots_[id - 1].object.get() : nullptr;
    }

    // Gives (id, object) to `visit`, in order.
    template <class Visit>
    void ForEach(Visit&& visit) const {
        for (uint32_t i = 0; i < slots_.size(); ++i) {
            if (slots_[i].object) visit(i + 1, *slots_[i].object);
        }
    }

private:
    struct Slot {
        std::unique_ptr<T> object;
        uint32_t freed = 0;
    };
    std::vector<Slot> slots_;
};
