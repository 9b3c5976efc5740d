/*
 * Turns compound RTCP packets into records and records into bytes.
 * RTCP_MultiSessionCalcPacketsInBuffer checks the framing of a received buffer and counts its
 * packets, which tells how many records RTCP_MultiSessionUnpack can fill. Unpacking also acts on
 * the channel: it resolves sources, refreshes their activity, stores report times and releases
 * sources that say goodbye. Packing measures a packet before it writes it, so that the writer
 * needs no bounds checks; Measure and the Write functions must therefore change together.
 */
#include "rtp/rtcp_packet.h"

#include <algorithm>
#include <cstring>

#include "rtp/rtp_library_internal.h"

namespace {

constexpr uint32_t kHeaderSize = 4;
constexpr uint32_t kReportBlockSize = 24;

bool IsReport(uint8_t type) {
    return type == RTCP_Packet::kSenderReport || type == RTCP_Packet::kReceiverReport;
}

// To whole 32-bit words: 5 becomes 8, and 8 stays 8.
uint32_t RoundUp(size_t size) {
    return static_cast<uint32_t>((size + 3) & ~size_t{3});
}

// The length field counts the words after the first one, so 6 means 28 bytes. Four bytes must be
// there to read it.
uint32_t PacketSize(std::span<const uint8_t> bytes) {
    return 4 * (ReadBig16(&bytes[2]) + 1u);
}

// One packet of a compound that is being parsed.
struct Parser {
    RTP_Channel& channel;
    const RTP_Address& sender;
    uint32_t now;
    RTCP_Packet& record;
    uint8_t count;                  // the five bits of the first byte
    std::span<const uint8_t> body;  // without header and padding

