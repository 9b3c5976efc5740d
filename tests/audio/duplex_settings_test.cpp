#include "audio/duplex_settings.h"

#include <gtest/gtest.h>

#include "audio/device_path.h"
#include "audio/solvane/room.h"
#include "audio/wizard/wizard_analyzer.h"
#include "base/big_endian.h"

// The wizard's record has to be in the units that the canceller takes it in, and nothing may be
// left of another device's.
TEST(DuplexSettings, TheWizardsRecordHelpsTheCanceller) {
    const Sound played = MakeNoise(8, 3000, 1);
    const Sound heard = Room(1).Echo(played);
    tRecordAnalyzer analyzer;
    analyzer.Listen(played, heard);
    ASSERT_TRUE(analyzer.IsDone());
    tWizardResult words = {170, 0, 65535, 65535, 0, 20000, 0x7FFFFFFF, 0x7FFFFFFF, 0, 65};
    DevicePath device;
    tLock state(LockRank::AudioState, "state");
    tDuplexSettings settings(device.log, state, device.path, device.mixer, device.devices);
    const auto load = [&] {
        std::array<uint8_t, sizeof words> block;
        for (size_t i = 0; i < words.size(); ++i) WriteBig32(&block[4 * i], words[i]);
        settings.LoadCustomMode(block);
    };
    load();  // of a device whose speaker isn't heard
    std::ranges::copy(analyzer.GetBands(), words.begin() + 10);
    load();
    Sound left = heard;
    device.path.WithProcessor([&](tSlvProcessor& p) {
        p.EnableModule(kSlvModuleAgc, false);
        p.EnableModule(kSlvModuleAutoMode, false);
        return p.Process(left, played);
    });
    EXPECT_LT(Decibels(Rms(Part(left, 5, 8)) / Rms(Part(heard, 5, 8))), -65);
}
