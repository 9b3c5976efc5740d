#pragma once

#include "audiodev/endpoint_mixer_device.h"

// The volume of what this process plays; the system's own is never touched.
class tSessionVolumeMixer final : public tEndpointMixerDevice<tOutputMixer> {
public:
    tSessionVolumeMixer(tLog* log, AudioBackend& backend, tWaveDeviceEnum& devices)
        : tEndpointMixerDevice(log, backend, devices, kDeviceNoOutput, "ISimpleAudioVolume") {
        Open();
        // Not at each opening: with the first stream the server may bring back what it remembers.
        backend.GetVolume({}, knownVolume_, knownMute_);
    }

    Change OnControlChange(uint32_t control, uint32_t& value) override;

private:
    VolumeTarget TargetOf(const AudioDevice&) const override { return {}; }

    // What the client knows.
    uint16_t knownVolume_ = 0;
    bool knownMute_ = false;
};
