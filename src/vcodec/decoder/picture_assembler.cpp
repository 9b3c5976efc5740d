/*
 * Cuts the incoming bytes at start codes into units and sorts what is useful into one picture.
 * Append collects in open_ the unit that hasn't ended yet; StartsNextPicture judges it as soon as
 * its header can be read, and one that belongs here goes through Keep once its end is known. A
 * unit of the next picture leads to StopBefore, which completes this one and hands bytes back.
 * StartNext must then come before the next Append, as the padding already lies behind the picture.
 */
#include "vcodec/decoder/picture_assembler.h"

#include <algorithm>
#include <cstring>

#include "vcodec/h264/syntax/nal.h"

namespace {

using tBytes = std::span<const uint8_t>;

constexpr uint8_t kSlice = uint8_t(h264e_nal_type::Slice);
constexpr uint8_t kIdrSlice = uint8_t(h264e_nal_type::IdrSlice);
constexpr uint8_t kSei = 6, kDelimiter = 9;

// No picture is larger; whoever sends more never ends one.
constexpr size_t kMostPictureBytes = 16 << 20;
// Putting more into order would take a hostile sender's time for ours.
constexpr size_t kMostSlices = 4096;

constexpr uint8_t Type(tBytes unit) {
    return unit[0] & 0x1F;
}
constexpr bool IsSlice(tBytes unit) {
    return Type(unit) == kSlice || Type(unit) == kIdrSlice;
}

// Where 0, 0, 1 stands from `at` on; the size when it doesn't.
size_t FindStartCode(tBytes bytes, size_t at) {
    while (at + 2 < bytes.size()) {
        const void* one = std::memchr(&bytes[at + 2], 1, bytes.size() - at - 2);
        if (!one) break;
        at = size_t(static_cast<const uint8_t*>(one) - bytes.data()) - 2;
        if (bytes[at] == 0 && bytes[at + 1] == 0) return at;
        ++at;
    }
    return bytes.size();
}

}  // namespace

size_t tPictureAssembler::Append(tBytes bytes, bool ends_picture) {
    if (open_.size() + picture_.size() + bytes.size() > kMostPictureBytes) {
        StartNext();
        OnLoss();
        if (bytes.size() > kMostPictureBytes) return bytes.size();
    }
    const size_t before = open_.size();
    open_.insert(open_.end(), bytes.begin(), bytes.end());

    size_t start = 0;  // of the open unit's start code
    for (;;) {
        // Without another start code the unit reaches to the end of the bytes, but it is whole
        // only when the caller says that nothing follows.
        const size_t next = FindStartCode(open_, searched_);
        const bool is_last = next == open_.size(), is_whole = !is_last || ends_picture;
        // An empty unit is passed over, so that the header byte exists wherever a unit is looked
        // at.
        if (is_in_unit_ && next > unit_) {
            if (!is_examined_ && StartsNextPicture(OpenUnit(next), is_whole)) {
                return StopBefore(start, before);
            }
            if (is_whole) Keep(OpenUnit(next));
        }
        if (is_last) break;
        // A fourth byte of the start code lies before the three.
        start = next > searched_ && open_[next - 1] == 0 ? next - 1 : next;
        unit_ = searched_ = next + 3;
        is_in_unit_ = true;
        is_examined_ = false;
    }
    if (ends_picture) {
        Complete();
        ForgetOpenUnit();
    } else {
        KeepOpenUnit(start);
    }
    return bytes.size();
}

// The unit there belongs to the next picture. Gives back what came of it with the last bytes; the
// first `before` were there already.
size_t tPictureAssembler::StopBefore(size_t start, size_t before) {
    // With 100 old bytes and the start code at 140, 40 new bytes are taken and none stay. With it
    // at 98, none are taken and the two old bytes stay, as the caller can't bring them again; the
    // search then begins anew to find the start code once more.
    Complete();
    const size_t end = std::max(start, before);
    open_.resize(end);
    open_.erase(open_.begin(), open_.begin() + ptrdiff_t(start));
    is_in_unit_ = false;
    searched_ = 0;
    return end - before;
}

void tPictureAssembler::KeepOpenUnit(size_t start) {
    constexpr size_t kHalfStartCode = 3;
    // Outside a unit only a start code whose 1 is still to come matters, so three bytes are
    // enough.
    if (!is_in_unit_) start = open_.size() - std::min(open_.size(), kHalfStartCode);
    open_.erase(open_.begin(), open_.begin() + ptrdiff_t(start));
    unit_ = is_in_unit_ ? unit_ - start : 0;
    // The last two bytes are searched again, as 0, 0 may be followed by the 1 in the next call.
    searched_ = std::max(unit_, open_.size() - std::min<size_t>(open_.size(), 2));
}

void tPictureAssembler::ForgetOpenUnit() {
    open_.clear();
    is_in_unit_ = false;
    searched_ = 0;
}

// A unit that isn't examined yet is dropped, as it may already belong to the next picture.
void tPictureAssembler::OnLoss() {
    // Half a slice is better than none.
    if (is_in_unit_ && is_examined_ && IsSlice(OpenUnit(open_.size()))) {
        Keep(OpenUnit(open_.size()));
    }
    ForgetOpenUnit();
}

void tPictureAssembler::Complete() {
    size_ = picture_.size();
    picture_.resize(size_ + kPadding);
    is_complete_ = true;
}

// open_ and sets_ stay: the first may hold the beginning of the next picture, the second is needed
// to read its slices.
void tPictureAssembler::StartNext() {
    picture_.clear();
    size_ = 0;
    slices_.clear();
    last_slice_.reset();
    refresh_frames_.reset();
    macroblocks_ = 0;
    is_key_ = is_refused_ = is_complete_ = false;
}

