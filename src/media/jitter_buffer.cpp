/*
 * Sorts a source's packets by what can still be done with them: those to be played go to the
 * queue, those a little too late to the history, parity packets to the FEC receiver. Pop moves
 * lastPlayed_ on, against which sequence numbers are judged once playing has started, and Retire
 * puts the played packet into the history. RecoverGap rebuilds from both stores and sends the
 * result through InsertMedia like an arrival.
 */
#include "media/jitter_buffer.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr int32_t kMaxTimestampJump = 16000;
constexpr uint32_t kJumpsOfNewStream = 3;
constexpr int kWindow = 512;
constexpr int kLateWindow = 10;
constexpr uint32_t kRunOfNewStream = 8;

uint32_t Timestamp(const RTP_Packet& packet) {
    return uint32_t(packet.mediaTimestamp);
}

// The signed difference survives the wrap: from 0xFFFFFFF0 to 0x10 it is 32. A timestamp that goes
// back gives 0.
uint32_t Distance(const RTP_Packet& from, const RTP_Packet& to) {
    return uint32_t(std::max<int32_t>(int32_t(Timestamp(to) - Timestamp(from)), 0));
}

}  // namespace

tJitterBuffer::tJitterBuffer(uint32_t participantId, tLog* log, Completer complete)
    : participantId_(participantId), log_(log), complete_(std::move(complete)) {}

void tJitterBuffer::Reset(uint32_t now) {
    history_.Clear();
    queue_.Clear();
    fec_.Reset();
    started_ = false;
    lastPlayed_ = farSequence_ = 0;
    lastAcceptTime_ = now;
    lastTimestamp_.reset();
    timestampJumps_ = farRun_ = 0;
}

tJitterBuffer::Answer tJitterBuffer::Insert(tPooledPacket& packet, uint32_t now) {
    if (packet->source != participantId_ || packet->payloadSize == 0) return Answer::Refused;
    if (packet->isFec) return fec_.Push(std::move(packet), now) ? Answer::Taken : Answer::Refused;
    return InsertMedia(packet, now, false);
}

// A rebuilt packet goes the same way, but it cannot announce a new stream, is not counted as
// rejected or late, and leaves lastAcceptTime_ alone, which stands for real arrivals.
tJitterBuffer::Answer tJitterBuffer::InsertMedia(tPooledPacket& packet, uint32_t now,
                                                 bool rebuilt) {
    if (IsTimestampJump(Timestamp(*packet), now)) {
        if (rebuilt) return Answer::Refused;
        if (++timestampJumps_ >= kJumpsOfNewStream) return Answer::NewStream;
        ++counters_.rejected;
        return Answer::Refused;
    }
    timestampJumps_ = 0;

    if (started_) {
        // Wraps with the numbers: after 65534, 1 is 3 ahead. From -9 to 0 a packet goes to the
        // history; from -10 down it is refused.
        const int ahead = Ahead(packet->sequence);
        if (std::abs(ahead) > kWindow)
            return rebuilt ? Answer::Refused : JudgeFarSequence(packet->sequence);
        farRun_ = 0;
        if (ahead <= -kLateWindow) {
            if (!rebuilt) ++counters_.tooLate;
            return Answer::Refused;
        }
        if (ahead <= 0) return InsertLate(packet, rebuilt) ? Answer::Taken : Answer::Refused;
    }

    if (queue_.IsFull()) return Answer::Refused;
    // Read before the move, after which the packet may be gone.
    const uint32_t timestamp = Timestamp(*packet);
    if (!queue_.PushSorted(std::move(packet))) {
        if (!rebuilt) ++counters_.rejected;
        return Answer::Refused;
    }
    lastTimestamp_ = timestamp;
    if (!rebuilt) lastAcceptTime_ = now;
    ++(rebuilt ? counters_.rebuilt : counters_.received);
    return Answer::Taken;
}

bool tJitterBuffer::IsTimestampJump(uint32_t timestamp, uint32_t now) {
    if (!lastTimestamp_) return false;
    const int32_t delta = int32_t(timestamp - *lastTimestamp_);
    const auto isSmall = [](int32_t d) {
        return d >= -kMaxTimestampJump && d <= kMaxTimestampJump;
    };
    // After a pause the time that has passed explains it.
    const uint32_t pause = now - lastAcceptTime_;
    // A jump of 40000 ticks after a pause of 30000 leaves 10000, and passes.
    if (isSmall(delta) || isSmall(int32_t(uint32_t(delta) - pause))) return false;
    // The caller raises the count after this returns, so this tests for the jump that completes
    // the three.
    if (timestampJumps_ + 1 == kJumpsOfNewStream)
        LogPrintfSafe(log_, kLogWarnings,
                      "Participant %u: Too big timestamp delta (%d ms). Reinitialize",
                      participantId_, delta / 8);
    return true;
}

