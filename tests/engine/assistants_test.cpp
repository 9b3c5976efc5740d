// The set-up wizard and the search for a microphone, as a client sees them.
#include <gtest/gtest.h>

#include <array>
#include <atomic>

#include "engine/client_kit.h"
#include "engine/wire.h"
#include "support/sound_server.h"

namespace {

// What the assistants tell a client.
struct Listener {
    std::atomic<uint32_t> progress{0};
    // It is -1 until an assistant ends. The wizard tells 1 when it got to its end and 0 when it
    // was stopped. The search tells 0 either way, so there only the progress shows whether it got
    // through.
    std::atomic<int> finished{-1};  // the last status

    // The callbacks are plain function pointers, so the object comes back through context.
    // Progress may repeat a value but not fall.
    static void OnProgress(void* context, uint32_t percent) {
        auto& self = *static_cast<Listener*>(context);
        EXPECT_GE(percent, self.progress);
        self.progress = percent;
    }
    static void OnFinished(void* context, uint32_t status) {
        static_cast<Listener*>(context)->finished = int(status);
    }
    uint32_t StartWizard() {
        // Cleared before the start, so that a report which comes before the start returns isn't
        // wiped out.
        progress = 0, finished = -1;
        // This record takes the finishing callback first, the one for the search takes progress
        // first. Both functions have the same signature, so the compiler wouldn't notice a swap.
        const tZelWizardCallbacks callbacks{&OnFinished, &OnProgress, this};
        return ZelAudioWizardStart(&callbacks);
    }
    uint32_t StartSearch() {
        progress = 0, finished = -1;
        const tZelDetectCallbacks callbacks{&OnProgress, &OnFinished, this};
        return ZelMicAutoDetectStart(&callbacks);
    }
};

// Everything that the assistants play with.
struct Settings {
    // Reads through the public getters, so it holds what a client is shown, which need not be what
    // an assistant is using at that moment.
    Settings() {
        EXPECT_EQ(ZelaudioGetSolvaneParams(&solvane), 0u);
        tAudioParams params{};
        params.mask = ZEL_AUDIO_MIC_GAIN | ZEL_AUDIO_SPEAKER_GAIN;
        EXPECT_EQ(ZelaudioGetAudioParams(&params), 0u);
        gains = {params.mic_gain, params.speaker_gain};
        ZelaudioGetInputDevice(device, sizeof device, nullptr);
    }
    bool operator==(const Settings& other) const {
        // Comparing the whole record covers fields that no test names.
        return std::memcmp(&solvane, &other.solvane, sizeof solvane) == 0 && gains == other.gains &&
               std::string(device) == other.device;
    }
    tSolvaneSettings solvane{};
    std::array<uint16_t, 2> gains{};
    char device[256] = "";
};

class Assistants : public testing::Test {
protected:
    // The microphone hears the speaker so loudly that it clips.
    Assistants() {
        // Set before ZelInit, so that the engine finds it when it starts. The virtual sound is a
        // member and exists even earlier.
        setenv("ZEL_VIRTUAL_ECHO", "3,40", 1);
        EXPECT_EQ(ZelInit(), 0u);
        tSolvaneSettings settings{};
        ZelaudioGetSolvaneParams(&settings);
        settings.rate = ZEL_RATE_8000;  // not the one that the wizard needs
        settings.mode = 1;
        settings.gain_control = 0;  // it would move the gains in a call
        EXPECT_EQ(ZelaudioSetSolvaneParams(&settings), 0u);
        EXPECT_EQ(ZelaudioSetMicGain(40000), 0u);
        EXPECT_EQ(ZelaudioSetSpeakerGain(50000), 0u);
    }
    // Members are destroyed after this body, so an assistant that is still running when ZelExit
    // ends it can report into listener_.
    ~Assistants() override {
        ZelExit();
        unsetenv("ZEL_VIRTUAL_ECHO");
    }

    const VirtualSound sound_;
    Listener listener_;
};

// Reads a big-endian number: the bytes 0, 0, 1, 44 give 300. Each byte is widened first, because
// 128 or more shifted by 24 would reach the sign bit of an int.
uint32_t BigWord(const uint8_t* p) {
    return uint32_t{p[0]} << 24 | uint32_t{p[1]} << 16 | uint32_t{p[2]} << 8 | p[3];
}

}  // namespace