tPictureAssembler::tSliceInfo tPictureAssembler::ReadSlice(tBytes unit) const {
    constexpr size_t kEnough = 32;
    const tUnitStart start(unit, kEnough);
    tBitReader in(start.Bytes());
    tSliceInfo info;
    info.first_macroblock = in.Ue();
    in.Ue();  // slice_type
    // The widths of the fields behind it come from the sequence, so without known sets the reading
    // ends here.
    info.picture = sets_.Picture(in.Ue());
    if (info.picture) {
        const auto& sequence = sets_.SequenceOf(*info.picture);
        tSlice& slice = info.slice;
        slice.is_idr = Type(unit) == kIdrSlice;
        // Slices of one picture may differ in these two bits, but not in whether they are zero.
        slice.is_reference = (unit[0] & 0x60) != 0;
        if (sequence.has_colour_planes) in.Bits(2);
        slice.frame_num = in.Bits(sequence.frame_num_bits);
        slice.is_field = sequence.has_fields && in.Bit();
        slice.is_bottom = slice.is_field && in.Bit();
        if (slice.is_idr) slice.idr_pic_id = in.Ue();
        slice.pic_order_cnt_lsb = in.Bits(sequence.pic_order_cnt_lsb_bits);
        if (info.first_macroblock >= sequence.macroblocks) in.Fail();
    }
    // Waiting helps only while there are fewer than 32 bytes; a header that runs out of more isn't
    // waited for.
    info.needs_more_bytes = in.RanOut() && start.Bytes().size() < kEnough;
    if (in.Failed()) info.picture = nullptr;
    return info;
}

bool tPictureAssembler::StartsNextPicture(tBytes unit, bool is_whole) {
    if (IsSlice(unit)) {
        const tSliceInfo info = ReadSlice(unit);
        // Nothing is decided yet: is_examined_ stays unset, so Append asks again when the unit has
        // grown. A whole unit won't grow and is judged as it is.
        if (info.needs_more_bytes && !is_whole) return false;
        if (info.picture) {
            if (last_slice_ && *last_slice_ != info.slice) return true;
            last_slice_ = info.slice;
        }
    } else if (last_slice_ && (Type(unit) == kSei || Type(unit) == kDelimiter)) {
        return true;  // parameter sets don't: some senders repeat them before each slice
    }
    is_examined_ = true;
    return false;
}

void tPictureAssembler::Keep(tBytes unit) {
    if (IsSlice(unit)) {
        KeepSlice(unit);
    } else if (Type(unit) == uint8_t(h264e_nal_type::Sps) ||
               Type(unit) == uint8_t(h264e_nal_type::Pps)) {
        const tBytes set = sets_.Take(unit);
        picture_.insert(picture_.end(), set.begin(), set.end());
    } else if (Type(unit) == kSei) {
        ReadMessages(unit);
    }
}

void tPictureAssembler::ReadMessages(tBytes unit) {
    constexpr uint32_t kRecoveryPoint = 6;
    const tUnitStart start(unit);
    tBytes rest = start.Bytes();
    const auto number = [&] {  // each byte of 255 goes on in the next one
        uint32_t value = 0, byte = 255;
        // The bytes 255, 10 give 265; a byte below 255 ends the number.
        for (; byte == 255 && !rest.empty(); rest = rest.subspan(1)) value += byte = rest[0];
        return value;
    };
    while (rest.size() > 2) {
        const uint32_t type = number(), size = number();
        if (size > rest.size()) return;
        if (type == kRecoveryPoint) {
            tBitReader in(rest.first(size));
            const uint32_t frames = in.Ue();
            if (!in.Failed()) refresh_frames_ = frames;
        }
        rest = rest.subspan(size);
    }
}

std::optional<uint32_t> tPictureAssembler::RefreshEnd() const {
    if (!refresh_frames_ || !last_slice_) return {};
    // frame_num wraps: with 4 bits, 14 and 5 frames more give 3.
    return (FrameNum() + *refresh_frames_) % (1u << frame_num_bits_);
}

// FFmpeg takes a first slice that comes late or twice for another picture.
void tPictureAssembler::KeepSlice(tBytes unit) {
    const tSliceInfo info = ReadSlice(unit);
    if (!info.picture || slices_.size() == kMostSlices) return;
    // The set is known, but its slice groups couldn't be removed, so TakePicture left it without
    // bytes.
    if (info.picture->unit.empty()) {
        is_refused_ = true;
        return;
    }
    const auto next = std::lower_bound(
        slices_.begin(), slices_.end(), info.first_macroblock,
        [](const tKeptSlice& slice, uint32_t first) { return slice.first_macroblock < first; });
    const bool is_last = next == slices_.end();
    if (!is_last && next->first_macroblock == info.first_macroblock) return;

    constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
    const size_t start = is_last ? picture_.size() : next->start;
    const size_t size = std::size(kStartCode) + unit.size();
    // With slices at 30 and 500, one of 96 bytes between them goes to 500 and moves the later one
    // to 600. This comes before the insertion, which makes the iterator invalid.
    for (auto later = next; later != slices_.end(); ++later) later->start += size;
    slices_.insert(next, {info.first_macroblock, start});
    picture_.insert(picture_.begin() + ptrdiff_t(start), unit.begin(), unit.end());
    picture_.insert(picture_.begin() + ptrdiff_t(start), std::begin(kStartCode),
                    std::end(kStartCode));
    is_key_ |= Type(unit) == kIdrSlice;
    const auto& sequence = sets_.SequenceOf(*info.picture);
    frame_num_bits_ = sequence.frame_num_bits;
    macroblocks_ = std::max(macroblocks_, sequence.macroblocks);
}
