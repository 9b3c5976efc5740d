/*
 * Turns one participant's packets into pictures at their due times. PushPacket puts a copy into
 * buffer_; ProcessDecode rebuilds lost packets, takes the due ones, feeds decoder_ and shows the
 * picture in pending_ once its time has come, then returns the tick at which it wants to run
 * again. bufferLock_ guards the buffer and the statistics, decodeLock_ the decoder and its
 * picture, infoLock_ what GetInfo copies. Where they nest, decodeLock_ is taken first, so code
 * that holds one of the others must not wait for it.
 */
#include "video/receive/participant_sink.h"

#include <algorithm>
#include <utility>

#include "base/codec_types.h"
#include "perf/perf_monitor.h"
#include "platform/cpu_time.h"
#include "vcodec/h264/packets/rtp_depacketizer.h"

namespace {

constexpr uint32_t kShortestShow = 10;    // ms
constexpr int32_t kMostLate = 100;        // what is later follows at once
constexpr uint32_t kRenderDelayPace = 5;  // ms for each that the delay changes by
constexpr int32_t kRenderDelayTolerance = 40;
constexpr uint32_t kSilentMs = 1000;

bool IsVideo(const RTP_Packet& packet) {
    return GetCodecKind(packet.codecType) == CodecKind::Video;
}

bool IsNeeded(const RTP_Packet& packet) {
    return packet.codecType != CT_VIDEO_H264 ||
           h264_rtp_is_reference({packet.payload, packet.payloadSize});
}

bool BeginsStream(const RTP_Packet& packet) {
    return h264_rtp_begins_stream({packet.payload, packet.payloadSize});
}

template <typename T>
void Take(std::optional<T>& to, const std::optional<T>& from) {
    if (from) to = from;
}

}  // namespace

tParticipantSink::tParticipantSink(uint32_t id, std::shared_ptr<tVideoReceiveContext> context)
    : id_(id), context_(std::move(context)), buffer_(context_->clock) {
    requests_.type = RTCP_Packet::kRtpFeedback;
    requests_.format = RTCP_Packet::kGenericNack;
}

tParticipantSink::~tParticipantSink() = default;

bool tParticipantSink::PushPacket(const RTP_Packet& packet) {
    // Who numbers packets anew on the way hides that some are missing.
    if (HasPaused() && !packet.isFec && !BeginsStream(packet)) RequestIntra();
    // Set after HasPaused, which measures from the packet before this one.
    lastPacketAt_ = context_->clock.TickMs();
    heard_ = true;
    // A packet from elsewhere doesn't begin the participant's own time, which GoesOn and
    // HasReplaced measure.
    if (!packet.isFromElsewhere && isNew_) {
        beganAt_ = lastPacketAt_.load();
        isNew_ = false;
    }
    // Copied before the lock is taken, so the decoding thread isn't held up meanwhile. If the copy
    // comes back empty, the packet is still counted as arrived, but the result is false.
    tPooledPacket copy = Copy(packet);
    bool taken = false;
    bool isNext = false;
    {
        const tLockGuard guard(bufferLock_);
        stats_.CountPacket(context_->clock.TickMs(), packet);
        taken = copy && (packet.isFec ? buffer_.PushParity(std::move(copy))
                                      : buffer_.PushMedia(std::move(copy)));
        isNext = taken && buffer_.PlaysNext(packet.sequence);
    }
    // Wakes the decoding side just for the packet that plays next; others wouldn't let it go on.
    if (isNext) context_->nextPacket.Set();
    if (!taken) {
        LogPrintfSafe(context_->log.get(), kLogErrors,
                      "Participant %u: Can't push packet PT=%u; SN=%u; TS=%u; SZ=%u", id_,
                      packet.payloadType, packet.sequence,
                      static_cast<uint32_t>(packet.mediaTimestamp), packet.payloadSize);
    }
    return taken;
}

bool tParticipantSink::GoesOn() const {
    constexpr uint32_t kLongEnoughMs = 500;
    return !isNew_ && lastPacketAt_ - beganAt_ >= kLongEnoughMs;
}

