/*
 * Makes parity packets for groups of consecutive packets and rebuilds lost packets from them.
 * tRSEncoder adds each packet to running parity rows as it passes; a full group's rows go out as
 * packets, at once or spread over the next group. tRSDecoder sorts what arrived into rows, finds
 * the missing ones, sums them up and gives them to the sink. Both get their constants by running
 * the Reed-Solomon code on words with a single 1, then leave the bulk of the work to AddRow. A gap
 * in the sequence makes the encoder start a new group.
 */
#include "rtp/packet_fec.h"

#include <algorithm>
#include <array>
#include <optional>

#include "base/big_endian.h"
#include "base/codec_types.h"
#include "rtp/fec_packet_list.h"
#include "rtp/fec_rows.h"
#include "rtp/reed_solomon.h"

// A group is a matrix: one row for each packet, its first 8 bytes made of header fields, the
// payload behind them, all padded with zeros to the longest. Each column is one Reed-Solomon word.
// The code is linear, so parity rows, and lost rows too, are sums of other rows, each times a
// constant.

namespace {

constexpr uint32_t kMaxContent = 4096 - 8;
constexpr uint32_t kMaxRows = tFecScheme::kMaxData + tFecScheme::kMaxParity;

using tFactors = std::array<std::array<uint8_t, kMaxRows>, tFecScheme::kMaxParity>;

// A packet seen as a row. What it has of contributing sources counts as zeros.
struct tRowView {
    uint64_t header;  // the first byte on top
    const uint8_t* payload;
    uint32_t payloadSize;
    uint32_t payloadAt;  // behind the header
};

// A row that is a sum. The content begins on a vector's boundary and can leave as a parity packet:
// the wire wants it behind 24 bytes.
struct alignas(32) tRow {
    static constexpr uint32_t kLead = 32;
    std::array<uint8_t, kLead + kMaxContent> buffer{};
    uint64_t header = 0;

    uint8_t* Content() { return buffer.data() + kLead; }
    uint8_t* Packet() { return Content() - RTP_Packet::kFecHeaderSize; }

    void Clear(uint32_t contentSize) {
        header = 0;
        std::fill_n(Content(), contentSize, uint8_t{0});
    }
    void Add(const tRowView& view, uint8_t factor) {
        if (factor == 0) return;
        header ^=
            AddRow(Content() + view.payloadAt, view.payload, view.payloadSize, factor, view.header);
    }
};

// In 64 bits, so that a huge payloadSize can't wrap and pass the comparisons with a limit.
uint64_t ContentSize(const RTP_Packet& packet) {
    return uint64_t{packet.payloadSize} + 4 * packet.csrcCount;
}

inline tRowView ViewData(const RTP_Packet& packet) {
    const auto length = static_cast<uint32_t>(ContentSize(packet));
    // No contributing sources, marker 1, type 96 and 1000 bytes give 00 E0 03 E8 before the
    // timestamp. Callers bound the length first, as more than 16 bits would run into the type.
    const uint64_t header = uint64_t{packet.csrcCount & 15u} << 58 |
                            uint64_t{packet.marker & 1u} << 55 |
                            uint64_t{packet.payloadType & 127u} << 48 | uint64_t{length} << 32 |
                            static_cast<uint32_t>(packet.rtpTimestamp);
    return {header, packet.payload, packet.payloadSize, 4u * packet.csrcCount};
}

// Puts together again what SendParity split over the header fields. Parity rows have no gap for
// contributing sources, so the payload starts at 0.
tRowView ViewParity(const RTP_Packet& packet) {
    const uint64_t header = uint64_t{packet.fecRow0} << 56 | uint64_t{packet.fecRow1} << 48 |
                            uint64_t{ReadBig16(packet.fecRowLength.data())} << 32 |
                            ReadBig32(packet.fecRowTimestamp.data());
    return {header, packet.payload, packet.payloadSize, 0};
}

std::optional<tReedSolomon> MakeCode(const tFecScheme& scheme) {
    return tReedSolomon::Create(8, scheme.dataCount + scheme.parityCount, scheme.parityCount);
}

}  // namespace

struct tRSEncoder::State {
    tFactors factors{};  // by parity row, then data row
    std::array<tRow, tFecScheme::kMaxParity> parity;

    uint32_t count = 0;        // packets in the group
    uint32_t contentSize = 0;  // of the longest
    bool tooLong = false;
    uint16_t firstSequence = 0;
    uint32_t source = 0;

