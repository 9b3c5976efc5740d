/*
 * Packs frame parameters into octets and reads them back. A single list of fields and widths for
 * each frame type serves both directions, so a change to a list changes writer and reader
 * together. Bits go from the most significant end of a field into the most significant end of an
 * octet. The reader tells the frame type from the size alone.
 */
#include "codecs/g729/frame.h"

#include <bit>

namespace g729 {

namespace {

// Calls `field` with each parameter and its width, in the order of the wire.
template <class Params, class F>
void ForEachSpeechField(Params& p, F field) {
    // The widths add up to 51 + 29 = 80 bits, which fills the 10 octets exactly.
    field(p.lsp.first, 8);
    field(p.lsp.second, 10);
    field(p.subframes[0].pitch, 8);
    field(p.parity, 1);
    field(p.subframes[0].positions, 13);
    field(p.subframes[0].signs, 4);
    field(p.subframes[0].gains, 7);
    field(p.subframes[1].pitch, 5);
    field(p.subframes[1].positions, 13);
    field(p.subframes[1].signs, 4);
    field(p.subframes[1].gains, 7);
}

template <class Params, class F>
void ForEachSidField(Params& p, F field) {
    // These are 15 bits; the last bit of the second octet stays 0.
    field(p.lsf.predictor, 1);
    field(p.lsf.first, 5);
    field(p.lsf.second, 4);
    field(p.energy, 5);
}

}  // namespace

bool Parity_Pitch(int16_t pitch) {
    // True for an even number of ones in bits 2 to 7: 0x0C has two and gives true, 0x04 gives
    // false.
    return std::popcount(static_cast<uint32_t>(pitch & 0xFC)) % 2 == 0;
}

uint32_t prm2bits_ld8k(const tFrameParams& params, std::span<uint8_t, kSpeechBytes> out) {
    // The writer only sets bits, so the octets must start at zero.
    std::fill(out.begin(), out.end(), uint8_t{0});
    int position = 0;
    const auto write = [&](int value, int width) {
        while (width--) {
            out[position / 8] |= ((value >> width) & 1) << (7 - position % 8);
            ++position;
        }
    };
    if (params.type == kSpeech) ForEachSpeechField(params.speech, write);
    if (params.type == kSid) ForEachSidField(params.sid, write);
    return (position + 7) / 8;
}

bool bits2prm_ld8k(std::span<const uint8_t> in, tFrameParams& params) {
    int position = 0;
    const auto read = [&](auto& field, int width) {
        int value = 0;
        while (width--) {
            value = 2 * value + ((in[position / 8] >> (7 - position % 8)) & 1);
            ++position;
        }
        field = static_cast<std::remove_reference_t<decltype(field)>>(value);
    };
    if (in.size() == kSpeechBytes) {
        params.type = kSpeech;
        ForEachSpeechField(params.speech, read);
    } else if (in.size() == kSidBytes) {
        params.type = kSid;
        ForEachSidField(params.sid, read);
    } else {
        // An empty frame is a valid one that was not sent. Another size also sets this type, but
        // returns false.
        params.type = kUntransmitted;
        return in.empty();
    }
    return true;
}

}  // namespace g729