bool tParticipantSink::HasReplaced(const tParticipantSink& other) const {
    // In this order, as packets come meanwhile.
    const uint32_t began = beganAt_, otherHeard = other.lastPacketAt_;
    const uint32_t now = context_->clock.TickMs();
    // Ages are compared, which stays right when the tick count wraps. With now at 10000, a
    // beginning at 9300 and the other last heard at 9000, 700 < 1000 holds: this one began after
    // the other fell silent.
    return GoesOn() && now - began < now - otherHeard;
}

bool tParticipantSink::HasPaused() const {
    constexpr uint32_t kLongMs = 4000;  // on a narrow line pictures come every 2 s
    return heard_ && context_->clock.TickMs() - lastPacketAt_ >= kLongMs;
}

// Who has a decoder lacks nothing, however many strangers there are.
tPooledPacket tParticipantSink::Copy(const RTP_Packet& packet) {
    if (codecType_ != 0) return CopyToPool(context_->packets, packet);
    tRawPool& pool = context_->undecoded;
    // Purge runs only if this copy failed. When it returns 0 the empty copy is the result,
    // otherwise there is one more try.
    tPooledPacket copy = CopyToPool(pool, packet);
    // Packets of other sizes may have left room.
    return copy || pool.Purge() == 0 ? std::move(copy) : CopyToPool(pool, packet);
}

void tParticipantSink::Close() {
    // Listeners hear of the end before decodeLock_ is taken, so they aren't called under it.
    RemoveAllListeners();
    const tLockGuard guard(decodeLock_);
    closed_ = true;
    // pending_ points into decoder_ and so goes before it.
    pending_.reset();
    packet_.reset();
    decoder_.reset();
}

void tParticipantSink::SetIntraRequest(bool wanted) {
    if (wantsIntra_.exchange(wanted) == wanted) return;
    LogPrintfSafe(context_->log.get(), kLogFull,
                  wanted ? "VPart[%u]: set intra request" : "VPart[%u]: intra request reset", id_);
}

uint32_t tParticipantSink::ProcessDecode() {
    // taken_ and streamRestarted_ are used outside decodeLock_ too, so just one thread at a time
    // may run this.
    taken_.clear();
    streamRestarted_ = false;
    {
        const tLockGuard guard(decodeLock_);
        if (closed_) return context_->clock.TickMs() + kLongestPause;
        FollowRenderDelay();
        NoteBufferEvents();
        DecodeDuePackets();
    }
    // From here on outside code is called without decodeLock_, so that it can't hold up SetParams
    // or Close.
    AnnounceFirstPicture();
    ReportArrivals();
    RequestPackets();
    return nextStep_;
}

void tParticipantSink::FollowRenderDelay() {
    // Moves the delay by 1 ms for each 5 ms gone by and stops 40 ms short of the wish. Example:
    // from 0 towards 100, after 50 ms, change is 10, missing 100 and excess 60, so the delay
    // becomes 10; it comes to rest at 60.
    const uint32_t change = (context_->clock.TickMs() - delayFollowedAt_) / kRenderDelayPace;
    delayFollowedAt_ += change * kRenderDelayPace;
    const auto missing = static_cast<int32_t>(wantedRenderDelay_ - renderDelay_);
    const int32_t excess =
        missing - std::clamp(missing, -kRenderDelayTolerance, kRenderDelayTolerance);
    const auto most = static_cast<int32_t>(change);
    renderDelay_ += static_cast<uint32_t>(std::clamp(excess, -most, most));
}

// What is overdue waits for a missing packet, and nobody knows when that comes.
void tParticipantSink::PauseUntil(uint32_t due, uint32_t now) {
    // The signed difference stays right when the tick count wraps.
    const auto left = static_cast<int32_t>(due - now);
    nextStep_ = now + (left > 0 ? std::min<uint32_t>(left, kLongestPause) : kLongestPause);
}

void tParticipantSink::NoteBufferEvents() {
    tLockGuard guard(bufferLock_);
    const bool restarted = buffer_.TakeRestarted();
    // TakeGivenUp stands first: placed after restarted, the || would skip it and leave its news
    // for later.
    if (buffer_.TakeGivenUp() || restarted) RequestIntra();
    guard.unlock();
    if (restarted) ResetDecoding();
}

