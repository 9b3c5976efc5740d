/*
 * Simulates a speaker and a microphone that share one clock and one room. No thread drives them:
 * calls that depend on time or change what is heard first run CatchUp(), which makes up the
 * milliseconds since the last one. Each step mixes the running render streams, applies the volume
 * and stores the result in the room; running capture streams then get the microphone's sound plus
 * an echo from there. Streams and devices share lock_, and callbacks for sound and events run
 * while it is held.
 */
#include "platform/audio/virtual_audio.h"

#include <algorithm>
#include <array>
#include <utility>

#include "platform/audio/pcm_block_queue.h"
#include "platform/audio/rate_puller.h"
#include "platform/audio/virtual_files.h"

namespace {

constexpr uint32_t kStep = VirtualAudio::kRate / 1000;  // samples of one millisecond
constexpr uint32_t kRoomSize = 1 << 17;                 // holds the longest echo
constexpr uint32_t kReportedLatencyMs = 20;
// AddEcho() reaches back by the echo and by the step just played, hence one millisecond more.
static_assert(kRoomSize > (VirtualAudioSettings::kMaxEchoMs + 1) * kStep);

int16_t Clip(int32_t sample) {
    return int16_t(std::clamp(sample, -32768, 32767));
}

// The samples that a device takes or gives whose clock is off by so many ppm.
uint64_t PerMillionSeconds(uint32_t rate, int32_t ppm) {
    // Over a million seconds even a drift of 1 ppm is a whole number: 48000 Hz at +100 ppm gives
    // 48,004,800,000 samples.
    return rate * uint64_t(1'000'000 + ppm);
}

}  // namespace

class VirtualAudio::Stream : public PcmStream {
public:
    // Open() holds the lock meanwhile. The side keeps a bare pointer, which Close() must remove
    // before the stream dies.
    Stream(VirtualAudio& owner, Dir direction, std::string id)
        : owner_(owner), side_(owner.Of(direction)), id_(std::move(id)) {
        side_.streams.push_back(this);
    }

    bool Start() override {
        const tLockGuard guard(owner_.lock_);
        // Time that has passed belongs to the state before the start; without this the new stream
        // would play or record it too.
        owner_.CatchUp();
        if (IsGone()) return false;
        // The room stood still while nothing ran. Sound from before the pause would otherwise come
        // back as echo.
        if (!owner_.IsRunning()) std::ranges::fill(owner_.room_, 0);
        // A second Start() must not count the stream twice, as Halt() takes it off only once.
        if (!running_) ++side_.running;
        running_ = true;
        return true;
    }

    void Stop() override {
        const tLockGuard guard(owner_.lock_);
        owner_.CatchUp();
        Halt();
    }

    bool Queue(PcmBlock& block) override {
        const tLockGuard guard(owner_.lock_);
        // A block must not be played or filled in milliseconds that were over before it came.
        owner_.CatchUp();
        if (IsGone()) return false;
        Accept(block);
        blocks_.Add(block);
        return true;
    }

    bool Position(uint32_t& samples) override {
        const tLockGuard guard(owner_.lock_);
        owner_.CatchUp();
        if (IsGone()) return false;
        samples = uint32_t(Reached());
        return true;
    }

    Place GetPlace(const std::string&) override {
        const tLockGuard guard(owner_.lock_);
        return IsGone() ? Place::Lost : Place::Own;
    }

    uint32_t ExcessLatencyMs() override { return 0; }

    bool IsRunning() const { return running_; }
    const std::string& Id() const { return id_; }
    void Vanish() { vanished_ = true; }

protected:
    // By the destructors of the last class: until then the clock may still move the stream.
    void Close() {
        const tLockGuard guard(owner_.lock_);
        // Halt() calls the virtual Return(), which the base class's own destructor could no longer
        // reach.
        Halt();
        std::erase(side_.streams, this);
    }

    virtual void Accept(PcmBlock&) {}
    virtual uint64_t Reached() const = 0;
    virtual void Return() = 0;  // all blocks

    VirtualAudio& owner_;
    PcmBlockQueue blocks_;

private:
    // A vanished stream stays gone even if its device comes back, whereas failStreams can be
    // lifted again.
    bool IsGone() const { return vanished_ || side_.failStreams; }

    void Halt() {
        if (running_) --side_.running;
        running_ = false;
        Return();
    }

    Side& side_;
    const std::string id_;
    bool running_ = false;
    bool vanished_ = false;
};

class VirtualAudio::RenderStream final : public Stream {
public:
    // A fast speaker takes more than the nominal rate: at +100 ppm, 10,001 samples of the stream
    // make what 10,000 would at an exact clock.
    RenderStream(VirtualAudio& owner, std::string id, uint32_t rate)
        : Stream(owner, Dir::Render, std::move(id)),
          latencyMs_(owner.latencyMs_),
          puller_(PerMillionSeconds(rate, owner.settings_.speakerPpm),
                  PerMillionSeconds(kRate, 0)) {}
    ~RenderStream() override { Close(); }

