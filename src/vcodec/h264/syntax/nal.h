#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

enum class h264e_nal_type : uint8_t { Slice = 1, IdrSlice = 5, Sps = 7, Pps = 8, Filler = 12 };

// One NAL unit of the current picture, without its header byte and emulation prevention.
struct h264e_nal {
    uint8_t ref_idc;
    h264e_nal_type type;
    std::span<const uint8_t> payload;
};

// Writes the unit with its header and emulation prevention to `out`, after a start code of four
// bytes when asked. Returns the bytes written, 0 when it doesn't fit.
size_t h264e_write_nal(std::span<uint8_t> out, bool start_code, const h264e_nal& nal);
