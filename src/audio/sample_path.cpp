/*
 * Carries samples between the devices, the duplex processor and the mixer's readers. On the audio
 * thread, captured sound is filtered, brought to the processor's rate and queued next to the
 * reference, while the speaker's sound comes from the mixer and is also kept as the next
 * reference. ReadProcessed pulls from the other end: it runs the processor in quanta of 160
 * samples until the reader is served or the queue runs short. Gain checks, resynchronisation and
 * bypass changes are dealt with between the quanta. Where both locks are needed, the processing
 * lock comes first.
 */
#include "audio/sample_path.h"

#include <algorithm>
#include <cstdlib>

#include "audio/solvane/fixed_point.h"
#include "dsp/sample_convert.h"

namespace {

constexpr uint32_t kQueueSamples = 10240;  // 640 ms
// Room for two quanta of 160 samples. RunQuantum is called only when the reader has emptied the
// buffer, so one quantum always fits.
constexpr uint32_t kProcessedBytes = 640;
constexpr uint32_t kGainCheckMs = 400;
constexpr int kGainTolerance = 60;
constexpr uint32_t kSoftResetWindowMs = 3000;
constexpr float kUsbOffset = 8.0f / 32767;
constexpr size_t kMaxBlock = 480;                    // 10 ms at 48 kHz
constexpr uint32_t kReferenceRate = ZEL_RATE_16000;  // as the devices keep it

// With a known gain of 1000, 1060 still counts as unchanged and 1061 as moved.
bool HasMoved(uint16_t gain, uint16_t known) {
    return std::abs(gain - known) > kGainTolerance;
}

}  // namespace

// GetHook picks hooks_[id - 1], so the hooks must stand in the order of their ids. The processor
// is created in the body, when every member that its callbacks use exists.
tSamplePath::tSamplePath(tLog& log, tLock& audioLock, tExtendedIOImpl& mixer,
                         AudioInterface& devices, const Clock& clock)
    : log_(log),
      audioLock_(audioLock),
      mixer_(mixer),
      devices_(devices),
      clock_(clock),
      hooks_{{tAudioDataHook(ZEL_HOOK_CAPTURED), tAudioDataHook(ZEL_HOOK_PLAYED),
              tAudioDataHook(ZEL_HOOK_REFERENCE), tAudioDataHook(ZEL_HOOK_UNPROCESSED),
              tAudioDataHook(ZEL_HOOK_PROCESSED)}} {
    // It calls back at once.
    processor_ = tSlvProcessor::Create({}, *this);
}

tSamplePath::~tSamplePath() = default;

void tSamplePath::SetDeviceRates(uint32_t capture, uint32_t playback, bool usbOutput) {
    const tLockGuard audio(audioLock_);
    captureRate_ = capture;
    playbackRate_ = playback;
    usbOutput_ = usbOutput;
    SetConverters();
}

void tSamplePath::SetProcessorRate(uint32_t rate) {
    const tLockGuard audio(audioLock_);
    processorRate_ = rate;
    SetConverters();
}

// Needs the audio lock, under which the audio thread uses the converters. Microphone and reference
// both end at the processor's rate, so that they can be queued as pairs.
void tSamplePath::SetConverters() {
    fromCapture_.SetRates(captureRate_, processorRate_);
    fromPlayback_.SetRates(playbackRate_, kReferenceRate);
    fromReference_.SetRates(kReferenceRate, processorRate_);
}

void tSamplePath::Open() {
    const tFairLockGuard processing(mixer_.ProcessingLock());
    const tLockGuard audio(audioLock_);
    captured_.Init(kQueueSamples);
    processed_.Init(kProcessedBytes);
    outOfSync_ = false;
    // A tick of 0 marks an unused slot.
    softResets_ = {};
    nextSoftReset_ = 0;
    lastGainCheck_ = clock_.TickMs();
}

void tSamplePath::Close() {
    const tFairLockGuard processing(mixer_.ProcessingLock());
    const tLockGuard audio(audioLock_);
    captured_.Free();
    processed_.Free();
    // The fill has changed, so hasInputData_ must be worked out again, or readers would go by the
    // old one.
    SignalInputData();
}

void tSamplePath::SetTraces(std::unique_ptr<tSampleTraces> traces) {
    // The old files close after the lock is left: that waits for the disk.
    const tFairLockGuard processing(mixer_.ProcessingLock());
    traces_.swap(traces);
    // The points stay on without traces too; WriteTrace then drops the samples.
    processor_->SetTracePoints(kSlvTraceAll);
}

// ---- on the audio thread

void tSamplePath::TellHook(uint32_t id, std::span<const int16_t> samples, uint32_t rate) {
    tAudioDataHook& hook = *GetHook(id);
    if (hook.HasSinks()) hook.Dispatch(samples, rate);
}

