/*
 * Measures each received stream and builds the feedback records that tell the sender about it. A
 * packet can be seen twice: NoteArrival takes it as it arrives and watches only for a queue,
 * PushPacket takes it later and feeds the history and the loss analyses. Either can make a report
 * due, which TakeReportReady hands out once. BuildRecords then turns each stream with data into a
 * record, provided that something was heard since the last call. The public methods take the lock,
 * and the streams rely on it.
 */
#include "ars/stream_stat_collector.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "ars/arrival_analysis.h"
#include "ars/burst_loss_analysis.h"
#include "ars/packet_history.h"
#include "base/codec_types.h"
#include "rtp/rtp_packet.h"

namespace {

constexpr uint32_t kJitterWindowMs = 3000;
constexpr uint32_t kJitterSpanMs = 200;  // the least history
constexpr uint32_t kRateSpanMs = 500;
constexpr int32_t kSilentMs = 4000;

}  // namespace

// The window grows with the jitter, so that uneven arrival evens out: 1000 ms without jitter, 2750
// at 100 ms, 8000 from 400 on. The sender's side calls this too, so a change must reach both ends.
uint32_t GetRateWindow(uint32_t jitterMs) {
    return jitterMs >= 400 ? 8000 : 1000 + jitterMs * 7000 / 400;
}

class tStreamStatCollector::Stream {
public:
    Stream(const RTP_Packet& first, uint32_t clockRate, const tArsCollectorParams& params)
        : payloadType_(first.payloadType),
          isVideo_(GetCodecKind(first.codecType) == CodecKind::Video),
          clockRate_(clockRate),
          arrivals_(clockRate),
          periods_(clockRate) {
        SetParams(params);
    }

    // Begin afresh, without taking new memory.
    void Restart() {
        // Without it the next arrival counts as the first and sets shortestTrip_ anew.
        noted_.reset();
        ForgetTaken();
    }
    // What has only arrived stays: it's newer.
    void ForgetTaken() {
        history_.Clear();
        jitter_ = trend_ = 0;
        arrivals_ = tArrivalAnalysis(clockRate_);
        periods_ = tLossPeriodEstimator(clockRate_);
        if (bursts_) bursts_->Restart();
    }

    uint8_t PayloadType() const { return payloadType_; }
    uint32_t ClockRate() const { return clockRate_; }
    // GetLast needs this to be false: it would read an entry from an empty history.
    bool IsEmpty() const { return history_.IsEmpty() && !noted_; }
    // What has arrived may be newer than the packet that is pushed now.
    bool IsSilent(uint32_t now) const {
        // The difference is signed because the last arrival can be later than `now`. Unsigned, it
        // would look like a very long silence.
        return !IsEmpty() && static_cast<int32_t>(now - GetLast().time) >= kSilentMs;
    }
    const tLossPeriodEstimator& Periods() const { return periods_; }

    void SetParams(const tArsCollectorParams& params) {
        // Replaces the analysis, so what it has gathered for the old parameters is gone.
        if (isVideo_) bursts_.emplace(params.windows, params.threshold);
    }

    // True when there is news for the sender.
    bool PushPacket(uint32_t now, const RTP_Packet& packet) {
        const auto timestamp = static_cast<uint32_t>(packet.mediaTimestamp);
        // One that was sent again has the arrival of those behind it: it says nothing of the way.
        if (!packet.retransmitted) {
            // Jitter and rate are measured from these entries. A packet left out here still
            // reaches the analyses below.
            history_.Push(
                {now, timestamp, packet.sequence, static_cast<uint16_t>(packet.payloadSize)});
        }
        if (bursts_ && !packet.recovered) bursts_->OnPacket(now, packet.sequence);
        const uint32_t arrival = ToClock(now);
        periods_.OnPacket(timestamp, arrival, packet.sequence);
        return arrivals_.OnPacket(arrival, timestamp, packet.sequence);
    }

