/*
 * Writes and reads the reports in which a receiver describes a stream. A report grows by one
 * PackArsFeedbackRecord call after another, each of which raises the count in its second byte. The
 * reader settles the record size once, in its constructor, from the report's length and the index
 * in each record. Next then walks in steps of that size and stops at the last field that the
 * sender's version has.
 */
#include "ars/ars_feedback.h"

#include <array>

namespace {

constexpr uint8_t kVersion = 4;
constexpr size_t kHeaderSize = 2;
// Indexed by version. Entry 0 only fills the place, since the reader turns version 0 away before
// it looks here. Version 4 comes in two lengths: 36 bytes, and 40 with the arrival time behind
// them.
constexpr std::array<size_t, kVersion + 1> kRecordSizes = {0, 24, 28, 34, 36};
constexpr size_t kRecordSize = 40;  // longer than other programs of this version make them

// The room for both was checked before.
class tWriter {
public:
    explicit tWriter(uint8_t* out) : out_(out) {}
    template <class Value>
    void Put(Value value) {
        for (size_t i = sizeof value; i-- > 0;) *out_++ = static_cast<uint8_t>(value >> (8 * i));
    }

private:
    uint8_t* out_;
};

class tReader {
public:
    explicit tReader(const uint8_t* in) : in_(in) {}
    template <class Value>
    void Get(Value& value) {
        // 32 bits hold the widest field, and the cast brings back the sign: 0xFFFE read into an
        // int16_t is -2.
        uint32_t bits = 0;
        for (size_t i = 0; i < sizeof value; ++i) bits = bits << 8 | *in_++;
        value = static_cast<Value>(bits);
    }

private:
    const uint8_t* in_;
};

}  // namespace

uint32_t PackArsFeedbackRecord(const tArsFeedbackRecord& record, std::span<uint8_t> report,
                               size_t offset) {
    const size_t header = offset == 0 ? kHeaderSize : 0;
    // The offset is compared first, so the subtraction can't wrap. A first record needs 42 bytes,
    // each later one 40.
    if (offset > report.size() || report.size() - offset < header + kRecordSize) return 0;
    if (offset == 0) {
        report[0] = kVersion;
        report[1] = 0;
    } else if (report[1] == 255) {
        // The count is a single byte: a 256th record would turn it to 0, which the reader takes
        // for an empty report.
        return 0;
    }
    tWriter out(&report[offset + header]);
    // Writes the old count as the record's index and then raises it: the first record gets 0 and
    // the count becomes 1. Accept relies on this numbering.
    out.Put(report[1]++);
    out.Put(record.source);
    out.Put(record.flags);
    out.Put(record.payloadType);
    out.Put(record.lastSequence);
    out.Put(record.holdTime);
    out.Put(record.reserved);
    out.Put(record.receiveRate);
    out.Put(record.jitter);
    out.Put(record.delayTrend);
    out.Put(record.burstShare);
    out.Put(record.burstGrowth);
    out.Put(record.lost);
    out.Put(record.duplicates);
    out.Put(record.delayRamp);
    out.Put(record.fecData);
    out.Put(record.fecParity);
    out.Put(record.arrival);
    return static_cast<uint32_t>(header + kRecordSize);
}

tArsFeedbackReader::tArsFeedbackReader(std::span<const uint8_t> report) {
    if (report.size() < kHeaderSize) return;
    version_ = report[0];
    const size_t count = report[1];
    if (version_ == 0 || version_ > kVersion || count == 0) return;
    records_ = report.subspan(kHeaderSize);
    count_ = static_cast<uint32_t>(count);

    // In RTCP a report fills whole words.
    for (const size_t known : {kRecordSizes[version_], kRecordSize}) {
        // Two version 4 records of 36 bytes make 74, or 76 when padded; two of 40 make 82 or 84.
        const size_t exact = kHeaderSize + count * known;
        const bool padded = report.size() == (exact + 3) / 4 * 4;
        if ((report.size() == exact || padded) && Accept(known)) return;
    }
    if (records_.size() % count == 0 && Accept(records_.size() / count)) return;
    count_ = 0;
}

// Larger records than this version's are fine: a newer sender adds to their end.
bool tArsFeedbackReader::Accept(size_t recordSize) {
    // Needs version_, records_ and count_ to be set, and a size with which all records lie within
    // the report.
    if (recordSize < kRecordSizes[version_]) return false;
    for (size_t version = 1; version <= kVersion; ++version) {
        if (recordSize == kRecordSizes[version] && version != version_) return false;
    }
    for (uint32_t i = 0; i < count_ && version_ > 1; ++i) {
        if (records_[i * recordSize] != i) return false;
    }
    recordSize_ = recordSize;
    return true;
}

bool tArsFeedbackReader::Next(tArsFeedbackRecord& record) {
    if (next_ == count_) return false;
    // Fields that an older version lacks must read as 0, not as what the caller's object held from
    // the record before.
    record = {};
    tReader in(&records_[next_ * recordSize_]);
    ++next_;
    uint8_t narrow = 0;
    if (version_ > 1) in.Get(narrow);  // the index
    in.Get(record.source);
    if (version_ > 1) {
        in.Get(record.flags);
    } else {
        in.Get(narrow);
        record.flags = narrow;
    }
    in.Get(record.payloadType);
    in.Get(record.lastSequence);
    in.Get(record.holdTime);
    in.Get(record.reserved);
    in.Get(record.receiveRate);
    in.Get(record.jitter);
    in.Get(record.delayTrend);
    if (version_ < 2) return true;
    in.Get(record.burstShare);
    in.Get(record.burstGrowth);
    if (version_ < 3) return true;
    in.Get(record.lost);
    in.Get(record.duplicates);
    in.Get(record.delayRamp);
    if (version_ < 4) return true;
    in.Get(record.fecData);
    in.Get(record.fecParity);
    if (recordSize_ < kRecordSize) {
        // A 36-byte record has no arrival time, whatever its flags say. Without the flag
        // MeasureLine uses the hold time instead of a 0.
        record.flags &= ~tArsFeedbackRecord::kArrival;
    } else {
        in.Get(record.arrival);
    }
    return true;
}
