/*
 * Codes a run of 10 ms frames into one packet, taking each through the encoder state, the bit
 * packing and the packet writer in turn. Options reach the state only through vadEnable.
 */
#include "codecs/g729/g729_encoder.h"

#include <algorithm>

#include "codecs/g729/g729_packet_writer.h"

using namespace g729;

// The count starts at 1. After 32767 would come 32768, and 256 is likewise a multiple of 8, so the
// phase is kept.
tFrameParams tG729Encoder::tModule::Encode(std::span<const int16_t, kFrame> in) {
    // The first frames are special to the voice detection, and after them only the count modulo 8.
    frame = frame == 32767 ? 256 : frame + 1;
    return state.Coder_ld8a(in, frame, vadEnable);
}

tG729Encoder::tG729Encoder() : tSoundEncoderBase(kG729Desc) {
    module_.vadEnable = format_.options & kG729OptionVad;
}

const tiSoundEncoderClass* tG729Encoder::GetClass() const {
    return GetG729EncoderClass();
}

uint32_t tG729Encoder::Encode(std::span<uint8_t> out, std::span<const int16_t> in,
                              uint32_t maxFrames, uint16_t) {
    // Room is reckoned at 10 octets a frame, as it is not known beforehand which ones will be
    // shorter.
    const size_t frames =
        std::min({size_t{maxFrames}, in.size() / kFrame, out.size() / kSpeechBytes});
    if (frames == 0) return 0;

    tG729PacketWriter packet(out);
    for (size_t i = 0; i < frames; ++i) {
        const tFrameParams params = module_.Encode(in.subspan(i * kFrame).first<kFrame>());
        std::array<uint8_t, kSpeechBytes> coded;
        const uint32_t size = prm2bits_ld8k(params, coded);
        packet.Add(std::span(coded).first(size));
        if (params.type == kSid) std::copy_n(coded.begin(), kSidBytes, lastSid_.begin());
    }
    // If no frame had anything to send, the last SID frame is repeated, so the packet is not
    // empty.
    if (packet.Size() == 0) packet.Add(lastSid_);
    return packet.Size();
}

bool tG729Encoder::CopyStateFrom(const tiSoundEncoder* source) {
    // A null source or another class of encoder gives null here, and the state stays untouched.
    const auto* other = dynamic_cast<const tG729Encoder*>(source);
    if (!other) return false;
    module_ = other->module_;
    return true;
}

bool tG729Encoder::ApplyFormat(uint32_t changedOptions) {
    if (changedOptions & kG729OptionVad) module_.vadEnable = format_.options & kG729OptionVad;
    return true;
}
