/*
 * Packs NAL units into RTP payloads, one pending state at a time. Starting clears the state and
 * chooses by size whether a unit goes alone, waits for others or is cut up. Adding joins a unit to
 * a waiting aggregation or asks for the packets to be taken first. Taking the last packet sets the
 * kind back to None, and only then does adding start afresh.
 */
#include "vcodec/h264/packets/rtp_packetizer.h"

#include <algorithm>
#include <cstring>

#include "vcodec/h264/packets/byte_order.h"

namespace {

using tKind = h264_rtp_packer::tKind;
using tResult = h264_rtp_pack_result;
using tBytes = std::span<const uint8_t>;

constexpr uint8_t kStapA = 24, kFuA = 28;
constexpr uint32_t kSmallestFragment = 3;  // two header bytes and one of data

// What follows the first start code.
tBytes FindUnit(tBytes data) {
    // Three bytes also match the end of a four-byte start code: in 0 0 0 1 0x65 the match is at
    // index 1 and the unit begins at 4. All data behind it counts as one unit.
    constexpr uint8_t kStartCode[3] = {0, 0, 1};
    const auto found =
        std::search(data.begin(), data.end(), std::begin(kStartCode), std::end(kStartCode));
    if (found == data.end()) return {};
    return data.subspan(size_t(found - data.begin()) + 3);
}

tResult KeepWhole(h264_rtp_packer& p, tBytes unit) {
    // The unit count stays 0 here, which makes h264_rtp_pack_get copy the buffer from its
    // beginning.
    p.kind = tKind::Single;
    p.buffer.assign(unit.begin(), unit.end());
    return tResult::Ready;
}

void Aggregate(h264_rtp_packer& p, tBytes unit) {
    const size_t at = p.buffer.size();
    p.buffer.resize(at + 2 + unit.size());
    // Each unit is preceded by its size in network order, so 300 is stored as 1, 44. Callers make
    // sure that it fits 16 bits and that the unit isn't empty.
    const uint16_t size = h264e_bswap16(uint16_t(unit.size()));
    std::memcpy(&p.buffer[at], &size, 2);
    std::memcpy(&p.buffer[at + 2], unit.data(), unit.size());
    ++p.units;
    p.forbidden_bit |= unit[0] & 0x80;
    // The bits can be compared in place: units with headers 0x41 and 0x67 give 0x60, and the
    // packet's header becomes 0x78.
    p.ref_idc = std::max(p.ref_idc, uint8_t(unit[0] & 0x60));
}

uint32_t NextFragment(const h264_rtp_packer& p) {
    // Two header bytes go off the limit. With 1000, a unit of 2500 bytes gives 998, 998 and 503
    // bytes of data; its own first byte isn't among them.
    return uint32_t(std::min<size_t>(p.max_payload - 2, p.fragmented.size() - p.offset));
}

void GetFragment(h264_rtp_packer& p, std::span<uint8_t> out, uint32_t size) {
    const uint8_t header = p.fragmented[0];
    // Asked before the offset moves, as the answer depends on it.
    const bool is_last = h264_rtp_pack_is_last(p);
    out[0] = uint8_t((header & 0xE0) | kFuA);
    // The unit's header travels split over both bytes: 0x65 becomes 0x7C, followed by 0x85 in the
    // first fragment, 0x05 in the middle and 0x45 in the last. The first is never also the last,
    // because only units at least as large as the payload limit are cut.
    out[1] = uint8_t((header & 0x1F) | (p.offset == 1 ? 0x80 : is_last ? 0x40 : 0));
    std::memcpy(&out[2], &p.fragmented[p.offset], size);
    p.offset += size;
    if (is_last) p.kind = tKind::None;
}

}  // namespace

std::unique_ptr<h264_rtp_packer> h264_rtp_pack_create(uint32_t max_packet_size, uint32_t overhead,
                                                      uint32_t flags) {
    // Tested before subtracting, since the unsigned difference would wrap around.
    if (max_packet_size <= overhead) return nullptr;
    const uint32_t payload = max_packet_size - overhead;
    auto packer = std::make_unique<h264_rtp_packer>(flags, overhead, payload, payload);
    packer->buffer.reserve(payload);
    return packer;
}

