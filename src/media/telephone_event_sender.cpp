/*
 * Holds a ring of waiting keys and sends them one after another, either as event packets, frame by
 * frame, or as tones written into the samples. Push, Stop and Reset change just the queue and the
 * state; packets, tones and the calls of OnEventState come from the next PacketizeFrame or
 * GenerateInBand. There Pending turns into Running, and Idle follows once the queue is empty or a
 * stop was carried out. Both ways share the queue, the current key and elapsed_, its length so
 * far.
 */
#include "media/telephone_event_sender.h"

#include "media/tone_generator.h"

namespace {

constexpr int16_t kToneAmplitude = 16000;
constexpr uint32_t kHeldKeyYields = 2000;  // 250 ms, when others wait
// Between two equal keys. Gateways make tones of them, and without a pause those would be one.
constexpr uint32_t kEqualKeysApart = 480;
constexpr uint32_t kTap = 320;

}  // namespace

void tTelephoneEventSender::Clear(State state) {
    state_ = state;
    elapsed_ = packets_ = first_ = queued_ = 0;
}

bool tTelephoneEventSender::Push(uint32_t event, uint32_t duration, uint8_t volume) {
    if (queued_ == kMaxQueued) return false;
    if (state_ == State::Idle || state_ == State::Stopping) Clear(State::Pending);
    // The ring wraps: with first_ at 60 and 5 keys waiting, the new key goes to slot 1.
    queue_[(first_ + queued_++) % kMaxQueued] = {duration, event, volume};
    return true;
}

uint32_t& tTelephoneEventSender::LastQueuedDuration() {
    return queued_ ? queue_[(first_ + queued_ - 1) % kMaxQueued].duration : current_.duration;
}

void tTelephoneEventSender::Stop(uint32_t duration) {
    if (state_ != State::Running && state_ != State::Pending) return;
    uint32_t& last = LastQueuedDuration();
    // While Pending nothing was announced yet, so a held key becomes a tap of 320 (40 ms) instead
    // of vanishing, and a last key of another length drops the row without a report.
    if (duration != 0)
        last = duration;
    else if (state_ == State::Running)
        state_ = State::Stopping;
    else if (last == 0 || last == kTap)
        last = kTap;
    else
        Clear(State::Idle);
}

void tTelephoneEventSender::Reset() {
    // Clear zeroes packets_, and SendEnd does nothing without packets. Stop keeps that count, so
    // its key still gets its end packets.
    if (state_ != State::Idle) Clear(State::Stopping);
}

bool tTelephoneEventSender::TakeNext(uint32_t timestamp) {
    if (queued_ == 0) {
        first_ = 0;
        state_ = State::Idle;
        return false;
    }
    current_ = queue_[first_];
    first_ = (first_ + 1) % kMaxQueued;
    --queued_;
    start_ = timestamp;
    elapsed_ = 0;
    inProgress_ = true;
    return true;
}

// Puts a pause before the next key where it needs one.
bool tTelephoneEventSender::KeepApart(uint32_t timestamp) {
    // Unsigned, so it survives a timestamp that wraps. If the key ended at 8000 and the same one
    // is due at 8160, 160 have passed and a pause of 320 fills up the 480.
    const uint32_t pause = timestamp - lastEnd_;
    if (queued_ == 0 || queue_[first_].event != lastEvent_ || pause >= kEqualKeysApart)
        return false;
    current_ = {kEqualKeysApart - pause, kDtmfPause, 0};
    start_ = timestamp;
    inProgress_ = true;
    return true;
}

bool tTelephoneEventSender::PacketizeFrame(uint32_t timestamp, uint32_t frameDuration) {
    if (state_ == State::Idle) return false;
    if (state_ == State::Stopping) {
        SendEnd();
        Clear(State::Idle);
        output_.OnEventState(false);
        return false;
    }
    if (state_ == State::Pending) {
        output_.OnEventState(true);
        state_ = State::Running;
        inProgress_ = false;
    }
    if (!inProgress_ && !KeepApart(timestamp) && !TakeNext(timestamp)) {
        output_.OnEventState(false);
        return false;
    }
    // Includes the present frame: the first one of 160 already tells a length of 160.
    elapsed_ = timestamp - start_ + frameDuration;
    SendUpdate();
    return true;
}

bool tTelephoneEventSender::MustYield() const {
    return current_.duration == 0 && queued_ > 0 && elapsed_ >= kHeldKeyYields;
}

void tTelephoneEventSender::SendPacket(bool end, bool marker) {
    if (current_.event >= kDtmfPause) return;
    // The length goes out as its low 16 bits, high byte first: 65600 is sent as 64.
    const std::array<uint8_t, 4> payload{
        static_cast<uint8_t>(current_.event),
        static_cast<uint8_t>((end ? 0x80 : 0) | (current_.volume & 0x3F)),
        static_cast<uint8_t>(elapsed_ >> 8),
        static_cast<uint8_t>(elapsed_),
    };
    output_.SendEventPacket(start_, payload, marker);
}

void tTelephoneEventSender::SendUpdate() {
    SendPacket(false, packets_ == 0);
    ++packets_;
    if ((current_.duration != 0 && elapsed_ >= current_.duration) || MustYield()) SendEnd();
}

void tTelephoneEventSender::SendEnd() {
    if (packets_ == 0) return;
    // Three copies, so that the end survives the loss of one or two.
    for (int copy = 0; copy < 3; ++copy) SendPacket(true, false);
    if (current_.event != kDtmfPause) {
        lastEvent_ = current_.event;
        // Must be read before elapsed_ is zeroed. A pause leaves it alone, or KeepApart would
        // measure from the pause.
        lastEnd_ = start_ + elapsed_;
    }
    elapsed_ = packets_ = 0;
    inProgress_ = false;
}

bool tTelephoneEventSender::GenerateInBand(uint32_t timestamp, tToneGenerator& generator,
                                           uint32_t rateCode, std::span<int16_t> samples) {
    if (samples.empty() || state_ == State::Idle) return false;
    if (state_ == State::Stopping) {
        state_ = State::Running;
        first_ = queued_ = 0;
        generator.Stop(false);
    }
    bool fadeSpeech = false;
    if (state_ == State::Pending) {
        output_.OnEventState(true);
        state_ = State::Running;
        inProgress_ = false;
        fadeSpeech = true;
    }

    size_t written = 0;
    while (written < samples.size()) {
        if (!inProgress_) {
            if (!TakeNext(timestamp)) {
                generator.Stop(true);
                output_.OnEventState(false);
                return written > 0;
            }
            inProgress_ =
                generator.Start(current_.event, current_.duration, kToneAmplitude, fadeSpeech);
            // The next key is tried within the same frame, and fadeSpeech stays set until a key
            // really starts.
            if (!inProgress_) continue;
            fadeSpeech = false;
        }
        const size_t count = generator.Process(rateCode, samples.subspan(written));
        if (count == 0) inProgress_ = false;
        written += count;
        // Back to 1/8000 s: 480 samples at 48 kHz count as 80.
        elapsed_ += static_cast<uint32_t>(uint64_t{count} * 80000 / generator.RateX10());
    }
    // A key started as endless may have been given a length by Stop since; the generator doesn't
    // know that and must be told.
    const bool released = current_.duration != 0 && current_.duration < elapsed_;
    if (generator.IsEndless() && (released || MustYield())) generator.Stop(false);
    return true;
}