    uint16_t paritySequence = 0;
    RTP_Packet out;  // used again: clearing one takes as long as protecting a small packet
    tFecPacketList pending{tFecScheme::kMaxParity *
                           tFecPacketList::EntrySize(RTP_Packet::kFecHeaderSize + kMaxContent)};
};

tRSEncoder::tRSEncoder() : state_(std::make_unique<State>()) {
    SetFecType({4, 1, 0});
}
tRSEncoder::~tRSEncoder() = default;

bool tRSEncoder::SetFecType(const tFecScheme& scheme) {
    if (scheme.dataCount > tFecScheme::kMaxData || scheme.parityCount > tFecScheme::kMaxParity) {
        return false;
    }
    if (scheme == scheme_) return true;
    // Done before scheme_ changes, as it clears the parity rows of the old scheme.
    DropGroup();
    scheme_ = scheme;
    if (!scheme.IsOn()) {
        // Encode returns early while the scheme is off, so these would stay and leave long after
        // their group.
        state_->pending.Clear();
        return true;
    }
    // What a single 1 in a data row leaves in the parity rows is that row's share of them.
    const std::optional<tReedSolomon> code = MakeCode(scheme);
    for (uint32_t row = 0; row < scheme.dataCount; ++row) {
        std::array<uint8_t, tFecScheme::kMaxData> data{};
        std::array<uint8_t, tFecScheme::kMaxParity> parity{};
        data[row] = 1;
        code->Encode({data.data(), scheme.dataCount}, {parity.data(), scheme.parityCount});
        for (uint32_t i = 0; i < scheme.parityCount; ++i) state_->factors[i][row] = parity[i];
    }
    return true;
}

void tRSEncoder::DropGroup() {
    // Zeros as many bytes as the longest packet could have written, so contentSize must still hold
    // here. The cost follows the size of the packets, not that of the buffer.
    for (uint32_t i = 0; i < scheme_.parityCount; ++i) state_->parity[i].Clear(state_->contentSize);
    state_->count = 0;
    state_->contentSize = 0;
    state_->tooLong = false;
}

void tRSEncoder::Reset() {
    DropGroup();
    state_->paritySequence = 0;
}

// With a null sender the packet counts towards its group all the same, but no parity goes out.
// False means that it was too long to protect.
bool tRSEncoder::Encode(const RTP_Packet& packet, tiPacketSink* sender) {
    if (!scheme_.IsOn()) return true;
    State& group = *state_;
    // Before the packet is counted, as SendPending reckons with the packets still to come, this
    // one included.
    if (sender && group.pending.Count() != 0) SendPending(*sender);
    const auto expected = static_cast<uint16_t>(group.firstSequence + group.count);
    if (group.count && packet.sequence != expected) DropGroup();

    const bool fits = ContentSize(packet) <= kMaxContent;
    if (group.count == 0) {
        group.firstSequence = packet.sequence;
        group.source = packet.source;
    }
    if (fits) {
        AddToGroup(packet);
    } else {
        // Counted below all the same, which keeps the count in step with the sequence numbers; the
        // group then sends no parity.
        group.tooLong = true;
    }
    if (++group.count == scheme_.dataCount) {
        if (sender && !group.tooLong) SendParity(packet.mediaTimestamp, *sender);
        DropGroup();
    }
    return fits;
}

void tRSEncoder::AddToGroup(const RTP_Packet& packet) {
    State& group = *state_;
    const tRowView view = ViewData(packet);
    group.contentSize = std::max(group.contentSize, view.payloadAt + view.payloadSize);
    for (uint32_t i = 0; i < scheme_.parityCount; ++i) {
        // The count is still this packet's row; Encode raises it afterwards. A shorter packet
        // leaves the tail of the parity row alone, which is the same as adding zeros.
        group.parity[i].Add(view, group.factors[i][group.count]);
    }
}

void tRSEncoder::SendPending(tiPacketSink& sender) {
    tFecPacketList& pending = state_->pending;
    const uint32_t left = scheme_.dataCount - state_->count;  // packets of the group yet to come
    uint32_t due = pending.Count();
    // Rounded up, so that all are gone before the group is full: of 3 waiting with 4 packets to
    // come 1 is sent, then 1 of 2 with 3 to come, then the last with 2 to come. The list thus
    // holds the parity of one group at most.
    if (scheme_.interleave && left > 1) due = (due + left - 1) / left;
    for (; due > 0; --due) {
        sender.PushMediaPacket(*pending.First());
        pending.RemoveFirst();
    }
}