    // True when packets begin to queue up on the way: a report is due before the way back is full.
    bool NoteArrival(uint32_t now, const RTP_Packet& packet) {
        constexpr int32_t kQueueMs = 150;
        constexpr int32_t kLatest = 1000;  // more is another stream
        // Signed 16 bits carry over the wrap: from 65530 to 3 is 9 ahead. The first packet counts
        // as one ahead.
        const auto distance = noted_ ? static_cast<int16_t>(packet.sequence - noted_->sequence) : 1;
        // Repeated or overtaken packets would bring an old timestamp and look like a longer trip.
        if (distance <= 0 && distance >= -kLatest) return false;
        // The two clocks start anywhere, so the value alone means nothing; only its changes count.
        const uint32_t trip = ToClock(now) - static_cast<uint32_t>(packet.mediaTimestamp);
        const auto longer = noted_ ? static_cast<int32_t>(trip - shortestTrip_) : -1;
        const bool queues = longer > static_cast<int32_t>(ToClock(kQueueMs));
        // A shorter trip becomes the new base, and so does one that shows a queue, so that one
        // queue doesn't ask for a report with each packet. From a base of 0 ms, 160 reports and
        // becomes the base, 300 doesn't report, 311 does.
        if (longer < 0 || queues) shortestTrip_ = trip;
        noted_ = Arrival{now, packet.sequence};
        return queues;
    }

    tArsFeedbackRecord BuildRecord(uint32_t now) {
        using Record = tArsFeedbackRecord;
        Record record;
        record.flags = Record::kPresent | Record::kLastSequence | Record::kHoldTime |
                       Record::kLossFlags | Record::kArrival;
        record.payloadType = payloadType_;
        // The stream must not be empty here; BuildRecords checks that.
        const Arrival last = GetLast();
        record.lastSequence = last.sequence;
        record.arrival = last.time;
        // Lets the sender take out the time that the packet waited here for its report.
        record.holdTime = now - record.arrival;
        record.reserved = Record::kNone32;
        // Must come before the rate, whose window depends on jitter_, and before the estimates,
        // which need the flag and the value that it sets.
        MeasureJitter(now, record);
        MeasureRate(now, record);

        tLossPeriodEstimator::Estimates estimates;
        if ((record.flags & Record::kJitter) &&
            periods_.GetEstimates(GetRateWindow(record.jitter), estimates)) {
            record.flags |= Record::kBurstShare | Record::kBurstGrowth;
            record.burstShare = estimates.share;
            record.burstGrowth = estimates.growth;
        }
        record.lost = static_cast<uint16_t>(arrivals_.Lost());
        record.duplicates = static_cast<uint16_t>(arrivals_.Duplicates());
        record.delayRamp = static_cast<uint16_t>(arrivals_.DelayRamp());
        if (bursts_) {
            record.flags |= Record::kFecRequest;
            record.fecData = bursts_->GetRequest().data;
            record.fecParity = bursts_->GetRequest().parity;
        }
        return record;
    }

private:
    struct Arrival {
        uint32_t time;
        uint16_t sequence;
    };
    struct Entry {
        uint32_t arrival;
        uint32_t timestamp;
        uint16_t sequence;
        uint16_t size;
    };

    Arrival GetLast() const {
        // What was noted on arrival goes first, as the history may lag behind it.
        return noted_ ? *noted_ : Arrival{history_.Newest().arrival, history_.Newest().sequence};
    }
    // May wrap, as media timestamps do; differences between two results stay right.
    uint32_t ToClock(uint32_t ms) const { return ms * (clockRate_ / 1000); }

