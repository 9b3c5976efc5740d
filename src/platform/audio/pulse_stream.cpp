#include "platform/audio/pulse_stream.h"

#include <algorithm>
#include <utility>

#include "platform/audio/pulse_audio.h"
#include "platform/audio/pulse_support.h"

namespace {

constexpr pa_usec_t kMovedByServer = 1'000'000;
constexpr pa_usec_t kLongestCycle = 100'000;
constexpr pa_usec_t kShortestQuestionInterval = 10'000;
constexpr pa_usec_t kLongestQuestionInterval = 1'000'000;
constexpr uint32_t kReportedLatencyMs = 25;
constexpr pa_usec_t kServersReserve = 1'000;
constexpr pa_usec_t kServingInterval = 3'000;

// PipeWire's devices work in steps of a power of two, which all streams must allow. So many samples
// allow 256 at 44.1 kHz too: with 128 the sound breaks up on busy machines.
uint32_t PipeWireCycle(uint32_t rate) {
    return rate * 6 / 1000;
}

}  // namespace

PulseStream::PulseStream(PulseAudio& owner, pa_context* context, uint32_t rate,
                         const pa_channel_map* channels)
    : owner_(owner), rate_(rate) {
    const pa_sample_spec format{PA_SAMPLE_S16NE, rate, channels ? channels->channels : uint8_t{1}};
    stream_ = pa_stream_new(context, "Voice", &format, channels);
    if (!stream_) return;
    pa_stream_set_state_callback(
        stream_,
        [](pa_stream*, void* loop) {
            pa_threaded_mainloop_signal(static_cast<pa_threaded_mainloop*>(loop), 0);
        },
        owner.loop_);
    pa_stream_set_moved_callback(
        stream_,
        [](pa_stream* stream, void* context) {
            auto* const self = static_cast<PulseStream*>(context);
            self->deviceBefore_ = std::exchange(self->device_, pa_stream_get_device_index(stream));
            self->movedAt_ = pa_rtclock_now();
        },
        this);
    pa_stream_set_latency_update_callback(
        stream_, [](pa_stream*, void* self) { static_cast<PulseStream*>(self)->OnTiming(); }, this);
}

bool PulseStream::WaitUntilReady() {
    if (!stream_) return false;
    owner_.WaitUntil([this] { return pa_stream_get_state(stream_) != PA_STREAM_CREATING; });
    if (IsGone()) return false;
    ownDevice_ = device_ = pa_stream_get_device_index(stream_);
    return true;
}

// The server takes the sound of a device that vanishes to another one just before it says so.
void PulseStream::OnDeviceGone(uint32_t index) {
    const bool hasJustMoved = pa_rtclock_now() - movedAt_ < kMovedByServer;
    if (index == device_ || (index == deviceBefore_ && hasJustMoved)) hasLostDevice_ = true;
}

PcmStream::Place PulseStream::GetPlace(const std::string& selected) {
    const PulseLock lock(owner_.loop_);
    if (hasLostDevice_ || IsGone()) return Place::Lost;
    const bool isRedirected = !owner_.monitor_.empty();
    if (device_ == ownDevice_ || isRedirected) return Place::Own;
    const char* const name = pa_stream_get_device_name(stream_);
    return name && selected == name ? Place::Lost : Place::Moved;
}

void PulseStream::Close() {
    const PulseLock lock(owner_.loop_);
    if (!stream_) return;
    pa_stream_set_state_callback(stream_, nullptr, nullptr);
    pa_stream_set_moved_callback(stream_, nullptr, nullptr);
    pa_stream_set_latency_update_callback(stream_, nullptr, nullptr);
    pa_stream_set_write_callback(stream_, nullptr, nullptr);
    pa_stream_set_read_callback(stream_, nullptr, nullptr);
    pa_stream_disconnect(stream_);
    pa_stream_unref(std::exchange(stream_, nullptr));
    ReturnBlocks();
}

bool PulseStream::IsGone() const {
    return !stream_ || pa_stream_get_state(stream_) != PA_STREAM_READY;
}

void PulseStream::Cork(bool cork) {
    Forget(pa_stream_cork(stream_, cork, nullptr, nullptr));
}

bool PulseStream::Start() {
    const PulseLock lock(owner_.loop_);
    if (IsGone()) return false;
    Cork(false);
    return true;
}

void PulseStream::Stop() {
    const PulseLock lock(owner_.loop_);
    if (!IsGone()) {
        Cork(true);
        Forget(pa_stream_flush(stream_, nullptr, nullptr));
    }
    ReturnBlocks();
}

