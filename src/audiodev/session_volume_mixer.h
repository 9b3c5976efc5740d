#pragma once

#include "audiodev/endpoint_mixer_device.h"

// The volume of what this process plays; the system's own is never touched.
class tSessionVolumeMixer final : public tEndpointMixerDevice<tOutputMixer> {
public:
    tSessionVolumeMixer(tLog* log, AudioBackend& backend, tWaveDeviceEnum& devices)
        : tEndpointMixerDevice(log, backend, devices, kDeviceNoOutput, "ISimpleAudioVolume") {
        Open();
    }

    Change OnControlChange(uint32_t control, uint32_t& value) override;

private:
    VolumeTarget TargetOf(const AudioDevice&) const override { return {}; }
    void OnOpened() override;

    uint16_t knownVolume_ = 0;
    bool knownMute_ = false;
};
