// Makes a call between two processes of the library over a line that isn't perfect, and says what
// becomes of its pictures and its sound.
//
//     measure_call                      a table of all lines
//     measure_call LINE [SECONDS]       one of them
//     measure_call --sound [LINE [SECONDS [VOICE]]]
//                                       without pictures: other lines, and ways to send the voice
//
// Both ends send speech and 352 x 288 at 25 pictures a second and 300 kbit/s, 40 ms there and back;
// among three each sees one of the others. A star marks what misses its aim. That may be the
// machine's fault; but where a tenth of the pictures is missing on a line that has room for them,
// something is broken, and the result is 1.
//
// Speech is compared as it enters the encoder and as it leaves the decoder: its intelligibility
// (tests/support/speech_quality.h), how much of it is silent, and its delay without the devices.
// Its packets wait for their turn on the line so long in the middle, and in the slowest 5 %.

#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "../tests/engine/client_kit.h"
#include "platform/clock.h"
#include "support/frame_number.h"
#include "support/relay.h"
#include "support/speech_quality.h"

namespace {

constexpr uint32_t kRate = 25;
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
    // How long the slowest 5 % of the voice may wait in the second half, in ms; 0: however long.
    uint32_t voiceWait = 0;

    tZelSize size{352, 288};
    uint32_t people = 2;
    // Whose packets have such a line, on the way to the first or, if it is his, to the last.
    std::optional<uint32_t> from{};
    // What must be left of the first one's rate in the second half, so many ms after its beginning.
    double kept = 0;  // percent
    uint32_t keptAfter = 0;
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
    // The voice alone nearly fills these: it is late at first, and in time in the end.
    {"64k", 60, 300'000, [](Relay::Way& way, uint32_t, uint32_t) { way.capacity = 64'000; }, 0,
     20'000, 5000, 200},
    {"to-64k", 60, 300'000,
     [](Relay::Way& way, uint32_t ms, uint32_t) { way.capacity = ms < 5000 ? 0 : 64'000; }, 0,
     20'000, 5000, 200},
    {"narrow", 100, 800'000,
     [](Relay::Way& way, uint32_t ms, uint32_t seconds) {
         const uint32_t tenth = ms / (seconds * 100);
         way.capacity = tenth >= 2 && tenth < 5 ? 200'000 : 1'000'000;
     },
     95, 4500, 250},
    // What happens to one of them must not harm what the first one sends.
    {"uplink",
     60,
     750'000,
     [](Relay::Way& way, uint32_t ms, uint32_t seconds) {
         if (ms > seconds * 500) way.capacity = 300'000;
     },
     95,
     2500,
     250,
     0,
     {352, 288},
     2,
     1,
     80},
    {"three",
     60,
     750'000,
     [](Relay::Way& way, uint32_t ms, uint32_t seconds) {
         way.loss = ms - seconds * 500 < 700 ? 1 : 0;
     },
     95,
     1500,
     150,
     0,
     {352, 288},
     3,
     0,
     90,
     20'000},
    {"720p", 30, 500'000, [](Relay::Way&, uint32_t, uint32_t) {}, 97, 250, 150, 0, {1280, 720}},
};

const tCase& FindLine(const std::string& name) {
    return *std::ranges::find(kCases, name, &tCase::name);
}

// Where there are no pictures.
void Random5(Relay::Way& way, uint32_t, uint32_t) {
    way.loss = 0.05;
}
void Random10(Relay::Way& way, uint32_t, uint32_t) {
    way.loss = 0.1;
}
void Random20(Relay::Way& way, uint32_t, uint32_t) {
    way.loss = 0.2;
}
template <uint32_t kBitRate, uint32_t kQueueMs = 1000>
void Thin(Relay::Way& way, uint32_t, uint32_t) {
    way.capacity = kBitRate;
    way.queueMs = kQueueMs;
}

const tCase kSoundCases[] = {
    {"clean", 30, 0, [](Relay::Way&, uint32_t, uint32_t) {}, 0, 0, 0},
    {"loss5", 30, 0, &Random5, 0, 0, 0},
    {"loss10", 30, 0, &Random10, 0, 0, 0},
    {"loss20", 30, 0, &Random20, 0, 0, 0},
    {"jitter", 30, 0, [](Relay::Way& way, uint32_t, uint32_t) { way.jitterMs = 80; }, 0, 0, 0},
    {"64k", 30, 0, &Thin<64'000>, 0, 0, 0},
    {"48k", 30, 0, &Thin<48'000>, 0, 0, 0},
    {"36k-short", 30, 0, &Thin<36'000, 90>, 0, 0, 0},  // a queue of 400 bytes
    {"32k", 30, 0, &Thin<32'000>, 0, 0, 0},
};

struct tVoice {
    const char* name;
    bool adapts;
    uint32_t duration;  // of a packet, at the codec's lowest rate; 0: both as they are
    const char* codec;
};

const tVoice kVoices[] = {
    {"default", false, 0, nullptr},
    {"adapting", true, 0, nullptr},
    {"lowest", false, 320, nullptr},
    {"G.729", false, 0, "G.729"},
};

const tVoice& FindVoice(const std::string& name) {
    for (const tVoice& voice : kVoices)
        if (name == voice.name) return voice;
    return kVoices[0];
}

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

// What passes one place in a call, by the time of day: 16 samples for each ms since the start.
class tTrack {
public:
    explicit tTrack(uint32_t start) : start_(start) { samples_.reserve(16000 * 200); }

    static void Take(const tAudioHookBlock* block) {
        auto& self = *static_cast<tTrack*>(block->context);
        const auto* const samples = static_cast<const int16_t*>(block->samples);
        const size_t repeat = block->rate == ZEL_RATE_8000 ? 2 : 1;
        const size_t count = block->count * repeat;
        // Blocks follow each other; but nothing comes while there is nobody, or no microphone.
        const size_t place = size_t{Now() - self.start_} * 16;
        constexpr size_t kPause = 16 * 100;
        if (place > self.samples_.size() + count + kPause) self.samples_.resize(place - count);
        for (size_t i = 0; i < count; ++i) self.samples_.push_back(samples[i / repeat]);
    }
    void Write(const std::string& name) const {
        std::ofstream(name, std::ios::binary)
            .write(reinterpret_cast<const char*>(samples_.data()),
                   std::streamsize(samples_.size() * sizeof(int16_t)));
    }

private:
    const uint32_t start_;
    std::vector<int16_t> samples_;
};

uint32_t StartSound(uint16_t to, const tVoice& voice, tTrack& said, tTrack& heard) {
    uint32_t channel = 0;
    Check(ZelaudioCreateChannel(&channel), "Creating a channel for sound");
    tZelAudioEncoder encoder{};
    if (voice.codec) encoder.mask = ZEL_ENCODER_CODEC;
    if (voice.duration != 0) encoder.mask = ZEL_ENCODER_VALUE | ZEL_ENCODER_DURATION;
    encoder.codec = voice.codec;
    encoder.duration = voice.duration;
    if (encoder.mask != 0)
        Check(ZelaudioSetEncoderParams(channel, &encoder), "Choosing how to speak");
    if (voice.adapts) {
        tZelAudioArs rates{};
        ZelaudioGetArsParams(channel, &rates);
        rates.enable = 1;
        Check(ZelaudioSetArsParams(channel, &rates), "Letting the rate of sound adapt");
    }
    for (const auto& [hook, track] : {std::pair{ZEL_HOOK_SENT, &said}, {ZEL_HOOK_RECEIVED, &heard}})
        Check(ZelaudioAudioDataHook_Register(channel, hook, &tTrack::Take, track, 0), "Listening");
    Check(ZelaudioAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0), "Reserving ports");
    const auto start = StartRecord<tZelAudioStart>(to);
    Check(ZelaudioStartChannel(channel, &start), "Starting sound");
    return channel;
}

// Each picture that is shown becomes a line: when, and how old it is.
void OnPicture(void* size, const tZelPicture* picture, uint32_t, uint32_t) {
    const auto [width, height] = *static_cast<const tZelSize*>(size);
    tPictureView view;
    view.width = picture->width;
    view.height = picture->height;
    view.format = kRgb24;
    view.stride[0] = picture->strides[0];
    view.plane[0] = picture->planes[0];
    const uint32_t now = Now();
    if (const auto number = ReadFrameNumber(view, width, height))
        std::printf("picture %u %u\n", now, FrameAgeMs(*number, kRate, now));
}

void StartPictures(uint16_t to, const tCase& line) {
    uint32_t channel = 0;
    Check(ZelVideoSetCaptureDevice(nullptr), "Opening the camera");
    Check(ZelVideoSetCaptureFrameRate(kRate), "Choosing the camera's rate");
    Check(ZelVideoCreateChannel(&channel), "Creating a channel for pictures");
    Check(ZelVideoAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0), "Reserving ports");
    tVideoRenderParams target{};
    target.type = RENDER_TYPE_CALLBACK;
    target.frame = &OnPicture;
    target.target.context = const_cast<tZelSize*>(&line.size);
    Check(ZelVideoSetRenderParams(channel, 0, &target), "Choosing where to show pictures");
    tZelVideoEncoder encoder{};
    encoder.value = -1;
    encoder.width = line.size.width;
    encoder.height = line.size.height;
    Check(ZelVideoSetEncoderParams(channel, &encoder), "Choosing the size");
    if (line.startRate != 0) {
        tZelVideoArs rates{};
        ZelVideoGetArsParams(channel, &rates);
        rates.enable = 1;
        rates.start_rate = line.startRate;
        rates.maximum_rate = 2'500'000;
        Check(ZelVideoSetArsParams(channel, &rates), "Letting the rate adapt");
    }
    auto start = StartRecord<tZelVideoStart>(to);
    start.retransmit_delay = 500;
    start.retransmit_window = 1000;
    Check(ZelVideoStartChannel(channel, &start), "Starting pictures");
}

int RunEnd(uint16_t soundPort, uint16_t picturePort, const tCase& line, int seconds, uint32_t start,
           const std::string& voice, const std::string& output) {
    Check(ZelInit(), "Starting the library");
    tTrack said(start), heardSpeech(start);
    const uint32_t sound = StartSound(soundPort, FindVoice(voice), said, heardSpeech);
    if (picturePort != 0) StartPictures(picturePort, line);
    Sleep(seconds * 1000);

    uint32_t count = 1, participant = 0;
    tZelAudioStatistics heard{};
    ZelaudioEnumParticipants(sound, &count, &participant, 0);
    ZelaudioGetIncomingStatistics(sound, participant, &heard);
    std::printf("sound %u %u %u %u\n", heard.received, heard.lost, heard.collapsed,
                heard.total_rate);
    std::fflush(stdout);
    ZelaudioAudioDataHook_Unregister(sound, ZEL_HOOK_SENT, &tTrack::Take, &said);
    ZelaudioAudioDataHook_Unregister(sound, ZEL_HOOK_RECEIVED, &tTrack::Take, &heardSpeech);
    said.Write(output + ".said");
    heardSpeech.Write(output + ".heard");
    _exit(0);  // at once, so that the other end doesn't hear us leave
}

// ---- The measuring ----

struct tSeen {
    std::vector<uint32_t> delays;
    size_t sent = 0;
    uint32_t freeze = 0;
    std::vector<uint64_t> bytes;  // of the first one's pictures, by seconds
    uint32_t heard = 0, lost = 0, collapsed = 0;
    std::array<SpeechQuality, 2> speech;
    double soundRate = 0;             // kbit/s with the headers, in the end
    std::vector<uint32_t> waits;      // of the voice for its turn on the line, in ms
    std::vector<uint32_t> lateWaits;  // of these, in the second half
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
            uint32_t heard = 0, lost = 0, collapsed = 0, rate = 0;
            lines >> heard >> lost >> collapsed >> rate;
            seen.heard += heard;
            seen.lost += lost;
            seen.collapsed += collapsed;
            seen.soundRate += rate * 8 / 2000.0;
        }
    }
    if (last - from < to - from) seen.freeze = std::max(seen.freeze, to - last);
}

std::vector<int16_t> ReadSamples(const std::string& name) {
    std::ifstream file(name, std::ios::binary);
    const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
    std::vector<int16_t> samples(bytes.size() / 2);
    std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
    return samples;
}

std::vector<int16_t> Speech(uint32_t seconds) {
    const std::vector<int16_t> once = ReadSamples(ZEL_TEST_DATA "/speech_16k.raw");
    std::vector<int16_t> speech;
    while (speech.size() < seconds * 16000) speech.insert(speech.end(), once.begin(), once.end());
    return speech;
}

tSeen Measure(const tCase& line, uint32_t seconds, bool pictures, const std::string& voice) {
    const TemporaryFolder folder;
    folder.Write("camera.pattern", "I420 " + std::to_string(line.size.width) + "x" +
                                       std::to_string(line.size.height) + " 25\n");
    WriteWave(folder / "mic.wav", Speech(seconds), 16000);
    setenv("ZEL_CAMERAS", folder.Path().c_str(), 1);
    setenv("ZEL_AUDIO", "virtual", 1);
    setenv("ZEL_VIRTUAL_MIC", (folder / "mic.wav").c_str(), 1);

    tSeen seen;
    Relay relay(line.people);
    constexpr uint16_t kNowhere = 9;  // where the voice of a third one goes: nobody could tell it
    const uint32_t start = Now();
    std::vector<pid_t> ends(line.people);
    for (uint32_t i = 0; i < line.people; ++i) {
        ends[i] = StartEnd(
            folder / std::to_string(i),
            {"measure_call", "end",
             std::to_string(i < 2 ? relay.PortFor(i, Relay::kSound) : kNowhere),
             std::to_string(pictures ? relay.PortFor(i, Relay::kPictures) : 0), line.name,
             std::to_string(seconds), std::to_string(start), voice, folder / std::to_string(i)});
    }
    for (uint32_t now = start, shaped = start; now - start < seconds * 1000; now = Now()) {
        for (; shaped != now; ++shaped) {
            // A rate that adapts meets its line from the first packet on.
            if (line.startRate == 0 && shaped - start < kWarmUpMs / 2) continue;
            for (uint32_t i = 0; i < line.people; ++i) {
                if (line.from.value_or(i) != i) continue;
                line.shape(relay.Between(i, i == 0 ? line.people - 1 : 0), shaped - start, seconds);
            }
        }
        relay.Step(now);
        seen.bytes.resize((now - start) / 1000 + 1, relay.PictureBytesFrom(0));
        usleep(500);
    }
    const uint32_t from = start + kWarmUpMs, to = start + seconds * 1000 - 1000;
    for (uint32_t i = 0; i < line.people; ++i) {
        waitpid(ends[i], nullptr, 0);
        ReadWhatWasSeen(folder / std::to_string(i), from, to, seen);
        for (const auto& [time, at] : relay.PicturesFrom(i)) seen.sent += at - from < to - from;
        for (const auto& [at, ms] : relay.VoiceWaitsFrom(i)) {
            if (at - from >= to - from) continue;
            seen.waits.push_back(ms);
            if (at - from >= (to - from) / 2) seen.lateWaits.push_back(ms);
        }
    }
    for (uint32_t i = 0; i < 2; ++i) {
        std::vector<int16_t> said = ReadSamples(folder / std::to_string(i) + ".said");
        std::vector<int16_t> heard = ReadSamples(folder / std::to_string(1 - i) + ".heard");
        said.resize((to - start) * 16);
        heard.resize((seconds + 5) * 16000);
        seen.speech[i] = MeasureSpeech(std::span(said).subspan(kWarmUpMs * 16),
                                       std::span(heard).subspan(kWarmUpMs * 16));
    }
    std::ranges::sort(seen.waits);
    std::ranges::sort(seen.lateWaits);
    return seen;
}

uint32_t Percentile(const std::vector<uint32_t>& sorted, size_t percent) {
    return sorted.empty() ? 0 : sorted[(sorted.size() - 1) * percent / 100];
}

void PrintSound(const tSeen& seen) {
    const auto& [a, b] = seen.speech;
    std::printf(
        "  %.3f  %5.1f %%  %5.0f ms  waits %u, %u ms  %5.1f %% lost, %u too late, %.0f kbit/s",
        (a.intelligibility + b.intelligibility) / 2, (a.holes + b.holes) * 50,
        std::max(a.delayMs, b.delayMs), Percentile(seen.waits, 50), Percentile(seen.waits, 95),
        100.0 * seen.lost / std::max(seen.heard + seen.lost, 1u), seen.collapsed, seen.soundRate);
}

// Bit/s of the first one's pictures, over the 4 s that end at this second.
uint64_t RateAt(const tSeen& seen, size_t second) {
    constexpr size_t kSpan = 4;
    return (seen.bytes[second] - seen.bytes[second - kSpan]) * 8 / kSpan;
}

// Percent of the rate before the middle.
double GetKept(const tSeen& seen, const tCase& line, uint32_t seconds) {
    const size_t middle = seconds / 2, first = middle + 4 + line.keptAfter / 1000;
    uint64_t lowest = RateAt(seen, middle);
    for (size_t i = first; i < seen.bytes.size(); ++i) lowest = std::min(lowest, RateAt(seen, i));
    return 100.0 * double(lowest) / double(std::max<uint64_t>(RateAt(seen, middle), 1));
}

bool Report(const tCase& line, uint32_t seconds) {
    tSeen seen = Measure(line, seconds, true, "default");
    std::ranges::sort(seen.delays);
    const auto delay = [&](size_t percent) { return Percentile(seen.delays, percent); };
    const double undamaged =
        seen.sent ? std::min(100.0 * double(seen.delays.size()) / double(seen.sent), 100.0) : 0;
    const double kept = GetKept(seen, line, seconds);
    const uint32_t voiceWait = Percentile(seen.lateWaits, 95);
    const bool reached = undamaged >= line.undamaged && seen.freeze <= line.freeze &&
                         delay(50) <= line.delay && kept >= line.kept &&
                         (line.voiceWait == 0 || voiceWait <= line.voiceWait);
    std::printf("%-9s %7.1f %% %9u ms %6u ms %6u ms ", line.name, undamaged, seen.freeze, delay(50),
                delay(95));
    PrintSound(seen);
    std::printf("; pictures %.0f kbit/s", double(RateAt(seen, seen.bytes.size() - 1)) / 1000);
    if (line.kept != 0) std::printf(", never under %.0f %%", kept);
    if (line.voiceWait != 0) std::printf(", voice waits %u ms in the end", voiceWait);
    std::printf("%s\n", reached ? "" : " *");
    std::fflush(stdout);
    return undamaged >= std::min(line.undamaged, 90.0);
}

void ReportSound(const tCase& line, uint32_t seconds, const char* voice) {
    const tSeen seen = Measure(line, seconds, false, voice);
    std::printf("%-9s %-9s", line.name, voice);
    PrintSound(seen);
    std::printf("\n");
    std::fflush(stdout);
}

}  // namespace

int main(int count, char** arguments) {
    std::vector<std::string> words(arguments + 1, arguments + count);
    const auto number = [&](size_t i) { return std::atoi(words[i].c_str()); };
    if (words.size() == 8 && words[0] == "end")
        return RunEnd(uint16_t(number(1)), uint16_t(number(2)), FindLine(words[3]), number(4),
                      uint32_t(std::stoul(words[5])), words[6], words[7]);

    const bool pictures = words.empty() || words[0] != "--sound";
    if (!pictures) words.erase(words.begin());
    const auto isWanted = [&](size_t i, const char* name) {
        return words.size() <= i || words[i] == name;
    };
    const auto seconds = [&](const tCase& line) {
        return words.size() > 1 ? uint32_t(number(1)) : line.seconds;
    };
    std::printf(
        pictures ? "line      undamaged  longest freeze  delay    95 %%    speech  silent  delay\n"
                 : "line      voice     speech  silent  delay\n");
    std::fflush(stdout);
    bool works = true;
    if (pictures) {
        for (const tCase& line : kCases)
            if (isWanted(0, line.name)) works &= Report(line, seconds(line));
    } else {
        for (const tCase& line : kSoundCases) {
            if (!isWanted(0, line.name)) continue;
            for (const tVoice& voice : kVoices)
                if (isWanted(2, voice.name)) ReportSound(line, seconds(line), voice.name);
        }
    }
    return works ? 0 : 1;
}
