/*
 * Passes volume and mute calls on to the sound backend for the device that Open last found. Open
 * keeps that device's target, so a new selection takes effect here only after another Open. The
 * public methods take lock_, which keeps the target, the form factor and isOpen_ consistent with
 * one another; without a device the volume and mute calls answer kDeviceNoControl.
 */
#include "audiodev/endpoint_mixer_device.h"

#include <functional>

uint32_t GetMixerToken(const VolumeTarget& target) {
    // Setting the lowest bit keeps the token apart from the 0 that GetHandle gives without a
    // device: a hash of 6 becomes 7.
    return uint32_t(std::hash<std::string>{}(target.captureId)) | 1;
}

template <class Mixer>
tEndpointMixerDevice<Mixer>::tEndpointMixerDevice(tLog* log, AudioBackend& backend,
                                                  tWaveDeviceEnum& devices, int32_t missing,
                                                  const char* interfaceName)
    : log_(log),
      backend_(backend),
      devices_(devices),
      missing_(missing),
      interfaceName_(interfaceName),
      lock_(LockRank::VolumeMixers, interfaceName) {}

template <class Mixer>
int32_t tEndpointMixerDevice<Mixer>::Open() {
    const tLockGuard guard(lock_);
    const auto device = devices_.GetDeviceOrDefault();
    // Without a device target_ keeps its old content, so the other methods must test isOpen_
    // before they use it.
    isOpen_ = device.has_value();
    formFactor_ = device ? device->formFactor : uint32_t{kFormUnknown};
    if (!device) {
        LogPrintfSafe(log_, kLogWarnings, "MixerOpen(): GetVistaEndpointId failed");
        return missing_;
    }
    // TargetOf is pure virtual in this class, so Open can't run from the constructor here; the
    // derived class has to call it. It runs under lock_.
    target_ = TargetOf(*device);
    return kDeviceOk;
}

template <class Mixer>
uint32_t tEndpointMixerDevice<Mixer>::GetHandle() const {
    const tLockGuard guard(lock_);
    return isOpen_ ? GetMixerToken(target_) : 0;
}

template <class Mixer>
uint32_t tEndpointMixerDevice<Mixer>::GetFormFactor() const {
    const tLockGuard guard(lock_);
    return formFactor_;
}

template <class Mixer>
int32_t tEndpointMixerDevice<Mixer>::Check(bool done, const char* method) const {
    if (done) return kDeviceOk;
    LogPrintfSafe(log_, kLogErrors, "%s::%s failed", interfaceName_, method);
    return kDeviceFailed;
}

template <class Mixer>
int32_t tEndpointMixerDevice<Mixer>::GetVolume(uint16_t& volume) const {
    const tLockGuard guard(lock_);
    // The backend reads volume and mute together; the one not asked for is dropped.
    bool mute;
    return isOpen_ ? Check(backend_.GetVolume(target_, volume, mute), "GetVolume")
                   : kDeviceNoControl;
}

template <class Mixer>
int32_t tEndpointMixerDevice<Mixer>::SetVolume(uint32_t volume) {
    const tLockGuard guard(lock_);
    // The cast drops the high bits: 65536 sets 0.
    return isOpen_ ? Check(backend_.SetVolume(target_, uint16_t(volume)), "SetVolume")
                   : kDeviceNoControl;
}

template <class Mixer>
int32_t tEndpointMixerDevice<Mixer>::GetMute(bool& mute) const {
    const tLockGuard guard(lock_);
    uint16_t volume;
    return isOpen_ ? Check(backend_.GetVolume(target_, volume, mute), "GetMute") : kDeviceNoControl;
}

template <class Mixer>
int32_t tEndpointMixerDevice<Mixer>::SetMute(bool mute) {
    const tLockGuard guard(lock_);
    return isOpen_ ? Check(backend_.SetMute(target_, mute), "SetMute") : kDeviceNoControl;
}

// The method bodies are visible in this file alone, so both mixers are instantiated here; another
// Mixer would not link.
template class tEndpointMixerDevice<tInputMixer>;
template class tEndpointMixerDevice<tOutputMixer>;
