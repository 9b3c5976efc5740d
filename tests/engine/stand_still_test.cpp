// An end of a call that stands still for a moment: swapping, in a paused virtual machine.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cmath>
#include <csignal>
#include <filesystem>

#include "engine/client_kit.h"
#include "platform/clock.h"
#include "support/relay.h"

namespace {

constexpr double kLow = 300, kHigh = 600;
// The sound is 1.5 s low, 2.8 s high and 3 s low, 7.3 s in all. The 2.8 s between the changes is
// what each end should hear again.
constexpr double kFirstChange = 1.5, kSecondChange = 4.3;  // of the tone, in seconds

std::vector<int16_t> ChangingHum() {
    std::vector<int16_t> all;
    for (const auto& [hz, seconds] :
         {std::pair{kLow, kFirstChange}, {kHigh, kSecondChange - kFirstChange}, {kLow, 3.0}}) {
        const auto part = Hum(hz, 16000, seconds);
        all.insert(all.end(), part.begin(), part.end());
    }
    return all;
}

// Until it is killed.
[[noreturn]] void Talk(uint16_t port) {
    uint32_t channel = 0;
    tZelAudioStart start{};
    start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    start.transport.to.udp.remote_host = "127.0.0.1";
    start.transport.to.udp.remote_port = port;
    start.transport.to.udp.local_port = 1;
    tSolvaneSettings plain{};
    // Each step runs only if those before it worked; a failure skips the loop below and ends the
    // child with 1.
    bool works = ZelInit() == 0 && ZelaudioGetSolvaneParams(&plain) == 0;
    // Both ends say the same, which would be taken for an echo.
    plain.echo_cancellation = plain.noise_suppression = 0;
    works = works && ZelaudioSetSolvaneParams(&plain) == 0 &&
            ZelaudioCreateChannel(&channel) == 0 &&
            ZelaudioAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0) == 0 &&
            ZelaudioStartChannel(channel, &start) == 0;
    for (; works; Sleep(1000)) {
    }
    // _exit rather than exit: this is a forked child, which must not run the exit handlers of the
    // test program.
    _exit(1);
}

// When the tone became this one, in seconds; looked for after `from`.
double FindChange(const std::vector<int16_t>& sound, double from, double to, double hz) {
    constexpr size_t kWindow = 1440;
    for (auto at = size_t(from * 48000); at + kWindow < sound.size(); at += 240) {
        const auto window = std::span(sound).subspan(at, kWindow);
        const double level = ToneLevel(window, hz, 48000);
        // The tone must also be twice as strong as the other one, so a window across the change
        // counts only once the new tone prevails.
        if (level > 300 && level > 2 * ToneLevel(window, hz == kLow ? kHigh : kLow, 48000))
            return double(at) / 48000;
    }
    return to;
}

// How much later each end hears the other one after the first one stood still for a second.
std::array<double, 2> MeasureDelays() {
    const TemporaryFolder folder;
    WriteWave(folder / "mic.wav", ChangingHum(), 16000);
    Relay relay;
    std::array<pid_t, 2> ends;
    const auto speaker = [&](uint32_t end) { return folder / ("speaker" + std::to_string(end)); };
    for (const uint32_t i : {0, 1}) {
        ends[i] = fork();
        if (ends[i] != 0) continue;
        setenv("ZEL_VIRTUAL_MIC", (folder / "mic.wav").c_str(), 1);
        setenv("ZEL_VIRTUAL_SPEAKER", speaker(i).c_str(), 1);
        // Talk never returns, so a child doesn't go on with this loop and fork children of its
        // own.
        Talk(relay.PortFor(i, Relay::kSound));
    }
    const auto carryOn = [&](auto&& isDone) {
        const uint32_t start = Clock::System().TickMs();
        // The relay is stepped only in here, so each wait of this function has to go through
        // carryOn. It gives up after 20 s.
        while (!isDone() && Clock::System().TickMs() - start < 20'000) {
            relay.Step(Clock::System().TickMs());
            usleep(500);
        }
    };
    const auto havePlayed = [&](double seconds) {
        return [&, seconds] {
            std::error_code none;
            for (const uint32_t i : {0, 1}) {
                const auto bytes = std::filesystem::file_size(speaker(i), none);
                // One second of 16-bit mono at 48 kHz is 96000 bytes, so 2.3 s are 220800. A file
                // that isn't there yet counts as not played.
                if (none || double(bytes) < seconds * 96000) return false;
            }
            return true;
        };
    };
    // At 2.3 s the change at 1.5 s has been played and the one at 4.3 s is still to come, so the
    // pause falls between the two.
    carryOn(havePlayed(2.3));
    kill(ends[0], SIGSTOP);
    const uint32_t stopped = Clock::System().TickMs();
    carryOn([&] { return Clock::System().TickMs() - stopped > 1000; });
    kill(ends[0], SIGCONT);
    carryOn(havePlayed(5.5));
    for (const pid_t end : ends) kill(end, SIGKILL);
    for (const pid_t end : ends) waitpid(end, nullptr, 0);

    std::array<double, 2> delays;
    for (const uint32_t i : {0, 1}) {
        const auto heard = ReadWave(speaker(i));
        const double first = FindChange(heard, 0, 0, kHigh);
        // The search starts 0.8 s before the change is due. With changes heard at 1.6 s and 4.7 s,
        // `later` is 3.1 and the delay 0.3. If none is found, 99 makes the test fail.
        const double later = FindChange(heard, first + 2, 99, kLow) - first;
        delays[i] = later - (kSecondChange - kFirstChange);
    }
    return delays;
}

}  // namespace

TEST(StandingStill, LeavesNoDelayBehindAtEitherEnd) {
    if (!kKeepsUp) GTEST_SKIP() << "too slow";
    // The first value belongs to ends[0], the process that was stopped.
    const auto [byIt, ofIt] = MeasureDelays();
    EXPECT_NEAR(byIt, 0, 0.4) << "what the end that stood still hears";
    EXPECT_NEAR(ofIt, 0, 0.4) << "what is heard of it";
}
