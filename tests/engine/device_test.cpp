// What the environment variables promise about sound devices, seen by a client of the public
// interface in real time.
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <algorithm>
#include <thread>

#include "engine/client_kit.h"
#include "engine/wire.h"

namespace {

// Drives the engine with virtual sound devices, which environment variables select and WAVE files
// feed and record. A test sets variables, calls ZelInit, starts a wire end or a player, and then
// judges the speaker's file or what a microphone hook heard. The variables belong to the whole
// process and take effect at ZelInit, so the fixture clears them before and after each test. The
// kill test also runs this program a second time, as a client with an engine of its own.
const char* const kVariables[] = {"ZEL_AUDIO", "ZEL_VIRTUAL_MIC", "ZEL_VIRTUAL_SPEAKER",
                                  "ZEL_VIRTUAL_ECHO"};

// Plays a file for ever into the own speaker.
uint32_t Play(const std::string& file) {
    // The struct carries the path as a bare pointer in an integer. Callers pass temporaries, so
    // the text is gone soon after the start returns.
    const tZelPlayerShort player{ZEL_STREAM_WAVE_FILE, uintptr_t(file.c_str()), 1, 0, 0};
    uint32_t id = 0;
    return ZelStreamPlayerStart(&id, &player, 0);
}

class Devices : public testing::Test {
protected:
    Devices() {
        for (const char* name : kVariables) unsetenv(name);
    }
    // Also runs when an ASSERT has left a test early, so the engine stops before the variables go
    // and before folder_ is destroyed.
    ~Devices() override {
        ZelExit();
        for (const char* name : kVariables) unsetenv(name);
    }
    const TemporaryFolder folder_;
};

TEST_F(Devices, AreVirtualOnlyWhenAskedForBeforeTheInit) {
    const char* const server = getenv("PULSE_SERVER");
    // Copied, because the setenv below may invalidate what getenv returned.
    const std::string before = server ? server : "";
    // No sound server can be reached at this path, so real devices can't stand in for the virtual
    // ones.
    setenv("PULSE_SERVER", "unix:/nonexistent/native", 1);
    WriteWave(folder_ / "mic.wav", Tone(500, 8000, 0.1), 8000);
    // In the order of kVariables: each value is set alone, and each alone must be enough to make
    // the devices virtual.
    const std::string values[] = {"virtual", folder_ / "mic.wav", folder_ / "speaker.wav",
                                  "0.5,40"};
    const auto start = [] { return WireEnd().Start(); };
    for (size_t i = 0; i < std::size(values); ++i) {
        ASSERT_EQ(ZelInit(), 0u);
        setenv(kVariables[i], values[i].c_str(), 1);
        char name[256] = "";
        EXPECT_EQ(ZelaudioEnumInputDevices(0, name, sizeof name, nullptr), 1u) << "too late";
        EXPECT_EQ(start(), uint32_t{ZEL_NO_AUDIO});
        ZelExit();

        ASSERT_EQ(ZelInit(), 0u);
        // Still set from the first half when ZelInit ran, and removed only now: the devices stay
        // virtual because the init decided. It also leaves nothing behind for the next variable's
        // round.
        unsetenv(kVariables[i]);
        EXPECT_EQ(ZelaudioEnumInputDevices(1, name, sizeof name, nullptr), 0u);
        EXPECT_EQ(std::string(name).find("Virtual"), 0u) << name;
        EXPECT_EQ(ZelaudioEnumOutputDevices(1, name, sizeof name, nullptr), 0u);
        EXPECT_EQ(std::string(name).find("Virtual"), 0u) << name;
        EXPECT_EQ(start(), 0u) << kVariables[i];
        ZelExit();
    }
    if (server)
        setenv("PULSE_SERVER", before.c_str(), 1);
    else
        unsetenv("PULSE_SERVER");
}

// All that the microphone delivers, before the engine touches it.
struct Ear {
    Ear() { ZelaudioAudioDataHook_Register(0, 1, &Ear::Hear, this, 0); }
    ~Ear() { ZelaudioAudioDataHook_Unregister(0, 1, &Ear::Hear, this); }
    static void Hear(const tAudioHookBlock* block) {
        auto& self = *static_cast<Ear*>(block->context);
        const auto* const samples = static_cast<const int16_t*>(block->samples);
        const std::lock_guard guard(self.mutex);
        self.heard.insert(self.heard.end(), samples, samples + block->count);
    }
    std::vector<int16_t> Take() {
        const std::lock_guard guard(mutex);
        return std::exchange(heard, {});
    }
    std::mutex mutex;
    std::vector<int16_t> heard;
};

TEST_F(Devices, MicrophoneGoesOnWhereItWasAndTheSpeakersFileGrows) {
    // A staircase: each value tells its place, and none may change on the way.
    constexpr size_t kStep = 16;
    // 250 ms at 48 kHz are 12000 samples, and 12000 / 16 = 750 steps.
    constexpr int kStepsIn250Ms = 750;
    // Ten seconds are 480000 samples or 30000 steps, so the values run from 1 to 30000 and fit
    // into 16 bits.
    std::vector<int16_t> stairs(48000 * 10);
    for (size_t i = 0; i < stairs.size(); ++i) stairs[i] = int16_t(1 + i / kStep);
    WriteWave(folder_ / "mic.wav", stairs, 48000);
    setenv("ZEL_VIRTUAL_MIC", (folder_ / "mic.wav").c_str(), 1);
    setenv("ZEL_VIRTUAL_SPEAKER", (folder_ / "speaker.wav").c_str(), 1);
    const auto levelAt = [&](size_t end, double hz) {
        const std::vector<int16_t> played = ReadWave(folder_ / "speaker.wav");
        // Measures the 100 ms before `end`. A file that is still too short counts as silence, so
        // that WaitFor goes on asking.
        if (end < 4800 || end > played.size()) return 0.0;
        return ToneLevel({played.begin() + long(end) - 4800, played.begin() + long(end)}, hz,
                         48000);
    };
    int last = 0;
    size_t endOfFirst = 0;
    for (const double hz : {500, 900}) {
        ASSERT_EQ(ZelInit(), 0u);
        // At its own level, once the gain control keeps its hands off.
        tSolvaneSettings settings{};
        ASSERT_EQ(ZelaudioGetSolvaneParams(&settings), 0u);
        settings.gain_control = 0;
        ASSERT_EQ(ZelaudioSetSolvaneParams(&settings), 0u);
        ASSERT_EQ(ZelaudioSetMicGain(65535), 0u);
        // A microphone that ran on meanwhile would skip 24000 samples or 1500 steps, twice what
        // the check of heard[0] allows.
        Sleep(500);  // nobody listens
        WriteWave(folder_ / "tone.wav", Tone(hz, 16000, 1), 16000);
        // Registered before the start, so that heard[0] is the first sample delivered.
        Ear ear;
        WireEnd end;
        ASSERT_EQ(end.Start(), 0u);
        ASSERT_EQ(Play(folder_ / "tone.wav"), 0u);
        size_t size = 0;
        EXPECT_TRUE(WaitFor([&] {
            size = ReadWave(folder_ / "speaker.wav").size();
            return levelAt(size, hz) > 7500;
        }));
        const std::vector<int16_t> heard = ear.Take();
        ZelExit();
        ASSERT_GT(heard.size(), kStep);
        EXPECT_GT(heard[0], last);
        EXPECT_LE(heard[0], last + kStepsIn250Ms) << "what was on its way when it closed";
        // Samples 16 apart lie exactly one step apart wherever the recording began within a step,
        // so a lost or repeated sample shows up here.
        for (size_t i = kStep; i < heard.size(); ++i) {
            ASSERT_EQ(heard[i], heard[i - kStep] + 1) << "at " << i;
        }
        last = heard.back();
        // Kept from the 500 Hz round only. The second engine must append to the file, or the tone
        // before this place would be gone at the end.
        if (!endOfFirst) endOfFirst = size;
    }
    EXPECT_GT(levelAt(endOfFirst, 500), 7500) << "the first is still there";
}

// What the client does that the next test starts.
void PlayUntilKilled(const std::string& folder) {
    // The folder must end in a slash, since names are simply appended. The fixture has just
    // cleared this variable in the client too.
    setenv("ZEL_VIRTUAL_SPEAKER", (folder + "speaker.wav").c_str(), 1);
    ASSERT_EQ(ZelInit(), 0u);
    ASSERT_EQ(Play(folder + "tone.wav"), 0u);
    Sleep(60'000);
}

// The samples that a WAVE file promises; none when it isn't one.
std::vector<int16_t> ReadPromised(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    char header[44];
    uint32_t riffBytes, dataBytes;
    if (!file.read(header, sizeof header) || std::memcmp(header, "RIFF", 4)) return {};
    std::memcpy(&riffBytes, header + 4, 4);
    std::memcpy(&dataBytes, header + 40, 4);
    std::vector<int16_t> samples(dataBytes / 2);
    file.read(reinterpret_cast<char*>(samples.data()), dataBytes);
    // The RIFF size counts 36 bytes of header beyond the data: 9600 bytes of data need 9636 there
    // and give 4800 samples. The state of `file` tells whether all the promised bytes were
    // present.
    return riffBytes == dataBytes + 36 && file ? samples : std::vector<int16_t>{};
}

// This program is its own client.
TEST_F(Devices, SpeakersFileIsValidAtEveryMomentAndAfterAKill) {
    if (const char* const folder = getenv("ZEL_TEST_FOLDER")) return PlayUntilKilled(folder);
    WriteWave(folder_ / "tone.wav", Tone(500, 16000, 1), 16000);
    // Tells the second process that it is the client. The name isn't in kVariables, so the
    // client's fixture leaves it alone.
    setenv("ZEL_TEST_FOLDER", (folder_ / "").c_str(), 1);
    const char* const arguments[] = {"client", "--gtest_brief=1",
                                     "--gtest_filter=Devices.SpeakersFile*", nullptr};
    pid_t client = 0;
    ASSERT_EQ(posix_spawn(&client, "/proc/self/exe", nullptr, nullptr,
                          const_cast<char* const*>(arguments), environ),
              0);
    unsetenv("ZEL_TEST_FOLDER");
    const std::string file = folder_ / "speaker.wav";
    EXPECT_TRUE(WaitFor([&] { return !ReadPromised(file).empty(); }, 30'000));
    size_t before = 0;
    for (int i = 0; i < 1000; ++i, std::this_thread::sleep_for(std::chrono::microseconds(700))) {
        size_t now = ReadPromised(file).size();
        if (now == 0) now = ReadPromised(file).size();  // read while the header was written
        // The promised length may never shrink, and two empty reads in a row fail as well.
        EXPECT_GE(now, std::max<size_t>(before, 1)) << "look " << i;
        before = now;
    }
    // This signal can't be caught, so the client gets no chance to finish the file. Waiting for
    // its end ensures that nothing is written during the last read.
    kill(client, SIGKILL);
    waitpid(client, nullptr, 0);
    const std::vector<int16_t> played = ReadPromised(file);
    ASSERT_GT(played.size(), 24000u);
    // The last 200 ms must hold the tone at its amplitude of 8000, within a tenth.
    EXPECT_NEAR(ToneLevel({played.end() - 9600, played.end()}, 500, 48000), 8000, 800);
}

}  // namespace
