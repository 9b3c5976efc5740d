#pragma once

#include "audiodev/audio_device_params.h"
#include "audiodev/audio_mixer.h"
#include "audiodev/wave_device_enum.h"
#include "base/log.h"
#include "platform/audio/audio.h"
#include "platform/lock.h"

// Controls that a change message may name.
enum MixerControl : uint32_t { kVolumeControl = 170, kMuteControl = 187 };

// Stands for a volume in messages; never 0.
uint32_t GetMixerToken(const VolumeTarget& target);

// The sound system's volume and mute of the selected device. `Mixer` is tInputMixer or
// tOutputMixer.
template <class Mixer>
class tEndpointMixerDevice : public Mixer {
public:
    int32_t Open() final;  // `missing` of the constructor when there is no device
    uint32_t GetHandle() const final;
    bool HasVolumeControl() const final { return true; }
    int32_t GetVolume(uint16_t& volume) const final;
    int32_t SetVolume(uint32_t volume) final;
    int32_t GetMute(bool& mute) const final;
    int32_t SetMute(bool mute) final;

protected:
    tEndpointMixerDevice(tLog* log, AudioBackend& backend, tWaveDeviceEnum& devices,
                         int32_t missing, const char* interfaceName);

    uint32_t GetFormFactor() const;
    virtual VolumeTarget TargetOf(const AudioDevice& device) const = 0;

private:
    int32_t Check(bool done, const char* method) const;

    tLog* const log_;
    AudioBackend& backend_;
    tWaveDeviceEnum& devices_;
    const int32_t missing_;
    const char* const interfaceName_;  // as failures are logged
    bool isOpen_ = false;
    VolumeTarget target_;
    uint32_t formFactor_ = kFormUnknown;

protected:
    mutable tLock lock_;
};
