#pragma once

#include <cstdint>
#include <span>

// What a receiver tells a sender about one payload type of its stream.
struct tArsFeedbackRecord {
    enum Flags : uint16_t {
        kPresent = 0x0001,
        kReceiveRate = 0x0002,
        kLastSequence = 0x0004,
        kHoldTime = 0x0008,
        kSent = 0x0010,
        kJitter = 0x0020,
        kDelayTrend = 0x0040,
        kBurstShare = 0x0080,
        kBurstGrowth = 0x0100,
        kLost = 0x0200,
        kDuplicates = 0x0400,
        kDelayRamp = 0x0800,
        kFecRequest = 0x1000,
        kArrival = 0x2000,
        kWantsIntra = 0x8000,
    };
    static constexpr uint16_t kLossFlags = kLost | kDuplicates | kDelayRamp;

    // Values that mean "not measured".
    static constexpr uint32_t kNone32 = 0xFFFFFFFF;
    static constexpr uint16_t kNoJitter = 0xFFFF;
    static constexpr int16_t kNoTrend = 0x7FFF;

    uint32_t source = 0;  // SSRC of whom it speaks about
    uint16_t flags = 0;
    uint8_t payloadType = 0;
    uint16_t lastSequence = 0;
    uint32_t holdTime = 0;  // ms from the last packet's arrival to the report
    uint32_t reserved = 0;
    uint32_t receiveRate = 0;  // bit/s
    uint16_t jitter = 0;       // ms
    int16_t delayTrend = 0;
    uint8_t burstShare = 0;   // of the packets, lost in bursts: 1/256
    uint8_t burstGrowth = 0;  // how much longer the last burst was than those before
    uint16_t lost = 0;
    uint16_t duplicates = 0;
    uint16_t delayRamp = 0;
    uint8_t fecData = 0;  // protection that the receiver would like
    uint8_t fecParity = 0;
    uint32_t arrival = 0;  // of the last packet: ms by the receiver's clock

    bool operator==(const tArsFeedbackRecord&) const = default;
};

// A report is a list of records, big-endian: version, count, records.
constexpr size_t kMaxArsReport = 1400;

// Appends a record to the report whose first `offset` bytes are written. Returns the bytes added, 0
// when it doesn't fit.
uint32_t PackArsFeedbackRecord(const tArsFeedbackRecord& record, std::span<uint8_t> report,
                               size_t offset);

// Reads a report of any version. One that isn't sound as a whole has no records.
class tArsFeedbackReader {
public:
    explicit tArsFeedbackReader(std::span<const uint8_t> report);

    uint32_t Count() const { return count_; }
    bool Next(tArsFeedbackRecord& record);  // false at the end

private:
    bool Accept(size_t recordSize);

    std::span<const uint8_t> records_;
    uint8_t version_ = 0;
    size_t recordSize_ = 0;
    uint32_t count_ = 0;
    uint32_t next_ = 0;
};

// Gives each record to `receive`; returns how many there were.
template <class Receive>
uint32_t ParseArsFeedback(std::span<const uint8_t> report, Receive&& receive) {
    tArsFeedbackReader reader(report);
    tArsFeedbackRecord record;
    while (reader.Next(record)) receive(record);
    return reader.Count();
}