void tParticipantSink::ResetDecoding() {
    packet_.reset();
    pending_.reset();
    if (decoder_) decoder_->Reset();
    streamRestarted_ = true;
    const tLockGuard guard(infoLock_);
    info_.timestamp = info_.shownAt = 0;
}

// One picture waits at most; while it does, nothing more is decoded. When there is more to decode
// than can be, the others and the client still get their turn.
void tParticipantSink::DecodeDuePackets() {
    const uint32_t start = context_->clock.TickMs();
    // Each turn does the most advanced work there is: show the waiting picture, else get one out
    // of the packet at hand, else take a new packet. So a packet isn't replaced before its
    // pictures are out.
    while (context_->clock.TickMs() - start < kLongestPause) {
        if (pending_) {
            if (!ShowPicture()) return;
        } else if (packet_ && decoder_) {  // there may have been no memory for one
            RetrievePicture();
            // The packet may hold more pictures, so it isn't finished yet.
            if (pending_) continue;
            // A decoder that can't tell whether it has a key picture gives no reason to ask for
            // one.
            if (!decoder_->HasKeyPicture().value_or(true)) RequestIntra();
            FinishPacket();
        } else {
            // Comes before TakePacket, so what was rebuilt can be taken in the same turn.
            RebuildPackets();
            if (!TakePacket()) return;
            FeedDecoder();
        }
    }
    nextStep_ = context_->clock.TickMs();
}

// The session is called without the buffer's lock: its own thread may wait for that one.
void tParticipantSink::RebuildPackets() {
    tiAfterFecProcessor* const afterFec = context_->services.afterFec;
    // Without this service nothing is rebuilt, as rebuilt packets have to pass ProcessAfterFEC
    // before they are used.
    if (!afterFec) return;
    tLockGuard guard(bufferLock_);
    buffer_.Rebuild(context_->packets, rebuilt_);
    guard.unlock();
    for (tPooledPacket& packet : rebuilt_) {
        if (!afterFec->ProcessAfterFEC(*packet) || !IsVideo(*packet)) continue;
        LogPrintfSafe(context_->log.get(), kLogFull, "Recover: PT=%u; SN=%u; TS=%u; SZ=%u",
                      packet->payloadType, packet->sequence,
                      static_cast<uint32_t>(packet->rtpTimestamp), packet->packetSize);
        guard.lock();
        buffer_.PushMedia(std::move(packet));
        guard.unlock();
    }
    rebuilt_.clear();
}

// Pictures that no other one needs are left out while time is short. The others wait; if it takes
// too long, the buffer skips to the next key picture.
bool tParticipantSink::HasTimeForNext() {
    bool isNeeded = true;
    {
        const tLockGuard guard(bufferLock_);
        const RTP_Packet* const next = buffer_.NextPicture();
        // With nothing to judge, TakePacket goes on and learns from Take when to look again.
        if (!next) return true;
        isNeeded = IsNeeded(*next);
    }
    const auto monitor = tPerfMonitor::Instance();
    const bool hasTime = !monitor || monitor->HasTimeToDecode(this, isNeeded);
    // When time is short and the picture isn't needed, the packet is taken all the same, to be
    // emptied in TakePacket.
    leavesOut_ = !hasTime && !isNeeded;
    return hasTime || leavesOut_;
}

