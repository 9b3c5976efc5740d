#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "vcodec/decoder/received_parameter_sets.h"

// Cuts a received byte stream into pictures and keeps of each what FFmpeg can use: its slices, and
// the parameter sets before them.
class tPictureAssembler {
public:
    static constexpr size_t kPadding = 64;

    // Takes the bytes that belong to the picture and returns their number. Fewer than there are:
    // the picture is complete, and the rest belongs to the next one.
    size_t Append(std::span<const uint8_t> bytes, bool ends_picture);

    // Something is missing before the next bytes. They are dropped until a unit starts, as they
    // would continue a wrong one.
    void OnLoss();

    bool IsComplete() const { return is_complete_; }
    // Once it is complete, kPadding zeros follow the picture in memory.
    std::span<const uint8_t> Picture() const { return {picture_.data(), size_}; }
    bool HasSlices() const { return !slices_.empty(); }
    bool IsKey() const { return is_key_; }
    // Some senders refresh their pictures part by part and hardly ever send key pictures. The
    // frame_num at which all is new, if that begins with this picture.
    std::optional<uint32_t> RefreshEnd() const;
    uint32_t FrameNum() const { return last_slice_ ? last_slice_->frame_num : 0; }
    uint64_t Macroblocks() const { return macroblocks_; }  // the most that a slice refers to
    // It has slices that nobody here can decode.
    bool IsRefused() const { return is_refused_; }

    void StartNext();

    const tReceivedParameterSets& ParameterSets() const { return sets_; }

private:
    // What tells the slices of two pictures apart. The first macroblock doesn't, as that slice may
    // be lost.
    struct tSlice {
        uint32_t frame_num, pic_order_cnt_lsb, idr_pic_id;
        bool is_idr, is_reference, is_field, is_bottom;
        bool operator==(const tSlice&) const = default;
    };
    struct tSliceInfo {
        bool needs_more_bytes = false;
        const tReceivedParameterSets::tPicture* picture = nullptr;  // null when it is unknown
        uint32_t first_macroblock = 0;
        tSlice slice{};
    };

    tSliceInfo ReadSlice(std::span<const uint8_t> unit) const;
    bool StartsNextPicture(std::span<const uint8_t> unit, bool is_whole);
    void Keep(std::span<const uint8_t> unit);
    void ReadMessages(std::span<const uint8_t> unit);
    void KeepSlice(std::span<const uint8_t> unit);
    void Complete();
    size_t StopBefore(size_t start, size_t before);
    void KeepOpenUnit(size_t start);
    void ForgetOpenUnit();
    std::span<const uint8_t> OpenUnit(size_t end) const {
        return std::span(open_).subspan(unit_, end - unit_);
    }

    tReceivedParameterSets sets_;

    std::vector<uint8_t> open_;  // from the open unit's start code on
    bool is_in_unit_ = false;
    bool is_examined_ = false;  // the unit surely belongs to this picture
    size_t unit_ = 0;           // its header byte
    size_t searched_ = 0;       // no start code begins before

    std::vector<uint8_t> picture_;
    size_t size_ = 0;  // without the padding
    struct tKeptSlice {
        uint32_t first_macroblock;
        size_t start;  // in the picture
    };
    std::vector<tKeptSlice> slices_;  // in the order of the picture
    std::optional<tSlice> last_slice_;
    std::optional<uint32_t> refresh_frames_;  // that follow until all is new
    uint32_t frame_num_bits_ = 0;
    uint64_t macroblocks_ = 0;
    bool is_key_ = false, is_refused_ = false, is_complete_ = false;
};
