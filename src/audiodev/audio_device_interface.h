#pragma once

#include <cstdint>

#include "audiodev/wave_buffer.h"
#include "platform/audio/audio.h"

// One capture and one render device, as the pump sees them. The codes are DeviceError.
class tiAudioDeviceInterface {
public:
    virtual ~tiAudioDeviceInterface() = default;

    virtual int32_t CreateDevice(Dir direction, uint32_t rate) = 0;  // open and silent
    virtual int32_t StartDevice(Dir direction) = 0;
    virtual void CloseDevice(Dir direction) = 0;         // every buffer comes back
    virtual bool IsDeviceOpen(Dir direction) const = 0;  // any thread

    virtual int32_t Read(tWaveBuffer& buffer) = 0;   // gives it to the capture device
    virtual int32_t Write(tWaveBuffer& buffer) = 0;  // gives it to the render device

    // Samples recorded or heard since the start. The counter may wrap at 16 bits or more.
    virtual int32_t GetPosition(Dir direction, uint32_t& samples) = 0;

    // What the render device delays beyond its position.
    virtual uint32_t GetExcessLatencyMs() = 0;
};
