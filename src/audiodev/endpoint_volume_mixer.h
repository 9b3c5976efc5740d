/*
 * Treats the selected capture device as its own single recording source, so questions about
 * sources are answered from the form factor that Open stored.
 */
#pragma once

#include "audiodev/endpoint_mixer_device.h"

// The system's own volume of the selected microphone. A capture device is one recording source,
// whose index is its form factor.
class tEndpointVolumeMixer final : public tEndpointMixerDevice<tInputMixer> {
public:
    tEndpointVolumeMixer(tLog* log, AudioBackend& backend, tWaveDeviceEnum& devices)
        : tEndpointMixerDevice(log, backend, devices, kDeviceNoMicrophone, "IAudioEndpointVolume") {
        // The class is final, so Open reaches the TargetOf below even from the constructor. Its
        // result is dropped: a later Open may still find a device.
        Open();
    }

    bool OnControlChange(uint32_t control, uint16_t& volume) override {
        return control == kVolumeControl && GetVolume(volume) == kDeviceOk;
    }

    int32_t GetLineIndex(RecordingLine line) const override {
        // With a line-in device, LineIn gives kFormLine and Microphone gives -1. Other is refused
        // because GetLineType answers it for unknown form factors too.
        const int32_t source = GetSelectedSource();
        return line != RecordingLine::Other && GetLineType(source) == line ? source : -1;
    }
    int32_t GetStereoMixIndex() const override { return -1; }
    RecordingLine GetLineType(int32_t index) const override {
        return index == kFormMicrophone ? RecordingLine::Microphone
               : index == kFormLine     ? RecordingLine::LineIn
                                        : RecordingLine::Other;
    }
    // Nothing can be switched here; asking for the present source counts as success.
    bool SelectSource(int32_t index) override { return index == GetSelectedSource(); }
    int32_t GetSelectedSource() const override { return int32_t(GetFormFactor()); }
    void RefreshSelectedSource() override {}

private:
    VolumeTarget TargetOf(const AudioDevice& device) const override { return {device.id}; }
};
