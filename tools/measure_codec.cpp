// Sends speech through a built-in codec and says how it comes out.
//
//     measure_codec codec_type speech.raw [loss_percent [redundancy]] [-o decoded]
//
// codec_type is 0x30017 for ZANT; the speech is 16-bit mono at the codec's rate, without a header.
// Prints one line for each mode; with -o the decoded speech goes to decoded_MODE.raw.
// `redundancy` is a number of the encoder class's aux list.

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "../tests/codecs/codec_reference.h"
#include "../tests/codecs/speech_quality.h"
#include "base/codec_types.h"
#include "base/rate_codes.h"
#include "codecs/builtin_codecs.h"
#include "codecs/zant/zant_extensions.h"

namespace {

// Takes the bytes as samples in the machine's own byte order and drops an odd last byte. A file
// that can't be opened gives an empty vector, just as an empty file does.
std::vector<int16_t> ReadSpeech(const char* name) {
    std::ifstream file(name, std::ios::binary);
    std::vector<char> bytes((std::istreambuf_iterator<char>(file)),
                            std::istreambuf_iterator<char>());
    std::vector<int16_t> speech(bytes.size() / 2);
    std::memcpy(speech.data(), bytes.data(), speech.size() * 2);
    return speech;
}

const tBuiltinAudioCodec* FindCodec(uint32_t type) {
    for (const tBuiltinAudioCodec& codec : BuiltinAudioCodecTable())
        if (codec.codecType == type) return &codec;
    return nullptr;
}

struct tRun {
    std::vector<int16_t> decoded;
    // Counted for lost packets too, so the printed bit rate doesn't depend on the loss.
    size_t bytes = 0;
};

// Packets of one default length each; lost ones are rebuilt from the next two where they hold
// copies.
tRun Run(const tBuiltinAudioCodec& codec, const std::vector<int16_t>& speech, uint32_t mode,
         int loss, uint32_t redundancy) {
    const auto encoder = codec.encoder->CreateInstance();
    const auto decoder = codec.decoder->CreateInstance();
    const tSoundFormat format{.mask = 3,
                              .mode = mode,
                              .optionMask = ~0u,
                              .options = redundancy ? kZantOptionRedundancy : 0};
    encoder->SetFormat(&format);
    // The extension may be absent; such a codec runs without the setting, and a redundancy of 0
    // leaves the encoder as it is.
    if (auto* rate = encoder->GetExtension(); rate && redundancy) {
        const tZantRateParams params{.mask = tZantRateParams::kRedundancy,
                                     .redundancy = redundancy};
        rate->SetRateParams(&params);
    }

    const uint32_t frames = decoder->GetDefaultFrameCount();
    // GetPcmSize counts bytes, hence the half; the sizes that come back from the decoder below are
    // halved for the same reason.
    const size_t samples = decoder->GetPcmSize(frames) / 2;
    std::vector<std::vector<uint8_t>> packets;
    tRun run;
    // Only whole packets are coded. With 320 samples to a packet, 1000 samples give three packets
    // and the last 40 are left out.
    for (size_t start = 0; start + samples <= speech.size(); start += samples) {
        std::vector<uint8_t> packet(encoder->GetMaxCodedSize(frames));
        packet.resize(encoder->Encode(packet, {speech.data() + start, samples}, frames, 1));
        run.bytes += packet.size();
        packets.push_back(std::move(packet));
    }

    // The fixed seed gives each mode the same pattern of losses for the same number of packets, so
    // that the modes can be compared. A loss of 0 drops nothing and 100 drops everything.
    std::srand(1);
    std::vector<bool> lost(packets.size() + 2);
    for (size_t i = 0; i < packets.size(); ++i) lost[i] = std::rand() % 100 < loss;
    std::vector<int16_t> pcm(samples);
    for (size_t i = 0; i < packets.size(); ++i) {
        uint32_t size = 0;
        if (lost[i] && decoder->GetExtension()) {
            // The index is the distance from the lost packet, so next[0] stays empty. An entry
            // also stays empty where that later packet is lost too or lies past the end.
            std::span<const uint8_t> next[3];
            for (size_t k = 1; k < 3; ++k)
                if (i + k < packets.size() && !lost[i + k]) next[k] = packets[i + k];
            size = decoder->GetExtension()->RecoverFrames(pcm, next);
        }
        // Reached by packets that arrived and by lost ones for which the recovery gave no bytes;
        // the last argument tells the decoder which of the two it has.
        if (size == 0) size = decoder->Decode(pcm, packets[i], lost[i]);
        run.decoded.insert(run.decoded.end(), pcm.begin(), pcm.begin() + size / 2);
    }
    return run;
}

}  // namespace

int main(int argc, char** argv) {
    std::string output;
    // Cutting the pair off keeps the other arguments in their places: with "0x30017 a.raw 10 -o
    // out" argc falls from 6 to 4, so 10 is the loss and "-o" isn't taken for the redundancy.
    if (argc > 3 && !std::strcmp(argv[argc - 2], "-o")) {
        output = argv[argc - 1];
        argc -= 2;
    }
    // Base 0 lets strtoul take the type as hexadecimal with 0x or as decimal.
    const tBuiltinAudioCodec* codec =
        argc > 2 ? FindCodec(std::strtoul(argv[1], nullptr, 0)) : nullptr;
    if (!codec) {
        std::fprintf(stderr,
                     "usage: measure_codec codec_type speech.raw [loss_percent [redundancy]] [-o "
                     "decoded]\n");
        return 1;
    }
    const std::vector<int16_t> speech = ReadSpeech(argv[2]);
    const std::vector<int16_t> reference =
        codec->codecType == CT_ZANT_V2_5 ? ZantReference(speech) : G729Reference(speech);
    const int loss = argc > 3 ? std::atoi(argv[3]) : 0;
    const uint32_t redundancy = argc > 4 ? std::strtoul(argv[4], nullptr, 0) : 0;
    const int rate =
        static_cast<int>(GetSampleRateHz(codec->decoder->CreateInstance()->GetRateCode()));
    for (uint32_t mode = 0; mode < codec->encoder->GetModeCount(); ++mode) {
        const tRun run = Run(*codec, speech, mode, loss, redundancy);
        const tSpeechQuality quality = MeasureSpeech(reference, run.decoded, rate);
        // Bytes times 8 over the seconds of speech, in thousands: 4000 bytes for 16000 samples at
        // 16 kHz are 32 kbit/s.
        std::printf(
            "mode %u: %5.1f kbit/s, segmental SNR %5.2f dB, spectral distance %5.2f dB, delay %d\n",
            mode, run.bytes * 8e-3 * rate / static_cast<double>(speech.size()),
            quality.segmentalSnr, quality.spectralDistance, quality.delay);
        if (!output.empty()) {
            std::ofstream file(output + "_" + std::to_string(mode) + ".raw", std::ios::binary);
            file.write(reinterpret_cast<const char*>(run.decoded.data()),
                       static_cast<long>(run.decoded.size() * 2));
        }
    }
    return 0;
}
