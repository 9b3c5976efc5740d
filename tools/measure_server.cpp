// Plays speech through a sound server into a microphone that hears the speaker, and says what the
// engine makes of it.
//
//     measure_server                                    a table of all servers, rates and cycles
//     measure_server pulse [SECONDS [RATE]]
//     measure_server pipewire [SECONDS [RATE [CYCLE]]]  cycle 0: the server's own choice
//
// Columns: how often the sound that comes back isn't the continuation of what came before, and how
// often that is ours: the machine didn't stand still for half a cycle just before, which makes the
// server lose one. The time from the engine to the speaker and back to the engine, in the middle
// and in the slowest 5 %. How much lower the echo is in what would be sent, and for how long it is
// audible there. It needs the right to real-time priority, as the server does.

#include <sched.h>

#include <algorithm>
#include <cstdio>
#include <numeric>
#include <optional>
#include <random>
#include <span>

#include "../tests/engine/client_kit.h"
#include "support/machine_lateness.h"
#include "support/sound_server.h"

namespace {

using Time = MachineLateness::Time;

// What happens before isn't measured.
constexpr size_t kWarmUpSeconds = 2;

void Check(uint32_t result, const char* what) {
    if (result == ZEL_OK) return;
    std::fprintf(stderr, "%s failed: %u\n", what, result);
    std::exit(2);
}

// What passes a hook, in blocks of 10 ms.
class tTrack {
public:
    tTrack(uint32_t hook, size_t seconds) : hook_(hook) {
        // No page is new while the sound runs.
        samples_.resize((seconds + 5) * 48000);
        samples_.clear();
        times_.reserve((seconds + 5) * 100);
        Check(ZelaudioAudioDataHook_Register(0, hook, &Take, this, 0), "Listening");
    }
    void Stop() { ZelaudioAudioDataHook_Unregister(0, hook_, &Take, this); }

    size_t Blocks() const { return times_.size(); }
    size_t BlockSize() const { return samples_.size() / times_.size(); }
    std::span<const int16_t> From(size_t sample) const {
        return std::span(samples_).subspan(sample, BlockSize());
    }
    std::span<const int16_t> Block(size_t block) const { return From(block * BlockSize()); }
    Time::time_point When(size_t block) const { return times_[block]; }
    size_t BlocksBefore(Time::time_point time) const {
        return size_t(std::ranges::lower_bound(times_, time) - times_.begin());
    }

private:
    static void Take(const tAudioHookBlock* block) {
        auto& self = *static_cast<tTrack*>(block->context);
        const auto* const samples = static_cast<const int16_t*>(block->samples);
        self.samples_.insert(self.samples_.end(), samples, samples + block->count);
        self.times_.push_back(Time::now());
    }

    const uint32_t hook_;
    std::vector<int16_t> samples_;
    std::vector<Time::time_point> times_;
};

double Product(std::span<const int16_t> a, std::span<const int16_t> b) {
    return double(std::inner_product(a.begin(), a.end(), b.begin(), int64_t{0}));
}

// The same sound, at whatever volume.
bool IsSame(std::span<const int16_t> a, std::span<const int16_t> b) {
    return Product(a, b) > 0.998 * std::sqrt(Product(a, a) * Product(b, b));
}

// Where in the last 600 ms that were played the captured block begins.
std::optional<size_t> Find(const tTrack& played, const tTrack& captured, size_t block) {
    const size_t end = played.BlocksBefore(captured.When(block)), size = played.BlockSize();
    const auto sound = captured.Block(block);
    std::optional<size_t> best;
    double bestLikeness = 0;
    for (size_t at = (end - std::min<size_t>(end, 60)) * size; at + size <= end * size; ++at) {
        const auto other = played.From(at);
        if (!IsSame(sound, other)) continue;
        const double likeness = Product(sound, other) / std::sqrt(Product(other, other));
        if (likeness <= bestLikeness) continue;
        bestLikeness = likeness;
        best = at;
    }
    return best;
}

void PrintWay(const tTrack& played, const tTrack& captured, const MachineLateness& lateness,
              Time::duration cycle) {
    const auto hasStoodStill = [&](Time::time_point heard) {
        constexpr std::chrono::milliseconds kOurWay(30);
        return lateness.Longest(heard - 3 * cycle - kOurWay, heard) >= cycle / 2;
    };
    const size_t size = played.BlockSize();
    uint32_t breaks = 0, unexplained = 0;
    std::vector<double> delays;
    std::optional<size_t> at;  // in what was played
    for (size_t block = kWarmUpSeconds * 100; block + 1 < captured.Blocks(); ++block) {
        if (at && *at / size + 2 >= played.Blocks()) break;
        if (at) *at += size;
        if (!at || !IsSame(captured.Block(block), played.From(*at))) {
            breaks += at.has_value();
            unexplained += at && !hasStoodStill(captured.When(block));
            at = Find(played, captured, block);
        }
        if (!at) continue;
        const std::chrono::duration<double, std::milli> between =
            captured.When(block) - played.When(*at / size);
        delays.push_back(between.count() - 10.0 * double(*at % size) / double(size));
    }
    if (delays.empty()) return void(std::printf("  nothing comes back"));
    std::ranges::sort(delays);
    std::printf(" %6u %5u %5.0f ms %4.0f ms", breaks, unexplained, delays[delays.size() / 2],
                delays[delays.size() * 95 / 100]);
}

void PrintEcho(const tTrack& before, const tTrack& after) {
    constexpr double kAudibleLevel = 100;
    double echo = 0, left = 0, audible = 0;
    for (size_t i = kWarmUpSeconds * 100; i < std::min(before.Blocks(), after.Blocks()); ++i) {
        const double energy = Product(after.Block(i), after.Block(i));
        echo += Product(before.Block(i), before.Block(i));
        left += energy;
        if (std::sqrt(energy / double(after.BlockSize())) > kAudibleLevel) audible += 0.01;
    }
    std::printf(" %5.0f dB %6.2f s", 10 * std::log10(echo / std::max(left, 1.0)), audible);
}

// A little noise beside it: in silence no break would show.
std::vector<int16_t> Speech(size_t seconds) {
    std::ifstream file(ZEL_TEST_DATA "/speech_16k.raw", std::ios::binary);
    const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
    std::vector<int16_t> once(bytes.size() / 2), speech(seconds * 16000);
    std::memcpy(once.data(), bytes.data(), once.size() * 2);
    std::minstd_rand random;
    for (size_t i = 0; i < speech.size(); ++i)
        speech[i] = int16_t(once[i % once.size()] / 2 + int(random() % 201) - 100);
    return speech;
}

void StartCall(const std::string& speech) {
    uint32_t channel = 0, id = 0;
    Check(ZelaudioCreateChannel(&channel), "Creating a channel");
    Check(ZelaudioAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0), "Reserving ports");
    tZelAudioStart start{};
    start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    start.transport.to.udp.remote_host = "127.0.0.1";
    start.transport.to.udp.remote_port = 9;  // nobody
    start.transport.to.udp.local_port = 1;
    Check(ZelaudioStartChannel(channel, &start), "Starting the call");
    tZelPlayer player{};
    player.mask = ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE;
    player.source = ZEL_STREAM_WAVE_FILE;
    player.file_name = speech.c_str();
    Check(ZelStreamPlayerStartEx(&id, &player), "Playing speech");
}

