#include "vcodec/h264/packets/rtp_depacketizer.h"

#include <algorithm>
#include <cstring>

#include "vcodec/h264/packets/byte_order.h"

namespace {

enum : uint8_t { kLastSingleType = 23, kStapA, kStapB, kMtap16, kMtap24, kFuA, kFuB };
constexpr uint8_t kIdrSlice = 5, kSequenceSet = 7, kPictureSet = 8;
constexpr size_t kStartCodeSize = 4;

using tBytes = std::span<const uint8_t>;

constexpr uint8_t Type(uint8_t header) {
    return header & 0x1F;
}
constexpr bool IsUnit(uint8_t type) {
    return type >= 1 && type <= kLastSingleType;
}

// Calls unit(header, rest) for each NAL unit that starts here, and more(bytes) for the data of one
// that started in an earlier packet.
template <class Unit, class More>
void Visit(tBytes payload, Unit unit, More more) {
    if (payload.size() < 2) return;
    const uint8_t indicator = payload[0], type = Type(indicator);
    if (IsUnit(type)) {
        unit(indicator, payload.subspan(1));
        return;
    }
    // Most kinds with a B, and those with times, have a decoding order number.
    const size_t order_number = type == kStapA || type == kFuA ? 0 : 2;
    if (type == kFuA || type == kFuB) {
        if (payload.size() < 2 + order_number) return;
        const tBytes data = payload.subspan(2 + order_number);
        if (payload[1] & 0x80) {
            unit(uint8_t((indicator & 0xE0) | Type(payload[1])), data);
        } else {
            more(data);
        }
        return;
    }
    if (type < kStapA || type > kMtap24 || payload.size() < 1 + order_number) return;

    // After each unit's size stand its own order number and time.
    const size_t extra = type == kMtap16 ? 3 : type == kMtap24 ? 4 : 0;
    tBytes rest = payload.subspan(1 + order_number);
    while (rest.size() >= 2 + extra) {
        uint16_t size;
        h264e_copy_swap16(&size, rest.data(), 1);
        rest = rest.subspan(2 + extra);
        if (size > rest.size()) return;
        if (size > 0 && IsUnit(Type(rest[0]))) unit(rest[0], rest.subspan(1, size - 1u));
        rest = rest.subspan(size);
    }
}

// Whether a unit of one of these types starts here.
bool Starts(tBytes payload, std::initializer_list<uint8_t> types) {
    bool found = false;
    Visit(
        payload,
        [&](uint8_t header, tBytes) { found |= std::ranges::count(types, Type(header)) != 0; },
        [](tBytes) {});
    return found;
}

}  // namespace

size_t h264_rtp_unpack_size(tBytes payload) {
    size_t size = 0;
    Visit(
        payload, [&](uint8_t, tBytes rest) { size += kStartCodeSize + 1 + rest.size(); },
        [&](tBytes data) { size += data.size(); });
    return size;
}

size_t h264_rtp_unpack(std::span<uint8_t> out, tBytes payload) {
    if (h264_rtp_unpack_size(payload) > out.size()) return 0;
    uint8_t* next = out.data();
    const auto append = [&](tBytes bytes) {
        if (bytes.empty()) return;
        std::memcpy(next, bytes.data(), bytes.size());
        next += bytes.size();
    };
    Visit(
        payload,
        [&](uint8_t header, tBytes rest) {
            const uint8_t start[] = {0, 0, 0, 1, header};
            append(start);
            append(rest);
        },
        append);
    return size_t(next - out.data());
}

bool h264_rtp_begins_stream(tBytes payload) {
    return Starts(payload, {kIdrSlice, kSequenceSet, kPictureSet});
}

bool h264_rtp_has_sequence_set(tBytes payload) {
    return Starts(payload, {kSequenceSet});
}

bool h264_rtp_is_reference(tBytes payload) {
    return !payload.empty() && (payload[0] & 0x60) != 0;  // as all that it holds together
}