bool tParticipantSink::TakePacket() {
    const uint32_t now = context_->clock.TickMs();
    uint32_t due = now;
    if (!HasTimeForNext()) {
        nextStep_ = now + kLongestPause;
        return false;
    }
    {
        const tLockGuard guard(bufferLock_);
        // Take sets due: with a packet it is the picture's time, without one the time to look
        // again.
        packet_ = buffer_.Take(due, renderDelay_);
        if (buffer_.TakeGivenUp()) RequestIntra();
    }
    if (!packet_) {
        PauseUntil(due, now);
        return false;
    }
    // Compares with timed_ before it is overwritten below. A key picture goes on through packets
    // of the same RTP time until the marker, and meanwhile GetInfo asks for no other.
    const bool goesOn = isWithinKey_ && packet_->rtpTimestamp == timed_.rtpTimestamp;
    isWithinKey_ = !packet_->marker && packet_->codecType == CT_VIDEO_H264 &&
                   (goesOn || BeginsStream(*packet_));
    // The copy still points at the bytes of packet_, which therefore has to live until the decoder
    // is done.
    timed_ = *packet_;
    // The decoder hands this time back with the picture, and ShowPicture adds the delay to it.
    timed_.mediaTimestamp = due;
    // Tested anew, since the buffer was unlocked after HasTimeForNext. The emptied packet still
    // brings its number to the decoder, so tDecoder sees no loss.
    if (leavesOut_ && !IsNeeded(*packet_)) timed_.payloadSize = 0;
    // Made from the packet as it came, with its own media time, and stripped of pointers, as the
    // memory may be gone when ReportArrivals passes it on.
    RTP_Packet& record = taken_.emplace_back(*packet_);
    record.buffer = record.extension = record.payload = record.padding = nullptr;
    streamKey_ = record.streamKey;
    participantKey_ = record.participantKey;
    // Read without infoLock_, as info_ is written in the decoding pass alone.
    if (info_.payloadType == tVideoParticipantInfo{}.payloadType) {
        LogPrintfSafe(context_->log.get(), kLogWarnings,
                      "Participant %u: tParticipantSink::ProcessDecode: first packet received "
                      "(time=%lu)",
                      id_, static_cast<unsigned long>(packet_->mediaTimestamp));
    }
    const tLockGuard guard(infoLock_);
    info_.payloadType = packet_->payloadType;
    return true;
}

void tParticipantSink::FeedDecoder() {
    // A thousand strangers a second may send a few bytes each, and a decoder takes much memory.
    if (!decoder_ && packet_->codecType == CT_VIDEO_H264 && !BeginsStream(*packet_)) {
        // Tells GetInfo that key pictures exist here though there is no decoder yet; else the
        // request for the one that starts it would be held back.
        hasKeyPictures_ = true;
        RequestIntra();
        FinishPacket();
        return;
    }
    if (packet_->codecType != codecType_) {
        LogPrintfSafe(context_->log.get(), kLogWarnings,
                      "Participant %u: tParticipantSink::ProcessDecode: first packet with codec "
                      "type %d (time=%lu)",
                      id_, static_cast<int>(packet_->codecType),
                      static_cast<unsigned long>(timed_.mediaTimestamp));
        if (SetCodecType(packet_->codecType)) streamRestarted_ = true;
    }
    if (!decoder_ || !decoder_->DecodeRTP(timed_)) FinishPacket();
}

bool tParticipantSink::SetCodecType(uint32_t type) {
    tLog* const log = context_->log.get();
    LogPrintfSafe(log, kLogFull, "Participant %u: tParticipantSink::SetCodecType(%s(%u))", id_,
                  GetCodecTypeName(type), type);
    // pending_ is empty here, so no picture points into the decoder that is replaced.
    decoder_ = context_->codecs.CreateDecoder(type, log);
    if (decoder_) {
        decoder_->UseBudget(packet_->isFromElsewhere ? context_->othersPictures
                                                     : context_->pictures);
    }
    codecType_ = decoder_ ? type : 0;  // the next packet tries again
    // Decoders of a client give no value, and then GetInfo asks for no key pictures.
    hasKeyPictures_ = decoder_ && decoder_->HasKeyPicture().has_value();
    {
        const tLockGuard guard(infoLock_);
        info_.codecType = codecType_;
    }
    if (!decoder_) {
        LogPrintfSafe(log, kLogErrors,
                      "Participant %u: tParticipantSink::SetCodecType: Codec creation failed, "
                      "codec type %s(%X)",
                      id_, GetCodecTypeName(type), type);
        return false;
    }
    if (!decoder_->SetParams(decoderParams_)) {
        LogPrintfSafe(log, kLogErrors,
                      "Participant %u: tParticipantSink::SetCodecType: Can't set decoder params",
                      id_);
    }
    LogPrintfSafe(log, kLogWarnings,
                  "Participant %u: tParticipantSink::SetCodecType: Codec type is changed to %s(%X)",
                  id_, GetCodecTypeName(type), type);
    return true;
}

