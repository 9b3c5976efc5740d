#pragma once

#include <cstdint>
#include <vector>

#include "audio/assistant_listener.h"
#include "audio/device_control.h"
#include "audio/mic_detect_results.h"
#include "platform/thread.h"
#include "zelaudiolib.h"

// Finds the input device on which somebody can be heard: listens to each of them at full gain,
// under every combination of its switches. Started, stopped and asked by one thread at a time,
// under no lock of the audio side.
class tMicAutoDetect final : private tThread {
public:
    tMicAutoDetect(tDeviceControl& control, tDuplexSettings& duplex, AudioBackend& backend,
                   AudioInterface& devices, tLog& log);
    ~tMicAutoDetect() override { tThread::Stop(); }

    // False, with an error in the log, while anybody uses the devices or when there are none.
    bool Start(tAssistantListener listener);
    // When it returns, all settings are as they were.
    void Stop() { tThread::Stop(); }
    bool IsRunning() const { return control_.IsAssistant(this); }

    // These speak of nothing while it runs. The name is valid until the next start; null when
    // nobody was heard.
    const char* GetResultDeviceName() const;
    uint32_t GetResultLine() const;  // 1 microphone, 2 line in
    // How the switches stood when it was loudest, from switch `start` on. Returns how many were
    // written, or how many there are when `out` is empty.
    uint32_t GetResults(std::span<tZelInputState> out, uint32_t start) const;
    // Selects what was found. Today's clients are told and select it themselves.
    bool ApplyResult();

private:
    void ThreadProc() override;
    void MeasureAll();
    bool IsAnyGone() const;
    void MeasureDevice(tMicDetectEntry& entry);
    void MeasureMicrophone(tMicDetectEntry& entry, PcmStream& stream);
    uint32_t MeasureAtFullGain(PcmStream& stream);
    uint32_t MeasureLevel(PcmStream& stream);
    void SetSwitchMask(uint32_t count, uint32_t mask);
    void FinishStep();
    void ReportProgress();
    const tMicDetectEntry* GetResult() const;

    tDeviceControl& control_;
    tDuplexSettings& duplex_;
    AudioBackend& backend_;
    AudioInterface& devices_;
    tLog& log_;
    tAssistantListener listener_;

    std::vector<tMicDetectEntry> entries_;
    tMicDetectChoice choice_;

    uint32_t steps_ = 0;
    uint32_t stepsDone_ = 0;
    uint32_t subSteps_ = 0;
    uint32_t subStepsDone_ = 0;
};