void tSamplePath::OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference) {
    // Works in place and before the hook, so ZEL_HOOK_CAPTURED gets the samples with the
    // microphone's parameters applied, listening or not.
    mixer_.ApplyMicParams(samples);
    TellHook(ZEL_HOOK_CAPTURED, samples, captureRate_);
    if (!listening_) return;

    const tLockGuard audio(audioLock_);
    while (!samples.empty()) {
        const std::span<int16_t> block = samples.first(std::min(samples.size(), kMaxBlock));
        samples = samples.subspan(block.size());
        highPass_.Process(block);

        std::array<int16_t, 2 * kMaxBlock> converted;
        // The output has room for twice the block, so the processor's rate may be up to double the
        // capture rate.
        const std::span<int16_t> microphone =
            std::span(converted).first(fromCapture_.Process(block, converted));
        // Starts as silence and is cut to the microphone's length below. A short or missing
        // reference thus becomes zeros and both queues grow by the same amount.
        std::array<int16_t, 2 * kMaxBlock> played{};
        const std::span<const int16_t> heard =
            reference.first(std::min(reference.size(), kMaxBlock));
        reference = reference.subspan(heard.size());
        fromReference_.Process(heard, played);
        captured_.Write(std::span(played).first(microphone.size()), microphone);
    }
    SignalInputData();
}

void tSamplePath::OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference) {
    const std::span<int16_t> all = samples;
    while (!samples.empty()) {
        std::array<float, kMaxBlock> floats;
        const std::span<float> mix =
            std::span(floats).first(std::min(samples.size(), floats.size()));
        // ReadSpeaker may give less than asked for; the rest is silence. The audio lock isn't held
        // here, only around the converter.
        std::ranges::fill(mix.subspan(mixer_.ReadSpeaker(mix)), 0.0f);

        std::array<float, 2 * kMaxBlock> converted;
        size_t count;
        {
            const tLockGuard audio(audioLock_);
            count = std::min(fromPlayback_.ProcessFloat(mix, converted), reference.size());
        }
        SampleConvertFloatToInt16(std::span(converted).first(count), reference.first(count));
        // Reference and level are taken before the USB offset is added, so neither contains it.
        speakerLevel_ = slv::FollowPeak(speakerLevel_, reference.first(count));
        reference = reference.subspan(count);

        if (usbOutput_) {
            // Adds 8 steps of the 16-bit scale, capped so that full scale isn't exceeded.
            for (float& sample : mix) sample = std::min(sample + kUsbOffset, 1.0f);
        }
        SampleConvertFloatToInt16(mix, samples.first(mix.size()));
        samples = samples.subspan(mix.size());
    }
    // What the mix didn't fill must not keep old samples, which would pass for played sound.
    std::ranges::fill(reference, int16_t{0});
    // `samples` has been used up by the loop, hence `all`. This hook does get the USB offset.
    TellHook(ZEL_HOOK_PLAYED, all, playbackRate_);
}

// ---- for readers

void tSamplePath::SignalInputData() {
    // Called with the audio lock held. Readers are woken for processed leftovers or for at least
    // one whole quantum of captured pairs; fewer than 160 wait for the next capture.
    if (captured_.IsFull()) log_.Print(kLogFull, "Input audio samples queue overfilled");
    hasInputData_ = processed_.GetFill() > 0 || captured_.GetFill() >= kQuantum;
    if (hasInputData_) mixer_.SignalInputs();
}

// Takes leftovers first, then alternates quantum and read. For 200 samples from an empty buffer it
// runs two quanta, hands out 160 and 40, and leaves 120 for the next call. The result is short
// when fewer than 160 pairs are queued.
size_t tSamplePath::ReadProcessed(std::span<int16_t> out, bool* speech) {
    size_t got = 0;
    do {
        const std::span<int16_t> rest = out.subspan(got);
        got += processed_.Read(rest.data(), static_cast<uint32_t>(rest.size_bytes())) /
               sizeof(int16_t);
    } while (got < out.size() && RunQuantum());
    {
        const tLockGuard audio(audioLock_);
        SignalInputData();
    }
    if (speech) *speech = processor_->GetLevels().nearEndSpeech;
    return got;
}

