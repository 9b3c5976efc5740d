#pragma once

#include <cstdint>
#include <vector>

#include "vcodec/h264/context.h"
#include "vcodec/h264/packets/rtp_packetizer.h"

using tPayload = std::vector<uint8_t>;

// NAL units with their start codes, cut into RTP payloads of at most `largest` bytes.
inline std::vector<tPayload> CutIntoPayloads(const std::vector<tPayload>& units, uint32_t largest,
                                             bool aggregate = false) {
    std::vector<tPayload> payloads;
    const auto packer =
        h264_rtp_pack_create(largest, 0, kRtpPackFragment | (aggregate ? kRtpPackAggregate : 0));
    const auto take = [&] {
        while (const uint32_t size = h264_rtp_pack_next_size(*packer)) {
            payloads.emplace_back(size);
            h264_rtp_pack_get(*packer, payloads.back());
        }
    };
    for (const tPayload& unit : units) {
        auto result = h264_rtp_pack_add(*packer, unit, 0);
        if (result == h264_rtp_pack_result::Pending) {
            take();
            result = h264_rtp_pack_add(*packer, unit, 0);
        }
        if (result == h264_rtp_pack_result::Ready) take();
    }
    take();
    return payloads;
}

// The units of the picture just coded, as they go out.
inline std::vector<tPayload> WireUnits(const h264e_context& ctx) {
    std::vector<tPayload> units;
    for (const h264e_nal& nal : ctx.nals) {
        tPayload& unit = units.emplace_back(8 + nal.payload.size() * 3 / 2);
        unit.resize(h264e_write_nal(unit, true, nal));
    }
    return units;
}

// The units of a byte stream.
inline std::vector<tPayload> SplitUnits(std::span<const uint8_t> stream) {
    std::vector<tPayload> units;
    for (size_t at = 0; at + 3 < stream.size(); ++at) {
        const bool starts = stream[at] == 0 && stream[at + 1] == 0 && stream[at + 2] == 1;
        if (starts) units.push_back({0, 0, 0, 1});
        if (starts) at += 3;
        if (!units.empty()) units.back().push_back(stream[at]);
    }
    if (!units.empty()) units.back().insert(units.back().end(), stream.end() - 3, stream.end());
    return units;
}
