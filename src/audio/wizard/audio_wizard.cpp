/*
 * Runs a measurement on a thread of its own: the mixer fetches test signals through GetAudio, and
 * two hooks pair what was played with what the microphone heard. The pairs wait in heard_ until
 * the thread passes them to the analyzer, whose gains are set on the devices after each step. A
 * run that gets to the end leaves its result under the state lock for GetResData. Being the
 * control's assistant marks a run from before the thread starts until just before the listener
 * hears of its end.
 */
#include "audio/wizard/audio_wizard.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "zelaudiolib.h"

namespace {

constexpr uint32_t kOutput = 0x20001;  // heard in the speaker alone
constexpr uint32_t kInput = 0x10001;

constexpr uint32_t kStepsHeld = 8;
constexpr uint32_t kPatienceMs = 5000;  // with devices that give no sound

}  // namespace

tAudioWizard::tAudioWizard(tDeviceControl& control, tiExtendedIO& mixer, tSamplePath& path,
                           tLog& log, tLock& stateLock)
    : tThread("wizard", LockRank::AudioControl),
      control_(control),
      mixer_(mixer),
      path_(path),
      log_(log),
      stateLock_(stateLock) {}

bool tAudioWizard::StartWizard(tAssistantListener listener) {
    const tLogScope scope(&log_, kLogWarnings, "tiAudioWizard::StartWizard(Callback=%p)",
                          static_cast<void*>(&listener));
    if (control_.IsInUse()) return false;
    // The old thread gives up its role as assistant before it calls listener_.finished, so it may
    // still be using the listener that is replaced below.
    tThread::Stop();  // one that has finished may not quite have ended
    log_.SetError(0);
    listener_ = std::move(listener);
    {
        const tLockGuard state(stateLock_);
        result_.reset();
    }
    // Set before the start, because the thread clears it at its end; a very short run could
    // otherwise clear it first and leave it set for good.
    control_.SetAssistant(this);
    const bool started = tThread::Start();
    if (!started) control_.SetAssistant(nullptr);
    return started;
}

void tAudioWizard::StopWizard(bool saveParams) {
    const tLogScope scope(&log_, kLogWarnings, "tiAudioWizard::StopWizard(SaveParams=%d)",
                          saveParams);
    log_.SetError(0);
    tThread::Stop();
}

bool tAudioWizard::GetResData(std::span<uint8_t> out) {
    const tLogScope scope(&log_, kLogWarnings, "tAudioWizard::GetResData");
    const tLockGuard state(stateLock_);
    log_.SetError(0);
    if (!result_ || out.size() < GetResSize()) return false;
    for (size_t i = 0; i < result_->size(); ++i) WriteBig32(&out[4 * i], (*result_)[i]);
    return true;
}

void tAudioWizard::ThreadProc() {
    const tLogScope scope(&log_, kLogWarnings, "tAudioWizard::ThreadProc()");
    tWizardAnalyzer analyzer;
    const bool measured = control_.StartMeasuring() && Measure(analyzer);
    // StopMeasuring stands first so that it is called even when the measurement failed or was
    // stopped.
    const bool done = control_.StopMeasuring() && measured;
    if (done) {
        const tLockGuard state(stateLock_);
        // Stored before the assistant is cleared, so whoever sees that the run is over finds the
        // result.
        result_ = analyzer.GetResult();
    }
    control_.SetAssistant(nullptr);
    if (listener_.finished) listener_.finished(done);
}

// Whether it got to the end.
bool tAudioWizard::Measure(tWizardAnalyzer& analyzer) {
    const tExtendedIOChannelParams params{.mask = tExtendedIOChannelParams::kRate,
                                          .rateCode = ZEL_RATE_16000};
    // Room for 8 steps of 160 samples, made before the hooks can write to it.
    heard_.Init(kStepsHeld * kStep);
    path_.GetHook(ZEL_HOOK_REFERENCE)->AddSink(&OnReference, this, 0);
    path_.GetHook(ZEL_HOOK_UNPROCESSED)->AddSink(&OnMicrophone, this, 0);
    // GetAudio uses it, so it has to be set before the output is registered.
    analyzer_ = &analyzer;
    tiExtendedOutput* const output = mixer_.RegisterOutputChannel(kOutput, params, *this);
    // Nobody needs its sound, but without a reader none is processed.
    tExtendedInput* const input = mixer_.RegisterInputChannel(kInput, params);

    bool goesOn = true;
    while (goesOn) {
        std::array<int16_t, kStep> unused;
        // Results count from 1 in the order of the list. The stop event and running out of
        // patience both end the loop by way of the default case.
        switch (WaitAny({&StopEvent(), &data_, &input->GetReadEvent()}, kPatienceMs)) {
            case 2:
                goesOn = Analyse(analyzer);
                break;
            case 3:
                input->Read(unused);
                break;
            default:
                goesOn = false;
        }
    }
    // The loop has no other way out, so every run comes through here. The output and the hooks
    // have to be gone before this returns, since the analyzer lives on the caller's stack.
    output->DeleteOutput();
    input->Release();
    path_.GetHook(ZEL_HOOK_REFERENCE)->RemoveSink(&OnReference, this);
    path_.GetHook(ZEL_HOOK_UNPROCESSED)->RemoveSink(&OnMicrophone, this);
    return analyzer.IsDone();
}

// False at the end.
bool tAudioWizard::Analyse(tWizardAnalyzer& analyzer) {
    // The event resets itself and several blocks may set it before the thread wakes, so one
    // wake-up has to take every whole step there is.
    while (heard_.GetFill() >= kStep) {
        std::array<int16_t, kStep> reference;
        std::array<int16_t, kStep> microphone;
        heard_.Read(reference, microphone);
        analyzer.Listen(reference, microphone);
        // What two devices have in common says nothing about either.
        if (!control_.TryMicGain(analyzer.GetMicGain()) ||
            !control_.TrySpeakerGain(analyzer.GetSpeakerGain())) {
            return false;
        }
        if (listener_.progress) listener_.progress(analyzer.GetProgress());
    }
    return !analyzer.IsDone();
}

uint32_t tAudioWizard::GetAudio(std::span<int16_t> out, uint32_t& rateCode) {
    rateCode = ZEL_RATE_16000;
    // The whole span is filled on each call, so the mixer isn't told of an end; the signal stops
    // when the output is deleted.
    analyzer_->Generate(out);
    return static_cast<uint32_t>(out.size());
}

// Both on the thread that reads the microphone, one after the other.
void tAudioWizard::OnReference(const tAudioHookBlock* block) {
    auto& self = *static_cast<tAudioWizard*>(block->context);
    // Kept until the microphone's block arrives. As both hooks run on one thread, no lock is
    // needed.
    std::copy_n(static_cast<const int16_t*>(block->samples), kStep, self.played_.begin());
}

void tAudioWizard::OnMicrophone(const tAudioHookBlock* block) {
    auto& self = *static_cast<tAudioWizard*>(block->context);
    // When the analysis falls behind, the new pair is dropped whole instead of holding up the
    // audio thread, and the two sides stay aligned.
    if (self.heard_.IsFull()) return;
    self.heard_.Write(self.played_, {static_cast<const int16_t*>(block->samples), kStep});
    // Set after the write, so that the woken thread finds the pair.
    self.data_.Set();
}