void tRSEncoder::SendParity(uint64_t timestamp, tiPacketSink& sender) {
    State& group = *state_;
    for (uint32_t i = 0; i < scheme_.parityCount; ++i) {
        tRow& row = group.parity[i];
        RTP_Packet& packet = group.out;
        packet.codecType = CT_NONE;  // the sender sets it
        packet.source = group.source;
        // The header's room stands right before the content, so the row serves as the packet's
        // buffer without a copy.
        packet.buffer = row.Packet();
        packet.payload = row.Content();
        packet.payloadSize = group.contentSize;
        packet.padding = packet.payload + packet.payloadSize;
        packet.sequence = group.paritySequence++;
        packet.mediaTimestamp = packet.rtpTimestamp = timestamp;
        packet.isFec = 1;
        packet.fecRow0 = static_cast<uint8_t>(row.header >> 56);
        packet.fecRow1 = static_cast<uint8_t>(row.header >> 48);
        WriteBig16(packet.fecRowLength.data(), static_cast<uint32_t>(row.header >> 32));
        WriteBig32(packet.fecRowTimestamp.data(), static_cast<uint32_t>(row.header));
        packet.fecSnBase = group.firstSequence;
        tFecScheme::Build(scheme_, packet.fecCode, i);
        packet.packetSize = RTP_WireSize(packet);
        // With interleaving the first leaves at once and the rest wait for the next packets, so
        // that one burst of losses is less likely to hit them all.
        if (i == 0 || !scheme_.interleave) {
            sender.PushMediaPacket(packet);
        } else {
            group.pending.Add(packet);
        }
    }
}

// One group as it arrived, and what is made of it.
struct tRSDecoder::Group {
    std::array<std::optional<tRowView>, kMaxRows> rows;  // data, then parity
    std::array<tRow, tFecScheme::kMaxParity> rebuilt;
    std::array<uint32_t, tFecScheme::kMaxParity> missing;  // which data rows those are
    uint32_t missingCount = 0;

    void TakeParity(std::span<const RTP_Packet* const> packets, const tFecScheme& scheme);
    bool TakeData(std::span<const RTP_Packet* const> packets, const tFecScheme& scheme,
                  const RTP_Packet& parity);
    bool FindMissing(const tFecScheme& scheme);
    void Rebuild(const tFecScheme& scheme, uint32_t contentSize);
};

void tRSDecoder::Group::TakeParity(std::span<const RTP_Packet* const> packets,
                                   const tFecScheme& scheme) {
    const RTP_Packet& first = *packets.front();
    for (const RTP_Packet* packet : packets) {
        tFecScheme own;
        uint32_t index = 0;
        // Takes only what matches the first packet in scheme, group and size. A stray one is left
        // out, and a duplicate fills the same row again.
        if (tFecScheme::Parse(own, packet->fecCode, &index) && own == scheme &&
            packet->fecSnBase == first.fecSnBase && packet->payloadSize == first.payloadSize) {
            rows[scheme.dataCount + index] = ViewParity(*packet);
        }
    }
}

bool tRSDecoder::Group::TakeData(std::span<const RTP_Packet* const> packets,
                                 const tFecScheme& scheme, const RTP_Packet& parity) {
    for (const RTP_Packet* packet : packets) {
        // Wraps with the numbers: base 65534 and sequence 1 give row 3. A packet just before the
        // base gives a huge row and is skipped.
        const auto row = static_cast<uint16_t>(packet->sequence - parity.fecSnBase);
        if (row >= scheme.dataCount) continue;
        // A packet longer than its parity packets wasn't protected by them.
        if (ContentSize(*packet) > parity.payloadSize) return false;
        rows[row] = ViewData(*packet);
    }
    return true;
}

// False when nothing is missing as well as when more is missing than parity rows arrived: either
// way there is nothing to rebuild.
bool tRSDecoder::Group::FindMissing(const tFecScheme& scheme) {
    const auto parityRows = std::span(rows).subspan(scheme.dataCount, scheme.parityCount);
    const auto available = std::ranges::count_if(parityRows, [](auto& r) { return r.has_value(); });
    missingCount = 0;
    for (uint32_t row = 0; row < scheme.dataCount; ++row) {
        if (rows[row]) continue;
        if (missingCount == available) return false;
        missing[missingCount++] = row;
    }
    return missingCount > 0;
}

