/*
 * Builds packets: a header, the frames in order through zant_encode, and last, if wanted, copies
 * of earlier frames. Each frame is stored in a ring as it was written, for later packets to copy
 * from. Mode and copy classes live in the format, where SetRateParams puts them, so a new rate
 * takes hold with the next call of Encode.
 */
#include "codecs/zant/zant_encoder.h"

#include <algorithm>

#include "codecs/zant/zant_rates.h"
#include "zelaudiolib.h"

namespace {

constexpr uint32_t kPcmBytes = kZantFrame * sizeof(int16_t);

// Where the options hold how much is copied of the last two packets.
constexpr uint32_t kCopyShifts[] = {16, 20};

}  // namespace

const tiSoundEncoderClass* tZantEncoder::GetClass() const {
    return GetZantEncoderClass();
}

uint32_t tZantEncoder::GetPcmSize(uint32_t frames) const {
    return frames * kPcmBytes;
}

uint32_t tZantEncoder::GetMaxCodedSize(uint32_t frames) const {
    // With redundancy each frame may bring two copies along, one for each of the last two packets.
    const uint32_t copies = format_.options & kZantOptionRedundancy ? 2 * kZantMaxCopyBytes : 0;
    return frames * (kZantMaxFrameBytes + copies) + 4;
}

uint32_t tZantEncoder::GetRateCode() const {
    return ZEL_RATE_16000;
}

uint32_t tZantEncoder::Encode(std::span<uint8_t> out, std::span<const int16_t> in,
                              uint32_t maxFrames, uint16_t active) {
    tZantPacketHeader header;
    // The tightest limit wins; a part of a frame at the end of the input is not coded.
    header.frames =
        static_cast<int>(std::min<size_t>({maxFrames, in.size() / kZantFrame, kZantMaxFrames}));
    if (header.frames == 0) return 0;
    const tZantCopies copies = Copies();
    header.mode = {static_cast<int>(format_.mode), 0, (format_.options & kZantOptionDtx) != 0};
    // The first field decides: with classes[0] at 0 no copies are sent, whatever the second one
    // holds.
    header.redundancy = (format_.options & kZantOptionRedundancy) && copies.classes[0] != 0;

    tZantBitWriter writer(out);
    const size_t present = zant_write_packet_header(header, writer);
    for (int i = 0; i < header.frames; ++i) {
        const size_t start = writer.Position();
        const std::span<const int16_t, kZantFrame> frame(in.data() + i * kZantFrame, kZantFrame);
        tZantFrameInfo info;
        if (!zant_encode(state_, frame, header.mode, active != 0, writer, info)) return 0;
        if (writer.IsFull()) return 0;
        // The presence bits come before the frames, but whether a frame has any bits is known only
        // once it is coded. The bit is therefore set afterwards, and stays clear for a frame of no
        // bits.
        if (info.total != 0) writer.SetBit(present + static_cast<size_t>(i));
        // The ring takes the frame from the output itself, through a reader moved to the frame's
        // first bit.
        tZantBitReader written(writer.Written());
        written.Skip(start);
        ring_.Store(header.mode, written, info);
    }
    if (header.redundancy && !ring_.WriteCopies(header, copies, writer)) return 0;
    return writer.IsFull() ? 0 : static_cast<uint32_t>(writer.Bytes());
}

bool tZantEncoder::CopyStateFrom(const tiSoundEncoder* source) {
    // The cast gives null for a null source as well as for an encoder of another type.
    const auto* other = dynamic_cast<const tZantEncoder*>(source);
    if (!other) return false;
    state_ = other->state_;
    return true;
}

tZantCopies tZantEncoder::Copies() const {
    tZantCopies copies;
    // Two fields of four bits: options of 0x350000 give classes 5 and 3.
    for (size_t k = 0; k < 2; ++k) copies.classes[k] = format_.options >> kCopyShifts[k] & 15;
    return copies;
}

void tZantEncoder::SetCopies(const tZantCopies& copies) {
    for (size_t k = 0; k < 2; ++k) {
        // The old field is cleared first, or its bits would mix with the new ones. A class count
        // above 15 would spill into the bits above.
        format_.options &= ~(15u << kCopyShifts[k]);
        format_.options |= copies.classes[k] << kCopyShifts[k];
    }
}

bool tZantEncoder::SetRateParams(const tZantRateParams* params) {
    if (!params) return false;
    constexpr uint32_t kRate = tZantRateParams::kBitRate | tZantRateParams::kLoss;
    if (params->mask & kRate) {
        // This also drops the redundancy flag, since the choice below brings copies of its own.
        // Redundancy given in the same call is applied after it and wins.
        rate_.mask = params->mask & kRate;
        if (params->mask & tZantRateParams::kBitRate)
            rate_.bitRate = std::max(params->bitRate, kZantMinBitRate);
        if (params->mask & tZantRateParams::kLoss)
            rate_.loss = std::min(params->loss, kZantMaxLoss);
        // If only one of the two was given, the stored value of the other still counts here,
        // though GetRateParams no longer reports it.
        const tZantRateChoice choice = zant_select_rate(rate_.bitRate, rate_.loss);
        format_.mode = choice.mode;
        SetCopies(choice.copies);
    }
    if (params->mask & tZantRateParams::kRedundancy) {
        rate_.mask |= tZantRateParams::kRedundancy;
        rate_.redundancy = std::min(params->redundancy, kZantRedundancies - 1);
        SetCopies(kZantRedundancyCopies[rate_.redundancy]);
    }
    return true;
}

bool tZantEncoder::GetRateParams(tZantRateParams* params) const {
    if (!params) return false;
    // The caller's mask says what is wanted, and the answer's mask what was really set; it must be
    // read before the record is overwritten.
    const uint32_t mask = params->mask & rate_.mask;
    *params = {.mask = mask};
    if (mask & tZantRateParams::kBitRate) params->bitRate = rate_.bitRate;
    if (mask & tZantRateParams::kLoss) params->loss = rate_.loss;
    if (mask & tZantRateParams::kRedundancy) params->redundancy = rate_.redundancy;
    return true;
}
