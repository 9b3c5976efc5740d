/*
 * Reads the parameter sets as far as slice headers need them, and keeps each under its id in the
 * form that the decoder gets. Take leads to TakeSequence, which makes a baseline set promise that
 * nothing is reordered, or to TakePicture, which removes slice groups where that changes nothing.
 * For a change, a tBitReader finds the place and tRewrittenUnit copies the bits around it. A set
 * that can't be read leaves the stored one alone and gives no bytes.
 */
#include "vcodec/decoder/received_parameter_sets.h"

#include "vcodec/h264/params.h"
#include "vcodec/h264/syntax/bitstream.h"
#include "vcodec/h264/syntax/nal.h"
#include "vcodec/h264/syntax/parameter_sets.h"

namespace {

using tBytes = std::span<const uint8_t>;

constexpr uint32_t kBaseline = 66;
constexpr uint64_t kMostMacroblocks = 36864;  // of level 5.1, the highest that our encoder knows

void KeepAsItCame(tBytes unit, std::vector<uint8_t>& out) {
    out.assign({0, 0, 0, 1});
    out.insert(out.end(), unit.begin(), unit.end());
}

// A parameter set that begins like a received one.
class tRewrittenUnit {
public:
    // Only looks at the bytes of `from`, which must live as long as this. What follows the copied
    // bits is put into Bits(), and WriteTo must come last.
    tRewrittenUnit(const tUnitStart& from, size_t bits) : from_(from.Bytes()) {
        bits_.Open(buffer_);
        Copy(0, bits);
    }

    void Copy(size_t begin, size_t end) {
        tBitReader reader(from_);
        for (size_t at = 0; at < begin; ++at) reader.Bit();
        for (size_t at = begin; at < end; ++at) bits_.Put(1, reader.Bit());
    }
    h264e_bitstream& Bits() { return bits_; }

