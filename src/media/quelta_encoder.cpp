/*
 * Cuts incoming samples into packets, encodes them and passes them to the outgoing queue, along
 * with key events and parity packets. PushSamples fills frame_; HandleFrame stamps a full packet
 * and chooses between tone, key event, silence and voice; EncodeFrame and SendVoice do the rest
 * for voice. Voice and key events get their sequence numbers in Send, while parity packets come
 * back from fec_ through PushMediaPacket. PushSamples, the key calls and SetParams take lock_; the
 * codec, grouping, FEC and rate setters take none themselves, and SetParams calls them under it.
 * PrepareBuffers must follow whatever changes the size of a packet, because encoding relies on its
 * buffers.
 */
#include "media/quelta_encoder.h"

#include <algorithm>

#include "base/codec_types.h"
#include "base/ntp_time.h"
#include "media/activity_marking.h"

namespace {

constexpr int32_t kInvalidArgument = -2;
constexpr int32_t kInvalidEncoder = -6;
constexpr int32_t kKeyQueueFull = -26;
constexpr int32_t kListRefused = -29;
constexpr int32_t kKeyRefused = -41;

// Holds only until a codec is chosen; PrepareBuffers then lowers the grouping to that codec's own
// limit.
constexpr uint32_t kMaxGroupingWithoutCodec = 12;
constexpr uint8_t kKeyVolume = 16;
constexpr uint32_t kTicksPerMs = 8;
constexpr uint32_t kReleasedTone = 40;  // ticks: ends the tone as soon as it may end
constexpr uint32_t kMicrosPerTick = 125;

std::string LogFileName(uint32_t channelHandle) {
    return "QueltaEncoder." + std::to_string(channelHandle) + ".log";
}

// Video codecs have no place here.
bool IsSoundType(uint32_t codecType) {
    // One of the two bits is enough. Type 0 has neither and is refused too.
    return (codecType & 0x30000) != 0;
}

}  // namespace

tQueltaEncoder::tQueltaEncoder(uint32_t channelHandle, tiBeforeFecPreparer* beforeFec,
                               const Clock& clock)
    : log_(LogFileName(channelHandle), "Quelta Encoder", clock, LogRepeats::All),
      clock_(clock),
      beforeFec_(beforeFec),
      inputRate_(ZEL_RATE_16000),
      clockRef_(std::make_shared<tCallbackRef>([this] { return GetClockInfo(); })) {
    // The converter needs its rates first: choosing the codec sizes narrow_ by what to8k_ can put
    // out.
    to8k_.SetRates(inputRate_, ZEL_RATE_8000);
    SetCurrCodec(CT_ZANT_V2_5);
    Reset(false, 0, 0, false);
}

tQueltaEncoder::~tQueltaEncoder() {
    // The callback holds a bare pointer to this object, while clockRef_ is shared and may outlive
    // it, so the link is cut before the members go.
    clockRef_->Detach();
}

// Pending samples, keys and tones are dropped in any case. With timestampOnly the sequence numbers
// run on; without keepFec the parity encoder goes together with its scheme, and SetFECType has to
// be called again.
void tQueltaEncoder::Reset(bool keepFec, uint32_t timestamp, uint16_t sequence,
                           bool timestampOnly) {
    tLockGuard guard(lock_);
    LogPrintfSafe(&log_, kLogWarnings, "tQueltaEncoder::Reset");
    activity_.Init(16000.0, 4.0, 40.0);
    filled_ = 0;
    classifier_.Reset();
    keys_.Reset();
    tones_.Stop(true);
    PlaceTimestamp(timestamp);
    if (!timestampOnly) sequence_ = sequence;
    if (!keepFec) fec_.reset();
}

void tQueltaEncoder::SetTimestamp(uint32_t timestamp) {
    tLockGuard guard(lock_);
    PlaceTimestamp(timestamp);
}

// HandleFrame takes nextTimestamp_ before advancing it, so the next packet carries exactly this
// value. The wall clock belonged to the old timestamp and is cleared with it.
void tQueltaEncoder::PlaceTimestamp(uint32_t timestamp) {
    timestamp_ = nextTimestamp_ = timestamp;
    wallClock_ = 0;
    markerPending_ = true;
}

