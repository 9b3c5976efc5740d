#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

constexpr uint32_t kRtpPackAggregate = 4;
constexpr uint32_t kRtpPackFragment = 8;
constexpr uint32_t kRtpPackOversize = 16;  // a large unit may go out whole

enum class h264_rtp_pack_result {
    Error,    // no unit in the data, or no way to send it
    Pending,  // packets must be taken first
    Open,     // taken; more may join it. Also when there was nothing to send.
    Ready,    // taken; a packet is complete
};

// Cuts NAL units into RTP payloads of a limited size: a unit by itself, several small ones together
// (STAP-A), or a large one in fragments (FU-A).
//
// Add each unit; while h264_rtp_pack_next_size isn't 0, take packets. After Pending take them and
// add the same unit again. A unit's bytes must stay where they are until its last packet is taken.
struct h264_rtp_packer {
    enum class tKind { None, Single, Aggregation, Fragments };

    uint32_t flags, overhead;
    uint32_t wanted_max_payload;  // for the next packet
    uint32_t max_payload;

    tKind kind = tKind::None;
    uint32_t timestamp = 0;
    std::vector<uint8_t> buffer;  // of an aggregation without its header byte
    uint32_t units = 0;
    uint8_t forbidden_bit = 0, ref_idc = 0;  // the highest of the units

    std::span<const uint8_t> fragmented;  // the unit being cut,
    size_t offset = 0;                    // and its next byte
};

// Null when the overhead leaves nothing of the packet size.
std::unique_ptr<h264_rtp_packer> h264_rtp_pack_create(uint32_t max_packet_size, uint32_t overhead,
                                                      uint32_t flags);

// The data holds one NAL unit behind its start code. Starting drops what is pending.
h264_rtp_pack_result h264_rtp_pack_start(h264_rtp_packer& packer, std::span<const uint8_t> data,
                                         uint32_t timestamp);
h264_rtp_pack_result h264_rtp_pack_add(h264_rtp_packer& packer, std::span<const uint8_t> data,
                                       uint32_t timestamp);

uint32_t h264_rtp_pack_next_size(const h264_rtp_packer& packer);
// Whether the next packet is the last one of what is pending.
bool h264_rtp_pack_is_last(const h264_rtp_packer& packer);
// Writes the next packet and returns its size; 0 when there is none or no room for it.
uint32_t h264_rtp_pack_get(h264_rtp_packer& packer, std::span<uint8_t> out);

// For packets that start from now on. Returns the new largest payload, 0 when it is refused.
uint32_t h264_rtp_pack_set_max_size(h264_rtp_packer& packer, uint32_t max_packet_size);
