#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Turns a received RTP payload back into a byte stream, with a start code before every NAL unit.
// The middle of a fragmented unit comes without one: it belongs behind what came before.
// Payloads may hold anything; what makes no sense gives nothing.

// The bytes that a payload yields.
size_t h264_rtp_unpack_size(std::span<const uint8_t> payload);
// Writes them and returns their number; 0 when they don't fit.
size_t h264_rtp_unpack(std::span<uint8_t> out, std::span<const uint8_t> payload);
// Whether a stream can begin here: with parameter sets or a key picture, or the start of one.
bool h264_rtp_begins_stream(std::span<const uint8_t> payload);
// Whether it holds the first of these, a sequence parameter set.
bool h264_rtp_has_sequence_set(std::span<const uint8_t> payload);
// Whether later pictures may need what it holds.
bool h264_rtp_is_reference(std::span<const uint8_t> payload);