    void WriteTo(std::vector<uint8_t>& out, uint8_t header) {
        h264e_put_trailing_bits(bits_);
        bits_.Flush();
        const tBytes payload(bits_.Data(), bits_.BytePosition());
        // Room for a start code of four bytes, the header and one escape byte for every two of the
        // payload: 20 bytes get 35. The writing then tells the real size.
        out.resize(5 + payload.size() * 3 / 2);
        // A header of 0x67 gives 3 and type 7.
        const h264e_nal nal{uint8_t(header >> 5 & 3), h264e_nal_type(header & 0x1F), payload};
        out.resize(h264e_write_nal(out, true, nal));
    }

private:
    tBytes from_;
    std::array<uint8_t, tUnitStart::kMostBytes + 64> buffer_;
    h264e_bitstream bits_;
};

void SkipScalingList(tBitReader& in, int size) {
    int last = 8, next = 8;
    for (int i = 0; i < size && next != 0 && !in.Failed(); ++i) {
        const int32_t delta = in.Se();
        if (delta < -128 || delta > 127) return in.Fail();
        // A first delta of -8 gives 0 and ends the list after one value; otherwise the entry is
        // taken modulo 256.
        next = (last + delta) & 0xFF;
        if (next != 0) last = next;
    }
}

// What only the high profiles have.
void SkipChromaFormat(tBitReader& in, uint32_t profile, bool& has_colour_planes) {
    switch (profile) {
        case 44:
        case 83:
        case 86:
        case 100:
        case 110:
        case 118:
        case 122:
        case 128:
        case 244:
            break;
        default:
            return;
    }
    const uint32_t format = in.Ue();
    has_colour_planes = format == 3 && in.Bit();
    in.Ue();
    in.Ue();
    in.Bit();
    if (!in.Bit()) return;
    // Six lists of 16 and two of 64; without chroma subsampling there are six of 64.
    const int lists = format == 3 ? 12 : 8;
    for (int i = 0; i < lists; ++i) {
        if (in.Bit()) SkipScalingList(in, i < 6 ? 16 : 64);
    }
}

void SkipPictureOrder(tBitReader& in, uint32_t& lsb_bits) {
    const uint32_t type = in.Ue();
    if (type == 0) lsb_bits = in.Ue() + 4;
    if (type != 1) return;
    in.Bit();
    in.Se();
    in.Se();
    // The count comes from the stream and may be huge, so the loop also ends when the reader
    // fails.
    for (uint32_t left = in.Ue(); left > 0 && !in.Failed(); --left) in.Se();
}

void SkipHrd(tBitReader& in) {
    const uint32_t count = in.Ue() + 1;
    in.Bits(8);
    for (uint32_t i = 0; i < count && !in.Failed(); ++i) {
        in.Ue();
        in.Ue();
        in.Bit();
    }
    in.Bits(20);
}

// Up to bitstream_restriction_flag.
void SkipUsability(tBitReader& in) {
    constexpr uint32_t kExtendedAspect = 255;
    // Width and height of 16 bits each follow.
    if (in.Bit() && in.Bits(8) == kExtendedAspect) in.Bits(32);
    if (in.Bit()) in.Bit();  // overscan
    if (in.Bit()) {          // video signal
        in.Bits(4);
        if (in.Bit()) in.Bits(24);
    }
    if (in.Bit()) {  // chroma location
        in.Ue();
        in.Ue();
    }
    if (in.Bit()) {  // timing
        in.Bits(32);
        in.Bits(32);
        in.Bit();
    }
    const bool has_nal_hrd = in.Bit();
    if (has_nal_hrd) SkipHrd(in);
    const bool has_vcl_hrd = in.Bit();
    if (has_vcl_hrd) SkipHrd(in);
    if (has_nal_hrd || has_vcl_hrd) in.Bit();
    in.Bit();  // pic_struct
}

// Whether every group is one run of macroblocks. Leaves the reader behind the map.
bool SkipSliceGroups(tBitReader& in, uint32_t groups, uint64_t macroblocks) {
    if (in.Ue() != uint32_t(h264e_map_type::Interleaved)) return false;
    uint64_t covered = 0;
    // The stream has each run less one: 49 and 49 cover 100 macroblocks, enough for 99. If they
    // covered fewer, the first group would begin again behind the last and consist of several
    // runs.
    for (uint32_t g = 0; g < groups; ++g) covered += uint64_t(in.Ue()) + 1;
    return covered >= macroblocks;
}

// What the sequence's own rewriting needs to know.
struct tSequenceHead {
    uint32_t profile, id, reference_frames;
};

// Up to vui_parameters_present_flag.
tSequenceHead ReadSequence(tBitReader& in, tReceivedParameterSets::tSequence& set) {
    tSequenceHead head;
    head.profile = in.Bits(8);
    in.Bits(16);
    head.id = in.Ue();
    SkipChromaFormat(in, head.profile, set.has_colour_planes);
    set.frame_num_bits = in.Ue() + 4;
    SkipPictureOrder(in, set.pic_order_cnt_lsb_bits);
    head.reference_frames = in.Ue();
    in.Bit();
    const uint64_t width = uint64_t(in.Ue()) + 1;
    set.macroblocks = width * (uint64_t(in.Ue()) + 1);
    set.has_fields = !in.Bit();
    if (set.has_fields) {
        // The height then counts rows of fields: 120 by 34 makes 4080, and the frame has 8160.
        set.macroblocks *= 2;
        in.Bit();
    }
    in.Bit();
    if (in.Bit()) {
        for (int side = 0; side < 4; ++side) in.Ue();  // cropping
    }
    // Slice headers are read with these widths, so they are checked here; H.264 allows 16 bits at
    // most.
    set.is_known = !in.Failed() && set.macroblocks <= kMostMacroblocks &&
                   set.frame_num_bits <= 16 && set.pic_order_cnt_lsb_bits <= 16;
    return head;
}

// Says that no pictures are reordered, in place of what the set says.
void WriteSequence(const tUnitStart& start, tBitReader& in, uint32_t reference_frames,
                   uint8_t header, std::vector<uint8_t>& out) {
    const size_t before_usability = in.Position();
    const bool has_usability = in.Bit();
    if (has_usability) SkipUsability(in);
    // Ends before the restriction, so whatever the set said about reordering is left out.
    tRewrittenUnit rewritten(start, has_usability ? in.Position() : before_usability);
    if (!has_usability) {
        rewritten.Bits().Put(1, 1);
        rewritten.Bits().Put(8, 0);  // nothing of what may stand before the restriction
    }
    h264e_put_no_reordering(rewritten.Bits(), reference_frames);
    rewritten.WriteTo(out, header);
}

}  // namespace