    // Reached() accounts for up to 20 ms, and the rest is told here: a latency of 50 ms gives 30.
    uint32_t ExcessLatencyMs() override {
        return latencyMs_ > kReportedLatencyMs ? latencyMs_ - kReportedLatencyMs : 0;
    }

    // Plays one millisecond. A block is finished only when its last sample was taken latencyMs_
    // steps ago, so it stays queued while its sound is still inside the device.
    void AddTo(std::span<int32_t> mix) {
        for (int32_t& sample : mix) sample += puller_.Pull([this] { return Take(); });
        takenAt_[++step_ % takenAt_.size()] = taken_;
        while (blocks_.First() && blocks_.First()->end <= TakenBefore(latencyMs_)) {
            blocks_.FinishFirst();
        }
    }

private:
    void Accept(PcmBlock& block) override {
        queued_ += block.samples;
        block.end = queued_;
        // Blocks still in the queue may have been taken completely; then this one is next.
        if (!playing_) playing_ = &block;
    }

    uint64_t Reached() const override {
        return TakenBefore(std::min(latencyMs_, kReportedLatencyMs));
    }

    // Blocks go back at once, played or not. The position jumps to the end of all that was queued,
    // and the whole history with it, so that no latency leads back to an older count.
    void Return() override {
        while (blocks_.First()) blocks_.FinishFirst();
        playing_ = nullptr;
        taken_ = queued_;
        takenAt_.fill(taken_);
    }

    int16_t Take() {
        // Silence for want of blocks does not count as taken, so the position waits for the next
        // block.
        if (!playing_) return 0;
        // With 480 samples and an end of 960, the first has taken_ at 480, so 480 are left and
        // data[0] is read. At 959 one is left: data[479], then the next block.
        const uint64_t left = playing_->end - taken_++;
        const int16_t sample = playing_->data[playing_->samples - left];
        if (left == 1) playing_ = playing_->next;
        return sample;
    }

    // The size divides 2^32, so the index stays right when step_ - ms falls below zero in the
    // first steps.
    uint64_t TakenBefore(uint32_t ms) const { return takenAt_[(step_ - ms) % takenAt_.size()]; }

    const uint32_t latencyMs_;
    RatePuller puller_;
    PcmBlock* playing_ = nullptr;  // earlier ones are on their way through the device
    uint64_t queued_ = 0;
    uint64_t taken_ = 0;
    uint32_t step_ = 0;
    std::array<uint64_t, 512> takenAt_{};  // by step, of which there is one a millisecond
};

class VirtualAudio::CaptureStream final : public Stream {
public:
    CaptureStream(VirtualAudio& owner, std::string id, uint32_t rate)
        : Stream(owner, Dir::Capture, std::move(id)),
          volume_(owner.volumes_[Id()]),
          rate_(PerMillionSeconds(rate, owner.settings_.microphonePpm)),
          puller_(PerMillionSeconds(kRate, 0), rate_) {}
    ~CaptureStream() override { Close(); }

    // Takes one millisecond from the room and gives as many samples as the stream's rate has in
    // it. A million seconds are 1e9 milliseconds, so each 1e9 in share_ is one sample: 44100 Hz
    // without drift gives 44, and 45 in every tenth step.
    void Hear(std::span<const int16_t> sound) {
        for (const int16_t sample : sound) line_[written_++ % line_.size()] = sample;
        constexpr uint64_t kSample = 1'000'000'000;
        for (share_ += rate_; share_ >= kSample; share_ -= kSample) {
            Put(volume_.Apply(puller_.Pull([this] { return line_[read_++ % line_.size()]; })));
        }
    }

private:
    uint64_t Reached() const override { return heard_; }

    void Return() override {
        while (blocks_.First()) blocks_.FinishFirst(std::exchange(filled_, 0));
    }

    void Put(int16_t sample) {
        PcmBlock* const block = blocks_.First();
        // Without a block the sample is lost and not counted, so heard_ covers only what went into
        // blocks.
        if (!block) return;
        block->data[filled_++] = sample;
        ++heard_;
        if (filled_ == block->samples) blocks_.FinishFirst(std::exchange(filled_, 0));
    }

    const Volume& volume_;
    // Must stay declared before puller_, which is initialised from it.
    const uint64_t rate_;  // in a million seconds
    RatePuller puller_;
    std::array<int16_t, 128> line_{};
    uint32_t written_ = 0;
    uint32_t read_ = 0;
    uint64_t share_ = 0;  // of the next sample: 1 ms seldom holds a whole number of them
    uint32_t filled_ = 0;
    uint64_t heard_ = 0;
};

