#pragma once

#include "audio/sample_path.h"
#include "audiodev/audio_interface.h"
#include "base/log.h"
#include "platform/thread.h"

// Drives the devices every 2 ms.
class tAudioThread final : public tThread {
public:
    tAudioThread(tLog& log, AudioInterface& devices, tSamplePath& path)
        : tThread("zel audio", LockRank::DeviceCapture),
          log_(log),
          devices_(devices),
          path_(path) {}
    ~tAudioThread() override { Stop(); }

private:
    void ThreadProc() override;

    tLog& log_;
    AudioInterface& devices_;
    tSamplePath& path_;
};