bool PulseStream::Queue(PcmBlock& block) {
    const PulseLock lock(owner_.loop_);
    if (IsGone()) return false;
    Accept(block);
    blocks_.Add(block);
    return true;
}

bool PulseStream::Position(uint32_t& samples) {
    const PulseLock lock(owner_.loop_);
    if (IsGone()) return false;
    // The server's clock is an estimate, which may turn out too high.
    reported_ = std::max(reported_, Reached());
    samples = uint32_t(reported_);
    return true;
}

void PulseStream::OnExchange() {
    const pa_usec_t now = pa_rtclock_now();
    if (now - std::exchange(lastExchange_, now) > kLongestCycle) {
        clock_.Forget();
        nextQuestion_ = now;
        questionInterval_ = kShortestQuestionInterval;
    }
    if (now < nextQuestion_) return;
    nextQuestion_ = now + questionInterval_;
    questionInterval_ = std::min(2 * questionInterval_, kLongestQuestionInterval);
    Forget(pa_stream_update_timing_info(stream_, nullptr, nullptr));
}

void PulseStream::OnTiming() {
    const pa_timing_info* const timing = pa_stream_get_timing_info(stream_);
    if (!timing) return;
    if (!timing->playing) {
        nextQuestion_ = 0;  // it begins any moment
        return;
    }
    const int64_t buffered = (timing->write_index - timing->read_index) /
                             int64_t(pa_frame_size(pa_stream_get_sample_spec(stream_)));
    clock_.Set(PositionBehind(buffered, *timing),
               pa_rtclock_now() - pa_timeval_age(&timing->timestamp));
}

uint64_t PulseStream::DevicePosition() const {
    return clock_.Position(std::min(pa_rtclock_now(), lastExchange_ + kLongestCycle));
}

PulseRenderStream::PulseRenderStream(PulseAudio& owner, const std::string& device, uint32_t rate)
    : PulseStream(owner, owner.context_, rate, nullptr) {
    if (!stream_) return;
    pa_stream_set_write_callback(
        stream_,
        [](pa_stream*, size_t bytes, void* self) {
            static_cast<PulseRenderStream*>(self)->OnRequest(bytes);
        },
        this);
    const uint32_t tenMs = rate / 100 * 2;
    // With a target of 20 ms the server would wake up without end.
    const uint32_t target = owner.isPipeWire_ ? 2 * tenMs + 2 * PipeWireCycle(rate) * 2 : 3 * tenMs;
    const pa_buffer_attr buffer{uint32_t(-1), target, 0, tenMs, uint32_t(-1)};
    int flags = PA_STREAM_START_CORKED | PA_STREAM_ADJUST_LATENCY;
    const PulseAudio::Session& session = owner.session_;
    pa_cvolume volume;
    pa_cvolume_set(&volume, 1, session.volume.Raw());
    if (session.hasMute) flags |= session.mute ? PA_STREAM_START_MUTED : PA_STREAM_START_UNMUTED;
    pa_stream_connect_playback(stream_, device.c_str(), &buffer, pa_stream_flags_t(flags),
                               session.hasVolume ? &volume : nullptr, nullptr);
}

PulseRenderStream::~PulseRenderStream() {
    const PulseLock lock(owner_.loop_);
    std::erase(owner_.playing_, this);
    if (timer_) pa_threaded_mainloop_get_api(owner_.loop_)->time_free(timer_);
    Close();
}

void PulseRenderStream::Accept(PcmBlock& block) {
    queued_ += block.samples;
    block.end = queued_;
    if (!next_) next_ = &block;
}

void PulseRenderStream::ReturnBlocks() {
    while (blocks_.First()) blocks_.FinishFirst();
    next_ = nullptr;
    nextOffset_ = 0;
    queued_ = QueuedBefore(written_);
}

void PulseRenderStream::OnRequest(size_t bytes) {
    OnExchange();
    deadline_ = pa_rtclock_now() + Patience();
    Serve(bytes);
}

// What there is goes to the server as it comes, so that no late moment of this thread or of the
// engine's holds up more than the last of it.
void PulseRenderStream::Serve(size_t bytes) {
    const pa_usec_t now = pa_rtclock_now();
    if (now >= deadline_) return Fill(bytes);
    Write(std::min<size_t>(Needed(bytes), (queued_ - QueuedBefore(written_)) * 2));
    const pa_usec_t next = now + std::min(deadline_ - now, kServingInterval);
    if (timer_) return pa_context_rttime_restart(owner_.context_, timer_, next);
    timer_ = pa_context_rttime_new(
        owner_.context_, next,
        [](pa_mainloop_api*, pa_time_event*, const timeval*, void* context) {
            auto* const self = static_cast<PulseRenderStream*>(context);
            if (!self->IsGone()) self->Serve(pa_stream_writable_size(self->stream_));
        },
        this);
}