    // How much the transit times differ from the newest packet's, and which way they drift.
    void MeasureJitter(uint32_t now, tArsFeedbackRecord& record) {
        // These values stay, without their flags, when there is too little to measure.
        record.jitter = tArsFeedbackRecord::kNoJitter;
        record.delayTrend = tArsFeedbackRecord::kNoTrend;
        if (history_.IsEmpty() || now - history_.Oldest().arrival < kJitterSpanMs) return;

        const Entry& newest = history_.Newest();
        // The extremes can start at 0, since the newest packet's difference to itself is 0.
        double sum = 0, lowest = 0, highest = 0, slopes = 0;
        uint32_t count = 0, slopeCount = 0;
        for (size_t age = 0; age < history_.Size(); ++age) {
            const Entry& entry = history_[age];
            // Entries get older with their age, so all that follow are outside the window too.
            if (now - entry.arrival >= kJitterWindowMs) break;
            const auto elapsed = static_cast<int32_t>(entry.timestamp - newest.timestamp);
            // Above 0 when the older packet took longer. At 90000 Hz, one that came 20 ms earlier
            // with a timestamp 2700 lower gives -1800 + 2700 = 900, or 10 ms.
            const double transit =
                static_cast<int32_t>(ToClock(entry.arrival - newest.arrival)) - double(elapsed);
            sum += transit;
            lowest = std::min(lowest, transit);
            highest = std::max(highest, transit);
            ++count;
            // Packets with the newest one's timestamp give no slope. For older ones `elapsed` is
            // negative, so a positive slope means that trips get longer.
            if (elapsed != 0) {
                slopes += transit / elapsed;
                ++slopeCount;
            }
        }
        // All packets are older than the window. jitter_ keeps its last value, and the rate's
        // window still uses it.
        if (count == 0) return;
        const double mean = sum / count;
        // The larger distance from the mean: differences of 0, 0 and 900 have the mean 300 and
        // give 600, at 90000 Hz 6 ms.
        jitter_ = std::min(std::max(highest - mean, mean - lowest), 65534.0);
        record.jitter = static_cast<uint16_t>(jitter_ * 1000 / clockRate_);

        const double slope = slopeCount ? slopes / slopeCount : 0;
        // Kept in thousandths, half the old value and half the new: 10 and a slope of 0.02 give
        // 15.
        trend_ = std::trunc(std::clamp((trend_ / 1000 + slope) * 0.5 * 1000, -1e9, 1e9));
        record.delayTrend =
            static_cast<int16_t>(std::clamp(trend_ * 1000 / clockRate_, -32768.0, 32767.0));
        record.flags |= tArsFeedbackRecord::kJitter | tArsFeedbackRecord::kDelayTrend;
    }

    void MeasureRate(uint32_t now, tArsFeedbackRecord& record) const {
        record.receiveRate = tArsFeedbackRecord::kNone32;
        // A few packets right after the start would give a rate far from the real one.
        if (history_.IsEmpty() || now - history_.Oldest().arrival < kRateSpanMs) return;
        const uint32_t window = GetRateWindow(static_cast<uint32_t>(jitter_ * 1000 / clockRate_));
        uint64_t bytes = 0;
        uint32_t span = 0;
        for (size_t age = 0; age < history_.Size(); ++age) {
            const Entry& entry = history_[age];
            if (now - entry.arrival >= window) break;
            bytes += entry.size;
            // Counts up to now and not to the newest packet, so a stream that stops shows a
            // falling rate.
            span = now - entry.arrival;
        }
        if (span == 0) return;  // the first packet after a pause
        // 62500 bytes in 1000 ms give 500000 bit/s; half the span is added to round.
        record.receiveRate = static_cast<uint32_t>((bytes * 8000 + span / 2) / span);
        record.flags |= tArsFeedbackRecord::kReceiveRate;
    }

    const uint8_t payloadType_;
    const bool isVideo_;
    const uint32_t clockRate_;
    tPacketHistory<Entry, 512> history_;
    // The newest packet that NoteArrival took. It can be ahead of history_, and it outlives
    // ForgetTaken.
    std::optional<Arrival> noted_;
    uint32_t shortestTrip_ = 0;  // in the stream's clock, since a queue began
    double jitter_ = 0;          // in the stream's clock
    double trend_ = 0;
    tArrivalAnalysis arrivals_;
    tLossPeriodEstimator periods_;
    std::optional<tBurstLossAnalysis> bursts_;
};

