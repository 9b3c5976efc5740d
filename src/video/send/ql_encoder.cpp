/*
 * Carries pictures from a frame source through a codec into the outgoing packet queue, over two
 * threads. On the source's thread OnFrameReady drops what is too much, cuts the rest to shape,
 * copies it into pictures_ and sets the frame event. On the encode thread EncodeStep applies
 * posted settings, takes the newest picture and has the codec code it; the codec calls back into
 * PushPacket, which stamps, queues and protects the packets. codingLock_ is held through all of
 * EncodeStep's work, stateLock_ only briefly for pacing and the incoming rate. Key requests go
 * through keys_ without either lock.
 */
#include "video/send/ql_encoder.h"

#include "base/codec_types.h"
#include "base/ntp_time.h"
#include "base/video_codec_traits.h"
#include "image/scalers.h"
#include "perf/perf_monitor.h"
#include "platform/cpu_time.h"
#include "video/video_log.h"
#include "zelaudiolib.h"

namespace {

constexpr uint32_t kTicksPerMs = 90;
constexpr uint32_t kRateLogMs = 5000;

}  // namespace

tQLEncoderImpl::tQLEncoderImpl(tiPacketSink& outgoing, tiBeforeFecPreparer* beforeFec,
                               const Clock& clock)
    : log_(AcquireVideoLog()),
      clock_(clock),
      outgoing_(outgoing),
      beforeFec_(beforeFec),
      keys_(clock.TickMs()),
      lastRateLog_(clock.TickMs()) {
    Publish();
}

tQLEncoderImpl::~tQLEncoderImpl() {
    SetFrameSource(nullptr);
}

bool tQLEncoderImpl::SetFrameSource(tiFrameSource* source) {
    LogPrintfSafe(log_.get(), kLogFull, "Encoder: tQLEncoderImpl::SetFrameSource(%d)",
                  source != nullptr);
    tiFrameSource* const before = source_;
    if (before == source) return true;
    source_ = nullptr;
    if (before) {
        before->RemoveListener(this);
        LogPrintfSafe(log_.get(), kLogFull,
                      "Encoder: tQLEncoderImpl::SetFrameSource: unregister in previous source");
    }
    if (!source) return true;
    const bool added = source->AddListener(this);
    // Until this succeeds source_ is null, so another call with the same source tries again rather
    // than returns at the comparison above.
    if (added) source_ = source;
    LogPrintfSafe(log_.get(), added ? kLogFull : kLogErrors,
                  "Encoder: tQLEncoderImpl::SetFrameSource: %sregister in new source",
                  added ? "" : "can't ");
    return added;
}

void tQLEncoderImpl::OnFrameReady(const tSourceFrame& frame) {
    {
        const tLockGuard guard(stateLock_);
        // Counted before pacing, so the incoming rate includes the pictures that pacing drops.
        incoming_.Tick(clock_.TickMs());
        if (!pacing_.Accept(frame.timeMs)) return;
    }
    const std::shared_ptr<tPerfMonitor> monitor = tPerfMonitor::Instance();
    if (monitor && !monitor->HasTimeToEncode(this)) return;
    const tSourceFrame taken{CutToShape(frame.picture), frame.timeMs};
    const auto placed = pictures_.Put(taken, MicrosecondsToNtp(clock_.WallMicros()));
    if (placed == tPictureExchange::Placed::Refused) {
        LogPrintfSafe(log_.get(), kLogErrors,
                      "Encoder: tQLEncoderImpl::OnFrameReady: No free buffers");
        return;
    }
    if (placed == tPictureExchange::Placed::Replaces) {
        LogPrintfSafe(log_.get(), kLogFull,
                      "Encoder: tQLEncoderImpl::OnFrameReady: Get buffer from ready frames!");
    }
    frameEvent_.Set();
}

// The camera may have the shape that another channel or the client wanted, and the codec squeezes
// it into its own. Less than a tenth isn't seen. Clients' codecs get the whole picture.
tPictureView tQLEncoderImpl::CutToShape(const tPictureView& picture) const {
    // Read through GetParams, as this runs on the source's thread and size_ belongs to the coding
    // lock.
    const tQLEncoderParams params = GetParams();
    const Size size = params.codec.codedSize.value_or(Size{});
    if (!GetVideoCodecTraits(params.codecType.value_or(0)).isOurs || size.width == 0 ||
        size.height == 0)
        return picture;
    const tPictureView part = CropToShape(picture, {size.width, size.height, picture.format, {}});
    const uint64_t left = uint64_t{part.width} * part.height;
    const uint64_t whole = uint64_t{picture.width} * picture.height;
    // For a 16:9 codec 640x480 is cut to 640x360, 75% of the area, and the part is used. 352x288
    // cut to 4:3 is 352x264, about 92%, so the whole is kept. An empty part gives the whole too.
    return left == 0 || left * 10 > whole * 9 ? picture : part;
}

void tQLEncoderImpl::EncodeStep() {
    frameEvent_.Clear();  // first: a picture that comes from here on sets it again
    const tLockGuard guard(codingLock_);
    // Before the picture is taken, so that it's coded with the newest settings; they are applied
    // without a picture as well.
    ApplyPosted();
    const tPictureExchange::Item* const picture = pictures_.Take();
    // With no codec, or when the format isn't taken, the picture is used up all the same.
    if (picture && codec_ && UseFormat(picture->image)) Encode(*picture);
    LogRates();
}

