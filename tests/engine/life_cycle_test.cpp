// The engine's life as a client sees it, through the functions linked into this program.
#include <gtest/gtest.h>
#include <stdlib.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <string>
#include <thread>
#include <vector>

#include "engine/media_engine.h"
#include "support/temporary_folder.h"
#include "zelaudiolib.h"

namespace {

class LifeCycle : public testing::Test {
protected:
    void TearDown() override {
        ZelExit();
        ZelaudioSetLvl(0);
        zelSetLogPath(nullptr);
    }
};

TEST_F(LifeCycle, StartsAndEndsAnyNumberOfTimes) {
    EXPECT_EQ(ZelExit(), 0u);
    uint32_t channel = 7;
    EXPECT_EQ(ZelaudioCreateChannel(&channel), 2u);
    EXPECT_EQ(channel, 0u);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(ZelInit(), 0u);
        EXPECT_EQ(ZelInit(), 0u);
        EXPECT_EQ(ZelRenderCheckEngine(), 0u);
        uint8_t on = 0;
        EXPECT_EQ(ZelaudioGetMute(99, &on), 4u);
        EXPECT_EQ(ZelStreamPlayerStop(99), 3u);
        EXPECT_EQ(ZelVideoCreateChannel(&channel), 0u);
        EXPECT_EQ(ZelExit(), 0u);
        EXPECT_EQ(ZelRenderCheckEngine(), 2u);
    }
}

TEST_F(LifeCycle, CutsTheVersionToTheBuffer) {
    ASSERT_EQ(ZelInit(), 0u);
    char text[32];
    EXPECT_EQ(zelGetVersion(text, sizeof text), 0u);
    EXPECT_STREQ(text, "MediaEngine: 3.2.0.381");
    text[10] = '#';
    EXPECT_EQ(zelGetVersion(text, 10), 0u);
    EXPECT_STREQ(text, "MediaEngi");
    EXPECT_EQ(text[10], '#');
}

TEST_F(LifeCycle, RefusesAPathThatIsTooLong) {
    char path[600];
    EXPECT_EQ(zelSetLogPath(std::string(510, 'x').c_str()), 0u);
    EXPECT_EQ(zelGetLogPath(path, sizeof path), 0u);
    EXPECT_EQ(std::string(path).size(), 510u);
    EXPECT_EQ(zelSetLogPath(std::string(511, 'x').c_str()), 1u);
    EXPECT_EQ(zelGetLogPath(path, sizeof path), 0u);
    EXPECT_STREQ(path, "");
}

TEST_F(LifeCycle, LogsWhereAndAsMuchAsItWasTold) {
    const TemporaryFolder folder;
    ASSERT_EQ(zelSetLogPath(folder.Path().c_str()), 0u);
    ASSERT_EQ(ZelaudioSetLvl(3), 0u);
    ASSERT_EQ(ZelInit(), 0u);
    ASSERT_EQ(ZelaudioSetLvl(1), 0u);
    uint32_t level = 0;
    EXPECT_EQ(ZelaudioGetLvl(&level), 0u);
    EXPECT_EQ(level, 1u);
    ASSERT_EQ(ZelExit(), 0u);

    std::ifstream file(folder / "MediaEngine.log", std::ios::binary);
    const std::string log{std::istreambuf_iterator<char>(file), {}};
    EXPECT_TRUE(log.starts_with(std::string(80, '-') + "\r\n")) << log;
    EXPECT_TRUE(std::regex_search(
        log,
        std::regex(R"(Logging FULL Started\. Version: "3\.2\.0\.381", File: "MediaEngine\.log")")))
        << log;
    EXPECT_NE(log.find("\r\nLogging FULL Restarted To ERRORS.\r\n"), std::string::npos) << log;
}

TEST_F(LifeCycle, TheLogOfPicturesFollowsTheFolder) {
    const TemporaryFolder first, second;
    ASSERT_EQ(zelSetLogPath(first.Path().c_str()), 0u);
    ASSERT_EQ(ZelaudioSetLvl(3), 0u);
    ASSERT_EQ(ZelInit(), 0u);
    ASSERT_EQ(zelSetLogPath(second.Path().c_str()), 0u);
    EXPECT_TRUE(std::filesystem::exists(second / "VideoEngine.log"));
    EXPECT_EQ(zelSetLogPath((second / "missing").c_str()), 1u);
}

// An export in a callback must never wait for what waits for the callback.
TEST_F(LifeCycle, RefusesWhatACallbackCannotDo) {
    ASSERT_EQ(ZelInit(), 0u);
    uint32_t channel;
    const char packet[12] = {};
    {
        const tClientCallScope scope(ClientCall::Event);
        EXPECT_EQ(ZelExit(), 17u);
        EXPECT_EQ(ZelInit(), 0u);
        EXPECT_EQ(ZelRenderCheckEngine(), 0u);
    }
    {
        const tClientCallScope scope(ClientCall::Packet);
        EXPECT_EQ(ZelaudioPushMediaPacket(1, 0, packet, sizeof packet), 4u);
        EXPECT_EQ(ZelaudioStopChannel(1), 17u);
    }
    {
        const tClientCallScope scope(ClientCall::Data);
        EXPECT_EQ(ZelaudioPushMediaPacket(1, 0, packet, sizeof packet), 17u);
        EXPECT_EQ(ZelaudioCreateChannel(&channel), 17u);
        EXPECT_EQ(zelSetNotificationHandler(nullptr, nullptr), 17u);
        EXPECT_EQ(ZelExit(), 17u);
    }
    ASSERT_EQ(ZelExit(), 0u);
    const tClientCallScope scope(ClientCall::Event);
    EXPECT_EQ(ZelInit(), 17u);
}

// The client frees what its handler uses as soon as ZelExit has returned.
TEST_F(LifeCycle, EndsWhenTheClientHasHeardEverything) {
    struct Heard {
        Event begun{Event::Reset::Manual};
        std::atomic<int> events{0};
    } heard;
    ASSERT_EQ(ZelInit(), 0u);
    const auto handler = [](void* context, const tZelNotification* notification) {
        if (notification->code != ZEL_EVENT_CAPTURE_FAILS) return;  // a true one of the machine
        auto& h = *static_cast<Heard*>(context);
        h.begun.Set();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        ++h.events;
    };
    ASSERT_EQ(zelSetNotificationHandler(handler, &heard), 0u);
    for (int i = 0; i < 3; ++i) {
        tMediaEngine::Instance()->GetNotifications().PostEvent(ZEL_EVENT_CAPTURE_FAILS);
    }
    EXPECT_TRUE(heard.begun.Wait(10'000));
    EXPECT_EQ(ZelExit(), 0u);
    EXPECT_EQ(heard.events, 3);
}

TEST_F(LifeCycle, SurvivesThreadsThatStartUseAndEndItAtOnce) {
    std::atomic<uint32_t> strange{0};
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t) {
        threads.emplace_back([&, t] {
            for (int i = 0; i < 25; ++i) {
                char text[32];
                uint8_t on;
                uint32_t result = 0;
                switch ((t + i) % 4) {
                    case 0:
                        result = ZelInit();
                        break;
                    case 1:
                        result = zelGetVersion(text, sizeof text);
                        break;
                    case 2:
                        result = ZelaudioGetHold(1, &on);
                        if (result == ZEL_NO_CHANNEL) result = ZEL_OK;
                        break;
                    case 3:
                        result = ZelExit();
                        break;
                }
                if (result != 0 && result != 2) ++strange;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(strange, 0u);
}

}  // namespace
