#include "vcodec/h264/picture_driver.h"

#include <algorithm>
#include <cstring>

#include "vcodec/h264/coder/frame_coder.h"
#include "vcodec/h264/search/motion_estimation.h"

namespace {

// With more, a decoder could no longer tell the order of the pictures from 6 bits.
constexpr int kMaxUnstoredInARow = 16;

constexpr uint32_t kMaxFrameNum = 1u << kLog2MaxFrameNum;

// The slot to predict from, -1 for a key picture; false when the request can't be met.
bool ResolveReference(const h264e_context& ctx, bool is_key, int& reference) {
    const int interval = ctx.params.idr_interval;
    if (is_key || ctx.needs_idr || (interval > 0 && ctx.pictures_since_idr >= interval) ||
        ctx.pictures_since_stored > kMaxUnstoredInARow) {
        reference = -1;
    }
    if (reference < 0) return true;

    const auto& slots = ctx.ref_slots;
    if (size_t(reference) < slots.size() && slots[size_t(reference)].valid) return true;
    if (reference == 0) {
        reference = -1;
        return true;
    }
    const auto found =
        std::find_if(slots.begin(), slots.end(), [](auto& slot) { return slot.valid; });
    reference = int(found - slots.begin());
    return found != slots.end();
}

// Repeats the last column and row up to whole macroblocks.
h264e_frame Pad(h264e_context& ctx, const h264e_frame& frame) {
    h264e_frame padded = frame;
    uint8_t* out = ctx.padded.data();
    for (int plane = 0; plane < 3; ++plane) {
        const int shift = plane == 0 ? 0 : 1;
        const int width = (ctx.params.width + shift) >> shift;
        const int height = (ctx.params.height + shift) >> shift;
        const int pitch = 16 * ctx.mb_width >> shift, rows = 16 * ctx.mb_height >> shift;
        padded.planes[plane] = out;
        padded.strides[plane] = pitch;
        for (int y = 0; y < rows; ++y, out += pitch) {
            if (y >= height) {
                std::memcpy(out, out - pitch, size_t(pitch));
                continue;
            }
            std::memcpy(out, frame.At(plane, 0, y), size_t(width));
            std::memset(out + width, out[width - 1], size_t(pitch - width));
        }
    }
    return padded;
}

// Gives each slice group's writer its share, by its number of macroblocks. The first one has the
// rest as well, for the parameter sets and filler data.
void OpenWriters(h264e_context& ctx) {
    size_t counts[kMaxSliceGroups] = {};
    for (const uint16_t group : ctx.slice_group_map) ++counts[group];
    size_t end = ctx.output.size();
    for (size_t group = kMaxSliceGroups - 1; group > 0; --group) {
        const size_t size =
            counts[group] == 0 ? 0 : counts[group] * kMaxMacroblockBytes + kSliceHeaderBytes;
        end -= size;
        ctx.mbctx[group].bs.Open({ctx.output.data() + end, size});
    }
    ctx.mbctx[0].bs.Open({ctx.output.data(), end});
}

void SetSlice(h264e_context& ctx, int store) {
    const bool is_idr = ctx.ref_request < 0;
    h264e_slice& slice = ctx.slice;
    slice = {};
    slice.is_idr = is_idr;
    slice.nal_ref_idc = is_idr ? 3 : store > 0 ? 2 : store == 0 ? 1 : 0;
    slice.frame_num = ctx.frame_num;
    slice.idr_pic_id = ctx.idr_pic_id;
    slice.pic_order_cnt_lsb = 2 * uint32_t(ctx.pictures_since_idr) % (1u << kLog2MaxPicOrderCntLsb);
    slice.deblocking = ctx.params.deblocking;
    if (ctx.ref_request > 0) slice.reference_long_term_pic_num = uint32_t(ctx.ref_request - 1);
    if (store > 0) {
        slice.long_term_store = {uint32_t(store - 1),
                                 uint32_t(ctx.params.reference_frames),
                                 ctx.ref_slots[size_t(store)].valid,
                                 {}};
    }
}

// Follows what a decoder keeps, and lets it drop a picture that we don't need when it is full.
void KeepReferences(h264e_context& ctx, int store) {
    if (ctx.slice.is_idr) {
        ctx.short_term.clear();
        if (store <= 0) ctx.short_term.push_back(0);
        return;
    }
    if (store < 0) return;

    auto held = ctx.short_term.size();
    for (size_t s = 1; s < ctx.ref_slots.size(); ++s) held += ctx.ref_slots[s].valid;
    const bool is_full = held >= ctx.ref_slots.size() && !ctx.short_term.empty();
    if (store == 0) {
        if (is_full) ctx.short_term.erase(ctx.short_term.begin());
        ctx.short_term.push_back(ctx.frame_num);
    } else if (is_full && !ctx.slice.long_term_store->replaces) {
        const uint32_t distance = (ctx.frame_num - ctx.short_term.front()) % kMaxFrameNum;
        ctx.slice.long_term_store->dropped_distance = distance;
        ctx.short_term.erase(ctx.short_term.begin());
    }
}

void WriteParameterSet(h264e_context& ctx, h264e_nal_type type) {
    h264e_bitstream& bs = ctx.mbctx[0].bs;
    const uint32_t start = bs.BytePosition();
    if (type == h264e_nal_type::Sps) {
        h264e_write_sps(bs, ctx.sps);
    } else {
        h264e_write_pps(bs, ctx.pps);
    }
    h264e_append_nal(ctx, bs, start, 3, type);
}

// Asks the application about every macroblock. With slice groups, those that it changes are a group
// of their own.
void AskForQpOffsets(h264e_context& ctx) {
    const h264e_params& params = ctx.params;
    for (int32_t& offset : ctx.mb_qp_offsets) {
        offset = params.mb_qp_offset_cb(params.mb_qp_offset_user, 0);
        if (offset == 50 || offset == 30) offset = 0;  // both mean "as it is"
    }
    if (params.slice_groups == 1) return;
    std::transform(ctx.mb_qp_offsets.begin(), ctx.mb_qp_offsets.end(), ctx.slice_group_map.begin(),
                   [](int32_t offset) { return uint16_t(offset != 0); });
    ctx.pps.num_slice_groups = 2;
    ctx.pps.slice_group_map_type = h264e_map_type::Explicit;
    ctx.pps.slice_group_id = ctx.slice_group_map;
}

// Sum of the differences between the thumbnails of two inputs.
int64_t SceneDifference(std::span<const uint8_t> a, std::span<const uint8_t> b) {
    int64_t sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += std::abs(a[i] - b[i]);
    return sum;
}

// Then the next picture would have to code it again, unless this one is stored.
bool ShowsMuchNew(const h264e_context& ctx) {
    if (ctx.shift.IsLarge()) return true;
    const std::span<const uint8_t> thumbnail = ctx.recon.Thumbnail();
    constexpr int kAnotherScene = 24;
    return SceneDifference(thumbnail, ctx.ref_pic->Thumbnail()) >
           kAnotherScene * int64_t(thumbnail.size());
}

void TakeThumbnail(const h264e_context& ctx, const h264e_frame& frame, std::span<uint8_t> out) {
    size_t i = 0;
    for (int y = 0; y < 16 * ctx.mb_height; y += 8) {
        for (int x = 0; x < 16 * ctx.mb_width; x += 8) out[i++] = *frame.At(0, x, y);
    }
}

// A new scene starts with the QP that such pictures usually need, if that is higher.
void CheckScene(h264e_context& ctx, const h264e_picture* last) {
    if (!last || ctx.IsTwoPass() || ctx.shift.IsLarge()) return;
    const int64_t pixels = int64_t(ctx.params.width) * ctx.params.height;
    const int64_t limit = ctx.rc.qp * pixels / 64;
    if (SceneDifference(ctx.recon.Thumbnail(), last->Thumbnail()) <= limit) return;
    if (h264e_ratecontrol_initial_qp(ctx.rc, pixels) <= ctx.rc.qp) return;
    const int64_t waiting = ctx.rc.waiting;
    h264e_ratecontrol_init(ctx.params, ctx.rc, ctx.mb_count);
    ctx.rc.waiting = waiting;
    h264e_ratecontrol_start_frame(ctx.params, ctx.rc, ctx.slice.is_idr);
}

// Nothing builds on a picture that isn't stored: whatever it made finer, the next one would have to
// pay for again.
void SaveOnUnstoredPicture(h264e_context& ctx, int reference) {
    constexpr int kCoarser = 2;
    if (ctx.IsTwoPass()) return;
    const int qp = std::max(ctx.rc.qp, ctx.ref_slots[size_t(reference)].qp + kCoarser);
    ctx.rc.qp = std::min(qp, ctx.rc.max_qp);
}

void CodeMacroblocks(h264e_context& ctx, const h264e_frame& frame) {
    if (ctx.IsTwoPass()) {
        h264e_motion_estimation(ctx, frame);
        h264e_encode_frame(ctx, frame, h264e_pass::Coding);
    } else {
        h264e_encode_frame(ctx, frame, h264e_pass::Single);
    }
    if (ctx.params.deblocking) {
        ctx.mbfunc->deblock_luma(ctx);
        ctx.mbfunc->deblock_chroma(ctx);
    }
}

bool IsStill(const h264e_context& ctx) {
    constexpr int kStill = 2;
    const std::span<const uint8_t> thumbnail = ctx.recon.Thumbnail();
    return ctx.ref_pic && SceneDifference(thumbnail, ctx.ref_pic->Thumbnail()) <=
                              kStill * int64_t(thumbnail.size());
}

// Else a still scene would become finer all at once, as soon as the quantiser allows it, and the
// next movement would wait behind that.
void LimitRefinement(h264e_context& ctx) {
    ctx.refinement_bits = UINT32_MAX;
    if (ctx.IsTwoPass() || !IsStill(ctx)) return;
    ctx.refinement_bits = uint32_t(h264e_ratecontrol_refinement(ctx.rc) / ctx.pps.num_slice_groups);
}

bool HasReachedLimit(const h264e_context& ctx) {
    return std::ranges::any_of(ctx.mbctx, [&](const h264e_mb_context& mb) {
        return mb.bs.BitsWritten() > ctx.refinement_bits;
    });
}

void CodePicture(h264e_context& ctx, const h264e_frame& frame) {
    ctx.nals.clear();
    OpenWriters(ctx);
    const bool is_idr = ctx.slice.is_idr;
    if (is_idr) WriteParameterSet(ctx, h264e_nal_type::Sps);
    if (is_idr || ctx.params.mb_qp_offset_cb) WriteParameterSet(ctx, h264e_nal_type::Pps);
    CodeMacroblocks(ctx, frame);
}

// What moves again after a pause, or comes with a cut, may take many times more than there is room
// for in front of the line. True when the picture shall be coded again, with a higher QP.
bool IsTooLarge(h264e_context& ctx) {
    if (ctx.IsTwoPass() || IsStill(ctx)) return false;
    int64_t bits = 0;
    for (int group = 0; group < ctx.pps.num_slice_groups; ++group) {
        bits += ctx.mbctx[size_t(group)].bs.BitsWritten();
    }
    return h264e_ratecontrol_coarsen(ctx.rc, bits, ctx.slice.is_idr);
}

void SettleRate(h264e_context& ctx, int64_t timestamp_us) {
    const h264e_params& params = ctx.params;
    ctx.rc.pic_bits = 0;
    for (int group = 0; group < ctx.pps.num_slice_groups; ++group) {
        h264e_ratecontrol_add_bits(ctx.rc, ctx.mbctx[size_t(group)].bs);
    }
    h264e_ratecontrol_end_frame(ctx.rc, int32_t(timestamp_us / 1000), params.overflow_skip,
                                params.underflow_fill);

    int32_t& fullness = ctx.rc.buffer_fullness;
    if (!params.underflow_fill || fullness >= 0 || ctx.mbctx[0].bs.Room() < 8) return;
    h264e_bitstream& bs = ctx.mbctx[0].bs;
    const uint32_t start = bs.BytePosition();
    for (; fullness < -16 && bs.Room() > 8; fullness += 8) bs.Put(8, 0xFF);
    bs.Put(8, 0xFF);
    h264e_put_trailing_bits(bs);
    h264e_append_nal(ctx, bs, start, 0, h264e_nal_type::Filler);
    fullness = 0;
}

// The coded picture becomes a reference, and the next one gets its numbers.
void StorePicture(h264e_context& ctx, int store) {
    if (store >= 0) {
        ctx.recon.ExtendEdges();
        h264e_ref_slot& slot = ctx.ref_slots[size_t(store)];
        std::swap(ctx.recon, slot.picture);
        slot.valid = true;
        slot.qp = ctx.rc.qp;
    }
    if (ctx.slice.is_idr) ctx.idr_pic_id = (ctx.idr_pic_id + 1) % 65536;
    ctx.needs_idr = false;
    ++ctx.pictures_since_idr;
    if (ctx.slice.nal_ref_idc != 0) {
        ctx.frame_num = (ctx.frame_num + 1) % kMaxFrameNum;
        ctx.pictures_since_stored = 0;
    }
    ++ctx.pictures_since_stored;
    ctx.ref_request_last = store;
}

bool Overflowed(const h264e_context& ctx) {
    return std::any_of(ctx.mbctx.begin(), ctx.mbctx.end(),
                       [](const h264e_mb_context& mb) { return mb.bs.Overflowed(); });
}

}  // namespace

