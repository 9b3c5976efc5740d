/*
 * Records a 500 Hz hum into a coded file through the public recorder and plays that file back
 * through the virtual speaker. The fixture starts the engine, keeps the notifications and the
 * player's id, and shuts the engine down at the end. A second test asks the player for a wave file
 * and for a missing one, and both get the same refusal.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/client_kit.h"
#include "engine/wire.h"

namespace {

class SoundFiles : public testing::Test {
protected:
    ~SoundFiles() override { ZelExit(); }

    uint32_t Play(const std::string& file) {
        tZelPlayer player{};
        player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE;
        player.source = ZEL_STREAM_CODED_FILE;
        player.file_name = file.c_str();
        return ZelStreamPlayerStartEx(&player_, &player);
    }

    const VirtualSound sound_{Hum(500, 16000, 60)};
    // Members are built in this order, so sound_ is there before the engine starts; ZelExit runs
    // in the destructor's body, before either goes.
    const uint32_t started_ = ZelInit();
    Notifications notifications_;
    uint32_t player_ = 0;
};

}  // namespace

TEST_F(SoundFiles, WhatIsRecordedInTheCodedFormIsPlayedAgain) {
    const std::string file = sound_.Folder() / "hum.zel";
    uint32_t id = 0;
    {
        WireEnd end;
        ASSERT_EQ(end.Start(), 0u);
        const tZelRecorderShort microphone{0, ZEL_STREAM_CODED_FILE, uintptr_t(file.c_str()), 0,
                                           ZEL_RATE_16000};
        ASSERT_EQ(ZelStreamRecorderStart(&id, &microphone), 0u);
        EXPECT_TRUE(WaitFor([&] { return std::filesystem::file_size(file) > 2000; }));
        EXPECT_EQ(ZelStreamRecorderStop(id), 0u);
    }
    ASSERT_EQ(Play(file), 0u);
    EXPECT_GE(notifications_.Wait(5000, player_), 0) << "it ends by itself";
    if (kKeepsUp) {
        EXPECT_GT(ToneLevel(sound_.LastSecond(), 500, 48000), 300);
    }
}

TEST_F(SoundFiles, WhatIsNotCodedIsRefused) {
    EXPECT_EQ(Play(sound_.Folder() / "mic.wav"), uint32_t{ZEL_NO_FILE});
    EXPECT_EQ(Play(sound_.Folder() / "missing"), uint32_t{ZEL_NO_FILE});
}
