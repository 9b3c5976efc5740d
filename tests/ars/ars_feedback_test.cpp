// Feedback reports on the wire.
#include "ars/ars_feedback.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

constexpr tArsFeedbackRecord kRecord = [] {
    tArsFeedbackRecord record;
    record.source = 0x11223344;
    record.flags = 0x2E7F;
    record.payloadType = 120;
    record.lastSequence = 1000;
    record.holdTime = 37;
    record.receiveRate = 34200;
    record.jitter = 4;
    record.delayTrend = -5;
    record.lost = 2;
    record.duplicates = 1;
    record.arrival = 0x01020304;
    return record;
}();

// Version 4 and a count of 1, then one record of 40 bytes that starts with its index, 0. Numbers
// go with the high byte first: 1000 is 03 e8, 34200 is 00 00 85 98, and the trend of -5 is ff fb.
// Fields that kRecord leaves alone travel as zeros.
const Bytes kReport = {0x04, 0x01, 0x00, 0x11, 0x22, 0x33, 0x44, 0x2e, 0x7f, 0x78, 0x03,
                       0xe8, 0x00, 0x00, 0x00, 0x25, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
                       0x85, 0x98, 0x00, 0x04, 0xff, 0xfb, 0x00, 0x00, 0x00, 0x02, 0x00,
                       0x01, 0x00, 0x00, 0x00, 0x00, 0x01, 0x02, 0x03, 0x04};

Bytes Pack(size_t count) {
    Bytes report(kMaxArsReport);
    size_t size = 0;
    // The first call also writes the two bytes of the header, so it adds 42 and later ones 40. A
    // record that has no room adds 0, which leaves the report as it was.
    for (size_t i = 0; i < count; ++i) size += PackArsFeedbackRecord(kRecord, report, size);
    report.resize(size);
    return report;
}

std::vector<tArsFeedbackRecord> Parse(const Bytes& report) {
    // Exactly as large, so that a read past the end is found.
    const auto exact = std::make_unique<uint8_t[]>(report.size());
    std::ranges::copy(report, exact.get());
    std::vector<tArsFeedbackRecord> records;
    const uint32_t count =
        ParseArsFeedback({exact.get(), report.size()},
                         [&](const tArsFeedbackRecord& record) { records.push_back(record); });
    EXPECT_EQ(count, records.size());
    return records;
}

TEST(ArsFeedback, TravelsInAFixedForm) {
    EXPECT_EQ(Pack(1), kReport);
    EXPECT_EQ(Parse(kReport), std::vector{kRecord});
}

TEST(ArsFeedback, EndsWhereThePacketIsFull) {
    const Bytes report = Pack(40);
    EXPECT_EQ(report.size(), 2u + 34 * 40);
    EXPECT_EQ(Parse(report), std::vector(34, kRecord));
}

TEST(ArsFeedback, IsReadBehindThePaddingOfRtcp) {
    for (const size_t count : {1, 2, 3, 20, 34}) {
        Bytes report = Pack(count);
        // Two records take 82 bytes and are padded to 84. Then (84 - 2) / 2 is 41, one more than a
        // record has, so the size can't be had from a plain division.
        report.resize((report.size() + 3) / 4 * 4);
        EXPECT_EQ(Parse(report), std::vector(count, kRecord)) << count;
    }
}

// A report of records that hold nothing but their index.
Bytes Empty(uint8_t version, uint8_t count, size_t recordSize) {
    Bytes report(2 + count * recordSize);
    report[0] = version;
    report[1] = count;
    // Records of version 1 carry no index, so theirs stay all zero.
    for (size_t i = 0; version > 1 && i < count; ++i) report[2 + i * recordSize] = uint8_t(i);
    return report;
}

TEST(ArsFeedback, OfAnotherVersionIsReadWhereItIsSound) {
    struct Case {
        uint8_t version, count;
        size_t recordSize, records;
    };
    for (const Case& c :
         {Case{1, 3, 24, 3}, Case{2, 2, 28, 2}, Case{3, 2, 34, 2}, Case{4, 2, 36, 2},
          Case{2, 2, 30, 2}, Case{4, 3, 40, 3},  // longer than known
          Case{3, 1, 36, 0}, Case{1, 2, 28, 0},  // sizes of other versions
          Case{4, 1, 25, 0}, Case{3, 2, 30, 0},  // too short for their version
          Case{0, 1, 24, 0}, Case{5, 1, 36, 0}, Case{4, 0, 0, 0}}) {
        EXPECT_EQ(Parse(Empty(c.version, c.count, c.recordSize)).size(), c.records)
            << int{c.version} << " with " << c.recordSize;
    }
    // One that older programs make doesn't tell when the packet came.
    EXPECT_EQ(Parse(Empty(4, 1, 36))[0].flags & tArsFeedbackRecord::kArrival, 0);
    Bytes unordered = Empty(2, 2, 28);
    // Byte 30 is 2 + 28, the index of the second record, which goes from 1 back to 0. The first
    // record is dropped with it: a report counts as a whole or not at all.
    unordered[30] = 0;
    EXPECT_TRUE(Parse(unordered).empty());
    EXPECT_TRUE(Parse({4}).empty());
}

TEST(ArsFeedback, IsNeverReadPastItsEnd) {
    std::mt19937 random(1);
    for (int i = 0; i < 50000; ++i) {
        Bytes report = Pack(1 + random() % 4);
        report[0] = uint8_t(1 + random() % 4);
        for (uint32_t changes = random() % 4; changes > 0; --changes) {
            // Low values often make another valid version or count, so that many altered reports
            // get beyond the first checks.
            report[random() % report.size()] = uint8_t(random() % 8);
        }
        // From nothing up to 7 bytes more than before, so the count in the header may promise more
        // than there is.
        report.resize(random() % (report.size() + 8));
        constexpr size_t kSmallestRecord = 24;
        EXPECT_LE(Parse(report).size() * kSmallestRecord, report.size());
    }
}

}  // namespace
