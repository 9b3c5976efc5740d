/*
 * Picks the sound system by environment variables: a virtual one with files, echo and clock errors
 * of its own, or else PulseAudio. Text that can't be parsed leaves the default settings as they
 * are. The virtual back end is shared within the process for as long as the settings stay equal.
 */
#include "platform/audio/audio.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <mutex>

#include "platform/audio/pulse_audio.h"
#include "platform/audio/virtual_audio.h"
#include "platform/per_process.h"

namespace {

// A program with more rights than its user doesn't follow the user's variables.
std::string Variable(const char* name) {
    const char* const value = secure_getenv(name);
    return value ? value : "";
}

// "FIRST,SECOND"; false for anything else.
template <class First, class Second>
bool ParsePair(const std::string& text, First& first, Second& second) {
    // from_chars skips no spaces, and the second number must end the text: "0.5,120" passes, "0.5,
    // 120" and "0.5,120ms" don't.
    const char* const end = text.data() + text.size();
    const auto a = std::from_chars(text.data(), end, first);
    if (a.ec != std::errc{} || a.ptr == end || *a.ptr != ',') return false;
    const auto b = std::from_chars(a.ptr + 1, end, second);
    return b.ec == std::errc{} && b.ptr == end;
}

void ParseEcho(const std::string& text, VirtualAudioSettings& settings) {
    float gain = 0;
    uint32_t ms = 0;
    if (!ParsePair(text, gain, ms)) return;
    // from_chars also reads "inf" and "nan" as a float, hence the test for a finite gain.
    if (ms > VirtualAudioSettings::kMaxEchoMs || !std::isfinite(gain)) return;
    settings.echoGain = gain;
    settings.echoMs = ms;
}

void ParseClocks(const std::string& text, VirtualAudioSettings& settings) {
    constexpr int32_t kMost = VirtualAudioSettings::kMostPpm;
    int32_t microphone = 0;
    int32_t speaker = 0;
    if (!ParsePair(text, microphone, speaker)) return;
    // Too large a value is drawn to the limit here, while ParseEcho drops the whole text.
    settings.microphonePpm = std::clamp(microphone, -kMost, kMost);
    settings.speakerPpm = std::clamp(speaker, -kMost, kMost);
}

// One for the process, so that a new engine goes on in the same files.
std::shared_ptr<AudioBackend> OpenVirtual(const VirtualAudioSettings& settings) {
    struct Kept {
        std::mutex lock;
        VirtualAudioSettings settings;
        std::shared_ptr<AudioBackend> backend;
    };
    Kept& kept = PerProcess([] { return new Kept; });
    const std::lock_guard guard(kept.lock);
    // With other settings a new back end takes the place; the former one lives on as long as
    // somebody still holds it.
    if (!kept.backend || kept.settings != settings) {
        kept.backend = std::make_shared<VirtualAudio>(settings);
        kept.settings = settings;
    }
    return kept.backend;
}

}  // namespace

std::shared_ptr<AudioBackend> OpenAudioBackend() {
    const std::string echo = Variable("ZEL_VIRTUAL_ECHO");
    VirtualAudioSettings settings;
    settings.microphoneFile = Variable("ZEL_VIRTUAL_MIC");
    settings.speakerFile = Variable("ZEL_VIRTUAL_SPEAKER");
    ParseEcho(echo, settings);
    ParseClocks(Variable("ZEL_VIRTUAL_CLOCKS"), settings);
    // Any echo text is enough, even one that ParseEcho has dropped. The clocks alone don't ask for
    // the virtual back end.
    const bool isVirtual = Variable("ZEL_AUDIO") == "virtual" || !echo.empty() ||
                           !settings.microphoneFile.empty() || !settings.speakerFile.empty();
    if (isVirtual) return OpenVirtual(settings);
    return std::make_shared<PulseAudio>();
}

bool WantsCardMixer() {
    return Variable("ZEL_MIXER") == "card";
}