tStreamStatCollector::tStreamStatCollector(uint32_t now)
    : random_(now), lastMaintenance_(now), maintenancePeriod_(random_.Between(1500, 500)) {}

tStreamStatCollector::~tStreamStatCollector() = default;

void tStreamStatCollector::Clear() {
    const tLockGuard guard(lock_);
    for (const auto& stream : streams_) stream->ForgetTaken();
}

// Takes no lock, like Provide and ForgetSilentStreams: the caller must hold it.
tStreamStatCollector::Stream* tStreamStatCollector::Find(uint8_t payloadType) const {
    const auto found = std::ranges::find(streams_, payloadType,
                                         [](const auto& entry) { return entry->PayloadType(); });
    return found == streams_.end() ? nullptr : found->get();
}

void tStreamStatCollector::NoteArrival(uint32_t clockRate, const RTP_Packet& packet) {
    const tLockGuard guard(lock_);
    heard_ = true;
    // Adds to what is already due, so a packet without news doesn't cancel an earlier one's.
    reportReady_ |= Provide(clockRate, packet).NoteArrival(packet.arrivalTime, packet);
}

tStreamStatCollector::Stream& tStreamStatCollector::Provide(uint32_t clockRate,
                                                            const RTP_Packet& packet) {
    Stream* const stream = Find(packet.payloadType);
    // With another clock rate the stored times can't be compared with new ones, so the stream is
    // replaced and not adapted.
    if (stream && stream->ClockRate() == clockRate) return *stream;
    // Perhaps the number was another codec's before.
    std::erase_if(streams_, [&](const auto& entry) { return entry.get() == stream; });
    // The reference stays valid when the vector grows, since the streams are allocated one by one.
    return *streams_.emplace_back(std::make_unique<Stream>(packet, clockRate, params_));
}

void tStreamStatCollector::PushPacket(uint32_t now, uint32_t clockRate, const RTP_Packet& packet) {
    const tLockGuard guard(lock_);
    heard_ = true;
    reportReady_ |= Provide(clockRate, packet).PushPacket(now, packet);
    if (now - lastMaintenance_ >= maintenancePeriod_) ForgetSilentStreams(now);
}

void tStreamStatCollector::ForgetSilentStreams(uint32_t now) {
    for (const auto& stream : streams_) {
        // The stream keeps its place and its memory, but counts as empty and gets no record until
        // a packet comes.
        if (stream->IsSilent(now)) stream->Restart();
    }
    lastMaintenance_ = now;
    maintenancePeriod_ = random_.Between(1500, 500);
}

bool tStreamStatCollector::TakeReportReady() {
    const tLockGuard guard(lock_);
    return std::exchange(reportReady_, false);
}

uint32_t tStreamStatCollector::BuildRecords(uint32_t now, std::span<tArsFeedbackRecord> records) {
    const tLockGuard guard(lock_);
    // Without a new packet there is no report, even if streams still hold data. A repeated one
    // would tell the sender nothing new.
    if (!std::exchange(heard_, false)) return 0;
    uint32_t count = 0;
    for (const auto& stream : streams_) {
        // Streams that find no room in `records` are left out.
        if (count == records.size()) break;
        if (!stream->IsEmpty()) records[count++] = stream->BuildRecord(now);
    }
    return count;
}

bool tStreamStatCollector::GetStatistics(uint8_t payloadType,
                                         tLossPeriodEstimator::Statistics& statistics) const {
    const tLockGuard guard(lock_);
    for (const auto& stream : streams_) {
        // If no stream fits, `statistics` is left as it was.
        if (stream->PayloadType() != payloadType || stream->IsEmpty()) continue;
        statistics = stream->Periods().GetStatistics();
        return true;
    }
    return false;
}

void tStreamStatCollector::SetParams(const tArsCollectorParams& params) {
    const tLockGuard guard(lock_);
    // Kept for the streams that Provide creates later.
    params_ = params;
    for (const auto& stream : streams_) stream->SetParams(params);
}
