#pragma once

#include "audiodev/endpoint_mixer_device.h"

// The volume of what this process plays; the system's own is never touched.
class tSessionVolumeMixer final : public tEndpointMixerDevice {
public:
    enum class Change { None, Volume, Mute };

    tSessionVolumeMixer(tLog* log, AudioBackend& backend, tWaveDeviceEnum& devices)
        : tEndpointMixerDevice(log, backend, devices, kDeviceNoOutput, "ISimpleAudioVolume") {
        Open();
    }

    // What is different since the last call that told so. `value` is the new one.
    Change OnControlChange(uint32_t control, uint32_t& value);

private:
    VolumeTarget TargetOf(const AudioDevice&) const override { return {}; }
    void OnOpened() override;

    uint16_t knownVolume_ = 0;
    bool knownMute_ = false;
};
