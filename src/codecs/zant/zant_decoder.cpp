/*
 * Turns packets into 16-bit sound, frame by frame. Decode reads the packet's header, then hands
 * its frames in order to zant_decode; RecoverFrames does the same with copies of a lost packet's
 * frames, found in packets that came later. Both move the same state on, so calls must follow the
 * order of the sound. Results are sizes in bytes, not frames.
 */
#include "codecs/zant/zant_decoder.h"

#include <algorithm>

#include "codecs/zant/zant_packet.h"
#include "zelaudiolib.h"

namespace {

constexpr uint32_t kPcmBytes = kZantFrame * sizeof(int16_t);
constexpr size_t kMaxRecovered = 2;  // packets back that a copy may reach

// The caller must know that `out` holds frame + 1 whole frames; nothing is checked here.
std::span<int16_t, kZantFrame> FrameOf(std::span<int16_t> out, int frame) {
    return std::span<int16_t, kZantFrame>(out.data() + frame * kZantFrame, kZantFrame);
}

}  // namespace

const tiSoundDecoderClass* tZantDecoder::GetClass() const {
    return GetZantDecoderClass();
}

uint32_t tZantDecoder::GetPcmSize(uint32_t frames) const {
    return frames * kPcmBytes;
}

uint32_t tZantDecoder::GetRateCode() const {
    return ZEL_RATE_16000;
}

uint32_t tZantDecoder::GetRecoveryDepth() const {
    return 480;  // three frames: the lost one and two that follow
}

uint32_t tZantDecoder::Decode(std::span<int16_t> out, std::span<const uint8_t> in, bool lost) {
    // Room is counted in whole frames, so that FrameOf never reaches past the output.
    const int room = static_cast<int>(std::min<size_t>(out.size() / kZantFrame, kZantMaxFrames));
    if (room == 0) return 0;
    tZantBitReader reader(lost ? std::span<const uint8_t>() : in);
    // A lost packet is concealed by a single frame, however much room there is.
    if (lost) return zant_decode(state_, FrameOf(out, 0), {}, kZantLost, reader) ? kPcmBytes : 0;

    tZantPacketHeader header;
    if (!zant_read_packet_header(reader, header)) return 0;
    const int frames = std::min(header.frames, room);
    for (int i = 0; i < frames; ++i) {
        if (header.aligned) reader.Align();
        if (header.present[i]) {
            if (!header.mode.IsValid()) return GetPcmSize(static_cast<uint32_t>(i));
            tZantFrameInfo info;
            if (!zant_frame_info(header.mode, reader, info) || info.total > reader.Left()) return 0;
        }
        // A frame marked as not present takes no bits, but still goes through the decoder, so that
        // its time is filled and the state moves on.
        if (!zant_decode(state_, FrameOf(out, i), header.mode,
                         header.present[i] ? kZantComplete : kZantLost, reader))
            return GetPcmSize(static_cast<uint32_t>(i));
    }
    return GetPcmSize(static_cast<uint32_t>(frames));
}

uint32_t tZantDecoder::RecoverFrames(std::span<int16_t> out,
                                     std::span<const std::span<const uint8_t>> packets) {
    // The index is the distance from the lost packet, so packets[0] is not read.
    for (size_t distance = 1; distance < packets.size() && distance <= kMaxRecovered; ++distance) {
        tZantBitReader reader(packets[distance]);
        tZantPacketHeader header;
        if (!zant_read_packet_header(reader, header) || !header.redundancy) continue;

        // The next packet with copies decides: one further on holds none for this distance.
        tZantFoundCopies copies;
        if (!zant_find_copies(header, reader, static_cast<int>(distance), copies)) return 0;
        // A copy of all classes is a whole frame of the lowest mode.
        const bool whole = copies.classes == kZantClasses && header.mode.base == 0;
        // The count is moved up by one because 0 and 1 already mean complete and lost: 3 classes
        // become 4.
        const int completeness =
            whole ? kZantComplete : ZantFirstClasses(static_cast<int>(copies.classes));
        // The header names the mode of the packet's own frames, which may be higher than that of
        // the copy.
        if (whole) header.mode.mode = 0;

        const int frames = std::min(header.frames, static_cast<int>(out.size() / kZantFrame));
        for (int i = 0; i < frames; ++i) {
            if (!zant_decode(state_, FrameOf(out, i), header.mode,
                             copies.present[i] ? completeness : kZantLost, copies.frames[i]))
                return GetPcmSize(static_cast<uint32_t>(i));
        }
        return GetPcmSize(static_cast<uint32_t>(frames));
    }
    return 0;
}