bool h264e_encode_picture(h264e_context& ctx, const h264e_frame& input, int reference_index,
                          int store_index, int64_t timestamp_us) {
    ctx.nals.clear();
    const int slots = int(ctx.ref_slots.size());
    if (store_index >= slots || (slots == 1 && reference_index > 0)) return false;
    if (!ResolveReference(ctx, input.is_key, reference_index)) return false;
    ctx.ref_request = reference_index;

    const bool is_idr = reference_index < 0;
    // A decoder gives a key picture the first long-term index only. It is always stored: one that
    // comes by itself may fall on a turn whose picture isn't, and later ones need a reference.
    int store = is_idr ? std::clamp(store_index, 0, 1) : store_index;
    const h264e_picture* last = nullptr;
    const int last_slot = is_idr ? std::max(ctx.ref_request_last, 0) : reference_index;
    if (last_slot < slots && ctx.ref_slots[size_t(last_slot)].valid) {
        last = &ctx.ref_slots[size_t(last_slot)].picture;
    }
    if (is_idr) {
        for (h264e_ref_slot& slot : ctx.ref_slots) slot.valid = false;
        ctx.pictures_since_idr = 0;
        ctx.frame_num = 0;
        ctx.ref_pic = nullptr;
    } else {
        ctx.ref_pic = last;
    }
    const h264e_frame frame = ctx.padded.empty() ? input : Pad(ctx, input);

    TakeThumbnail(ctx, frame, ctx.recon.Thumbnail());
    h264e_take_profile(frame, ctx.recon.Profile());
    ctx.shift = {};
    if (ctx.ref_pic) {
        ctx.shift = h264e_find_shift(ctx.recon.Profile(), ctx.ref_pic->Profile());
        if (store < 0 && ShowsMuchNew(ctx)) store = reference_index;
    }

    h264e_ratecontrol_start_frame(ctx.params, ctx.rc, is_idr);
    SetSlice(ctx, store);
    KeepReferences(ctx, store);
    if (ctx.params.mb_qp_offset_cb) AskForQpOffsets(ctx);
    CheckScene(ctx, last);
    if (store < 0) SaveOnUnstoredPicture(ctx, reference_index);
    LimitRefinement(ctx);
    CodePicture(ctx, frame);
    // How much a coarser quantiser saves depends on the picture: with text little.
    for (int tries = 0; tries < 3 && IsTooLarge(ctx); ++tries) CodePicture(ctx, frame);
    if (Overflowed(ctx)) {
        ctx.nals.clear();
        ctx.needs_idr = true;
        return false;
    }

    if (store >= 0) ctx.rc.is_refining = HasReachedLimit(ctx);
    StorePicture(ctx, store);
    SettleRate(ctx, timestamp_us);
    return true;
}
