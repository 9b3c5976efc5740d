// voice_match VOICE.wav RECORDING.wav: how much of a voice is found again in a recording.
// Answers 1 when it is less than half. Both files: 16 kHz, 16 bits, mono.
#include "support/voice_match.h"

#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>
#include <vector>

namespace {

std::vector<int16_t> ReadSamples(const char* name) {
    constexpr size_t kHeader = 44;
    std::ifstream file(name, std::ios::binary);
    const std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
    if (bytes.size() <= kHeader) return {};
    std::vector<int16_t> samples((bytes.size() - kHeader) / 2);
    std::memcpy(samples.data(), bytes.data() + kHeader, samples.size() * 2);
    return samples;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        std::fprintf(stderr, "usage: voice_match VOICE.wav RECORDING.wav\n");
        return 2;
    }
    const auto voice = ReadSamples(arguments[1]), recording = ReadSamples(arguments[2]);
    const VoiceMatch match = MatchVoice(voice, recording);
    std::printf("%.1f %% of the voice's 20 ms frames are in the recording (%zu of %zu)\n",
                100 * match.Share(), match.found, match.frames);
    return match.Share() < 0.5;
}