void PulseRenderStream::Fill(size_t bytes) {
    Write(Needed(bytes));
    // It falls slowly: a late answer of ours makes it look shorter.
    const uint64_t played = std::min(DevicePosition(), written_);
    if (IsSteady()) reserve_ = std::max(reserve_ - reserve_ / 1024, written_ - played);
}

void PulseRenderStream::Write(size_t bytes) {
    while (bytes >= 2) {
        void* out = nullptr;
        size_t size = bytes;
        if (pa_stream_begin_write(stream_, &out, &size) < 0 || size < 2) return;
        size = std::min(size, bytes) & ~size_t{1};
        Take({static_cast<int16_t*>(out), size / 2});
        if (pa_stream_write(stream_, out, size, nullptr, 0, PA_SEEK_RELATIVE) < 0) return;
        bytes -= size;
    }
}

int64_t PulseRenderStream::PositionBehind(int64_t buffered, const pa_timing_info& timing) const {
    return int64_t(written_) - buffered - int64_t(timing.sink_usec * rate_ / 1'000'000);
}

void PulseRenderStream::Take(std::span<int16_t> out) {
    while (next_ && !out.empty()) {
        const size_t count = std::min<size_t>(out.size(), next_->samples - nextOffset_);
        std::copy_n(next_->data + nextOffset_, count, out.begin());
        out = out.subspan(count);
        written_ += count;
        nextOffset_ += count;
        if (nextOffset_ < next_->samples) return;
        next_ = next_->next;
        nextOffset_ = 0;
    }
    std::ranges::fill(out, 0);
    AddSilence(out.size());
}

void PulseRenderStream::AddSilence(uint64_t count) {
    if (!count) return;
    Silence& last = silences_[(firstSilence_ + silenceCount_ - 1) % silences_.size()];
    if (silenceCount_ && last.end == written_) {
        last.end += count;
    } else {
        if (silenceCount_ == silences_.size()) ForgetSilenceBefore(silences_[firstSilence_].end);
        silences_[(firstSilence_ + silenceCount_++) % silences_.size()] = {written_,
                                                                           written_ + count};
    }
    written_ += count;
}

void PulseRenderStream::ForgetSilenceBefore(uint64_t position) {
    while (silenceCount_ && silences_[firstSilence_].end <= position) {
        oldSilence_ += silences_[firstSilence_].end - silences_[firstSilence_].begin;
        firstSilence_ = (firstSilence_ + 1) % silences_.size();
        --silenceCount_;
    }
}

uint64_t PulseRenderStream::QueuedBefore(uint64_t position) const {
    uint64_t silent = oldSilence_;
    for (uint32_t i = 0; i < silenceCount_; ++i) {
        const Silence& silence = silences_[(firstSilence_ + i) % silences_.size()];
        if (silence.begin >= position) break;
        silent += std::min(silence.end, position) - silence.begin;
    }
    return position > silent ? position - silent : 0;
}

// PipeWire counts as played what it has just taken, though that only begins to sound.
uint64_t PulseRenderStream::CycleSamples() const {
    const pa_buffer_attr* const buffer = pa_stream_get_buffer_attr(stream_);
    if (!owner_.isPipeWire_ || !buffer || buffer->tlength < 2 * buffer->minreq) return 0;
    return (buffer->tlength - 2 * buffer->minreq) / 2;
}

// PipeWire keeps 20 ms more than a cycle. With long cycles 2 ms will do: it takes them on time.
// After a late one it takes two at once, and where that costs little delay it has them.
// PulseAudio gets all that it asks for, as it would ask for the rest again at once.
size_t PulseRenderStream::Needed(size_t bytes) const {
    if (!HasLongCycles()) return bytes;
    const uint64_t cycle = CycleSamples(), spare = rate_ * 18 / 1000;
    const bool holdsTwo = cycle < rate_ * 12 / 1000;
    return bytes - std::min<size_t>(bytes, 2 * (holdsTwo ? spare - cycle : spare));
}

// PipeWire asks for a whole cycle as soon as it has taken one. What comes shortly before it takes
// the next one is early enough.
pa_usec_t PulseRenderStream::Patience() const {
    return HasLongCycles() ? CycleSamples() * 1'000'000 / rate_ - kServersReserve : 0;
}

