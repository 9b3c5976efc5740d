#pragma once

#include <cstdint>

// Counts what this program takes from the heap, by new and by malloc, on all threads.
//     const AllocationCounter counter;
//     ... a warm path ...
//     EXPECT_EQ(counter.Count(), 0u);
// Sanitizers bring their own heap: there IsActive() is false and nothing is counted.
class AllocationCounter {
public:
    AllocationCounter() : start_(Total()) {}
    uint64_t Count() const { return Total() - start_; }
    static bool IsActive();

private:
    static uint64_t Total();
    const uint64_t start_;
};