int16_t VirtualAudio::Volume::Apply(int16_t sample) const {
    if (mute) return 0;
    // The product fits: -32768 * 65535 is still just within int32_t.
    return level == 65535 ? sample : int16_t(sample * int32_t{level} / 65535);
}

VirtualAudio::VirtualAudio(VirtualAudioSettings settings, const Clock& clock)
    : settings_(std::move(settings)), clock_(clock), now_(clock.TickMs()), room_(kRoomSize) {
    SetDevices(Dir::Capture,
               {{"virtual-microphone", "Virtual Microphone", "", kFormMicrophone, kRate}});
    SetDevices(Dir::Render, {{"virtual-speaker", "Virtual Speaker", "", kFormUnknown, kRate}});
    volumes_[""];
}

VirtualAudio::~VirtualAudio() = default;

std::vector<AudioDevice> VirtualAudio::Devices(Dir direction) {
    const tLockGuard guard(lock_);
    return Of(direction).devices;
}

std::string VirtualAudio::DefaultId(Dir direction) {
    const tLockGuard guard(lock_);
    return Of(direction).defaultId;
}

std::unique_ptr<PcmStream> VirtualAudio::Open(Dir direction, const std::string& id, uint32_t rate) {
    const tLockGuard guard(lock_);
    const Side& side = Of(direction);
    const bool exists = std::any_of(side.devices.begin(), side.devices.end(),
                                    [&](const AudioDevice& device) { return device.id == id; });
    // Files come last, so a request that fails for another reason opens none.
    if (!exists || side.failOpening || rate < 8000 || rate > kRate || !OpenFiles(direction)) {
        return nullptr;
    }
    if (direction == Dir::Render) return std::make_unique<RenderStream>(*this, id, rate);
    return std::make_unique<CaptureStream>(*this, id, rate);
}

// Opens each file with the first stream that needs it; later streams go on with the same one. A
// source or sink set by SetMicrophone() or SetSpeaker() takes precedence over the file.
bool VirtualAudio::OpenFiles(Dir direction) {
    if (direction == Dir::Capture && !microphone_ && !settings_.microphoneFile.empty()) {
        const auto file = MicrophoneFile::Load(settings_.microphoneFile);
        if (!file) return false;
        microphone_ = [file](std::span<int16_t> sound) { file->Read(sound); };
    }
    if (direction == Dir::Render && !speaker_ && !settings_.speakerFile.empty()) {
        const auto file = SpeakerFile::Create(settings_.speakerFile);
        if (!file) return false;
        speaker_ = [file](std::span<const int16_t> sound) { file->Write(sound); };
    }
    return true;
}

// Call it under the lock and before changing anything that a step reads, or the new state would
// apply to the past.
void VirtualAudio::CatchUp() {
    // After the machine slept, the devices go on from now.
    constexpr uint32_t kLongestStallMs = 10'000;
    const uint32_t now = clock_.TickMs();
    // Unsigned arithmetic survives the wrap of the tick count: from 4294967290 to 4 are 10 steps.
    const uint32_t steps = now - now_;
    now_ = now;
    if (steps > kLongestStallMs || !IsRunning()) return;
    for (uint32_t i = 0; i < steps; ++i) Step();
}

void VirtualAudio::Step() {
    std::array<int16_t, kStep> sound;
    // The speaker goes first, so that an echo of 0 ms finds this very millisecond in the room.
    PlayStep(sound);
    if (!Of(Dir::Capture).running) return;

    // The buffer still holds the speaker's sound, which must not leak into a microphone without a
    // source.
    sound.fill(0);
    if (microphone_) microphone_(sound);
    if (settings_.echoGain != 0) AddEcho(sound);
    for (Stream* const stream : Of(Dir::Capture).streams) {
        if (stream->IsRunning()) static_cast<CaptureStream*>(stream)->Hear(sound);
    }
}

void VirtualAudio::PlayStep(std::span<int16_t> out) {
    // Summed in 32 bits and clipped once at the end, so that loud streams can still cancel each
    // other out.
    std::array<int32_t, kStep> mix{};
    for (Stream* const stream : Of(Dir::Render).streams) {
        if (stream->IsRunning()) static_cast<RenderStream*>(stream)->AddTo(mix);
    }
    const Volume& volume = volumes_.find("")->second;
    for (uint32_t i = 0; i < kStep; ++i) {
        out[i] = volume.Apply(Clip(mix[i]));
        // Stored after the volume, so the echo follows it and mute silences it. Silence is stored
        // too when only capture runs, which lets the echo die away.
        room_[played_++ % kRoomSize] = out[i];
    }
    if (speaker_ && Of(Dir::Render).running) speaker_(out);
}