void Report(const std::string& kind, size_t seconds, size_t cycle, size_t rate) {
    constexpr size_t kUsualCycle = 256;
    std::string arguments = std::to_string(rate);
    if (kind == "pipewire") arguments = (cycle ? std::to_string(cycle) : "''") + " " + arguments;
    const SoundServer server(kind, arguments);
    server.Control("set-default-source ci_loop");
    WaitFor([&] { return server.Control("get-default-source") == "ci_loop\n"; });
    seconds += kWarmUpSeconds;
    const TemporaryFolder folder;
    WriteWave(folder / "speech.wav", Speech(seconds + 5), 16000);

    const MachineLateness lateness(MachineLateness::Priority::Highest);
    Check(ZelInit(), "Starting the library");
    tTrack played(ZEL_HOOK_PLAYED, seconds), captured(ZEL_HOOK_CAPTURED, seconds);
    tTrack before(ZEL_HOOK_UNPROCESSED, seconds), after(ZEL_HOOK_PROCESSED, seconds);
    StartCall(folder / "speech.wav");
    Sleep(int(seconds) * 1000);
    for (tTrack* const track : {&captured, &played, &before, &after}) track->Stop();
    ZelExit();

    std::printf("%-8s %5zu %6zu", kind.c_str(), cycle, rate);
    const std::chrono::microseconds length((cycle ? cycle : kUsualCycle) * 1'000'000 / rate);
    if (played.Blocks() && captured.Blocks()) PrintWay(played, captured, lateness, length);
    PrintEcho(before, after);
    std::printf("\n");
    std::fflush(stdout);
}

// With the server that is started later. Watching all processors would itself hold them up.
void StayOnOneProcessor() {
    cpu_set_t own;
    CPU_ZERO(&own);
    CPU_SET(sched_getcpu(), &own);
    sched_setaffinity(0, sizeof own, &own);
}

}  // namespace

int main(int count, char** arguments) {
    const std::vector<std::string> words(arguments + 1, arguments + count);
    const auto wanted = [&](size_t i, std::vector<size_t> all) {
        return i < words.size() ? std::vector<size_t>{std::stoul(words[i])} : all;
    };
    const size_t seconds = wanted(1, {60}).front();
    StayOnOneProcessor();
    setenv("PULSE_SERVER", "", 0);
    std::printf("server   cycle   rate breaks  ours    delay    95 %%     echo  audible\n");
    std::fflush(stdout);
    for (const std::string kind : {"pulse", "pipewire"}) {
        if (!words.empty() && words[0] != kind) continue;
        for (const size_t rate : wanted(2, {48000, 44100, 32000})) {
            const auto cycles = wanted(3, {0, 64, 128, 256, 512, 1024, 2048});
            for (const size_t cycle : kind == "pipewire" ? cycles : std::vector<size_t>{0})
                Report(kind, seconds, cycle, rate);
        }
    }
}