// Both values belong to the packet framed last, so they name the same moment. Without stamping,
// wallClock keeps its default.
tClockInfo tQueltaEncoder::GetClockInfo() const {
    tClockInfo info{.timestamp = static_cast<uint32_t>(timestamp_)};
    if (stampWallClock_) info.wallClock = wallClock_;
    return info;
}

// Takes any number of samples and keeps the rest for the next call. With packets of 480, a push of
// 320 only fills; the next 320 complete one packet and leave 160 waiting.
void tQueltaEncoder::PushSamples(std::span<const int16_t> samples) {
    tLockGuard guard(lock_);
    if (!instance_) {
        // Without a codec nothing may wait, or old sound would lead the first packet of the next
        // codec.
        filled_ = 0;
        return;
    }
    const size_t packet = instance_->InputSamples(grouping_);
    const uint32_t duration = instance_->TimestampIncrement(grouping_);
    // A packet of no samples would always count as full, and the loop below would never end.
    if (packet == 0) return;
    while (true) {
        // After packets became shorter, the samples waiting go out first. With 900 waiting and
        // packets of 320, two are sent before the remaining 260 are topped up from the input.
        if (filled_ < packet) {
            const size_t count = std::min(packet - filled_, samples.size());
            const auto place = frame_.begin() + static_cast<ptrdiff_t>(filled_);
            // What is said while muted isn't even heard when a tone fades in, or in the rest of a
            // packet that goes out after the unmuting.
            if (mute_)
                std::fill_n(place, count, int16_t{0});
            else
                std::copy_n(samples.begin(), count, place);
            samples = samples.subspan(count);
            filled_ += count;
        }
        if (filled_ < packet) return;
        HandleFrame(std::span(frame_).first(packet), duration);
        // More than a packet is there only after packets became shorter.
        std::copy(frame_.begin() + packet, frame_.begin() + filled_, frame_.begin());
        filled_ -= packet;
    }
}

// Lets time pass without sound. The part of a packet that is dropped counts as well, so the
// timestamps stay in step: at 16 kHz, 100 samples waiting and 220 skipped advance them by 160
// ticks.
void tQueltaEncoder::SkipSamples(size_t count) {
    tLockGuard guard(lock_);
    const uint64_t skipped = filled_ + count;
    nextTimestamp_ += skipped * GetSampleRateHz(ZEL_RATE_8000) / GetSampleRateHz(inputRate_);
    filled_ = 0;
    markerPending_ = true;
}

void tQueltaEncoder::HandleFrame(std::span<int16_t> samples, uint32_t duration) {
    // timestamp_ stays at this packet while it is handled, since parity packets and events are
    // placed by it. The next one moves on even if nothing is sent, so silence shows as a gap in
    // time.
    timestamp_ = nextTimestamp_;
    nextTimestamp_ += duration;
    framedMs_ = clock_.TickMs();
    // The packet's last sample has just come in, so its first is one duration older: 160 ticks are
    // 20000 microseconds.
    if (stampWallClock_)
        wallClock_ = MicrosecondsToNtp(clock_.WallMicros() - uint64_t{duration} * kMicrosPerTick);

    const auto timestamp = static_cast<uint32_t>(timestamp_);
    // inBand_ decides which of the two is asked. A tone is written into the samples and then
    // encoded like voice, while a key event takes the place of the voice packet.
    const bool isTone = inBand_ && keys_.GenerateInBand(timestamp, tones_, inputRate_, samples);
    const bool isKey = !inBand_ && keys_.PacketizeFrame(timestamp, duration);
    // Tones are sent even when the voice is muted.
    if (isKey || (mute_ && !isTone))
        markerPending_ = true;
    else
        EncodeFrame(samples);
}