void VirtualAudio::AddEcho(std::span<int16_t> sound) const {
    // Early on this may wrap below zero. The room's size is a power of two, so the index still
    // meets the right, silent places.
    uint64_t at = played_ - kStep -
                  uint64_t{std::min(settings_.echoMs, VirtualAudioSettings::kMaxEchoMs)} * kStep;
    for (int16_t& sample : sound) {
        // Bounded before the conversion, as a large gain could exceed int32_t. The bound is wide
        // enough to drive any sample to the limit: 32767 - 65536 clips to -32768.
        sample = Clip(sample + int32_t(std::clamp(settings_.echoGain * room_[at++ % kRoomSize],
                                                  -65536.0f, 65536.0f)));
    }
}

VirtualAudio::Volume* VirtualAudio::FindVolume(const VolumeTarget& target) {
    const auto found = volumes_.find(target.captureId);
    return found == volumes_.end() ? nullptr : &found->second;
}

bool VirtualAudio::GetVolume(const VolumeTarget& target, uint16_t& volume, bool& mute) {
    const tLockGuard guard(lock_);
    const Volume* const found = FindVolume(target);
    if (!found) return false;
    volume = found->level;
    mute = found->mute;
    return true;
}

bool VirtualAudio::SetVolume(const VolumeTarget& target, uint16_t volume) {
    const tLockGuard guard(lock_);
    CatchUp();
    Volume* const found = FindVolume(target);
    if (!found) return false;
    // An unchanged level is a success, but no event.
    if (std::exchange(found->level, volume) == volume) return true;
    Tell([&](AudioEvents& events) { events.VolumeChanged(target); });
    return true;
}

bool VirtualAudio::SetMute(const VolumeTarget& target, bool mute) {
    const tLockGuard guard(lock_);
    CatchUp();
    Volume* const found = FindVolume(target);
    if (!found) return false;
    if (std::exchange(found->mute, mute) == mute) return true;
    Tell([&](AudioEvents& events) { events.VolumeChanged(target); });
    return true;
}

void VirtualAudio::Subscribe(AudioEvents& events) {
    const tLockGuard guard(lock_);
    events_.push_back(&events);
}

void VirtualAudio::Unsubscribe(AudioEvents& events) {
    const tLockGuard guard(lock_);
    // Tell() runs under the same lock, so once this returns to another thread, no event for the
    // subscriber is under way.
    std::erase(events_, &events);
}

// Needs the lock. A subscriber must not change the list from within its event, as the loop is
// walking it.
void VirtualAudio::Tell(const std::function<void(AudioEvents&)>& what) {
    for (AudioEvents* const events : events_) what(*events);
}

void VirtualAudio::SetMicrophone(Microphone microphone) {
    const tLockGuard guard(lock_);
    // The time until now is still recorded from the old source.
    CatchUp();
    microphone_ = std::move(microphone);
}

void VirtualAudio::SetSpeaker(Speaker speaker) {
    const tLockGuard guard(lock_);
    CatchUp();
    speaker_ = std::move(speaker);
}

void VirtualAudio::SetDevices(Dir direction, std::vector<AudioDevice> devices) {
    const tLockGuard guard(lock_);
    CatchUp();
    Side& side = Of(direction);
    side.devices = std::move(devices);
    // The first device becomes the default, whatever SetDefault() chose before.
    side.defaultId = side.devices.empty() ? "" : side.devices.front().id;
    for (Stream* const stream : side.streams) {
        const bool exists =
            std::any_of(side.devices.begin(), side.devices.end(),
                        [&](const AudioDevice& device) { return device.id == stream->Id(); });
        if (!exists) stream->Vanish();
    }
    if (direction == Dir::Capture) {
        // Adds entries only for new ids; a device that returns finds its old level and mute.
        for (const AudioDevice& device : side.devices) volumes_[device.id];
    }
    Tell([](AudioEvents& events) { events.DeviceListChanged(); });
}

void VirtualAudio::SetDefault(Dir direction, const std::string& id) {
    const tLockGuard guard(lock_);
    // Open streams stay on their device; only the answer of DefaultId() changes.
    Of(direction).defaultId = id;
    Tell([](AudioEvents& events) { events.DefaultDeviceChanged(); });
}

void VirtualAudio::FailOpening(Dir direction, bool fail) {
    const tLockGuard guard(lock_);
    // No step reads this, so there is no need to catch up. Open streams go on.
    Of(direction).failOpening = fail;
}

void VirtualAudio::FailStreams(Dir direction, bool fail) {
    const tLockGuard guard(lock_);
    CatchUp();
    // Hits open streams as well, until it is lifted.
    Of(direction).failStreams = fail;
}

void VirtualAudio::SetLatency(uint32_t ms) {
    const tLockGuard guard(lock_);
    // Must stay below the 512 steps that takenAt_ remembers. Render streams copy it when they
    // open, so a change reaches only later ones.
    latencyMs_ = std::min(ms, 499u);
}
