#include "video/receive/video_rx_buffer.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/codec_types.h"
#include "vcodec/h264/packets/rtp_depacketizer.h"

namespace {

constexpr uint16_t kWindow = 300;  // how far from the highest number a packet still belongs to it
constexpr uint32_t kStraysOfNewStream = 3;
constexpr int32_t kLargestJumpMs = 3000;
// Senders keep what they sent for a second: a longer hole is never filled.
constexpr uint32_t kLongestHole = 1000 * 90;
constexpr uint32_t kSilenceMs = 60000;
constexpr uint32_t kOldStreamMs = 8000;
// At the start nobody knows yet how uneven the line is, and the first packets are those of a key
// picture: the ones that overtook others wait for them.
constexpr uint32_t kPacketsToStart = 3;
constexpr uint32_t kStartMs = 100;
// Senders count from 1: when a stream starts with a low number, those before it are missing.
constexpr uint16_t kOpeningPackets = 16;
constexpr float kLeastDelay = 40;
constexpr float kMostDelay = 2000;
// Past its time: the decoder doesn't keep up, and a key picture is nearer to the present.
constexpr uint32_t kMostLagMs = 1000;
constexpr uint32_t kOvertakenMs = 40;
constexpr uint32_t kLongestParityWait = 400;
constexpr uint32_t kLongestWaitToStart = 400;
constexpr uint32_t kLongestLead = 400;

uint32_t Timestamp(const RTP_Packet& packet) {
    return static_cast<uint32_t>(packet.mediaTimestamp);
}

// Positive when `a` comes after `b`.
int Distance(uint16_t a, uint16_t b) {
    return static_cast<int16_t>(a - b);
}

// Came after packets behind it, so its arrival says nothing about the line's delay.
bool IsLate(const RTP_Packet& packet) {
    return packet.retransmitted || packet.recovered;
}

bool NeedsNoEarlier(const RTP_Packet& packet) {
    return packet.codecType == CT_VIDEO_H264 &&
           h264_rtp_has_sequence_set({packet.payload, packet.payloadSize});
}

void AddRequests(std::vector<RTCP_Nack>& requests, uint16_t first, uint16_t end) {
    for (uint16_t sequence = first; sequence != end; ++sequence) {
        const uint16_t offset = requests.empty() ? 0 : sequence - requests.back().pid;
        if (offset >= 1 && offset <= 16) {
            requests.back().blp |= static_cast<uint16_t>(1u << (offset - 1));
        } else {
            requests.push_back({sequence, 0});
        }
    }
}

}  // namespace

void tVideoRxBuffer::Clear() {
    queue_.Clear();
    history_.Clear();
    parity_.Reset();
    parityWait_ = parityHold_ = 0;
}

void tVideoRxBuffer::Restart() {
    const uint32_t now = clock_.TickMs();
    if (started_) {
        oldStream_ =
            OldStream{now, static_cast<uint16_t>(taken_ - kWindow), highest_, lastTimestamp_};
    }
    Clear();
    retransmission_.Restart();
    started_ = playing_ = false;
    lastHole_ = {};
    strays_.clear();
    ++counters_.restarts;
    restarted_ = true;
}

bool tVideoRxBuffer::IsOfOldStream(const RTP_Packet& packet, uint32_t now) {
    if (!oldStream_) return false;
    if (now - oldStream_->since > kOldStreamMs) {
        oldStream_.reset();
        return false;
    }
    return Distance(packet.sequence, oldStream_->first) >= 0 &&
           Distance(packet.sequence, oldStream_->last) <= 0 &&
           oldStream_->timestamp - Timestamp(packet) <= kOldStreamMs * 90;
}

bool tVideoRxBuffer::PushMedia(tPooledPacket packet) {
    const uint32_t now = clock_.TickMs();
    if (IsOfOldStream(*packet, now)) return false;
    // While this process stood still, packets waited in the socket: the line isn't slower for that.
    // Before playing begins, CatchUp finds the pace.
    if (!playing_ || packet->recovered) packet->arrivalTime = now;
    packet->retransmitted = 0;
    packet->nackTime = 0;
    const uint32_t arrival = packet->arrivalTime;
    return Place(std::move(packet), arrival);
}

