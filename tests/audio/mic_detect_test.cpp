/*
 * Checks the search for a microphone at two levels. The first test feeds lists of measured levels
 * to the choice alone; the others run the whole detection on virtual devices, with a scripted
 * microphone, and wait for its thread to finish. Those also check which device is selected
 * afterwards, since a finished search leaves the client's device in place until the result is
 * applied.
 */
#include <gtest/gtest.h>

#include "audio/speech_enh.h"
#include "eventually.h"
#include "platform/audio/virtual_audio.h"
#include "signals.h"

// Each case gives the candidates, the name of the default device and the index expected, counted
// with the entry "Default" as 0. So a living default device gives 0 and not its own place in the
// list, and -1 means that nobody was found.
TEST(MicDetect, ChoosesWhereSomebodySeemsToBe) {
    using Entries = std::vector<tMicDetectEntry>;
    const tMicDetectEntry list{.name = "Default"};
    const tMicDetectEntry silent{.name = "silent"};
    // A level of 15000 isn't enough for an ordinary jack, as the case "nobody" shows, while 400 is
    // enough for the USB microphone below.
    const tMicDetectEntry hum{.name = "hum", .micLevel = 15000};
    const tMicDetectEntry usb{.name = "usb", .micLevel = 400, .usbOrBluetooth = true};
    const tMicDetectEntry loud{.name = "loud", .micLevel = 90000, .lineInLevel = 80000};
    // Its line-in level of 95000 beats the 90000 of the loud microphone, so the choice is the same
    // device but not as a microphone.
    const tMicDetectEntry line{.name = "line", .micLevel = 10, .lineInLevel = 95000};
    const tMicDetectEntry edge{.name = "edge", .micLevel = 20000};
    const struct {
        const char* name;
        Entries entries;
        const char* preferred;
        int index;
        bool isMicrophone = true;
    } cases[] = {
        {"the default device when it is alive", {list, loud, usb, line}, "usb", 0},
        {"the loudest when it is not", {list, silent, loud, usb}, "silent", 2},
        {"line in", {list, silent, line, loud}, "silent", 2, false},
        {"a quiet USB microphone beside a humming jack", {list, hum, usb}, "hum", 2},
        {"just loud enough, but not to be preferred", {list, edge, loud}, "edge", 2},
        {"just loud enough", {list, silent, edge}, "silent", 2},
        {"nobody", {list, silent, hum}, "hum", -1},
        {"an unknown default device", {list, loud}, "gone", 1},
    };
    for (const auto& c : cases) {
        // The choice gets a copy that it may change, but "Default" has to stay in front, because
        // index 0 stands for it.
        Entries entries = c.entries;
        const tMicDetectChoice choice = ChooseMicrophone(entries, c.preferred);
        EXPECT_EQ(choice.index, c.index) << c.name;
        EXPECT_EQ(choice.isMicrophone, c.isMicrophone) << c.name;
        EXPECT_EQ(entries[0].name, "Default");
    }
}

TEST(MicDetect, SelectsWhatItFoundWhenAsked) {
    const auto backend = std::make_shared<VirtualAudio>();
    backend->SetDevices(Dir::Capture, {{"one", "One", ""}, {"two", "Two", ""}});
    ToneReader voice(500, 8000);
    backend->SetMicrophone([&](std::span<int16_t> heard) {
        std::ranges::generate(heard, [&] { return voice.Next(); });
    });
    tSpeechEnh audio(backend, nullptr, nullptr, nullptr);
    tMicAutoDetect& detection = audio.GetMicAutoDetect();
    // Nothing has been found yet, so there is nothing to apply.
    EXPECT_FALSE(detection.ApplyResult());
    ASSERT_TRUE(audio.SelectDevice(Dir::Capture, "Two"));
    audio.GetDuplexSettings().LoadCustomMode(kQuietSpeaker);
    ASSERT_TRUE(detection.Start({}));
    ASSERT_TRUE(Eventually([&] { return !detection.IsRunning(); }, 20'000));
    EXPECT_EQ(audio.GetDevices().GetInputDeviceName(), "Two");
    // The record loaded for "Two" still limits the gain, 65535 coming back as 32767, so the search
    // has not thrown away the tuning of the client's device.
    audio.GetDeviceControl().SetSpeakerGain(65535);
    EXPECT_EQ(audio.GetDeviceControl().GetSpeakerGain(), 32767) << "still tuned for it";
    EXPECT_TRUE(detection.ApplyResult());
    EXPECT_EQ(audio.GetDevices().GetInputDeviceName(), "Windows Default Device");
}

TEST(MicDetect, HearsWhoeverPausesBetweenWords) {
    const auto backend = std::make_shared<VirtualAudio>();
    backend->SetDevices(Dir::Capture, {{"one", "One", ""}});
    int ms = 0;
    backend->SetMicrophone([&](std::span<int16_t> heard) {
        // Of 550 calls the first 40 are loud and the other 510 silent, so a level averaged over
        // all of them would be low.
        for (size_t i = 0; i < heard.size(); ++i)
            heard[i] = ms % 550 < 40 ? int16_t(i % 2 ? 12000 : -12000) : int16_t{0};
        ++ms;
    });
    tSpeechEnh audio(backend, nullptr, nullptr, nullptr);
    tMicAutoDetect& detection = audio.GetMicAutoDetect();
    ASSERT_TRUE(detection.Start({}));
    ASSERT_TRUE(Eventually([&] { return !detection.IsRunning(); }, 20'000));
    EXPECT_NE(detection.GetResultDeviceName(), nullptr);
    // The script refers to `ms`, which is destroyed before the backend is.
    backend->SetMicrophone(nullptr);
}

// A player may have taken the devices meanwhile, and lost them.
TEST(MicDetect, GivesTheClientsDeviceBackEvenWhenItDoesNotOpen) {
    const auto backend = std::make_shared<VirtualAudio>();
    backend->SetDevices(Dir::Capture,
                        {{"one", "One", ""}, {"two", "Two", ""}, {"three", "Three", ""}});
    tSpeechEnh audio(backend, nullptr, nullptr, nullptr);
    ASSERT_TRUE(audio.SelectDevice(Dir::Capture, "Two"));
    ASSERT_TRUE(audio.GetMicAutoDetect().Start({}));
    ToneReader player(500, 8000);
    tiExtendedOutput* const output = audio.GetExtendedIO().RegisterOutputChannel(
        kPlayerOutput, {.mask = tExtendedIOChannelParams::kRate, .rateCode = ZEL_RATE_16000},
        player);
    // The player has to have the devices running before opening starts to fail, or the case of
    // devices taken and then lost would not arise.
    ASSERT_TRUE(Eventually([&] { return audio.GetDeviceControl().IsRunning(); }));
    backend->FailOpening(Dir::Render, true);
    ASSERT_TRUE(Eventually([&] { return !audio.GetMicAutoDetect().IsRunning(); }, 20'000));
    EXPECT_EQ(audio.GetDevices().GetInputDeviceName(), "Two");
    // The reader was declared after `audio` and dies first, so its output has to go before that.
    output->DeleteOutput();
}