bool tParticipantSink::Retrieve(tiVideoDecoder::Picture& picture) {
    const int64_t cpu = GetThreadCpuTicks();
    const int64_t wall = GetPerfCounter();
    if (!decoder_->RetrieveFrame(picture)) return false;
    // Key pictures are too rare and too dear to tell what the next picture costs.
    const auto monitor = picture.key ? nullptr : tPerfMonitor::Instance();
    if (monitor) {
        monitor->ReportDecodeFormat(this, 0);
        monitor->ReportDecodeTime(this, static_cast<uint64_t>(GetThreadCpuTicks() - cpu),
                                  static_cast<uint64_t>(GetPerfCounter() - wall));
    }
    return true;
}

void tParticipantSink::RetrievePicture() {
    tiVideoDecoder::Picture picture;
    while (!pending_ && Retrieve(picture)) {
        if (picture.key) SetIntraRequest(false);
        const tLockGuard guard(bufferLock_);
        stats_.CountPicture(context_->clock.TickMs(), picture.key);
        // A hidden key picture has been counted and has ended the request; it just isn't shown.
        if (picture.key && hideKeyPictures_) continue;
        pending_ = {picture.view, picture.timestamp, buffer_.ToRtpTime(picture.timestamp)};
    }
}

// False: it isn't due yet.
bool tParticipantSink::ShowPicture() {
    const uint32_t now = context_->clock.TickMs();
    const uint32_t due = pending_->presentation + renderDelay_;
    // Negative while the picture is early. Example: presentation 5000 and delay 40 make it due at
    // 5040; at 5030 late is -10 and the wait ends at 5040. At 5046, 4 ms after another picture, it
    // waits until 5052, but when 100 ms late it goes at once.
    const auto late = static_cast<int32_t>(now - due);
    // After a mended hole several are due at once. Nobody would see the first of them.
    const bool tooSoon = now - info_.shownAt < kShortestShow && late < kMostLate;
    if (late < 0 || tooSoon) {
        PauseUntil(late < 0 ? due : info_.shownAt + kShortestShow, now);
        return false;
    }

    const PendingPicture picture = *std::exchange(pending_, std::nullopt);
    if (const tImageFormat& format = picture.view; format != format_) {
        format_ = format;
        SetImageFormat(format);
        LogPrintfSafe(context_->log.get(), kLogWarnings,
                      "Participant %u: tParticipantSink::CheckImageFormatChanged: Frame format "
                      "changed to size(%u,%u); fmt=%u",
                      id_, format.width, format.height, format.format);
    }
    NotifyFrameReady({picture.view, picture.presentation});
    const tLockGuard guard(infoLock_);
    info_.timestamp = picture.timestamp;
    info_.shownAt = now;
    info_.renderDelay = renderDelay_;
    info_.hasPictures = true;
    return true;
}

void tParticipantSink::FinishPacket() {
    if (!decoder_) return packet_.reset();  // nobody misses those that it could rebuild
    const tLockGuard guard(bufferLock_);
    // Comes after the decoder's last use of the packet: timed_ points into what is given away
    // here.
    buffer_.Retire(std::move(packet_));
}

void tParticipantSink::AnnounceFirstPicture() {
    tLockGuard guard(decodeLock_);
    // A width of 0 means that no picture has been shown yet.
    if (!firstPicture_ || format_.width == 0) return;
    // Exchanged for null under the lock, so that it is called once.
    const FirstPictureCallback callback = std::exchange(firstPicture_, nullptr);
    const tImageFormat format = format_;
    guard.unlock();
    callback(format.width, format.height);
}

void tParticipantSink::ReportArrivals() {
    tiVideoArrivalListener* const arrivals = context_->services.arrivals;
    if (!arrivals) return;
    if (!taken_.empty()) arrivals->OnPacketsTaken(taken_);
    if (streamRestarted_) arrivals->OnStreamRestarted(streamKey_, participantKey_);
}

void tParticipantSink::RequestPackets() {
    {
        const tLockGuard guard(bufferLock_);
        buffer_.CollectRequests(requests_.nacks);
    }
    // Sent without bufferLock_, so PushPacket needn't wait for the sending.
    if (!requests_.nacks.empty() && context_->services.feedback)
        context_->services.feedback->SendRtcpFeedback(id_, requests_);
}

