#include "engine/object_registry.h"

#include <gtest/gtest.h>

namespace {

class tFakePlayer : public tApiObject {
public:
    static constexpr ApiObjectType kType = ApiObjectType::StreamPlayer;
    explicit tFakePlayer(int& stops) : tApiObject(kType), stops_(stops) {}

private:
    void OnStop() override { ++stops_; }
    int& stops_;
};

class tFakeRecorder : public tApiObject {
public:
    static constexpr ApiObjectType kType = ApiObjectType::StreamRecorder;
    tFakeRecorder() : tApiObject(kType) {}

private:
    void OnStop() override {}
};

TEST(ObjectRegistry, FindsAnObjectUntilItIsStopped) {
    tObjectRegistry registry;
    int stops = 0;
    const uint32_t first = registry.Register(std::make_shared<tFakePlayer>(stops));
    const uint32_t second = registry.Register(std::make_shared<tFakePlayer>(stops));
    EXPECT_NE(first, 0u);
    EXPECT_NE(first, second);
    EXPECT_EQ(registry.Lookup<tFakeRecorder>(first), nullptr);
    EXPECT_EQ(registry.Next<tFakePlayer>(first)->GetId(), second);

    const auto player = registry.Lookup<tFakePlayer>(first);
    ASSERT_TRUE(player);
    EXPECT_EQ(registry.Register(player), first);
    EXPECT_TRUE(player->Stop());
    EXPECT_FALSE(player->Stop());
    EXPECT_EQ(stops, 1);
    EXPECT_EQ(registry.Lookup<tFakePlayer>(first), nullptr);
    EXPECT_EQ(registry.Register(player), 0u);

    registry.StopAll();
    EXPECT_EQ(stops, 2);
    EXPECT_EQ(registry.Next<tFakePlayer>(0), nullptr);
}

}  // namespace