// The code runs once for each row at hand, on a short word, and not once for each column: the
// share it finds holds for the whole row.
void tRSDecoder::Group::Rebuild(const tFecScheme& scheme, uint32_t contentSize) {
    const uint32_t rowCount = scheme.dataCount + scheme.parityCount;
    // One parity row for each lost one. The others count as lost too: then any values of the rows
    // that are left make a word.
    std::array<uint32_t, tFecScheme::kMaxParity> erasures = missing;
    uint32_t lost = missingCount;
    for (uint32_t row = scheme.dataCount, used = 0; row < rowCount; ++row) {
        if (rows[row] && used < missingCount) {
            ++used;
        } else {
            // With 4 data and 2 parity rows and row 1 lost, row 4 is used, row 5 is dropped, and
            // the erasures become 1 and 5. They always end up parityCount in number, as Decode is
            // told below.
            rows[row].reset();
            erasures[lost++] = row;
        }
    }

    // Bytes of a longer, earlier group may remain behind contentSize; Deliver refuses a length
    // that reaches them.
    for (uint32_t i = 0; i < missingCount; ++i) rebuilt[i].Clear(contentSize);
    const std::optional<tReedSolomon> code = MakeCode(scheme);
    for (uint32_t row = 0; row < rowCount; ++row) {
        if (!rows[row]) continue;
        // What a single 1 in this row makes of the missing ones is its share of them.
        std::array<uint8_t, kMaxRows> word{};
        word[row] = 1;
        code->Decode({word.data(), rowCount}, {erasures.data(), scheme.parityCount});
        for (uint32_t i = 0; i < missingCount; ++i) {
            rebuilt[i].Add(*rows[row], word[missing[i]]);
        }
    }
}

tRSDecoder::tRSDecoder() : group_(std::make_unique<Group>()) {}
tRSDecoder::~tRSDecoder() = default;

// Expects the packets of one group. The first parity packet sets the scheme, the base number and
// the length.
uint32_t tRSDecoder::Decode(std::span<const RTP_Packet* const> data,
                            std::span<const RTP_Packet* const> parity, tiPacketSink& sink) {
    if (parity.empty()) return 0;
    const RTP_Packet& first = *parity.front();
    // A longer one would overrun the rows in Rebuild.
    if (first.payloadSize > kMaxContent) return 0;
    if (!tFecScheme::Parse(scheme_, first.fecCode, nullptr)) return 0;

    // The views point into the packets of the last call, so none may stay.
    group_->rows.fill({});
    group_->TakeParity(parity, scheme_);
    if (!group_->TakeData(data, scheme_, first) || !group_->FindMissing(scheme_)) return 0;
    group_->Rebuild(scheme_, first.payloadSize);
    return Deliver(first, sink);
}

uint32_t tRSDecoder::Deliver(const RTP_Packet& parity, tiPacketSink& sink) {
    for (uint32_t i = 0; i < group_->missingCount; ++i) {
        tRow& row = group_->rebuilt[i];
        const auto csrcCount = static_cast<uint32_t>(row.header >> 58);
        const uint32_t length = row.header >> 32 & 0xFFFF;
        // The sum of rows that don't belong together can be anything. These tests keep the payload
        // within the row and its size from wrapping below zero.
        if (csrcCount > RTP_Packet::kMaxCsrcs || length < 4 * csrcCount ||
            length > parity.payloadSize) {
            return i;
        }
        RTP_Packet packet;
        packet.source = parity.source;
        packet.ssrc = parity.ssrc;
        packet.participantKey = parity.participantKey;
        packet.streamKey = parity.streamKey;
        packet.csrcCount = static_cast<uint8_t>(csrcCount);
        packet.marker = row.header >> 55 & 1;
        packet.payloadType = row.header >> 48 & 127;
        packet.codecType = packet.payloadType;
        packet.payload = row.Content() + 4 * csrcCount;
        packet.payloadSize = length - 4 * csrcCount;
        packet.mediaTimestamp = packet.rtpTimestamp = static_cast<uint32_t>(row.header);
        packet.sequence = static_cast<uint16_t>(parity.fecSnBase + group_->missing[i]);
        packet.recovered = 1;
        packet.packetSize = RTP_WireSize(packet);
        // Its payload lies in the rebuilt row, which a later Decode overwrites.
        sink.PushMediaPacket(packet);
    }
    return group_->missingCount;
}
