/*
 * Checks that a listener list calls its listeners in the order they were added, with each one's
 * own context, and removes one entry at a time.
 */
#include "base/listener_list.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

struct Record {
    uint32_t hook;
    void* context;
    std::vector<int>* calls;
};

void Listener(const Record* record) {
    record->calls->push_back(*static_cast<int*>(record->context));
}

TEST(ListenerList, CallsInOrderAndForgetsOneOfEqualPairs) {
    tListenerList<Record> list(2);
    std::vector<int> calls;
    int first = 1, second = 2;
    Record record{0, nullptr, &calls};
    EXPECT_FALSE(list.Add(nullptr, &first));
    for (int* const context : {&first, &second, &first}) EXPECT_TRUE(list.Add(Listener, context));

    list.Notify(record);
    EXPECT_EQ(record.hook, 2u);
    EXPECT_TRUE(list.Remove(Listener, &first));
    list.Notify(record);
    EXPECT_TRUE(list.Remove(Listener, &first));
    EXPECT_FALSE(list.Remove(Listener, &first));
    EXPECT_TRUE(list.Remove(Listener, &second));
    EXPECT_FALSE(list.HasAny());
    list.Notify(record);
    // The first round gives 1, 2, 1. Removing one of the equal pairs takes the earlier, so the
    // second gives 2, 1, and the empty list adds nothing.
    EXPECT_THAT(calls, testing::ElementsAre(1, 2, 1, 2, 1));
}

}  // namespace
