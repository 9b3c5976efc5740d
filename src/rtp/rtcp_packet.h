#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// One source reported on by a sender or receiver report.
struct RTCP_ReportBlock {
    uint32_t ssrc = 0;
    uint32_t source = 0;  // id of the channel or peer; 0: not a source of this channel
    uint32_t highestSequence = 0;
    uint32_t jitter = 0;
    uint32_t lastReport = 0;       // middle 32 bits of the NTP time of that source's last report
    uint32_t sinceLastReport = 0;  // in 1/65536 s
    int32_t lost = 0;
    uint8_t fractionLost = 0;  // in 1/256
};

enum class SdesType : uint8_t { Cname = 1, Name, Email, Phone, Loc, Tool, Note, Priv };

struct RTCP_SdesItem {
    SdesType type = SdesType::Cname;
    std::string_view text;
    std::string_view prefix;  // Priv only
};

struct RTCP_SdesChunk {
    uint32_t ssrc = 0;
    uint32_t source = 0;
    uint32_t firstItem = 0;  // in the packet's items
    uint32_t itemCount = 0;
};

struct RTCP_ByeEntry {
    uint32_t ssrc = 0;
    uint32_t source = 0;
};

// `pid` is lost, and pid + 1 + n for each set bit n of `blp`.
struct RTCP_Nack {
    uint16_t pid = 0;
    uint16_t blp = 0;
};

// One packet of a compound, parsed or to be packed. Which fields count depends on the type. Texts
// and data point into the caller's bytes. A record that is used again allocates nothing.
struct RTCP_Packet {
    enum Type : uint8_t {
        kIntraRequest = 192,
        kSenderReport = 200,
        kReceiverReport = 201,
        kSdes = 202,
        kBye = 203,
        kApp = 204,
        kRtpFeedback = 205,
        kPayloadFeedback = 206,
    };
    static constexpr uint8_t kGenericNack = 1;  // format of kRtpFeedback
    static constexpr uint8_t kPictureLoss = 1;  // format of kPayloadFeedback

    uint8_t type = 0;
    uint8_t format = 0;   // feedback format, subtype of an APP
    uint16_t size = 0;    // bytes with the header; set by parsing
    uint8_t padding = 0;  // to be packed: at least so many bytes

    uint32_t senderSsrc = 0;
    uint32_t sender = 0;  // id of the channel or peer; to be packed: 0 is the channel
    uint32_t mediaSsrc = 0;
    uint32_t media = 0;

    uint64_t ntpTime = 0;
    uint32_t rtpTimestamp = 0;
    uint32_t packetCount = 0;
    uint32_t octetCount = 0;

    std::array<char, 4> name{};  // of an APP
    // APP data, feedback information, BYE reason or report extension.
    std::span<const uint8_t> data;

    std::vector<RTCP_ReportBlock> reports;
    std::vector<RTCP_SdesChunk> chunks;
    std::vector<RTCP_SdesItem> items;
    std::vector<RTCP_ByeEntry> byes;
    std::vector<RTCP_Nack> nacks;

    std::span<const RTCP_SdesItem> ItemsOf(const RTCP_SdesChunk& chunk) const {
        return std::span(items).subspan(chunk.firstItem, chunk.itemCount);
    }
    void Clear();  // keeps the room of the lists
};