TEST_F(Assistants, WizardFindsGainsThatDontClip) {
    Settings before;
    uint32_t size = 0;
    EXPECT_EQ(ZelAudioWizardGetResultSize(&size), 0u);
    EXPECT_EQ(size, 300u);
    std::array<uint8_t, 300> result;
    // There is no result before the first run.
    EXPECT_EQ(ZelAudioWizardGetResultData(result.data(), size), uint32_t{ZEL_FAILED});
    ASSERT_EQ(listener_.StartWizard(), 0u);
    EXPECT_EQ(listener_.StartWizard(), uint32_t{ZEL_FAILED}) << "one at a time";
    // Nothing told about the refused start may pass for the end of the wizard that is running.
    listener_.finished = -1;
    // A settings page is open meanwhile: it shows, and changes, what holds afterwards.
    ASSERT_TRUE(WaitFor([&] { return listener_.progress > 0; }));
    // The wizard is at work, but the getters still have to answer with the client's own values.
    EXPECT_EQ(Settings(), before);
    before.solvane.mode = 2;
    before.gains = {30000, 60000};
    EXPECT_EQ(ZelaudioSetSolvaneParams(&before.solvane), 0u);
    EXPECT_EQ(ZelaudioSetMicGain(30000), 0u);
    EXPECT_EQ(ZelaudioSetSpeakerGain(60000), 0u);
    // Settings doesn't include the mute. The wizard has to reach its end, status 1, in spite of
    // it.
    EXPECT_EQ(ZelaudioSetMicMute(1), 0u);
    EXPECT_EQ(Settings(), before);
    ASSERT_TRUE(WaitFor([&] { return listener_.finished >= 0; }, 120'000));
    EXPECT_EQ(listener_.finished, 1);
    EXPECT_EQ(listener_.progress, 100u);
    EXPECT_EQ(Settings(), before);

    // One byte too few is refused rather than filled in part.
    EXPECT_EQ(ZelAudioWizardGetResultData(result.data(), 299), uint32_t{ZEL_FAILED});
    ASSERT_EQ(ZelAudioWizardGetResultData(result.data(), size), 0u);
    EXPECT_EQ(BigWord(&result[36]), 65u);
    if (kKeepsUp) {
        EXPECT_EQ(BigWord(&result[8]), 65535u);
        // 58981 is nine tenths of 65535, the value expected in the word before.
        EXPECT_LT(BigWord(&result[12]), 58981u) << "at full gain the microphone clips";
    }
    // The result is taken back as a configuration block just as it came.
    EXPECT_EQ(ZelaudioSetSolvaneConfigBlock(result.data(), size), 0u);
}

TEST_F(Assistants, EndAtAnyMomentAndPutEverythingBack) {
    const Settings before;
    // From a stop right after the start to one well into the run. Each start follows the stop
    // before it at once, so a stop must leave nothing behind that would refuse the next start.
    for (const int ms : {0, 1, 5, 20, 100, 300, 700, 1500}) {
        for (const bool wizard : {true, false}) {
            ASSERT_EQ(wizard ? listener_.StartWizard() : listener_.StartSearch(), 0u) << ms;
            Sleep(ms);
            const auto start = std::chrono::steady_clock::now();
            EXPECT_EQ(wizard ? ZelAudioWizardStop(0) : ZelMicAutoDetectStop(), 0u);
            if (kKeepsUp) {
                EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
            }
            // There is no waiting here: the status and the old settings must both be in place when
            // the stop returns.
            EXPECT_EQ(listener_.finished, 0) << "told before the stop returns";
            EXPECT_EQ(Settings(), before) << ms << (wizard ? " wizard" : " search");
        }
    }
}

// A call needs the devices at once. The assistants give way, whoever has forgotten them.
TEST_F(Assistants, GiveWayToCalls) {
    const Settings before;
    for (int i = 0; i < 12; ++i) {
        // Odd rounds run the wizard and even ones the search, each 17 ms further into its run than
        // the round before, up to 187 ms.
        const bool wizard = i % 2;
        ASSERT_EQ(wizard ? listener_.StartWizard() : listener_.StartSearch(), 0u);
        Sleep(i * 17);
        WireEnd a, b;
        a.Connect(b);
        ASSERT_EQ(a.Start(), 0u);
        ASSERT_EQ(b.Start(), 0u);
        // Nobody has called a stop, so this 0 comes from the call pushing the assistant aside.
        EXPECT_TRUE(WaitFor([&] { return listener_.finished == 0; }));
        EXPECT_EQ(listener_.StartWizard(), uint32_t{ZEL_FAILED});
        EXPECT_EQ(listener_.StartSearch(), uint32_t{ZEL_FAILED});
        // Stopping is no error when nothing runs.
        EXPECT_EQ(ZelAudioWizardStop(1), 0u);
        EXPECT_EQ(ZelMicAutoDetectStop(), 0u);
        EXPECT_TRUE(WaitFor([&] { return !a.TakeSent().empty(); }));
        EXPECT_EQ(Settings(), before);
        ZelaudioDeleteChannel(a.channel);
        ZelaudioDeleteChannel(b.channel);
        // Tries until a search can start again, and stops it at once, so that the next round
        // begins with no assistant running.
        EXPECT_TRUE(WaitFor([&] {  // the devices close a moment later
            uint8_t running = 1;
            ZelMicAutoDetectIsRunning(&running);
            return listener_.StartSearch() == 0 && ZelMicAutoDetectStop() == 0;
        }));
    }
    // Left for ZelExit in the destructor to end.
    ASSERT_EQ(listener_.StartWizard(), 0u);  // and nobody stops it
}

TEST(MicrophoneSearch, FindsTheVirtualMicrophone) {
    const VirtualSound sound{Tone(500, 16000, 60)};
    ASSERT_EQ(ZelInit(), 0u);
    Listener listener;
    ASSERT_EQ(listener.StartSearch(), 0u);
    ASSERT_TRUE(WaitFor([&] { return listener.finished == 0; }, 30'000));
    EXPECT_EQ(listener.progress, 100u);
    // Starts at 1, so that the 0 has to come from the call.
    uint8_t running = 1;
    EXPECT_EQ(ZelMicAutoDetectIsRunning(&running), 0u);
    EXPECT_EQ(running, 0);
    tZelDetectResult result{};
    ASSERT_EQ(ZelMicAutoDetectGetResult(&result), 0u);
    EXPECT_STREQ(result.device, "Windows Default Device");
    EXPECT_EQ(result.line, 1u);
    EXPECT_EQ(ZelMicAutoDetectGetInputStates(nullptr, 0, 0, nullptr, nullptr), uint32_t{ZEL_FAILED})
        << "it has no switches";
    ZelExit();
}

TEST(MicrophoneSearch, FindsTheOneThatHearsSomethingOnPulseAudio) {
    if (!SoundServer::IsWanted()) GTEST_SKIP() << "set PULSE_SERVER";
    SoundServer server;
    server.Control("load-module module-null-source source_name=deaf");
    ASSERT_EQ(ZelInit(), 0u);
    std::atomic<int> changes{0};
    ZelaudioSetDeviceChangeNotification(CountCall, &changes);
    server.Control("load-module module-sine-source source_name=singer frequency=440");
    // The search begins only after the engine has noticed the new source, which was loaded after
    // ZelInit.
    EXPECT_TRUE(WaitFor([&] { return changes > 0; }));
    Listener listener;
    ASSERT_EQ(listener.StartSearch(), 0u);
    EXPECT_TRUE(WaitFor([&] { return listener.finished == 0; }, 60'000));
    tZelDetectResult result{};
    EXPECT_EQ(ZelMicAutoDetectGetResult(&result), 0u);
    // find() == 0 means that the name begins with "Sine". The null check comes first because
    // std::string can't be made from a null pointer.
    EXPECT_TRUE(result.device && std::string(result.device).find("Sine") == 0)
        << (result.device ? result.device : "nothing");
    ZelExit();
}