// What the server holds beyond the usual is left out, so that there is always enough left for its
// next request; where it holds less, less is queued.
uint64_t PulseRenderStream::Reached() {
    // What the server has asked for already counts as if it had been handed over.
    const uint64_t asked = Needed(pa_stream_writable_size(stream_)) / 2;
    const uint64_t played = std::min(DevicePosition(), written_ + asked);
    if (!played) return reported_;  // not known yet, or again
    const uint64_t heard = std::min(played - std::min(CycleSamples(), played), written_);
    heard_ = QueuedBefore(heard);
    while (blocks_.First() && blocks_.First()->end <= heard_) blocks_.FinishFirst();
    ForgetSilenceBefore(heard);
    // The rarer its requests, the more rarely a late moment of ours meets one.
    const uint64_t usual = rate_ / 1000 * kReportedLatencyMs + CycleSamples() / 12;
    const uint64_t reached = played + (reserve_ ? reserve_ : usual);
    const uint64_t position =
        std::clamp(reached - std::min(usual, reached), heard, written_ + asked);
    return std::min(QueuedBefore(position), queued_);
}

// Not the sink's latency now: it swings with the server's own buffers, and the position never goes
// back with it.
uint32_t PulseRenderStream::ExcessLatencyMs() {
    const PulseLock lock(owner_.loop_);
    return uint32_t((reported_ - heard_) * 1000 / rate_);
}

// Servers mix channels down in different ways, some too loud: it is done here.
PulseCaptureStream::PulseCaptureStream(PulseAudio& owner, PulseConnection connection,
                                       const std::string& device, uint32_t rate)
    : PulseStream(owner, connection.get(), rate, owner.FindChannels(device)),
      connection_(std::move(connection)),
      device_(device),
      mix_(stream_ ? pa_stream_get_sample_spec(stream_)->channels : 1) {
    if (!stream_) return;
    pa_stream_set_read_callback(
        stream_,
        [](pa_stream*, size_t, void* self) { static_cast<PulseCaptureStream*>(self)->Read(); },
        this);
    const uint32_t any = uint32_t(-1);
    const uint32_t piece = owner.isPipeWire_ ? PipeWireCycle(rate) : rate / 100;
    const pa_buffer_attr buffer{any, any, any, any, piece * 2 * mix_.Channels()};
    const int flags = PA_STREAM_START_CORKED | PA_STREAM_ADJUST_LATENCY;
    const std::string& source = owner.monitor_.empty() ? device : owner.monitor_;
    pa_stream_connect_record(stream_, source.c_str(), &buffer, pa_stream_flags_t(flags));
    owner.recording_.push_back(this);
}

PulseCaptureStream::~PulseCaptureStream() {
    const PulseLock lock(owner_.loop_);
    std::erase(owner_.recording_, this);
    Close();
    connection_.reset();
}

void PulseCaptureStream::ReturnBlocks() {
    while (blocks_.First()) blocks_.FinishFirst(std::exchange(filled_, 0));
}

void PulseCaptureStream::Read() {
    const void* data = nullptr;
    size_t bytes = 0;
    while (pa_stream_peek(stream_, &data, &bytes) >= 0 && bytes > 0) {
        Put(static_cast<const int16_t*>(data), bytes / 2 / mix_.Channels());
        pa_stream_drop(stream_);
    }
    OnExchange();
}

int64_t PulseCaptureStream::PositionBehind(int64_t buffered, const pa_timing_info& timing) const {
    return int64_t(read_) + buffered + int64_t(timing.source_usec * rate_ / 1'000'000);
}

uint64_t PulseCaptureStream::Reached() {
    const uint64_t recorded = DevicePosition();
    return taken_ + (recorded > read_ ? recorded - read_ : 0);
}

// Null data is a hole in what was recorded. What finds no block is lost, and not counted.
void PulseCaptureStream::Put(const int16_t* data, size_t frames) {
    read_ += frames;
    while (PcmBlock* const block = frames ? blocks_.First() : nullptr) {
        const size_t part = std::min<size_t>(frames, block->samples - filled_);
        int16_t* const out = block->data + filled_;
        if (data) {
            mix_.Mix(data, {out, part});
            data += part * mix_.Channels();
        } else {
            std::fill_n(out, part, 0);
        }
        frames -= part;
        taken_ += part;
        filled_ += part;
        if (filled_ == block->samples) blocks_.FinishFirst(std::exchange(filled_, 0));
    }
}