void tQLEncoderImpl::Encode(const tPictureExchange::Item& picture) {
    // The difference survives the wrap of the 32-bit time: from 4294967290 to 4 is 10 ms, which
    // adds 900 to the 64-bit mediaTime_.
    if (lastTimeMs_) {
        // Signed: the time of a new source may lie before the last one's.
        mediaTime_ += int64_t{static_cast<int32_t>(picture.timeMs - *lastTimeMs_)} * kTicksPerMs;
    } else {
        mediaTime_ = uint64_t{picture.timeMs} * kTicksPerMs;
    }
    lastTimeMs_ = picture.timeMs;
    wallClock_ = picture.wallClock;

    if (keys_.IsWanted()) {
        LogPrintfSafe(log_.get(), kLogFull, "Encoder: intra-encoding (frame=%lu)",
                      static_cast<unsigned long>(picture.timeMs));
    }
    const int64_t cpuStart = GetThreadCpuTicks();
    const int64_t wallStart = GetPerfCounter();
    // Turns an owed key into a wanted one before IsWanted is read below. Ask may still refuse it
    // as too early; it then stays owed for the next picture.
    if (keys_.IsOwed()) RequestIntra(false);
    const auto coded =
        codec_->EncodeRTP(picture.image.View(), picture.timeMs, *this, keys_.IsWanted());
    // Cleared by what the codec made, not by what it was asked: if no key came out, the request
    // stands for the next picture.
    if (coded == tiVideoEncoder::Coded::KeyPicture) keys_.OnKeyPicture(clock_.TickMs());
    encoded_.Tick(clock_.TickMs());
    Publish();

    if (const std::shared_ptr<tPerfMonitor> monitor = tPerfMonitor::Instance()) {
        const Size size = LimitSize(size_);
        monitor->ReportEncodeTime(this, codecType_, GetThreadCpuTicks() - cpuStart,
                                  GetPerfCounter() - wallStart, size.width, size.height,
                                  static_cast<uint8_t>(std::max(speed_, limits_.speed)));
    }
}

bool tQLEncoderImpl::PushPacket(RTP_Packet* packet) {
    // Goes up for null and refused packets too, so each leaves a gap in the numbers.
    ++sequence_;
    if (!packet) {
        LogPrintfSafe(log_.get(), kLogErrors, "Encoder: null-packet, SeqNum=%u", sequence_);
        return false;
    }
    packet->codecType = codecType_;
    packet->sequence = sequence_;
    packet->mediaTimestamp = packet->rtpTimestamp = mediaTime_;
    packet->hasWallClock = 1;
    packet->wallClock = wallClock_;
    const bool taken = outgoing_.PushMediaPacket(*packet);
    if (!taken) {
        LogPrintfSafe(log_.get(), kLogErrors,
                      "Encoder: push media packet (SeqNum=%u) failed, err = %X", sequence_,
                      ZEL_FAILED);
    } else if (sequence_ == 1) {
        LogPrintfSafe(log_.get(), kLogFull,
                      "Encoder: first media packet (SeqNum=%u) push in outgoing queue (time=%lu)",
                      sequence_, static_cast<unsigned long>(mediaTime_));
    }
    // Done whether or not the queue took the packet. Without beforeFec_ every packet is protected;
    // with it, only those it returns true for.
    if (fec_ && (!beforeFec_ || beforeFec_->PrepareBeforeFEC(*packet))) Protect(*packet);
    return taken;
}

void tQLEncoderImpl::Protect(const RTP_Packet& packet) {
    tPacketSinkFor sender([this](RTP_Packet& parity) {
        parity.codecType = TAV_FEC;
        parity.mediaTimestamp = parity.rtpTimestamp = mediaTime_;
        if (outgoing_.PushMediaPacket(parity)) return true;
        LogPrintfSafe(log_.get(), kLogErrors,
                      "Encoder: push FEC packet (SeqNum=%u) failed, err = %X", sequence_,
                      ZEL_FAILED);
        return false;
    });
    fec_->Encode(packet, &sender);
}

void tQLEncoderImpl::LogRates() {
    const uint32_t now = clock_.TickMs();
    if (now - lastRateLog_ < kRateLogMs) return;
    lastRateLog_ = now;
    std::optional<float> incoming;
    {
        const tLockGuard guard(stateLock_);
        incoming = incoming_.GetRate(now);
    }
    LogPrintfSafe(log_.get(), kLogFull, "Encoder[%08X]: Incoming FPS=%.2f, Encoded FPS=%.2f",
                  static_cast<uint32_t>(reinterpret_cast<uintptr_t>(this)),
                  double{incoming.value_or(0)}, double{encoded_.GetRate(now).value_or(0)});
}

void tQLEncoderImpl::Reset() {
    LogPrintfSafe(log_.get(), kLogFull, "Encoder: tQLEncoderImpl::Reset");
    const tLockGuard guard(codingLock_);
    if (codec_) codec_->Reset();
    // Makes the next key picture count as the first, after which requests are spaced by 250 ms,
    // not 1000.
    keys_.Forget();
    pictures_.Drop();
}

void tQLEncoderImpl::RequestIntra(bool force) {
    if (!keys_.Ask(force, clock_.TickMs())) return;
    LogPrintfSafe(log_.get(), kLogFull, "Encoder: intra needed (%u), last intra=%lu", !force,
                  static_cast<unsigned long>(keys_.GetLastTick()));
}

void tQLEncoderImpl::OweIntra() {
    // Does nothing within 100 ms of the last key picture. Otherwise Encode keeps asking until a
    // key is made.
    keys_.Owe(clock_.TickMs());
}

void tQLEncoderImpl::ReportLoss() {
    const tFecScheme fec = GetParams().fec.value_or(tFecScheme{});
    if (!fec.IsOn()) RequestIntra(false);
}

uint32_t tQLEncoderImpl::GetClock() const {
    // Wraps modulo 2^32 without a jump, also when the tick count does.
    return clock_.TickMs() * kTicksPerMs;
}
