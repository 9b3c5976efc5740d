// Makes a call between two processes of the library over a line that isn't perfect, and says what
// becomes of its pictures and its sound.
//
//     measure_call                      a table of all lines
//     measure_call LINE [SECONDS]       one of them
//     measure_call --sound LINE [...]   the same without pictures
//
// Both ends send 352 x 288 at 25 pictures a second and 300 kbit/s, 40 ms there and back. A star
// marks what misses its aim. That may be the machine's fault; but where a tenth of the pictures is
// missing, something is broken, and the result is 1.

#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>

#include "../tests/engine/client_kit.h"
#include "platform/clock.h"
#include "support/frame_number.h"
#include "support/relay.h"

namespace {

constexpr uint32_t kWidth = 352, kHeight = 288, kRate = 25;
// What happens before isn't measured.
constexpr uint32_t kWarmUpMs = 4000;

uint32_t Now() {
    return Clock::System().TickMs();
}

// ---- The lines ----

struct tCase {
    const char* name;
    uint32_t seconds;
    uint32_t startRate;  // of pictures whose rate adapts, in bit/s; 0: theirs is fixed
    // What the line is like in a millisecond of the call.
    void (*shape)(Relay::Way& way, uint32_t ms, uint32_t seconds);

    // What the pictures should reach.
    double undamaged;  // percent, at least
    uint32_t freeze;   // ms, at most
    uint32_t delay;    // ms from the camera to the screen, at most
};

const tCase kCases[] = {
    {"clean", 20, 0, [](Relay::Way&, uint32_t, uint32_t) {}, 100, 50, 110},
    {"loss5", 30, 0, [](Relay::Way& way, uint32_t, uint32_t) { way.loss = 0.05; }, 99.7, 240, 250},
    {"loss10", 30, 0, [](Relay::Way& way, uint32_t, uint32_t) { way.loss = 0.1; }, 99, 320, 250},
    {"bursts", 30, 0,
     [](Relay::Way& way, uint32_t ms, uint32_t) {
         if (ms % 1000 == 0) way.loseNext = 5;
     },
     99, 240, 250},
    {"jitter", 30, 0, [](Relay::Way& way, uint32_t, uint32_t) { way.jitterMs = 80; }, 100, 60, 135},
    {"outage", 67, 0,
     [](Relay::Way& way, uint32_t ms, uint32_t seconds) {
         way.loss = ms - seconds * 500 < 2000 ? 1 : 0;
     },
     96.5, 2200, 250},
    {"thin", 60, 300'000, [](Relay::Way& way, uint32_t, uint32_t) { way.capacity = 300'000; }, 97,
     500, 150},
    {"narrow", 100, 800'000,
     [](Relay::Way& way, uint32_t ms, uint32_t seconds) {
         const uint32_t tenth = ms / (seconds * 100);
         way.capacity = tenth >= 2 && tenth < 5 ? 200'000 : 1'000'000;
     },
     95, 4500, 250},
};

// ---- One end: a client of the library, in a process of its own ----

void Check(uint32_t result, const char* what) {
    if (result == ZEL_OK) return;
    std::fprintf(stderr, "%s failed: %u\n", what, result);
    std::exit(2);
}

template <class Start>
Start StartRecord(uint16_t to) {
    Start start{};
    start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    start.transport.to.udp.remote_host = "127.0.0.1";
    start.transport.to.udp.remote_port = to;
    start.transport.to.udp.local_port = 1;
    return start;
}

uint32_t StartSound(uint16_t to) {
    uint32_t channel = 0;
    Check(ZelaudioCreateChannel(&channel), "Creating a channel for sound");
    Check(ZelaudioAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0), "Reserving ports");
    const auto start = StartRecord<tZelAudioStart>(to);
    Check(ZelaudioStartChannel(channel, &start), "Starting sound");
    return channel;
}