// A run of packets that follow each other, far from those played, is a new stream. It has to wait
// until the old one is played to its end.
tJitterBuffer::Answer tJitterBuffer::JudgeFarSequence(uint16_t sequence) {
    const int step = int16_t(sequence - farSequence_);
    // A step of 1 or 2 lengthens the run; a repeat or a step back of up to 2 neither lengthens nor
    // breaks it: 9000, 9001, 9003, 9002 is a run of 3.
    if (farRun_ == 0 || std::abs(step) > 2) {
        farRun_ = 1;
        farSequence_ = sequence;
    } else if (step > 0) {
        ++farRun_;
        farSequence_ = sequence;
    }
    ++counters_.outOfWindow;
    // While old packets wait, the run just grows; a far packet that continues it after the queue
    // is empty brings the new stream.
    if (farRun_ < kRunOfNewStream || !queue_.IsEmpty()) return Answer::Refused;
    LogPrintfSafe(log_, kLogWarnings, "Participant %u: New packets sequence detected. Reinitialize",
                  participantId_);
    return Answer::NewStream;
}

// Too late to be heard, but of use for rebuilding others.
bool tJitterBuffer::InsertLate(tPooledPacket& packet, bool rebuilt) {
    if (!history_.PushOverwrite(std::move(packet))) {
        if (!rebuilt) ++counters_.rejected;
        return false;
    }
    ++(rebuilt ? counters_.rebuilt : counters_.received);
    return true;
}

uint32_t tJitterBuffer::Gap() const {
    return started_ && !queue_.IsEmpty()
               ? uint32_t(std::max(Ahead(queue_.Front()->sequence) - 1, 0))
               : 0;
}

void tJitterBuffer::NoteKey(uint16_t sequence) {
    // keyCount_ goes on counting past the array's size, so the filled part is the smaller of the
    // two. A number is kept once, or LostAfter would subtract it twice.
    const auto end = keys_.begin() + std::min<ptrdiff_t>(keyCount_, keys_.size());
    if (std::find(keys_.begin(), end, sequence) == end)
        keys_[keyCount_++ % keys_.size()] = sequence;
}

uint32_t tJitterBuffer::LostAfter(uint16_t sequence, uint32_t missing) const {
    const auto end = keys_.begin() + std::min<ptrdiff_t>(keyCount_, keys_.size());
    // Behind 10 with 3 missing, 11 to 13 give 0 to 2 and count; 10 itself wraps to 65535 and does
    // not. With 12 noted as a key, 2 are lost.
    const auto isMissing = [&](uint16_t key) { return uint16_t(key - sequence - 1) < missing; };
    return missing - std::min(missing, uint32_t(std::count_if(keys_.begin(), end, isMissing)));
}

tPooledPacket tJitterBuffer::Pop() {
    tPooledPacket packet = queue_.Pop();
    if (packet) {
        lastPlayed_ = packet->sequence;
        started_ = true;
    }
    return packet;
}

void tJitterBuffer::Retire(tPooledPacket packet) {
    history_.PushOverwrite(std::move(packet));
}

bool tJitterBuffer::IsFrontOld(uint32_t ticks) const {
    if (queue_.Size() < 2) return false;
    const RTP_Packet& front = *queue_[0];
    const RTP_Packet& next = *queue_[1];
    // What comes behind a hole would wait for its time, and keep the delay up.
    const bool hole = next.marker || next.sequence != uint16_t(front.sequence + 1);
    // With 480 ticks wanted and packets 160 apart, the front is old once five wait: from the
    // second to the fifth are 480.
    return Distance(next, *queue_.Back()) >= ticks || (hole && Distance(front, next) > ticks);
}

const RTP_Packet* tJitterBuffer::Find(uint16_t sequence) const {
    for (uint32_t i = 0; i < queue_.Size(); ++i)
        if (queue_[i]->sequence == sequence) return queue_[i];
    return nullptr;
}

bool tJitterBuffer::RecoverGap(uint32_t now) {
    tPacketSinkFor sink([&](RTP_Packet& rebuilt) {
        tPooledPacket packet = complete_(rebuilt);
        if (!packet || packet->source != participantId_ || packet->payloadSize == 0) return false;
        // Packets that are long played, and no longer here, come back too.
        if (InsertMedia(packet, now, true) != Answer::Taken) return false;
        // Lost as well as rebuilt; InsertMedia counts the second. A filled gap no longer shows the
        // loss to Gap, so it is counted here.
        CountLost(1);
        return true;
    });
    // With nothing behind it, the gap may be as long as a group.
    const uint32_t gap = queue_.IsEmpty() ? uint32_t{tFecScheme::kMaxData} : Gap();
    return fec_.Recover(uint16_t(lastPlayed_ + 1), gap, history_, queue_, sink) > 0;
}

// Runs to the beginning of the last packet, so a single one gives 0; its length is for the caller
// to add.
uint32_t tJitterBuffer::Span() const {
    return queue_.IsEmpty() ? 0 : Distance(*queue_.Front(), *queue_.Back());
}

uint32_t tJitterBuffer::SpanInSequence() const {
    return queue_.IsEmpty() ? 0 : Distance(*queue_.Front(), *queue_.LastInSequence());
}