bool tParticipantSink::SetParams(const tVideoParticipantParams& params) {
    // Sets just the goal; FollowRenderDelay moves the delay in use towards it.
    if (params.renderDelay) wantedRenderDelay_ = *params.renderDelay;
    if (params.rtxJBDelay) {
        LogPrintfSafe(context_->log.get(), kLogFull,
                      "Participant %u: tParticipantSink::SetParams: RtxJBDelay=%u", id_,
                      *params.rtxJBDelay);
        const tLockGuard guard(bufferLock_);
        buffer_.SetRtxJBDelay(*params.rtxJBDelay);
    }
    const bool ofDecoder = params.format || params.deblock || params.dering || params.keepState;
    // Changes of delays alone return here and don't wait for a decoding pass to end.
    if (!ofDecoder && !params.hideKeyPictures) return true;

    const tLockGuard guard(decodeLock_);
    hideKeyPictures_ = params.hideKeyPictures.value_or(hideKeyPictures_);
    if (!ofDecoder) return true;
    // Kept also without a decoder: SetCodecType gives them to each new one.
    Take(decoderParams_.format, params.format);
    Take(decoderParams_.deblock, params.deblock);
    Take(decoderParams_.dering, params.dering);
    Take(decoderParams_.keepState, params.keepState);
    pending_.reset();  // its samples lie in the decoder
    if (!decoder_ || decoder_->SetParams(params)) return true;
    LogPrintfSafe(
        context_->log.get(), kLogErrors,
        params.format
            ? "Participant %u: tParticipantSink::SetParams: Can't set decoder image format"
            : "Participant %u: tParticipantSink::SetParams: Can't set decoder flags",
        id_);
    return false;
}

tVideoParticipantParams tParticipantSink::GetParams() {
    tVideoParticipantParams params;
    {
        const tLockGuard guard(decodeLock_);
        static_cast<tVideoDecoderParams&>(params) = decoderParams_;
        // Overwrites the stored wishes with what the decoder uses; tDecoder leaves them as they
        // are when it fails.
        if (decoder_) decoder_->GetParams(params);
        params.hideKeyPictures = hideKeyPictures_;
    }
    params.renderDelay = renderDelay_;
    const tLockGuard guard(bufferLock_);
    params.rtxJBDelay = buffer_.GetRtxJBDelay();
    return params;
}

tVideoParticipantInfo tParticipantSink::GetInfo() {
    const tLockGuard guard(infoLock_);
    tVideoParticipantInfo info = info_;
    // Whoever sends no pictures gives no key picture either, but all others that hear the request
    // would, again and again.
    const uint32_t heardAt = lastPacketAt_;  // before the clock is read: packets come meanwhile
    const bool isSilent = context_->clock.TickMs() - heardAt > kSilentMs;
    info.needsIntra = hasKeyPictures_ && wantsIntra_ && !isWithinKey_ && !isSilent;
    return info;
}

tVideoParticipantStats tParticipantSink::GetStatistics() {
    // One lock for both, so that the counts belong to the same moment.
    const tLockGuard guard(bufferLock_);
    return {.totals = stats_.GetTotals(),
            .repair = buffer_.GetCounters(),
            .rates = stats_.GetRates(context_->clock.TickMs()),
            .jitter = stats_.GetJitterMs(),
            .retransmitHold = buffer_.Hold(),
            .bufferedSpan = buffer_.GetBufferedSpan()};
}

void tParticipantSink::ResetStatistics() {
    const tLockGuard guard(bufferLock_);
    stats_.Reset();
    buffer_.ResetLossCounters();
}

void tParticipantSink::SetFirstPictureCallback(FirstPictureCallback callback) {
    const tLockGuard guard(decodeLock_);
    // A callback set after pictures were shown is called at the next ProcessDecode, as format_ is
    // already known.
    firstPicture_ = std::move(callback);
}

void tParticipantSink::Reset() {
    LogPrintfSafe(context_->log.get(), kLogWarnings, "Participant %u: tParticipantSink::Reset",
                  id_);
    const tLockGuard guard(bufferLock_);
    // Touches just the buffer; the decoder follows in the next ProcessDecode, when
    // NoteBufferEvents finds the restart.
    buffer_.Restart();
}