void tQueltaEncoder::EncodeFrame(std::span<const int16_t> samples) {
    // Classifying costs a rate conversion, so it is done only when the packet's marking or the
    // codec uses the result.
    const tSpeech speech = activityMarking_ || CodecWantsActivity() ? Classify(samples) : tSpeech{};
    ShowToHook(samples, speech);
    const uint32_t size = instance_->Encode(payload_, samples, grouping_, speech.codecFlag);
    // When the codec yields nothing, no sequence number is used and a pending marker waits for the
    // next packet that does go out.
    if (size > 0) SendVoice(std::span(payload_).first(size), speech.marking);
}

bool tQueltaEncoder::CodecWantsActivity() const {
    return codecType_ == CT_ZANT_V2_5 && (instance_->GetFormat().options & kZantOptionDtx);
}

// The codec gets the class alone; the marking adds activity as bit 3. Class 2 with activity gives
// 2 and 10. If the converter yields no samples, the class is 0.
tQueltaEncoder::tSpeech tQueltaEncoder::Classify(std::span<const int16_t> samples) {
    const size_t count = to8k_.Process(samples, narrow_);
    const int32_t speechClass = count ? classifier_.Process(std::span(narrow_).first(count)) : 0;
    const int32_t activity = activity_.IsActive(samples) ? 8 : 0;
    return {static_cast<uint16_t>(speechClass), static_cast<uint8_t>(activity | speechClass)};
}

void tQueltaEncoder::ShowToHook(std::span<const int16_t> samples, const tSpeech& speech) {
    if (!hook_.HasSinks()) return;
    tAudioHookBlock block{};
    block.flags = 2;
    // The class is passed on only while marking is on; otherwise speech may be just the default.
    if (activityMarking_) {
        block.flags |= ZEL_HOOK_CLASS;
        block.speech_class = speech.marking & 7;
    }
    block.rate = inputRate_;
    block.count = static_cast<uint32_t>(samples.size());
    // Points into frame_, which later samples overwrite, so the pointer is good only for the
    // length of the call.
    block.samples = samples.data();
    hook_.Dispatch(block);
}

void tQueltaEncoder::SendVoice(std::span<uint8_t> payload, uint8_t marking) {
    RTP_Packet packet;
    packet.codecType = codecType_;
    packet.payload = payload.data();
    packet.payloadSize = static_cast<uint32_t>(payload.size());
    packet.mediaTimestamp = packet.rtpTimestamp = timestamp_;
    packet.arrivalTime = framedMs_;
    packet.marker = markerPending_;
    // Cleared only here, where a packet has taken the marker along.
    markerPending_ = false;
    if (activityMarking_) {
        packet.hasExtension = 1;
        packet.extProfile = MakeActivityProfile(marking);
    }
    if (stampWallClock_) {
        packet.hasWallClock = 1;
        packet.wallClock = wallClock_;
    }
    // Send comes first because it assigns the sequence number, which the packet must have when it
    // reaches fec_. If the preparer declines, the packet has still been sent and is only left out
    // of the parity.
    Send(packet);
    if (fec_ && (!beforeFec_ || beforeFec_->PrepareBeforeFEC(packet))) fec_->Encode(packet, this);
}

void tQueltaEncoder::Send(RTP_Packet& packet) {
    // Voice and key events share this counter. A number is used up even when no queue is set.
    packet.sequence = sequence_++;
    LogPrintfSafe(&log_, kLogFull, "PushPacketToOutgoingQueue|id:%08X|%c% 6d|% 8d", packet.source,
                  packet.marker ? '*' : ' ', packet.sequence,
                  static_cast<int32_t>(packet.mediaTimestamp));
    if (outgoing_) outgoing_->PushMediaPacket(packet);
}

// Receives what fec_ produces, since SendVoice hands it this object as the sink. The packets take
// the time of the voice packet just sent. Their sequence number is left alone, so parity leaves no
// holes in the numbering of voice.
bool tQueltaEncoder::PushMediaPacket(RTP_Packet& packet) {
    if (packet.isFec) packet.codecType = TAV_FEC;
    packet.mediaTimestamp = packet.rtpTimestamp = timestamp_;
    packet.arrivalTime = framedMs_;
    return outgoing_ && outgoing_->PushMediaPacket(packet);
}

