#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/event.h"

// What the mixer offers to decoders, channels, players and recorders. The mixer implements it.

struct tExtendedIOChannelParams {
    static constexpr uint32_t kRate = 1;
    static constexpr uint32_t kChannels = 2;
    static constexpr uint32_t kChannelId = 4;
    static constexpr uint32_t kMixGroup = 8;
    static constexpr uint32_t kMixTag = 16;
    static constexpr uint32_t kGain = 32;
    static constexpr uint32_t kMixGain = 64;
    static constexpr uint32_t kMuteMic = 0x80;
    static constexpr uint32_t kMuteSpk = 0x100;

    uint32_t mask = 0;
    uint32_t rateCode = 0;
    uint32_t channels = 0;
    uint32_t channelId = 0;
    uint32_t mixGroup = 0;
    uint32_t mixTag = 0;  // a channel handle
    uint8_t muteMic = 0;
    uint8_t muteSpk = 0;
    float gain = 0;
    float mixGain = 0;
};

// The kinds of endpoints. Players and recorders add their stream's kind.
enum ExtendedIOChannelType : uint32_t {
    kChannelInput = 0x10002,
    kParticipantOutput = 0x20002,
    kRecorderInput = 0x50000,
    kPlayerOutput = 0xA0000,
};

// Where an output's sound comes from. Called on the audio thread, under the mixer's audio lock.
class tiAudioSampleReader {
public:
    virtual ~tiAudioSampleReader() = default;
    // Samples written, at the rate stored in `rateCode`. 0 ends the output for good.
    virtual uint32_t GetAudio(std::span<int16_t> out, uint32_t& rateCode) = 0;
    // The output has ended and makes no more sound; DeleteOutput works here too. On the audio
    // thread, under the mixer's lock: take no lock here that is held around a call of the mixer.
    virtual void OnOutputDeleted() = 0;
};

class tiExtendedOutput {
public:
    // Once, also for an output that has ended by itself. After it returns, the reader is not called
    // again.
    virtual void DeleteOutput() = 0;
    virtual bool GetParams(tExtendedIOChannelParams& params) = 0;
    virtual bool SetParams(const tExtendedIOChannelParams& params) = 0;

protected:
    ~tiExtendedOutput() = default;
};

class tExtendedInput {
public:
    virtual void Release() = 0;
    virtual bool GetParams(tExtendedIOChannelParams& params) = 0;
    virtual bool SetParams(const tExtendedIOChannelParams& params) = 0;
    // Whether somebody at the other end may hear what is read here; at first nobody does.
    virtual void SetLive(bool live) = 0;
    // Samples delivered, 0 when there are none.
    virtual size_t Read(std::span<int16_t> out) = 0;
    virtual void Clear() = 0;           // drops the samples that wait
    virtual Event& GetReadEvent() = 0;  // signalled when samples are ready

protected:
    ~tExtendedInput() = default;
};

// The mixer's own settings.
struct tExtendedIOParams {
    static constexpr uint32_t kSpkMute = 1;
    static constexpr uint32_t kSpkGain = 2;
    static constexpr uint32_t kMicMute = 4;
    static constexpr uint32_t kMicGain = 8;
    static constexpr uint32_t kLoopback = 16;
    static constexpr uint32_t kLoopbackGain = 32;

    uint32_t mask = 0;
    uint8_t spkMute = 0;
    float spkGain = 1.0f;
    uint8_t micMute = 0;
    float micGain = 1.0f;
    uint8_t loopback = 0;  // the own microphone in the own speaker
    float loopbackGain = 1.0f;
};

class tiExtendedIO {
public:
    virtual ~tiExtendedIO() = default;
    // Null when refused. Endpoints belong to the mixer and go by DeleteOutput and Release.
    virtual tiExtendedOutput* RegisterOutputChannel(uint32_t type,
                                                    const tExtendedIOChannelParams& params,
                                                    tiAudioSampleReader& source) = 0;
    virtual tExtendedInput* RegisterInputChannel(uint32_t type,
                                                 const tExtendedIOChannelParams& params) = 0;
    virtual bool GetParams(tExtendedIOParams& params) = 0;
    virtual bool SetParams(const tExtendedIOParams& params) = 0;
};