bool tVideoRxBuffer::Place(tPooledPacket packet, uint32_t now) {
    if (!started_) return Start(std::move(packet), now);

    // Signed: late packets have earlier timestamps.
    const int32_t media = static_cast<int32_t>(Timestamp(*packet) - lastTimestamp_) / 90;
    const auto elapsed = static_cast<int32_t>(now - lastArrival_);
    const int ahead = Distance(packet->sequence, highest_);
    if (std::abs(int64_t{elapsed} - media) > kLargestJumpMs || std::abs(ahead) >= kWindow) {
        return PushStray(std::move(packet), now);
    }
    strays_.clear();
    return ahead > 0 ? PushAhead(std::move(packet), now) : PushLate(std::move(packet), now);
}

bool tVideoRxBuffer::PushParity(tPooledPacket packet) {
    if (!started_ || std::abs(Distance(packet->fecSnBase, highest_)) >= kWindow) return false;
    return parity_.Push(std::move(packet), clock_.TickMs());
}

bool tVideoRxBuffer::Start(tPooledPacket packet, uint32_t now) {
    startedAt_ = now;
    highest_ = packet->sequence;
    const bool missesFirst =
        highest_ >= 1 && highest_ <= kOpeningPackets && !NeedsNoEarlier(*packet);
    taken_ = missesFirst ? 0 : highest_ - 1;
    lastArrival_ = takenArrival_ = now;
    lastTimestamp_ = newestTimestamp_ = Timestamp(*packet);
    lead_ = 0;
    margin_.Start(lastTimestamp_, now);
    started_ = Insert(std::move(packet));  // last: where memory is lacking, the next one starts it
    return started_;
}

// One packet with another number or time may be anybody's. Several in a row that go on from each
// other are a new stream, and begin it: they may hold its key picture.
bool tVideoRxBuffer::PushStray(tPooledPacket packet, uint32_t now) {
    if (packet->recovered) return false;
    if (!strays_.empty()) {
        const RTP_Packet& last = *strays_.back();
        const int32_t media = static_cast<int32_t>(Timestamp(*packet) - Timestamp(last)) / 90;
        const auto elapsed = static_cast<int32_t>(now - last.arrivalTime);
        const int step = Distance(packet->sequence, last.sequence);
        const bool goesOn = step != 0 && std::abs(step) < kWindow &&
                            std::abs(int64_t{elapsed} - media) <= kLargestJumpMs;
        if (!goesOn) strays_.clear();
    }
    strays_.push_back(std::move(packet));
    if (strays_.size() < kStraysOfNewStream) return true;
    std::vector<tPooledPacket> first = std::exchange(strays_, {});
    Restart();
    for (tPooledPacket& stray : first) {
        const uint32_t arrival = stray->arrivalTime;
        Place(std::move(stray), arrival);
    }
    return true;
}

bool tVideoRxBuffer::PushAhead(tPooledPacket packet, uint32_t now) {
    const bool hole = packet->sequence != static_cast<uint16_t>(highest_ + 1);
    const int32_t media = static_cast<int32_t>(Timestamp(*packet) - lastTimestamp_);
    const bool tooFar = static_cast<uint16_t>(packet->sequence - taken_) > kQueue;
    if (tooFar || (hole && media > static_cast<int32_t>(kLongestHole))) {
        // It may begin a key picture.
        if (packet->recovered) return false;
        Restart();
        return Start(std::move(packet), now);
    }
    if (!playing_ && media >= static_cast<int64_t>(now - lastArrival_) * 90) CatchUp();
    highest_ = packet->sequence;
    lastArrival_ = now;
    lastTimestamp_ = Timestamp(*packet);
    FollowOrder();
    return Insert(std::move(packet));
}

void tVideoRxBuffer::FollowOrder() {
    const auto behind = static_cast<int32_t>(newestTimestamp_ - lastTimestamp_) / 90;
    if (behind > 0) {
        // Those that are shown first come one after the other, too.
        lead_ = std::clamp<uint32_t>(2 * behind, lead_, kLongestLead);
    } else if (behind < 0) {
        newestTimestamp_ = lastTimestamp_;
        lead_ = lead_ * 63 / 64;  // it was only a step of the sender's clock
    }
}