// Each picture that is shown becomes a line: when, and how old it is.
void OnPicture(void*, const tZelPicture* picture, uint32_t, uint32_t) {
    tPictureView view;
    view.width = picture->width;
    view.height = picture->height;
    view.format = kRgb24;
    view.stride[0] = picture->strides[0];
    view.plane[0] = picture->planes[0];
    const uint32_t now = Now();
    if (const auto number = ReadFrameNumber(view, kWidth, kHeight))
        std::printf("picture %u %u\n", now, FrameAgeMs(*number, kRate, now));
}

void StartPictures(uint16_t to, uint32_t startRate) {
    uint32_t channel = 0;
    Check(ZelVideoSetCaptureDevice(nullptr), "Opening the camera");
    Check(ZelVideoSetCaptureFrameRate(kRate), "Choosing the camera's rate");
    Check(ZelVideoCreateChannel(&channel), "Creating a channel for pictures");
    Check(ZelVideoAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0), "Reserving ports");
    tVideoRenderParams target{};
    target.type = RENDER_TYPE_CALLBACK;
    target.frame = &OnPicture;
    Check(ZelVideoSetRenderParams(channel, 0, &target), "Choosing where to show pictures");
    if (startRate != 0) {
        tZelVideoArs rates{};
        ZelVideoGetArsParams(channel, &rates);
        rates.enable = 1;
        rates.start_rate = startRate;
        Check(ZelVideoSetArsParams(channel, &rates), "Letting the rate adapt");
    }
    auto start = StartRecord<tZelVideoStart>(to);
    start.retransmit_delay = 500;
    start.retransmit_window = 1000;
    Check(ZelVideoStartChannel(channel, &start), "Starting pictures");
}

int RunEnd(uint16_t soundPort, uint16_t picturePort, uint32_t startRate, int seconds) {
    Check(ZelInit(), "Starting the library");
    const uint32_t sound = StartSound(soundPort);
    if (picturePort != 0) StartPictures(picturePort, startRate);
    Sleep(seconds * 1000);

    uint32_t count = 1, participant = 0;
    tZelAudioStatistics heard{};
    ZelaudioEnumParticipants(sound, &count, &participant, 0);
    ZelaudioGetIncomingStatistics(sound, participant, &heard);
    std::printf("sound %u %u %u %.0f\n", heard.received, heard.lost, heard.collapsed,
                double{heard.target_delay});
    std::fflush(stdout);
    _exit(0);  // at once, so that the other end doesn't hear us leave
}

// ---- The measuring ----

struct tSeen {
    std::vector<uint32_t> delays;
    size_t sent = 0;
    uint32_t freeze = 0;
    uint32_t heard = 0, lost = 0, collapsed = 0;
    double soundDelay = 0;
};

pid_t StartEnd(const std::string& output, std::vector<std::string> words) {
    const pid_t child = fork();
    if (child != 0) return child;
    if (!std::freopen(output.c_str(), "w", stdout)) _exit(2);
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    execv("/proc/self/exe", arguments.data());
    _exit(2);
}

void ReadWhatWasSeen(const std::string& output, uint32_t from, uint32_t to, tSeen& seen) {
    std::ifstream lines(output);
    uint32_t last = from;
    for (std::string kind; lines >> kind;) {
        if (kind == "picture") {
            uint32_t at = 0, age = 0;
            lines >> at >> age;
            const uint32_t gap = at - std::exchange(last, at);
            if (at - from < to - from) seen.freeze = std::max(seen.freeze, gap);
            if (at - age - from < to - from) seen.delays.push_back(age);
        } else {
            uint32_t heard = 0, lost = 0, collapsed = 0;
            double delay = 0;
            lines >> heard >> lost >> collapsed >> delay;
            seen.heard += heard;
            seen.lost += lost;
            seen.collapsed += collapsed;
            seen.soundDelay = std::max(seen.soundDelay, delay);
        }
    }
    if (last - from < to - from) seen.freeze = std::max(seen.freeze, to - last);
}

