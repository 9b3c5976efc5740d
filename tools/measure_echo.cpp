// Says in which rooms the far end hears itself, and how much of a near voice is cut: the duplex
// processor with its usual settings, beside a simulated loudspeaker, room and microphone.
//
//     measure_echo                      all rooms, with the speech of the tests
//     measure_echo ROOM [SPEECH ...]    those whose names begin so; 16-bit mono at 16 kHz
//
// Columns: seconds of audible echo out of 18 while only the far end talks; the share of a near
// voice's time that is cut when it joins after 4 s, with the echo that is audible in its pauses;
// the same share of the first 5 and 15 s when both talk from the start. A star marks what misses
// its aim.

#include <cstdio>
#include <cstring>
#include <functional>
#include <thread>

#include "../tests/audio/solvane/room.h"
#include "audio/solvane/slv_processor.h"

namespace {

constexpr double kSeconds = 18;
constexpr double kNoise = 20;

// ---- Loudspeakers, rooms and microphones ----

Room UsualRoom(uint32_t seed, double gain = 0.5) {
    return Room::Reverberant(seed, 0.3, -5, gain);
}

// Or early, if negative.
Sound Late(const Sound& sound, double seconds) {
    const auto by = std::lround(seconds * kSecond);
    Sound late(sound.size());
    for (size_t i = 0; i < late.size(); ++i) {
        const size_t from = i - static_cast<size_t>(by);
        if (from < sound.size()) late[i] = sound[from];
    }
    return late;
}

// One that is small, and turned up to the limit.
Sound Distort(Sound sound) {
    const double loud = 2.5 * Rms(sound);
    for (int16_t& sample : sound) {
        const double x = sample / loud;
        sample = static_cast<int16_t>(std::lround(loud * std::tanh(x + 0.15 * x * x)));
    }
    return sound;
}

Sound Clip(Sound sound) {
    const auto limit = static_cast<int16_t>(std::min(32767.0, 2 * Rms(sound)));
    for (int16_t& sample : sound) sample = std::clamp<int16_t>(sample, -limit, limit);
    return sound;
}

// The lid is moved for half a second.
Sound MoveLid(const Sound& farEnd, uint32_t seed) {
    const Sound before = UsualRoom(seed).Echo(farEnd);
    const Sound after = UsualRoom(seed + 100).Echo(farEnd);
    Sound echo(farEnd.size());
    for (size_t i = 0; i < echo.size(); ++i) {
        const double moved = std::clamp((static_cast<double>(i) / kSecond - 6) * 2, 0.0, 1.0);
        echo[i] = static_cast<int16_t>(std::lround(moved * after[i] + (1 - moved) * before[i]));
    }
    return echo;
}

struct tRoom {
    const char* name;
    Sound (*echo)(const Sound& farEnd, uint32_t seed);
    // At most.
    double audible;  // seconds
    double cut;      // percent
    double cutEarly = 12;
};

const tRoom kRooms[] = {
    {"usual", [](const Sound& far, uint32_t seed) { return UsualRoom(seed).Echo(far); }, 0, 5},
    {"rt0.8",
     [](const Sound& far, uint32_t seed) { return Room::Reverberant(seed, 0.8, 2).Echo(far); }, 4.4,
     5},
    {"rt1.2",
     [](const Sound& far, uint32_t seed) { return Room::Reverberant(seed, 1.2, 2).Echo(far); }, 9.2,
     5},
    {"late60",
     [](const Sound& far, uint32_t seed) { return Late(UsualRoom(seed).Echo(far), 0.06); }, 0.4, 5},
    {"late150",
     [](const Sound& far, uint32_t seed) { return Late(UsualRoom(seed).Echo(far), 0.15); }, 0.9, 5},
    {"late250",
     [](const Sound& far, uint32_t seed) { return Late(UsualRoom(seed).Echo(far), 0.25); }, 0.9, 5},
    // Until it is found, the voice comes sooner than later on, which counts as cut.
    {"early20",
     [](const Sound& far, uint32_t seed) { return Late(UsualRoom(seed).Echo(far), -0.02); }, 1.5, 5,
     100},
    {"distorts", [](const Sound& far, uint32_t seed) { return UsualRoom(seed).Echo(Distort(far)); },
     4.3, 5},
    {"clips", [](const Sound& far, uint32_t seed) { return Clip(UsualRoom(seed).Echo(far)); }, 5.3,
     5},
    {"lid", MoveLid, 1.3, 5},
    {"loud", [](const Sound& far, uint32_t seed) { return UsualRoom(seed, 1.2).Echo(far); }, 0.5,
     5},
    {"weak", [](const Sound& far, uint32_t seed) { return UsualRoom(seed, 0.05).Echo(far); }, 0.5,
     5},
    {"headset", [](const Sound& far, uint32_t) { return Sound(far.size()); }, 0, 5},
};

// ---- What becomes of the sound ----

struct tHeard {
    Sound echo;  // as the microphone has them, with its gain
    Sound voice;
    Sound out;
};

tHeard Talk(const Sound& farEnd, const Sound& echo, const Sound& voice) {
    constexpr size_t kQuantum = 160;
    TestHost host;
    const auto processor = tSlvProcessor::Create({.logLevel = 0}, host);
    const Sound noise = MakeNoise(kSeconds, kNoise, 77);
    tHeard heard{echo, voice, Sound(farEnd.size())};
    for (size_t i = 0; i + kQuantum <= farEnd.size(); i += kQuantum) {
        for (size_t k = i; k < i + kQuantum; ++k) {
            const auto turn = [&](int sample) {
                return static_cast<int16_t>(
                    std::clamp(sample * host.micGain / 43690, -32767, 32767));
            };
            heard.echo[k] = turn(echo[k]);
            heard.voice[k] = turn(voice[k]);
            heard.out[k] = turn(echo[k] + voice[k] + noise[k]);
        }
        processor->Process(std::span(heard.out).subspan(i, kQuantum),
                           std::span(farEnd).subspan(i, kQuantum));
    }
    return heard;
}

// While nobody is near.
double CountAudible(const tHeard& heard) {
    constexpr double kFrame = 0.1;
    double audible = 0;
    for (double t = kFrame; t + kFrame < kSeconds; t += kFrame) {
        if (Rms(Part(heard.voice, t - kFrame, t + kFrame)) > 10) continue;
        audible += AudibleSeconds(heard.echo, heard.out, t, t + 1.1 * kFrame);
    }
    return audible;
}

// The microphone is held back by whole blocks when the loudspeaker plays early.
size_t FindHold(const tHeard& heard) {
    size_t hold = 0;
    double most = 0;
    for (size_t by = 0; by < 32 * kSlvBlock; by += kSlvBlock) {
        const size_t delay = by + 96;
        double common = 0;
        for (size_t i = delay; i < heard.out.size(); ++i) {
            common += static_cast<double>(heard.voice[i - delay]) * heard.out[i];
        }
        if (common > most) hold = by;
        most = std::max(most, common);
    }
    return hold;
}

// In percent.
double CountCut(const tHeard& heard, double from, double to) {
    const auto begin = heard.out.begin() + static_cast<ptrdiff_t>(FindHold(heard));
    return 100 * ShareCut(heard.voice, Sound(begin, heard.out.end()), from, to);
}

struct tFigures {
    double audible = 0;
    double cut = 0;
    double audibleInPauses = 0;
    double cutIn5 = 0;
    double cutIn15 = 0;