// The first packets may have lain in a socket that was open before the call began. Later ones set
// the pace, each when the next was no slower: one alone may have a wrong time.
void tVideoRxBuffer::CatchUp() {
    margin_.StartFaster(lastTimestamp_, lastArrival_);
    const RTP_Packet& first = *queue_.Front();
    if (lastTimestamp_ - Timestamp(first) > kLongestHole) taken_ = first.sequence - 1;
}

bool tVideoRxBuffer::PushLate(tPooledPacket packet, uint32_t now) {
    const uint16_t sequence = packet->sequence;
    if (Distance(sequence, taken_) <= 0) {
        if (playing_) {
            const auto place = static_cast<uint16_t>(sequence - lastHole_.first);
            if (place < lastHole_.count && !packet->recovered) {
                retransmission_.OnLateAnswer(now - lastHole_.since);
            }
            return false;
        }
        taken_ = sequence - 1;  // the stream began earlier than its first arrival
    }
    const RTP_Packet* const follower = Follower(sequence);
    if (!follower) return false;
    packet->arrivalTime = follower->arrivalTime;
    packet->nackTime = follower->nackTime;
    if (packet->recovered) return Insert(std::move(packet));

    packet->retransmitted = 1;
    // While it lay in the socket it may have been asked for again.
    const auto sinceRequest = static_cast<int32_t>(now - packet->nackTime);
    const bool isAnswer = packet->nackTime != 0 && sinceRequest >= 0;
    const double late = std::max(margin_.Lateness(Timestamp(*follower), now), 0.0);
    if (!Insert(std::move(packet))) return false;
    ++counters_.resent;
    retransmission_.OnAnswer(now, isAnswer ? std::optional<uint32_t>(sinceRequest) : std::nullopt,
                             static_cast<uint32_t>(late));
    return true;
}

bool tVideoRxBuffer::Insert(tPooledPacket packet) {
    const bool rebuilt = packet->recovered;
    if (!queue_.PushSorted(std::move(packet))) return false;
    counters_.rebuilt += rebuilt;
    return true;
}

RTP_Packet* tVideoRxBuffer::Follower(uint16_t sequence) const {
    RTP_Packet* follower = nullptr;
    for (uint32_t i = queue_.Size(); i > 0 && Distance(queue_[i - 1]->sequence, sequence) > 0; --i)
        follower = queue_[i - 1];
    return follower;
}

uint16_t tVideoRxBuffer::Gap() const {
    return static_cast<uint16_t>(queue_.Front()->sequence - taken_ - 1);
}

uint32_t tVideoRxBuffer::Missing() const {
    return queue_.IsEmpty() ? 0 : static_cast<uint16_t>(highest_ - taken_) - queue_.Size();
}

tPooledPacket tVideoRxBuffer::Take(uint32_t& due, uint32_t heldMs) {
    if (!started_) return nullptr;
    const uint32_t now = clock_.TickMs();
    if (queue_.IsEmpty()) {
        if (now - lastArrival_ > kSilenceMs) Restart();
        return nullptr;
    }
    if (!playing_ && (queue_.Size() < kPacketsToStart || now - startedAt_ < kStartMs)) {
        return nullptr;
    }

    const RTP_Packet& first = *queue_.Front();
    const float least =
        std::max({static_cast<float>(retransmission_.Hold()), parityHold_, kLeastDelay}) +
        static_cast<float>(lead_);
    const tPlayoutMargin::Plan plan = margin_.MakePlan(Timestamp(first), first.arrivalTime, least);
    due = first.arrivalTime + static_cast<int32_t>(plan.delay);
    const uint32_t longestStay = static_cast<uint32_t>(std::max(plan.delay, 0.0f)) +
                                 retransmission_.Limit() + heldMs + kMostLagMs;
    if (plan.delay > kMostDelay || now - first.arrivalTime > longestStay) {
        Restart();
        return nullptr;
    }
    const uint32_t decodedAt = due - lead_;
    if (static_cast<int32_t>(now - decodedAt) < 0) {
        due = decodedAt;
        return nullptr;
    }
    if (const uint16_t gap = Gap()) {
        if (WaitForMissing(now, decodedAt) || WaitForParity(now, decodedAt, plan.margin)) {
            return nullptr;
        }
        counters_.lost += gap;
        lastHole_ = {static_cast<uint16_t>(taken_ + 1), gap, first.arrivalTime};
        if (first.nackTime != 0) retransmission_.OnNoAnswer();
        givenUp_ = true;
    }

    RememberParityWait();
    if (!IsLate(first)) margin_.Follow(plan);
    playing_ = true;
    taken_ = first.sequence;
    takenDue_ = due;
    takenArrival_ = first.arrivalTime;
    takenTimestamp_ = Timestamp(first);
    return queue_.Pop();
}