tResult h264_rtp_pack_start(h264_rtp_packer& p, tBytes data, uint32_t timestamp) {
    p.kind = tKind::None;
    p.buffer.clear();
    p.units = 0;
    p.forbidden_bit = p.ref_idc = 0;
    // A new limit takes hold only here, so a unit that is being cut keeps the one it began with.
    p.max_payload = p.wanted_max_payload;
    p.timestamp = timestamp;

    const tBytes unit = FindUnit(data);
    if (unit.empty()) return tResult::Open;
    if (p.max_payload > unit.size()) {
        // An aggregation costs a header byte and two size bytes, and one more byte must remain.
        // With a limit of 1000, a unit of 996 bytes waits for others, while 997 to 999 go out
        // whole.
        const bool may_grow = (p.flags & kRtpPackAggregate) && p.max_payload > unit.size() + 3 &&
                              unit.size() <= UINT16_MAX;
        if (!may_grow) return KeepWhole(p, unit);
        p.kind = tKind::Aggregation;
        Aggregate(p, unit);
        return tResult::Open;
    }
    if (p.flags & kRtpPackFragment) {
        if (p.max_payload < kSmallestFragment) return tResult::Error;
        p.kind = tKind::Fragments;
        // Only a view of the caller's bytes. The offset starts behind the unit's header, which
        // GetFragment rebuilds.
        p.fragmented = unit;
        p.offset = 1;
        return tResult::Ready;
    }
    return p.flags & kRtpPackOversize ? KeepWhole(p, unit) : tResult::Error;
}

tResult h264_rtp_pack_add(h264_rtp_packer& p, tBytes data, uint32_t timestamp) {
    if (p.kind == tKind::None) return h264_rtp_pack_start(p, data, timestamp);
    const tBytes unit = FindUnit(data);
    if (unit.empty()) return tResult::Error;

    const size_t used = 1 + p.buffer.size();
    if (p.kind != tKind::Aggregation || timestamp != p.timestamp || unit.size() > UINT16_MAX ||
        used + 2 + unit.size() > p.max_payload) {
        // Nothing has changed at this point, so the same unit can be added again once the packets
        // are taken. Units with different timestamps can't share a packet, which has only one.
        return tResult::Pending;
    }
    Aggregate(p, unit);
    const size_t room = p.max_payload - 1 - p.buffer.size();
    // Another unit needs two bytes for its size and at least one of its own, so with 2 left the
    // packet is complete.
    return room <= 2 ? tResult::Ready : tResult::Open;
}

uint32_t h264_rtp_pack_next_size(const h264_rtp_packer& p) {
    switch (p.kind) {
        case tKind::None:
            return 0;
        case tKind::Single:
            return uint32_t(p.buffer.size());
        // A single unit goes out by itself, else the header byte joins them.
        case tKind::Aggregation:
            return uint32_t(p.units == 1 ? p.buffer.size() - 2 : p.buffer.size() + 1);
        case tKind::Fragments:
            return 2 + NextFragment(p);
    }
    return 0;
}

bool h264_rtp_pack_is_last(const h264_rtp_packer& p) {
    if (p.kind == tKind::Fragments) return p.offset + NextFragment(p) == p.fragmented.size();
    return p.kind != tKind::None;
}

uint32_t h264_rtp_pack_get(h264_rtp_packer& p, std::span<uint8_t> out) {
    const uint32_t size = h264_rtp_pack_next_size(p);
    // When the output is too small the packet stays pending and can be fetched again with more
    // room.
    if (size == 0 || out.size() < size) return 0;

    if (p.kind == tKind::Fragments) {
        GetFragment(p, out, size - 2);
        return size;
    }
    if (p.units > 1) {
        out[0] = uint8_t(p.forbidden_bit | p.ref_idc | kStapA);
        std::memcpy(&out[1], p.buffer.data(), size - 1);
    } else {
        // Copies the end of the buffer: for an aggregation of one unit this leaves out the two
        // size bytes, for a single unit it is everything.
        std::memcpy(out.data(), p.buffer.data() + p.buffer.size() - size, size);
    }
    p.kind = tKind::None;
    return size;
}

uint32_t h264_rtp_pack_set_max_size(h264_rtp_packer& p, uint32_t max_packet_size) {
    if (max_packet_size <= p.overhead) return 0;
    // Never below what a fragment needs: an overhead of 40 and a packet size of 41 give 3, not 1.
    p.wanted_max_payload = std::max(max_packet_size - p.overhead, kSmallestFragment);
    p.buffer.reserve(p.wanted_max_payload);
    return p.wanted_max_payload;
}
