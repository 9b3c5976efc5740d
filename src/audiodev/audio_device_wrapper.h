#pragma once

#include <cstdint>

#include "audiodev/audio_device_interface.h"
#include "audiodev/audio_device_params.h"
#include "audiodev/audio_interface_sink.h"
#include "audiodev/reference_reader.h"
#include "base/log.h"
#include "platform/clock.h"
#include "platform/lock.h"

// Keeps the render device supplied a few buffers ahead, takes what the capture device has recorded,
// and hands each recorded buffer on together with the reference of the render buffer that was heard
// meanwhile. Opening, starting and stopping may come from any thread while another one pumps.
class tAudioDeviceWrapper {
public:
    enum class Service { None, Done, Failed };
    struct PumpResult {
        int32_t code = kDeviceOk;  // of the last service that ran
        Service capture = Service::None;
        Service render = Service::None;
    };

    tAudioDeviceWrapper(tLog* log, tiAudioDeviceInterface& device, tiAudioInterfaceSink& sink,
                        const Clock& clock);
    ~tAudioDeviceWrapper();

    int32_t OpenRender(const tAudioDeviceParams& params);
    int32_t OpenCapture(const tAudioDeviceParams& params);

    // What runs already goes on. A radio takes its sound in bursts, and gets a longer lead.
    int32_t StartRenderDevice(const tAudioDeviceParams& params, bool isRadio);
    int32_t StartCaptureDevice(const tAudioDeviceParams& params);

    void StopRender();  // and close
    void StopCapture();

    // Every 2 ms. Nothing is allocated.
    PumpResult Pump();

private:
    // Counts what went into a device or came out, and repairs the count when the device's own
    // counter wraps.
    struct Progress {
        uint32_t count = 0;  // samples written to the device, or taken from it
        uint32_t lastPosition = 0;
    };
    struct Render {
        tWaveBuffers buffers;
        Progress written;
        bool active = false;
        bool prefillPending = false;
        bool wasFilled = false;  // to the minimum, since the start
        uint32_t rate = 0;
        uint32_t bufferMs = 0;
        uint32_t writeIndex = 0;
        uint32_t targetMs = 0;
        uint32_t minimumMs = 0;
        uint32_t firstMinimumMs = 0;  // before underruns
        uint32_t needyMs = 0;         // when more than that was last needed
        uint32_t services = 0;        // since the lead last changed, roughly
        uint32_t underruns = 0;
        uint32_t lastServiceMs = 0;
        uint32_t intervalMs = 0;
        tReferenceReader reference;
    };
    struct Capture {
        tWaveBuffers buffers;
        Progress taken;
        bool active = false;
        uint32_t rate = 0;
        uint32_t intervalMs = 0;
        uint32_t readIndex = 0;
        uint32_t lastServiceMs = 0;
        uint32_t stoodStillMs = 0;  // when this was last noticed
        uint32_t putBackDelay = 0;  // buffers between being read and being used again
        uint32_t processed = 0;     // no more than putBackDelay + 1
    };

    int32_t Prefill();
    int32_t RenderService();
    void AdaptLead(uint32_t unplayedMs);
    void OnUnderrun();
    void RelaxMinimum(uint32_t unplayedMs);
    int32_t WriteBuffers(uint32_t unplayedMs);
    void NextRenderBuffer();
    int32_t ProcessInput(bool isOld);
    int32_t Deliver(tWaveBuffer& buffer, bool isOld);
    int32_t PutBack();
    int32_t SendResult_sync(tWaveBuffer& buffer, double delayMs);
    int32_t RenderDelay(double& ms);
    int32_t CaptureDelay(double& ms);
    void FollowPosition(Dir direction, Progress& progress, uint32_t position);

    tLog* const log_;
    tiAudioDeviceInterface& device_;
    tiAudioInterfaceSink& sink_;
    const Clock& clock_;
    tLock captureLock_{LockRank::DeviceCapture, "capture device"};
    tLock renderLock_{LockRank::DeviceRender, "render device"};
    Render render_;
    Capture capture_;
};