bool tSamplePath::RunQuantum() {
    std::array<int16_t, kQuantum> reference;
    std::array<int16_t, kQuantum> microphone;
    {
        // Held just for the copy: the processing below runs without it, so the audio thread can go
        // on queueing.
        const tLockGuard audio(audioLock_);
        if (captured_.GetFill() < kQuantum) return false;
        captured_.Read(reference, microphone);
    }
    TellHook(ZEL_HOOK_REFERENCE, reference, processorRate_);
    TellHook(ZEL_HOOK_UNPROCESSED, microphone, processorRate_);
    if (traces_) {
        std::array<int16_t, 2 * kQuantum> pairs;
        for (size_t i = 0; i < kQuantum; ++i) {
            // Interleaved, reference first, which makes the sync trace a two-channel file.
            pairs[2 * i] = reference[i];
            pairs[2 * i + 1] = microphone[i];
        }
        traces_->Write(tSampleTraces::Sync, pairs);
    }
    ProcessBlock(microphone, reference);
    TellHook(ZEL_HOOK_PROCESSED, microphone, processorRate_);
    processed_.Write(microphone.data(), sizeof microphone);
    return true;
}

// The devices have lost count of what was played when.
void tSamplePath::Resynchronise() {
    if (bypass_ || processor_->GetMode() == SlvMode::HeadsetTransparent) {
        log_.Print(kLogWarnings, "IO is out of synchronization (RefShift = 0) (AEC is disabled)");
        return;
    }
    log_.Print(kLogWarnings, "IO is out of synchronization (RefShift = 0). Soft Reset");
    // The ring holds the last ten resets and the next slot the oldest. After ten from 1000 to 2800
    // ms, one at 3000 finds 1000 there, 2000 ms back and inside the window, so the history is
    // cleared and the excess logged. The processor is resynchronised either way. The unsigned
    // difference survives a wrap of the tick count.
    const uint32_t now = clock_.TickMs();
    if (softResets_[nextSoftReset_] && now - softResets_[nextSoftReset_] < kSoftResetWindowMs) {
        softResets_ = {};
        nextSoftReset_ = 0;
        log_.Print(kLogWarnings, "Max Soft Reset count exceeded");
    }
    softResets_[nextSoftReset_] = now;
    nextSoftReset_ = (nextSoftReset_ + 1) % softResets_.size();
    processor_->ReSynch();
}

void tSamplePath::ProcessBlock(std::span<int16_t> microphone, std::span<const int16_t> reference) {
    if (gainControl_) GainWatch();
    // The exchange takes the audio thread's request once; one that arrives later waits for the
    // next quantum.
    if (outOfSync_.exchange(false)) Resynchronise();
    if (bypass_) {
        // The microphone passes unchanged. The processor misses these samples, so the first block
        // after the bypass restarts it.
        bypassed_ = true;
        return;
    }
    if (bypassed_) {
        bypassed_ = false;
        processor_->Restart();
        log_.Print(kLogWarnings, "AEC reset because of Disable/Enable");
    }
    processor_->Process(microphone, reference);
}

void tSamplePath::WriteTrace(std::span<const int16_t> samples, uint8_t points) {
    // The processor calls this from within Process, when the reader already holds the processing
    // lock that guards traces_.
    if (traces_) traces_->WritePoints(samples, points);
}

// ---- gains

uint16_t tSamplePath::SetMicGain(uint16_t gain) {
    if (devices_.GetMicGain() != gain) devices_.SetMicGain(gain);
    // Remembered so that GainWatch doesn't take our own change for one from outside.
    knownMicGain_ = gain;
    return gain;
}

void tSamplePath::SyncGains() {
    // A microphone that isn't there has no gain to correct.
    const bool hasMicrophone = devices_.IsCaptureOpen();
    const tFairLockGuard processing(mixer_.ProcessingLock());
    if (hasMicrophone) CheckMicGain(devices_.GetMicGain());
    CheckSpeakerGain(devices_.GetSpeakerGain());
}

// Somebody outside may have turned the volumes.
void tSamplePath::GainWatch() {
    const uint32_t now = clock_.TickMs();
    // Runs with every quantum but asks the devices at most once in 400 ms.
    if (now - lastGainCheck_ < kGainCheckMs) return;
    lastGainCheck_ = now;
    const uint16_t microphone = devices_.GetMicGain();
    if (HasMoved(microphone, knownMicGain_)) CheckMicGain(microphone);
    const uint16_t speaker = devices_.GetSpeakerGain();
    if (HasMoved(speaker, knownSpeakerGain_)) CheckSpeakerGain(speaker);
}

void tSamplePath::CheckMicGain(uint16_t gain) {
    const uint16_t checked = processor_->CheckMicGain(gain);
    // The device is set before the processor is told, and both get the limited value.
    SetMicGain(checked);
    processor_->MicGainChanged(checked);
}

void tSamplePath::CheckSpeakerGain(uint16_t gain) {
    const uint16_t checked = processor_->CheckSpkGain(gain);
    // Written only when the processor wants another value, so a volume within its limits stays as
    // the user set it.
    if (checked != gain) devices_.SetSpeakerGain(checked);
    knownSpeakerGain_ = checked;
}
