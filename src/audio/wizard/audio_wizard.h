#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "audio/assistant_listener.h"
#include "audio/device_control.h"
#include "audio/sample_ring_pair.h"
#include "audio/wizard/wizard_analyzer.h"
#include "media/extended_io.h"
#include "platform/thread.h"
#include "zelaudiolib.h"

// Sets up the audio side with the user's devices: plays test signals, listens to them, and finds
// good gains and how the room carries sound from the speaker to the microphone. It takes 18 s.
// Started and stopped by one thread at a time, under no lock of the audio side.
class tAudioWizard final : private tThread, private tiAudioSampleReader {
public:
    tAudioWizard(tDeviceControl& control, tiExtendedIO& mixer, tSamplePath& path, tLog& log,
                 tLock& stateLock);
    ~tAudioWizard() override { tThread::Stop(); }

    // False while anybody uses the devices.
    bool StartWizard(tAssistantListener listener);
    // When it returns, all settings are as they were.
    void StopWizard(bool saveParams);
    bool IsRunning() const { return control_.IsAssistant(this); }

    static constexpr uint32_t GetResSize() { return sizeof(tWizardResult); }
    // Big-endian words. False before a run has succeeded, or without room for them.
    bool GetResData(std::span<uint8_t> out);

private:
    static constexpr size_t kStep = 160;

    void ThreadProc() override;
    bool Measure(tWizardAnalyzer& analyzer);
    bool Analyse(tWizardAnalyzer& analyzer);

    uint32_t GetAudio(std::span<int16_t> out, uint32_t& rateCode) override;
    void OnOutputDeleted() override {}

    // Of the data hooks.
    static void OnReference(const tAudioHookBlock* block);
    static void OnMicrophone(const tAudioHookBlock* block);

    tDeviceControl& control_;
    tiExtendedIO& mixer_;
    tSamplePath& path_;
    tLog& log_;
    tLock& stateLock_;  // guards the result
    tAssistantListener listener_;

    tWizardAnalyzer* analyzer_ = nullptr;  // while the output is registered
    std::array<int16_t, kStep> played_{};  // beside the microphone's next block
    tSampleRingPair heard_;
    Event data_{Event::Reset::Automatic};
    std::optional<tWizardResult> result_;
};
