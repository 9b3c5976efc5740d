#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "audio/extio/extended_io_impl.h"
#include "audio/high_pass_filter.h"
#include "audio/sample_ring_pair.h"
#include "audio/sample_traces.h"
#include "audio/solvane/slv_processor.h"
#include "audiodev/audio_interface.h"
#include "dsp/rate_converter.h"
#include "media/audio_data_hook.h"
#include "zelaudiolib.h"

// The way of the samples: microphone -> queue -> duplex processor -> readers, and mixer -> speaker.
// The processor works only when a reader wants sound, on the reader's thread.
// The mixer's processing lock guards the processor and what goes with it, the audio lock the rest.
class tSamplePath final : public tiSlvHost {
public:
    tSamplePath(tLog& log, tLock& audioLock, tExtendedIOImpl& mixer, AudioInterface& devices,
                const Clock& clock);
    ~tSamplePath();

    // From the devices, on the audio thread.
    void OnCaptureData(std::span<int16_t> samples, std::span<const int16_t> reference);
    void OnRenderRequest(std::span<int16_t> samples, std::span<int16_t> reference);
    // The next reader passes it on: the processor may be at work.
    void OnOutOfSync() { outOfSync_ = true; }

    // For the mixer, under its processing lock.
    size_t ReadProcessed(std::span<int16_t> out, bool* speech);
    bool HasInputData() const { return hasInputData_; }

    // Sample rate codes. `usbOutput`: such devices get a small offset, which keeps them awake.
    void SetDeviceRates(uint32_t capture, uint32_t playback, bool usbOutput);
    void SetProcessorRate(uint32_t rate);
    uint32_t GetProcessorRate() const { return processorRate_; }
    void Open();   // makes the queues
    void Close();  // frees them; the audio thread doesn't run

    // Else the microphone only serves ZEL_HOOK_CAPTURED.
    void SetListening(bool on) { listening_ = on; }
    bool IsListening() const { return listening_; }
    void SetBypass(bool on) { bypass_ = on; }
    void SetGainControl(bool on) { gainControl_ = on; }
    bool GetGainControl() const { return gainControl_; }

    // Brings the devices' gains into the processor's limits and tells it of them.
    void SyncGains();

    // Null closes them.
    void SetTraces(std::unique_ptr<tSampleTraces> traces);

    tSlvLevels GetLevels() {
        const tFairLockGuard processing(mixer_.ProcessingLock());
        return processor_->GetLevels();
    }

    uint16_t GetSpeakerLevel() const { return speakerLevel_; }

    tAudioDataHook* GetHook(uint32_t id) {
        return id - 1 < hooks_.size() ? &hooks_[id - 1] : nullptr;
    }

    // `call` gets the processor while it is at rest.
    template <typename Call>
    auto WithProcessor(Call&& call) {
        const tFairLockGuard processing(mixer_.ProcessingLock());
        return call(*processor_);
    }

    // Also for the processor, in the middle of its work: nothing here may take a lock below the
    // processing lock.
    uint16_t GetMicGain() override { return devices_.GetMicGain(); }
    uint16_t SetMicGain(uint16_t gain) override;
    bool IsMicGainAdjustable() override { return true; }
    void WriteLog(const char* text) override { log_.Print(kLogFull, "%s", text); }
    void WriteTrace(std::span<const int16_t> samples, uint8_t points) override;

private:
    static constexpr size_t kQuantum = 160;

    void TellHook(uint32_t id, std::span<const int16_t> samples, uint32_t rate);
    void SignalInputData();
    bool RunQuantum();
    void SetConverters();
    void ProcessBlock(std::span<int16_t> microphone, std::span<const int16_t> reference);
    void Resynchronise();
    void GainWatch();
    void CheckMicGain(uint16_t gain);
    void CheckSpeakerGain(uint16_t gain);

    tLog& log_;
    tLock& audioLock_;
    tExtendedIOImpl& mixer_;
    AudioInterface& devices_;
    const Clock& clock_;

    std::array<tAudioDataHook, 5> hooks_;
    uint32_t captureRate_ = 0;
    uint32_t playbackRate_ = 0;
    std::atomic<uint32_t> processorRate_{ZEL_RATE_16000};
    bool usbOutput_ = false;
    tHighPassFilter highPass_;
    tRateConverter fromCapture_;    // to the processor's rate
    tRateConverter fromPlayback_;   // to the reference's rate
    tRateConverter fromReference_;  // to the processor's
    std::atomic<uint16_t> speakerLevel_{0};

    tSampleRingPair captured_;
    tRingBuffer processed_;
    std::atomic<bool> hasInputData_{false};

    std::unique_ptr<tSlvProcessor> processor_;
    std::unique_ptr<tSampleTraces> traces_;
    std::atomic<bool> listening_{false};
    std::atomic<bool> bypass_{false};
    bool bypassed_ = false;
    std::atomic<bool> gainControl_{true};

    std::atomic<uint16_t> knownMicGain_{0};
    uint16_t knownSpeakerGain_ = 0;
    uint32_t lastGainCheck_ = 0;

    std::atomic<bool> outOfSync_{false};
    std::array<uint32_t, 10> softResets_{};  // ticks
    size_t nextSoftReset_ = 0;
};