// What isn't sent again may still have been overtaken. Before playing begins nobody knows yet
// whether the sender answers.
bool tVideoRxBuffer::WaitForMissing(uint32_t now, uint32_t due) const {
    const uint32_t arrival = queue_.Front()->arrivalTime;
    uint32_t limit = retransmission_.IsUseless() ? 0 : retransmission_.Limit();
    if (!playing_) limit = std::min(limit, kLongestWaitToStart);
    return now - arrival < limit || now - due < kOvertakenMs;
}

// The rest of the missing packet's group may still be on its way.
bool tVideoRxBuffer::WaitForParity(uint32_t now, uint32_t due, float margin) {
    if (!parity_.IsActive(now) || queue_.Size() > parity_.Span()) return false;
    const uint32_t waited = std::min(now - due, kLongestParityWait);
    parityWait_ = static_cast<float>(waited) + margin;
    return waited < kLongestParityWait;
}

void tVideoRxBuffer::RememberParityWait() {
    if (const float wait = std::exchange(parityWait_, 0.0f); wait > parityHold_)
        parityHold_ += 0.15f * (wait - parityHold_);
    parityHold_ = parityHold_ > kLeastDelay ? 0.98f * parityHold_ : 0;
}

void tVideoRxBuffer::Retire(tPooledPacket packet) {
    if (restarted_) return;  // meanwhile: it is of the old stream
    history_.PushOverwrite(std::move(packet));
}

void tVideoRxBuffer::Rebuild(tiAllocator& pool, std::vector<tPooledPacket>& rebuilt) {
    rebuilt.clear();
    if (!playing_ || queue_.IsEmpty() || Gap() == 0 || !parity_.IsActive(clock_.TickMs())) return;
    tPacketSinkFor sink([&](RTP_Packet& packet) {
        if (tPooledPacket copy = CopyToPool(pool, packet)) rebuilt.push_back(std::move(copy));
        return true;
    });
    parity_.Recover(static_cast<uint16_t>(taken_ + 1), Gap(), history_, queue_, sink);
}

void tVideoRxBuffer::CollectRequests(std::vector<RTCP_Nack>& requests) {
    requests.clear();
    const uint32_t now = clock_.TickMs();
    const bool missing = Missing() > 0;
    retransmission_.Relax(now, missing);
    if (!missing || retransmission_.Limit() == 0) return;

    uint16_t expected = taken_ + 1;
    for (uint32_t i = 0; i < queue_.Size(); ++i) {
        RTP_Packet& packet = *queue_[i];
        const uint16_t first = std::exchange(expected, packet.sequence + 1);
        if (first == packet.sequence || Distance(highest_, first) >= kWindow) continue;
        if (packet.nackTime && now - packet.nackTime < retransmission_.Interval()) continue;
        if (packet.nackTime == 0 && retransmission_.IsUseless()) givenUp_ = true;
        packet.nackTime = std::max(now, 1u);  // 0: never asked for
        AddRequests(requests, first, packet.sequence);
    }
}

uint32_t tVideoRxBuffer::GetBufferedSpan() const {
    return queue_.IsEmpty() ? 0 : lastArrival_ - takenArrival_;
}