    void Add(const tFigures& f, double share) {
        audible += share * f.audible;
        cut += share * f.cut;
        audibleInPauses += share * f.audibleInPauses;
        cutIn5 += share * f.cutIn5;
        cutIn15 += share * f.cutIn15;
    }
};

tFigures Measure(const tRoom& room, const Sound& farEnd, const Sound& voice, uint32_t seed) {
    const Sound echo = room.echo(farEnd, seed);
    const tHeard alone = Talk(farEnd, echo, Sound(farEnd.size()));
    Sound joining = Sum(Between(voice, 4, 8), Between(voice, 10, 13));
    joining = Sum(joining, Between(voice, 15, kSeconds));
    const tHeard joined = Talk(farEnd, echo, joining);
    const tHeard both = Talk(farEnd, echo, voice);
    return {CountAudible(alone), CountCut(joined, 4, kSeconds), CountAudible(joined),
            CountCut(both, 0, 5), CountCut(both, 0, 15)};
}

// By how much noise is weaker in the pauses of a voice, against the voice. In dB.
// The far end talks at first.
double MeasureNoise(const Sound& noise, const Sound& speech) {
    const Sound farEnd = Between(speech, 0, 3);
    Sound voice(speech.size());
    double in = 0;
    double out = 0;
    for (double t = 3; t < kSeconds; t += 3) voice = Sum(voice, Between(speech, t, t + 1.8));
    const tHeard heard = Talk(farEnd, Sum(UsualRoom(7).Echo(farEnd), noise), voice);
    const Sound& quiet = heard.echo;
    double voiceIn = 0;
    double voiceOut = 0;
    for (double t = 6; t < kSeconds; t += 3) {
        voiceIn += std::pow(Rms(Part(heard.voice, t, t + 1.8)), 2);
        voiceOut += std::pow(Rms(Part(heard.out, t, t + 1.8)), 2);
        in += std::pow(Rms(Part(quiet, t + 2.1, t + 3)), 2);
        out += std::pow(Rms(Part(heard.out, t + 2.1, t + 3)), 2);
    }
    return Decibels(std::sqrt(in / out * voiceOut / voiceIn));
}

void ShowNoise(const std::vector<Sound>& voices) {
    std::printf("%-10s %8s %8s %8s\n", "", "50", "200", "500");
    for (const bool fan : {false, true}) {
        std::printf("%-10s", fan ? "fan" : "white");
        for (const double level : {50.0, 200.0, 500.0}) {
            const Sound noise = fan ? MakeFan(kSeconds, level, 3) : MakeNoise(kSeconds, level, 3);
            double sum = 0;
            for (const Sound& voice : voices) sum += MeasureNoise(noise, voice);
            const double down = sum / static_cast<double>(voices.size());
            std::printf(" %7.1f%c", down, down < 14 ? '*' : ' ');
        }
        std::printf("\n");
    }
}

Sound ReadSpeech(const char* path, double rms) {
    std::ifstream file(path, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    Sound speech(static_cast<size_t>(kSeconds * kSecond));
    std::memcpy(speech.data(), bytes.data(), std::min(bytes.size(), speech.size() * 2));
    const double gain = rms / Rms(speech);
    for (int16_t& sample : speech) {
        sample = static_cast<int16_t>(std::clamp(sample * gain, -32767.0, 32767.0));
    }
    return speech;
}

}  // namespace

int main(int argc, char** argv) {
    constexpr double kFar = 3000;
    constexpr double kNear = 1500;
    std::vector<Sound> farEnds;
    std::vector<Sound> voices;
    for (int i = 2; i < argc; ++i) {
        farEnds.push_back(ReadSpeech(argv[i], kFar));
        voices.push_back(ReadSpeech(argv[i + 1 < argc ? i + 1 : 2], kNear));
    }
    for (const double start : {0.0, 2.5, 5.0, 7.5}) {
        if (argc > 2) break;
        farEnds.push_back(MakeSpeech(kSeconds, kFar, start));
        voices.push_back(MakeSpeech(kSeconds, kNear, start + 4.3));
    }

    if (argc < 2 || !*argv[1] || std::string_view(argv[1]) == "noise") ShowNoise(voices);
    std::printf("%-10s %8s %8s %8s %8s %8s\n", "", "echo s", "cut %", "echo s", "cut 5 s", "15 s");
    for (const tRoom& room : kRooms) {
        if (argc > 1 && std::string_view(room.name).find(argv[1]) != 0) continue;
        std::vector<tFigures> results(farEnds.size());
        std::vector<std::jthread> threads;
        for (size_t i = 0; i < farEnds.size(); ++i) {
            threads.emplace_back([&, i] {
                results[i] = Measure(room, farEnds[i], voices[i], static_cast<uint32_t>(7 + i));
            });
        }
        threads.clear();
        tFigures mean;
        for (const tFigures& f : results) mean.Add(f, 1 / static_cast<double>(results.size()));
        const auto mark = [](double value, double most) { return value > most + 0.05 ? '*' : ' '; };
        std::printf("%-10s %7.1f%c %7.1f%c %8.1f %7.1f%c %7.1f%c\n", room.name, mean.audible,
                    mark(mean.audible, room.audible), mean.cut, mark(mean.cut, room.cut),
                    mean.audibleInPauses, mean.cutIn5, mark(mean.cutIn5, room.cutEarly),
                    mean.cutIn15, mark(mean.cutIn15, room.cut));
    }
}