// Voice pauses while a key is sent as events, so the codec, converter and classifier start afresh
// rather than carry on from sound before the gap. The end of an event needs nothing more.
void tQueltaEncoder::OnEventState(bool started) {
    if (!started) return;
    if (instance_) instance_->Reset();
    to8k_.Reset();
    classifier_.Reset();
}

// The payload must hold at least four bytes. The packet points to a copy on the stack, which lasts
// until Send returns.
void tQueltaEncoder::SendEventPacket(uint32_t timestamp, std::span<const uint8_t> payload,
                                     bool marker) {
    std::array<uint8_t, 4> bytes;
    std::copy_n(payload.begin(), bytes.size(), bytes.begin());
    RTP_Packet packet;
    packet.codecType = CT_DTMF;
    packet.payload = bytes.data();
    packet.payloadSize = bytes.size();
    packet.marker = marker;
    const uint64_t now = timestamp_;
    // Widens the 32-bit timestamp to the 64-bit value nearest to now, so that a wrap in between
    // does no harm: with now at 0x100000010, 0xFFFFFFF0 is 32 ticks back and becomes 0x0FFFFFFF0.
    packet.mediaTimestamp = packet.rtpTimestamp =
        now + static_cast<uint64_t>(
                  int64_t{static_cast<int32_t>(timestamp - static_cast<uint32_t>(now))});
    Send(packet);
}

// The duration is in ticks. The log keeps the exact reason for a refusal, while the caller gets
// the general code.
int32_t tQueltaEncoder::Queue(uint32_t event, uint32_t duration) {
    if (keys_.Push(event, duration, kKeyVolume)) return 0;
    log_.SetError(kKeyQueueFull);
    return kKeyRefused;
}

void tQueltaEncoder::StopKey() {
    keys_.Stop(inBand_ ? kReleasedTone : 0);
}

int32_t tQueltaEncoder::PushDTMF(uint32_t event, uint32_t durationMs) {
    tLockGuard guard(lock_);
    log_.SetError(0);
    LogPrintfSafe(&log_, kLogFull, "tiDTMFEncoder::Push(Channel=%p; Event=%d; Duration=%u)",
                  static_cast<void*>(this), event, durationMs);
    // 100 ms become 800 ticks.
    return Queue(event, durationMs * kTicksPerMs);
}

int32_t tQueltaEncoder::StartDTMF(uint32_t event) {
    tLockGuard guard(lock_);
    log_.SetError(0);
    LogPrintfSafe(&log_, kLogFull, "tiDTMFEncoder::Start(Channel=%p; Event=%d)",
                  static_cast<void*>(this), event);
    // Ends a key still held before the new one is queued. The new one gets length 0, as its end
    // isn't known until StopKey.
    StopKey();
    return Queue(event, 0);
}

int32_t tQueltaEncoder::StopDTMF() {
    tLockGuard guard(lock_);
    log_.SetError(0);
    LogPrintfSafe(&log_, kLogFull, "tiDTMFEncoder::Stop(Channel=%p)", static_cast<void*>(this));
    StopKey();
    return 0;
}

bool tQueltaEncoder::IsRedundantDTMFEnabled() const {
    tLockGuard guard(lock_);
    return redundantKeys_;
}

void tQueltaEncoder::SetRedundantDTMFEnabled(bool enabled) {
    tLockGuard guard(lock_);
    log_.SetError(0);
    LogPrintfSafe(&log_, kLogFull, "tiDTMFEncoder::SetRedundantEnabled(Channel=%p; Enabled=%d)",
                  static_cast<void*>(this), enabled);
    redundantKeys_ = enabled;
}

bool tQueltaEncoder::IsInBandDTMFEnabled() const {
    tLockGuard guard(lock_);
    return inBand_;
}

void tQueltaEncoder::SetInBandDTMFEnabled(bool enabled) {
    tLockGuard guard(lock_);
    log_.SetError(0);
    LogPrintfSafe(&log_, kLogFull, "tiDTMFEncoder::SetInBandSendingEnabled(Channel=%p; Enabled=%d)",
                  static_cast<void*>(this), enabled);
    // Takes effect with the next packet, and also decides how StopKey ends a key.
    inBand_ = enabled;
}

