#pragma once

#include "platform/audio/audio.h"

// The blocks that a device holds, first in, first out.
class PcmBlockQueue {
public:
    PcmBlock* First() const { return first_; }

    void Add(PcmBlock& block) {
        block.recorded.store(0, std::memory_order_relaxed);
        block.done.store(false, std::memory_order_relaxed);
        block.next = nullptr;
        (first_ ? last_->next : first_) = &block;
        last_ = &block;
    }

    // Its owner may free the block as soon as it is done.
    void FinishFirst() {
        PcmBlock* const block = first_;
        first_ = block->next;
        block->done.store(true, std::memory_order_release);
    }

    void FinishFirst(uint32_t recorded) {
        first_->recorded.store(recorded, std::memory_order_relaxed);
        FinishFirst();
    }

private:
    PcmBlock* first_ = nullptr;
    PcmBlock* last_ = nullptr;
};