    bool Has(size_t size) const { return body.size() >= size; }
    // Doesn't check the size: callers make sure with Has that four bytes are left.
    uint32_t Take32() {
        const uint32_t value = ReadBig32(body.data());
        body = body.subspan(4);
        return value;
    }
};

// The id of whoever has the SSRC; 0 when it is no source of the channel.
uint32_t SourceId(RTP_Channel& channel, uint32_t ssrc) {
    if (ssrc == channel.ssrc) return channel.id;
    const RTP_Link* const link = RTP_FindActiveLink(channel, ssrc);
    return link ? link->peer->id : 0;
}

// Consumes the first word of the body, so it runs before the other fields are taken, and `link` is
// set only on success. Whatever the reason for which the source isn't accepted, the caller sees an
// invalid packet.
RTP_Error ResolveSender(Parser& parser, RTP_Link*& link) {
    parser.record.senderSsrc = parser.Take32();
    const RTP_Resolved found = RTP_ResolveSource(parser.channel, parser.record.senderSsrc,
                                                 RTP_Origin::Rtcp, parser.sender);
    if (found.error != RTP_Error::Ok) return RTP_Error::InvalidPacket;
    link = found.link;
    link->lastActivity = parser.now;
    parser.record.sender = link->peer->id;
    return RTP_Error::Ok;
}

// Relies on ParseReport having checked the room for all blocks. A block about somebody unknown to
// the channel is kept, with source 0.
void ParseReportBlocks(Parser& parser) {
    for (uint8_t i = 0; i < parser.count; ++i) {
        const uint8_t* const wire = parser.body.data();
        RTCP_ReportBlock& block = parser.record.reports.emplace_back();
        block.ssrc = ReadBig32(wire);
        block.source = SourceId(parser.channel, block.ssrc);
        block.fractionLost = wire[4];
        // The count is a signed number of 24 bits behind the fraction byte. Shifting left drops
        // the fraction and shifting back spreads the sign: 0x05FFFFFE gives -2.
        block.lost = static_cast<int32_t>(ReadBig32(wire + 4) << 8) >> 8;
        block.highestSequence = ReadBig32(wire + 8);
        block.jitter = ReadBig32(wire + 12);
        block.lastReport = ReadBig32(wire + 16);
        block.sinceLastReport = ReadBig32(wire + 20);
        parser.body = parser.body.subspan(kReportBlockSize);
    }
    // What follows the blocks is an extension of the report; WriteReport puts it back in the same
    // place.
    parser.record.data = parser.body;
}

RTP_Error ParseReport(Parser& parser) {
    const bool isSender = parser.record.type == RTCP_Packet::kSenderReport;
    // A sender report has 20 bytes more in front of its blocks than a receiver report. With two
    // blocks it needs 24 + 48 = 72 bytes.
    if (!parser.Has((isSender ? 24 : 4) + kReportBlockSize * parser.count)) {
        return RTP_Error::InvalidPacket;
    }
    RTP_Link* link = nullptr;
    const RTP_Error error = ResolveSender(parser, link);
    if (error != RTP_Error::Ok) return error;
    if (isSender) {
        RTCP_Packet& record = parser.record;
        record.ntpTime = uint64_t{parser.Take32()} << 32;
        record.ntpTime |= parser.Take32();
        record.rtpTimestamp = parser.Take32();
        record.packetCount = parser.Take32();
        record.octetCount = parser.Take32();
        // NTP and RTP time of one instant, kept together with the local time of arrival, so that
        // the link holds a matching set from its latest sender report.
        link->reportArrival = parser.now;
        link->reportNtp = record.ntpTime;
        link->reportTimestamp = record.rtpTimestamp;
    }
    ParseReportBlocks(parser);
    return RTP_Error::Ok;
}

// The view points into the received bytes and copies nothing.
std::string_view AsText(std::span<const uint8_t> bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The items of one chunk, up to and with its closing zeros. False when they are malformed.
bool ParseItems(Parser& parser) {
    const size_t start = parser.body.size();
    for (;;) {
        if (!parser.Has(1)) return false;
        const uint8_t type = parser.body[0];
        // The closing zero stays in the body; it is consumed with the padding after the loop.
        if (type == 0) break;
        if (!parser.Has(2)) return false;
        const size_t length = parser.body[1];
        if (!parser.Has(2 + length)) return false;
        std::span<const uint8_t> text = parser.body.subspan(2, length);
        parser.body = parser.body.subspan(2 + length);
        // The item was already taken from the body, so an unknown type is passed over without
        // losing the place of the next.
        if (type > static_cast<uint8_t>(SdesType::Priv)) continue;

        RTCP_SdesItem item{SdesType{type}, {}, {}};
        if (item.type == SdesType::Priv) {
            // The first byte is the prefix's length and must leave room for itself: in a text of 5
            // bytes the prefix has 4 at most.
            if (text.empty() || text[0] >= text.size()) return false;
            item.prefix = AsText(text.subspan(1, text[0]));
            text = text.subspan(1 + text[0]);
        }
        item.text = AsText(text);
        parser.record.items.push_back(item);
    }
    // Counts the first closing zero as well. After one item with 3 characters `used` is 2 + 3 + 1
    // = 6, which rounds up to 8, so 3 zeros are consumed. The SSRC before the items is a whole
    // word and doesn't change the alignment.
    const size_t used = start - parser.body.size() + 1;
    const size_t closing = RoundUp(used) - used + 1;
    if (!parser.Has(closing)) return false;
    parser.body = parser.body.subspan(closing);
    return true;
}

RTP_Error ParseSdes(Parser& parser) {
    RTCP_Packet& record = parser.record;
    // All chunks are parsed before a source is resolved, so a malformed description leaves the
    // links untouched.
    for (uint8_t i = 0; i < parser.count; ++i) {
        if (!parser.Has(4)) return RTP_Error::InvalidPacket;
        // The chunk refers to its items by index, because all chunks share one vector that may
        // move as it grows.
        RTCP_SdesChunk chunk{parser.Take32(), 0, static_cast<uint32_t>(record.items.size()), 0};
        if (!ParseItems(parser)) return RTP_Error::InvalidPacket;
        chunk.itemCount = static_cast<uint32_t>(record.items.size()) - chunk.firstItem;
        record.chunks.push_back(chunk);
    }
    for (RTCP_SdesChunk& chunk : record.chunks) {
        // A mixer describes everybody: also us, who has just left, and who speaks for himself too.
        if (chunk.ssrc == parser.channel.ssrc) continue;
        // The first CNAME that isn't empty goes into the lookup, so the items have to be complete
        // by now.
        std::string_view cname;
        for (const RTCP_SdesItem& item : record.ItemsOf(chunk)) {
            if (cname.empty() && item.type == SdesType::Cname) cname = item.text;
        }
        RTP_Link* const link =
            RTP_ResolveSource(parser.channel, chunk.ssrc, RTP_Origin::Rtcp, parser.sender, cname)
                .link;
        // The chunk stays in the record with source 0, so its reader still sees the SSRC and the
        // items.
        if (link == nullptr) continue;
        link->lastActivity = parser.now;
        chunk.source = link->peer->id;
    }
    return RTP_Error::Ok;
}

// One known address is enough, since a source may so far have been heard on only one of its two
// ports.
bool IsHostOf(const RTP_Link& link, const RTP_Address& sender) {
    return (link.rtp.known && link.rtp.address.SameHost(sender)) ||
           (link.rtcp.known && link.rtcp.address.SameHost(sender));
}

RTP_Error ParseBye(Parser& parser) {
    RTCP_Packet& record = parser.record;
    if (!parser.Has(4u * parser.count)) return RTP_Error::InvalidPacket;
    // The entries begin with source 0 and keep it where no link is found or the sender may not
    // speak for the source.
    for (uint8_t i = 0; i < parser.count; ++i) record.byes.push_back({parser.Take32(), 0});
    if (parser.Has(1)) {
        const size_t length = parser.body[0];
        // The reason, with its length byte and padding, must fill the rest exactly: a reason of 6
        // characters needs 8 bytes.
        if (RoundUp(length + 1) != parser.body.size()) return RTP_Error::InvalidPacket;
        record.data = parser.body.subspan(1, length);
    }
    // Begins only after the whole packet was found valid, because releasing a source can't be
    // taken back.
    for (RTCP_ByeEntry& bye : record.byes) {
        RTP_Link* const link = RTP_FindActiveLink(parser.channel, bye.ssrc);
        // Only the source itself, or the mixer through which alone it is heard, says goodbye for
        // it.
        if (link == nullptr || !IsHostOf(*link, parser.sender)) continue;
        // The id is read before the release, while the link is still the source's own.
        bye.source = link->peer->id;
        RTP_ReleaseSource(parser.channel, *link);
        // Records when this SSRC left.
        parser.channel.departed[bye.ssrc] = parser.now;
    }
    return RTP_Error::Ok;
}

RTP_Error ParseApp(Parser& parser) {
    // The sender's SSRC and the four characters of the name; ResolveSender takes the first of
    // them.
    if (!parser.Has(8)) return RTP_Error::InvalidPacket;
    RTP_Link* link = nullptr;
    const RTP_Error error = ResolveSender(parser, link);
    if (error != RTP_Error::Ok) return error;
    // In this type the five bits of the first byte hold a subtype instead of a count.
    parser.record.format = parser.count;
    std::memcpy(parser.record.name.data(), parser.body.data(), 4);
    parser.record.data = parser.body.subspan(4);
    return RTP_Error::Ok;
}

RTP_Error ParseFeedback(Parser& parser) {
    RTCP_Packet& record = parser.record;
    // Two SSRCs are required. Whole words are too, so that the loop over the NACK pairs leaves no
    // bytes behind.
    if (!parser.Has(8) || parser.body.size() % 4 != 0) return RTP_Error::InvalidPacket;
    RTP_Link* link = nullptr;
    const RTP_Error error = ResolveSender(parser, link);
    if (error != RTP_Error::Ok) return error;
    record.format = parser.count;
    record.mediaSsrc = parser.Take32();
    record.media = SourceId(parser.channel, record.mediaSsrc);
    if (record.type == RTCP_Packet::kRtpFeedback && record.format == RTCP_Packet::kGenericNack) {
        while (parser.Has(4)) {
            // The upper half is a lost sequence number and the lower half a mask of the 16 after
            // it: 0x00640005 reports 100, 101 and 103.
            const uint32_t pair = parser.Take32();
            record.nacks.push_back(
                {static_cast<uint16_t>(pair >> 16), static_cast<uint16_t>(pair)});
        }
    } else {
        record.data = parser.body;
    }
    return RTP_Error::Ok;
}

RTP_Error ParseBody(Parser& parser) {
    switch (parser.record.type) {
        case RTCP_Packet::kSenderReport:
        case RTCP_Packet::kReceiverReport:
            return ParseReport(parser);
        case RTCP_Packet::kSdes:
            return ParseSdes(parser);
        case RTCP_Packet::kBye:
            return ParseBye(parser);
        case RTCP_Packet::kApp:
            return ParseApp(parser);
        case RTCP_Packet::kRtpFeedback:
        case RTCP_Packet::kPayloadFeedback:
            return ParseFeedback(parser);
        default:
            // An unknown type is no error: its record keeps type and size, and the rest of the
            // compound is still parsed.
            return RTP_Error::Ok;
    }
}

// Writes into room that was found to be enough.
struct Writer {
    // Moves on with each write and has no end to compare with; WritePacket checks the room
    // beforehand.
    uint8_t* next;

    void Put8(size_t value) { *next++ = static_cast<uint8_t>(value); }
    void Put32(uint32_t value) {
        WriteBig32(next, value);
        next += 4;
    }
    template <typename Bytes>
    void Put(const Bytes& bytes) {
        // An empty range may have a null pointer, which memcpy doesn't allow even for a size of 0.
        if (!bytes.empty()) std::memcpy(next, bytes.data(), bytes.size());
        next += bytes.size();
    }
    void Zeros(size_t count) {
        std::memset(next, 0, count);
        next += count;
    }
};

// The value of the item's length byte, without type and length themselves. A Priv item adds its
// prefix and the byte for its length: prefix 3 and text 5 give 9.
uint32_t ItemSize(const RTCP_SdesItem& item) {
    const size_t prefix = item.type == SdesType::Priv ? 1 + item.prefix.size() : 0;
    return static_cast<uint32_t>(prefix + item.text.size());
}

// Size of the body and the five bits of the first byte.
RTP_Error Measure(const RTCP_Packet& record, uint32_t& size, size_t& count) {
    size = 0;
    switch (record.type) {
        case RTCP_Packet::kSenderReport:
        case RTCP_Packet::kReceiverReport:
            size = record.type == RTCP_Packet::kSenderReport ? 24 : 4;
            size += static_cast<uint32_t>(kReportBlockSize * record.reports.size() +
                                          record.data.size());
            count = record.reports.size();
            break;
        case RTCP_Packet::kSdes:
            for (const RTCP_SdesChunk& chunk : record.chunks) {
                // Starts at 1 for the closing zero that a chunk needs even when its items already
                // end on a word. One item with 3 characters gives 6, rounded to 8, and 12 with the
                // SSRC.
                uint32_t items = 1;
                for (const RTCP_SdesItem& item : record.ItemsOf(chunk)) {
                    // The length has to fit into one byte.
                    if (ItemSize(item) > 255) return RTP_Error::InvalidPacket;
                    items += 2 + ItemSize(item);
                }
                size += 4 + RoundUp(items);
            }
            count = record.chunks.size();
            break;
        case RTCP_Packet::kBye:
            size = static_cast<uint32_t>(4 * record.byes.size());
            if (record.data.size() > 255) return RTP_Error::InvalidPacket;
            // The added byte holds the length of the reason. An empty reason is left out together
            // with it.
            if (!record.data.empty()) size += RoundUp(record.data.size() + 1);
            count = record.byes.size();
            break;
        case RTCP_Packet::kApp:
        case RTCP_Packet::kRtpFeedback:
        case RTCP_Packet::kPayloadFeedback:
            // Two words come first, either SSRC and name or two SSRCs, and each NACK takes one
            // more.
            size = static_cast<uint32_t>(8 + record.data.size() + 4 * record.nacks.size());
            count = record.format;
            break;
        default:
            return RTP_Error::InvalidPacket;
    }
    // The header has five bits for this number, and a larger one would spill into the padding and
    // version bits.
    if (count > 31) return RTP_Error::InvalidPacket;
    // Descriptions and goodbyes are rounded up above, so this concerns data that the caller
    // supplied for the other types.
    return size % 4 == 0 ? RTP_Error::Ok : RTP_Error::NotAligned;
}

// Both 0 and the channel's own id stand for our own SSRC. Any other id must have a link, or the
// packet can't be written.
RTP_Error SsrcOf(RTP_Channel& channel, uint32_t source, uint32_t& ssrc) {
    ssrc = channel.ssrc;
    if (source == 0 || source == channel.id) return RTP_Error::Ok;
    const RTP_Link* const link = RTP_FindLink(channel, source);
    if (link == nullptr) return RTP_Error::InvalidArgument;
    ssrc = link->ssrc;
    return RTP_Error::Ok;
}

void WriteReport(const RTCP_Packet& record, Writer& writer) {
    // Taken from the record as it stands, whereas WriteAppOrFeedback looks up its SSRCs by id.
    writer.Put32(record.senderSsrc);
    if (record.type == RTCP_Packet::kSenderReport) {
        writer.Put32(static_cast<uint32_t>(record.ntpTime >> 32));
        writer.Put32(static_cast<uint32_t>(record.ntpTime));
        writer.Put32(record.rtpTimestamp);
        writer.Put32(record.packetCount);
        writer.Put32(record.octetCount);
    }
    for (const RTCP_ReportBlock& block : record.reports) {
        writer.Put32(block.ssrc);
        // The mask keeps a negative count out of the fraction's byte: -2 becomes 0xFFFFFE.
        writer.Put32(uint32_t{block.fractionLost} << 24 |
                     (static_cast<uint32_t>(block.lost) & 0xFFFFFF));
        writer.Put32(block.highestSequence);
        writer.Put32(block.jitter);
        writer.Put32(block.lastReport);
        writer.Put32(block.sinceLastReport);
    }
    writer.Put(record.data);
}

void WriteSdes(const RTCP_Packet& record, Writer& writer) {
    for (const RTCP_SdesChunk& chunk : record.chunks) {
        writer.Put32(chunk.ssrc);
        uint32_t items = 0;
        for (const RTCP_SdesItem& item : record.ItemsOf(chunk)) {
            writer.Put8(static_cast<uint8_t>(item.type));
            writer.Put8(ItemSize(item));
            if (item.type == SdesType::Priv) {
                writer.Put8(item.prefix.size());
                writer.Put(item.prefix);
            }
            writer.Put(item.text);
            items += 2 + ItemSize(item);
        }
        // At least one zero, to end the list: 5 bytes of items get 3, and 8 bytes get 4. Measure
        // has counted the same.
        writer.Zeros(RoundUp(items + 1) - items);
    }
}

void WriteBye(const RTCP_Packet& record, Writer& writer) {
    for (const RTCP_ByeEntry& bye : record.byes) writer.Put32(bye.ssrc);
    if (record.data.empty()) return;
    writer.Put8(record.data.size());
    writer.Put(record.data);
    // The last 1 is the length byte, which is already written: a reason of 6 characters gets one
    // zero.
    writer.Zeros(RoundUp(record.data.size() + 1) - record.data.size() - 1);
}

RTP_Error WriteAppOrFeedback(RTP_Channel& channel, const RTCP_Packet& record, Writer& writer) {
    uint32_t sender = 0;
    uint32_t media = 0;
    // Both ids are looked up before the first byte is written. An unknown media id therefore fails
    // an APP packet too, though its SSRC isn't sent there.
    if (SsrcOf(channel, record.sender, sender) != RTP_Error::Ok ||
        SsrcOf(channel, record.media, media) != RTP_Error::Ok) {
        return RTP_Error::InvalidArgument;
    }
    writer.Put32(sender);
    if (record.type == RTCP_Packet::kApp) {
        writer.Put(record.name);
    } else {
        writer.Put32(media);
    }
    for (const RTCP_Nack& nack : record.nacks) writer.Put32(uint32_t{nack.pid} << 16 | nack.blp);
    writer.Put(record.data);
    return RTP_Error::Ok;
}

// Measures first and compares with the room, since the writer doesn't check. `written` is set only
// on success, so the caller doesn't count a packet that failed.
RTP_Error WritePacket(RTP_Channel& channel, const RTCP_Packet& record, std::span<uint8_t> room,
                      uint32_t& written) {
    uint32_t size = 0;
    size_t count = 0;
    const RTP_Error measured = Measure(record, size, count);
    if (measured != RTP_Error::Ok) return measured;
    const uint32_t padding = record.padding ? (record.padding & ~3u) + 4 : 0;
    // The size of the padding goes into its last byte; 252 is the largest number of whole words
    // that fits.
    if (padding > 255) return RTP_Error::InvalidPacket;
    size += kHeaderSize + padding;
    if (size > room.size()) return RTP_Error::NoRoom;

    Writer writer{room.data()};
    // Version 2 in the top two bits, then the padding flag, then the count: a report with one
    // block and no padding begins with 0x81.
    writer.Put8(0x80 | (padding ? 0x20 : 0) | count);
    writer.Put8(record.type);
    // The reverse of PacketSize: 28 bytes are written as 6.
    WriteBig16(writer.next, size / 4 - 1);
    writer.next += 2;
    RTP_Error error = RTP_Error::Ok;
    switch (record.type) {
        case RTCP_Packet::kSenderReport:
        case RTCP_Packet::kReceiverReport:
            WriteReport(record, writer);
            break;
        case RTCP_Packet::kSdes:
            WriteSdes(record, writer);
            break;
        case RTCP_Packet::kBye:
            WriteBye(record, writer);
            break;
        default:
            error = WriteAppOrFeedback(channel, record, writer);
    }
    if (error != RTP_Error::Ok) return error;
    if (padding != 0) {
        // The size stands in the very last byte, where the parser looks for it, and it counts
        // itself.
        writer.Zeros(padding - 1);
        writer.Put8(padding);
    }
    written = size;
    return RTP_Error::Ok;
}

}  // namespace

void RTCP_Packet::Clear() {
    // Resets the fields to their defaults but keeps the vectors' memory for the next packet. They
    // wait in `empty` during the reset, come back with the move and are emptied only then.
    RTCP_Packet empty;
    empty.reports.swap(reports);
    empty.chunks.swap(chunks);
    empty.items.swap(items);
    empty.byes.swap(byes);
    empty.nacks.swap(nacks);
    *this = std::move(empty);
    reports.clear();
    chunks.clear();
    items.clear();
    byes.clear();
    nacks.clear();
}

// Checks only the framing and touches no channel. On a failure `count` holds the packets that
// passed before the bad one.
RTP_Error RTCP_MultiSessionCalcPacketsInBuffer(std::span<const uint8_t> bytes, uint32_t& count) {
    count = 0;
    if (bytes.empty() || bytes.size() > kMaxRtcpSize) return RTP_Error::InvalidArgument;
    bool padded = false;
    while (!bytes.empty()) {
        // Only the last packet may be padded, by whole words.
        if (padded || bytes.size() < kHeaderSize || bytes[0] >> 6 != 2)
            return RTP_Error::InvalidPacket;
        // At least 4, even for a length field of 0, so each round gets closer to the end.
        const uint32_t size = PacketSize(bytes);
        if (size > bytes.size()) return RTP_Error::InvalidPacket;
        // A compound begins with a report; the exception is an APP packet that fills the whole
        // buffer.
        const bool isAloneApp = bytes[1] == RTCP_Packet::kApp && size == bytes.size();
        if (count == 0 && !IsReport(bytes[1]) && !isAloneApp) return RTP_Error::InvalidPacket;
        // Looked at in the next round, where any packet behind a padded one is refused.
        padded = bytes[0] & 0x20;
        if (padded && bytes[size - 1] % 4 != 0) return RTP_Error::InvalidPacket;
        ++count;
        bytes = bytes.subspan(size);
    }
    return RTP_Error::Ok;
}

// Fills one record per packet and stops at the first bad one. What the packets before it did to
// the links stays done, and the compound then doesn't count for the timing.
RTP_Error RTCP_MultiSessionUnpack(RTP_Channel& channel, std::span<const uint8_t> bytes,
                                  std::span<RTCP_Packet> records, const RTP_Address& sender,
                                  uint32_t now) {
    // Kept because `bytes` shrinks with each packet, while the timing needs the size of the whole.
    const size_t compoundSize = bytes.size();
    channel.now = now;
    for (RTCP_Packet& record : records) {
        if (bytes.size() < kHeaderSize || PacketSize(bytes) > bytes.size()) {
            return RTP_Error::InvalidPacket;
        }
        record.Clear();
        record.type = bytes[1];
        const uint32_t size = PacketSize(bytes);
        // The largest length field means 262144 bytes, more than the record's 16 bits can hold.
        record.size = static_cast<uint16_t>(std::min(size, 0xFFFFu));
        record.padding = bytes[0] & 0x20 ? bytes[size - 1] : 0;
        // Otherwise the body's size below would wrap: a packet of 8 bytes that claims 12 of
        // padding would get -8.
        if (kHeaderSize + record.padding > size) return RTP_Error::InvalidPacket;
        Parser parser{channel,
                      sender,
                      now,
                      record,
                      static_cast<uint8_t>(bytes[0] & 31),
                      bytes.subspan(kHeaderSize, size - kHeaderSize - record.padding)};
        const RTP_Error error = ParseBody(parser);
        if (error != RTP_Error::Ok) return error;
        bytes = bytes.subspan(size);
    }
    channel.timing.AddSize(static_cast<uint32_t>(compoundSize));
    return RTP_Error::Ok;
}

// Writes the records one behind the other into `out`. After a failure `size` covers the packets
// finished so far, and the timing isn't told of them.
RTP_Error RTCP_MultiSessionPack(RTP_Channel& channel, std::span<const RTCP_Packet> records,
                                std::span<uint8_t> out, uint32_t& size, uint32_t now) {
    size = 0;
    if (out.empty()) return RTP_Error::InvalidArgument;
    channel.now = now;
    for (const RTCP_Packet& record : records) {
        const bool isFirst = &record == &records.front();
        const bool isLast = &record == &records.back();
        const bool isAloneApp = record.type == RTCP_Packet::kApp && isLast;
        // The rule by which the receiving side counts packets: a first record that is also the
        // last stands alone, and only then may it be an APP packet.
        if (isFirst && !IsReport(record.type) && !isAloneApp) return RTP_Error::InvalidPacket;
        if (record.padding != 0 && !isLast) return RTP_Error::InvalidPacket;
        uint32_t written = 0;
        // Only the room that earlier packets left is passed on, so the size check in WritePacket
        // holds for the whole compound.
        const RTP_Error error = WritePacket(channel, record, out.subspan(size), written);
        if (error != RTP_Error::Ok) return error;
        size += written;
    }
    channel.timing.AddSize(size);
    return RTP_Error::Ok;
}