// Adds the codec to the list without selecting it. A type that is already there counts as a bad
// argument, apart from a refusal by the list itself.
bool tQueltaEncoder::RegisterCodec(const tiSoundEncoderClass* codecClass, uint32_t codecType) {
    const tLogScope scope(&log_, kLogWarnings, "Quelta::tEncoder::RegisterCodec(Codec=%d)",
                          codecType);
    int32_t error = 0;
    if (!codecClass || !IsSoundType(codecType) || codecs_.Find(codecType))
        error = kInvalidArgument;
    else if (!codecs_.Register(codecType, codecClass))
        error = kListRefused;
    log_.SetError(error);
    return error == 0;
}

bool tQueltaEncoder::UnregisterCodec(uint32_t codecType) {
    const tLogScope scope(&log_, kLogWarnings, "Quelta::tEncoder::UnregisterCodec(Codec=%d)",
                          codecType);
    if (!IsSoundType(codecType)) {
        log_.SetError(kInvalidArgument);
        return false;
    }
    // Held across both steps, so that no packet is encoded between the codec leaving the list and
    // its instance going.
    tLockGuard guard(lock_);
    const bool removed = codecs_.Unregister(codecType);
    // The instance was made from the class being removed. Without it, PushSamples discards its
    // input until another codec is chosen.
    if (codecType == codecType_) {
        codecType_ = 0;
        instance_.reset();
    }
    log_.SetError(removed ? 0 : kListRefused);
    return removed;
}

bool tQueltaEncoder::SetCurrCodec(uint32_t codecType) {
    const tLogScope scope(&log_, kLogWarnings, "tiEncoderControl::SetCurrCodec(Codec=%d)",
                          codecType);
    log_.SetError(0);
    // The running instance is kept, with its state and format.
    if (codecType == codecType_) return true;
    if (codecType == 0) {
        instance_.reset();
        codecType_ = 0;
        return true;
    }
    if (!codecs_.Find(codecType)) return false;

    // The new instance is tried out in full before it replaces the old one, so a failure leaves
    // the old codec at work.
    auto instance = tCodecInstance::Create(codecs_, codecType);
    // A codec that names no sizes could never fill a packet.
    if (!instance || instance->MaxFramesPerPacket() == 0 || !instance->SetInputRate(inputRate_)) {
        log_.SetError(kInvalidEncoder);
        return false;
    }
    codecType_ = codecType;
    instance_ = std::move(instance);
    // Loss and extra bit rate belong to this object and outlast the instances, so a new one has to
    // be told.
    instance_->ProtectAgainst(loss_, extraBitRate_);
    PrepareBuffers();
    return true;
}

// After every change of codec, format, grouping or rate.
void tQueltaEncoder::PrepareBuffers() {
    if (!instance_) return;
    // Comes before the sizes, which depend on it. The lower value stays: 12 cut to 6 remains 6
    // when a codec with a higher limit follows.
    grouping_ = std::min(grouping_, instance_->MaxFramesPerPacket());
    const size_t packet = instance_->InputSamples(grouping_);
    // The buffers only grow. frame_ may still hold more samples than the new, shorter packet, and
    // PushSamples has yet to send them.
    if (frame_.size() < packet) frame_.resize(packet);
    narrow_.resize(std::max(narrow_.size(), to8k_.MaxOutput(packet)));
    payload_.resize(std::max<size_t>(payload_.size(), instance_->MaxCodedSize(grouping_)));
}

// Needs an instance, which SetParams checks beforehand. Another format may change the packet's
// size, hence the new buffers.
bool tQueltaEncoder::SetCurrCodecParams(const tSoundFormat& format) {
    const tLogScope scope(&log_, kLogWarnings,
                          "tiEncoderControl::SetCurrCodecParams(pBuf=0x%p; Size=%d)",
                          static_cast<const void*>(&format), format.cbSize);
    if (!instance_->SetFormat(format)) return false;
    PrepareBuffers();
    return true;
}

