#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Processor modes. Headset modes do without echo cancellation.
enum class SlvMode : uint32_t {
    FullDuplex = 0,
    HalfDuplexFd = 1,
    HalfDuplexTd = 2,
    SpeakerMute = 3,
    HeadsetTransparent = 4,
    Headset = 5,
    Custom = 6,  // with a block of the client's
    CustomDevice = 7,
};

enum SlvModule : uint32_t {
    kSlvModuleFull = 0,  // stands for all
    kSlvModuleGen = 1,
    kSlvModulePcmTracing = 2,
    kSlvModuleAec = 3,
    kSlvModuleAgc = 4,
    kSlvModuleAutoMode = 5,
    kSlvModuleReInit = 6,
    kSlvModuleCount = 7,
};

// What the processor asks of its owner, from inside its calls.
class tiSlvHost {
public:
    virtual uint16_t GetMicGain() = 0;
    virtual uint16_t SetMicGain(uint16_t gain) = 0;  // returns the gain that holds now
    virtual bool IsMicGainAdjustable() = 0;
    virtual void WriteLog(const char* text) = 0;
    virtual void WriteTrace(std::span<const int16_t> samples, uint8_t points) = 0;

protected:
    ~tiSlvHost() = default;
};

// The lowest gain that the processor leaves the microphone.
inline uint16_t GetLowestMicGain(tiSlvHost& host) {
    return host.IsMicGainAdjustable() ? 6553 : 32767;
}

// The echo canceller's settings in one mode.
struct tSlvAecParams {
    uint32_t echoPath = 32;  // taps at 8 kHz, 4 ms each: 32 or 64
    bool noiseSuppression = true;
    bool nlp = true;
    bool comfortNoise = true;
    bool residualSuppression = true;
    bool postFilter = false;
    bool customComfortNoise = false;
    uint16_t customComfortNoiseLevel = 0;
};

// Samples in one step of the processor: 2 ms at 16 kHz.
inline constexpr size_t kSlvBlock = 32;