tBytes tReceivedParameterSets::Take(tBytes unit) {
    const bool is_sequence = (unit[0] & 0x1F) == uint8_t(h264e_nal_type::Sps);
    return is_sequence ? TakeSequence(unit) : TakePicture(unit);
}

std::vector<uint8_t> tReceivedParameterSets::All() const {
    std::vector<uint8_t> all;
    // Sequences come first, as the picture sets refer to them.
    for (const auto& set : sequences_) all.insert(all.end(), set.unit.begin(), set.unit.end());
    for (const auto& set : pictures_) all.insert(all.end(), set.unit.begin(), set.unit.end());
    return all;
}

const tReceivedParameterSets::tPicture* tReceivedParameterSets::Picture(uint32_t id) const {
    if (id >= pictures_.size() || !pictures_[id].is_known) return nullptr;
    // Looked up anew each time, as a picture set may come before its sequence.
    return SequenceOf(pictures_[id]).is_known ? &pictures_[id] : nullptr;
}

tBytes tReceivedParameterSets::TakeSequence(tBytes unit) {
    const tUnitStart start(unit);
    tBitReader in(start.Bytes());
    tSequence read;
    const tSequenceHead head = ReadSequence(in, read);
    if (!read.is_known || !start.IsWhole() || head.id >= sequences_.size()) return {};

    tSequence& set = sequences_[head.id];
    read.unit = std::move(set.unit);  // for its memory
    set = std::move(read);
    // Baseline has no B slices, so the promise of no reordering fits it.
    if (head.profile == kBaseline) {
        WriteSequence(start, in, head.reference_frames, unit[0], set.unit);
    } else {  // it may really reorder its pictures
        KeepAsItCame(unit, set.unit);
    }
    return set.unit;
}

tBytes tReceivedParameterSets::TakePicture(tBytes unit) {
    const tUnitStart start(unit);
    tBitReader in(start.Bytes());
    const uint32_t id = in.Ue(), sequence = in.Ue();
    in.Bits(2);
    const size_t before_groups = in.Position();
    const uint32_t groups = in.Ue() + 1;
    if (in.Failed() || !start.IsWhole() || id >= pictures_.size() ||
        sequence >= sequences_.size()) {
        return {};
    }

    tPicture& set = pictures_[id];
    // Set before it is clear whether the slice groups can go. If they can't, the unit stays empty,
    // and KeepSlice refuses the slices instead of taking them for unknown ones.
    set.is_known = true;
    set.sequence = uint8_t(sequence);
    set.unit.clear();
    if (groups == 1) {
        KeepAsItCame(unit, set.unit);
    } else if (groups <= uint32_t(kMaxSliceGroups) &&
               SkipSliceGroups(in, groups, sequences_[sequence].macroblocks) && !in.Failed()) {
        tRewrittenUnit rewritten(start, before_groups);
        // Writes that there is one group, then goes on behind the map; WriteTo adds trailing bits
        // of its own.
        h264e_put_ue(rewritten.Bits(), 0);
        rewritten.Copy(in.Position(), start.PayloadBits());
        rewritten.WriteTo(set.unit, unit[0]);
    }
    return set.unit;
}