tSeen Measure(const tCase& line, uint32_t seconds, bool pictures) {
    const TemporaryFolder folder;
    folder.Write("camera.pattern", "I420 352x288 25\n");
    WriteWave(folder / "mic.wav", Hum(300, 16000, seconds), 16000);
    setenv("ZEL_CAMERAS", folder.Path().c_str(), 1);
    setenv("ZEL_AUDIO", "virtual", 1);
    setenv("ZEL_VIRTUAL_MIC", (folder / "mic.wav").c_str(), 1);

    Relay relay;
    std::array<pid_t, 2> ends;
    for (uint32_t i = 0; i < 2; ++i) {
        ends[i] = StartEnd(folder / std::to_string(i),
                           {"measure_call", "end", std::to_string(relay.PortFor(i, Relay::kSound)),
                            std::to_string(pictures ? relay.PortFor(i, Relay::kPictures) : 0),
                            std::to_string(line.startRate), std::to_string(seconds)});
    }
    const uint32_t start = Now();
    for (uint32_t now = start, shaped = start; now - start < seconds * 1000; now = Now()) {
        for (; shaped != now; ++shaped) {
            if (shaped - start < kWarmUpMs / 2) continue;
            for (uint32_t i : {0, 1}) line.shape(relay.From(i), shaped - start, seconds);
        }
        relay.Step(now);
        usleep(500);
    }
    tSeen seen;
    const uint32_t from = start + kWarmUpMs, to = start + seconds * 1000 - 1000;
    for (uint32_t i = 0; i < 2; ++i) {
        waitpid(ends[i], nullptr, 0);
        ReadWhatWasSeen(folder / std::to_string(i), from, to, seen);
        for (const auto& [time, at] : relay.PicturesFrom(i)) seen.sent += at - from < to - from;
    }
    return seen;
}

bool Report(const tCase& line, uint32_t seconds, bool pictures) {
    tSeen seen = Measure(line, seconds, pictures);
    std::ranges::sort(seen.delays);
    const auto delay = [&](size_t percent) {
        return seen.delays.empty() ? 0 : seen.delays[(seen.delays.size() - 1) * percent / 100];
    };
    const double undamaged =
        seen.sent ? std::min(100.0 * double(seen.delays.size()) / double(seen.sent), 100.0) : 0;
    const bool reached = !pictures || (undamaged >= line.undamaged && seen.freeze <= line.freeze &&
                                       delay(50) <= line.delay);
    std::printf("%-8s %7.1f %% %9u ms %6u ms %6u ms   %6.1f %% lost, %u too late, %.0f ms %s\n",
                line.name, undamaged, seen.freeze, delay(50), delay(95),
                100.0 * seen.lost / std::max(seen.heard + seen.lost, 1u), seen.collapsed,
                seen.soundDelay, reached ? "" : "*");
    std::fflush(stdout);
    return !pictures || undamaged >= 90;
}

}  // namespace

int main(int count, char** arguments) {
    std::vector<std::string> words(arguments + 1, arguments + count);
    const auto number = [&](size_t i) { return std::atoi(words[i].c_str()); };
    if (words.size() == 5 && words[0] == "end")
        return RunEnd(uint16_t(number(1)), uint16_t(number(2)), uint32_t(number(3)), number(4));

    const bool pictures = words.empty() || words[0] != "--sound";
    if (!pictures) words.erase(words.begin());
    std::printf("line     undamaged  longest freeze  delay    95 %%      sound\n");
    std::fflush(stdout);
    bool works = true;
    for (const tCase& line : kCases) {
        if (!words.empty() && words[0] != line.name) continue;
        const uint32_t seconds = words.size() > 1 ? uint32_t(number(1)) : line.seconds;
        works &= Report(line, seconds, pictures);
    }
    return works ? 0 : 1;
}