void tQueltaEncoder::SetGrouping(uint32_t frames) {
    const tLogScope scope(&log_, kLogWarnings, "tiEncoderControl::SetGrouping(nGrouping=%d)",
                          frames);
    const uint32_t limit = instance_ ? instance_->MaxFramesPerPacket() : kMaxGroupingWithoutCodec;
    // 0 becomes 1. The limit is at least 1 when a codec is selected, because SetCurrCodec refuses
    // one that names 0.
    grouping_ = std::clamp(frames, 1u, limit);
    PrepareBuffers();
}

void tQueltaEncoder::SetFECType(const tFecScheme& scheme) {
    const tLogScope scope(&log_, kLogWarnings, "tiEncoderControl::SetFECType(%u+%u%s)",
                          scheme.dataCount, scheme.parityCount, scheme.interleave ? ",i" : "");
    const bool possible = scheme.IsOn() && scheme.dataCount <= tFecScheme::kMaxData &&
                          scheme.parityCount <= tFecScheme::kMaxParity;
    // A scheme beyond the limits turns protection off, just like one that is off.
    if (!possible) return fec_.reset();
    if (!fec_) fec_ = CreateRSEncoder();
    fec_->SetFecType(scheme);
}

bool tQueltaEncoder::SetInputRate(uint32_t rateCode) {
    if (rateCode == inputRate_) return true;
    if (GetSampleRateX10(rateCode) == 0) return false;
    // The codec is asked before anything changes, so its refusal leaves the old rate in force
    // everywhere.
    if (instance_ && !instance_->SetInputRate(rateCode)) return false;
    // Must precede PrepareBuffers, which sizes narrow_ by the converter's new ratio.
    to8k_.SetRates(rateCode, ZEL_RATE_8000);
    inputRate_ = rateCode;
    filled_ = 0;  // the samples of the old rate
    PrepareBuffers();
    return true;
}

// Applies only the fields that are set. The codec comes first, since the grouping limit, the rate
// and the format depend on it; if it can't be selected, nothing else is touched. With no codec
// selected, the fields before the format still take effect, though the result is kInvalidArgument.
int32_t tQueltaEncoder::SetParams(const tAudioEncoderParams& params) {
    const tLockGuard guard(lock_);
    if (params.codecType && !SetCurrCodec(*params.codecType)) return kInvalidArgument;
    if (params.fec) SetFECType(*params.fec);
    if (params.grouping) SetGrouping(*params.grouping);
    if (params.activityMarking) activityMarking_ = *params.activityMarking;
    if (params.mute) mute_ = *params.mute;
    // Only a real change clears the clock; repeating the setting keeps the time of the last
    // packet.
    if (params.wallClock && stampWallClock_ != *params.wallClock) {
        stampWallClock_ = *params.wallClock;
        wallClock_ = 0;
    }
    if (params.outgoingQueue) outgoing_ = *params.outgoingQueue;
    if (params.inputRate) SetInputRate(*params.inputRate);
    if (!instance_) return kInvalidArgument;
    if (params.codecFormat) SetCurrCodecParams(*params.codecFormat);
    return 0;
}

void tQueltaEncoder::ProtectAgainst(uint32_t lossPercent, uint32_t extraBitRate) {
    const tLockGuard guard(lock_);
    // Kept even without a codec, for SetCurrCodec to pass on later.
    loss_ = lossPercent;
    extraBitRate_ = extraBitRate;
    if (instance_) instance_->ProtectAgainst(loss_, extraBitRate_);
}

tAudioEncoderState tQueltaEncoder::GetState() const {
    const tLockGuard guard(lock_);
    tAudioEncoderState state{.codecType = codecType_,
                             .fec = fec_ ? fec_->GetFecType() : tFecScheme{},
                             .grouping = grouping_,
                             .activityMarking = activityMarking_};
    // Without a codec, the rate, format and codec fields keep their defaults.
    if (!instance_) return state;
    state.inputRate = instance_->InputRate();
    state.codecFormat = instance_->GetFormat();
    state.codec = &instance_->Encoder();
    return state;
}
