#include "audiodev/endpoint_mixer_device.h"

#include <functional>

uint32_t GetMixerToken(const VolumeTarget& target) {
    return uint32_t(std::hash<std::string>{}(target.captureId)) | 1;
}

tEndpointMixerDevice::tEndpointMixerDevice(tLog* log, AudioBackend& backend,
                                           tWaveDeviceEnum& devices, int32_t missing,
                                           const char* interfaceName)
    : log_(log),
      backend_(backend),
      devices_(devices),
      missing_(missing),
      interfaceName_(interfaceName),
      lock_(LockRank::VolumeMixers, interfaceName) {}

int32_t tEndpointMixerDevice::Open() {
    const tLockGuard guard(lock_);
    const auto device = devices_.GetDeviceOrDefault();
    isOpen_ = device.has_value();
    formFactor_ = device ? device->formFactor : uint32_t{kFormUnknown};
    if (!device) {
        LogPrintfSafe(log_, kLogWarnings, "MixerOpen(): GetVistaEndpointId failed");
        return missing_;
    }
    target_ = TargetOf(*device);
    OnOpened();
    return kDeviceOk;
}

uint32_t tEndpointMixerDevice::GetHandle() const {
    const tLockGuard guard(lock_);
    return isOpen_ ? GetMixerToken(target_) : 0;
}

uint32_t tEndpointMixerDevice::GetFormFactor() const {
    const tLockGuard guard(lock_);
    return formFactor_;
}

int32_t tEndpointMixerDevice::Check(bool done, const char* method) const {
    if (done) return kDeviceOk;
    LogPrintfSafe(log_, kLogErrors, "%s::%s failed", interfaceName_, method);
    return kDeviceFailed;
}

int32_t tEndpointMixerDevice::GetVolume(uint16_t& volume) const {
    const tLockGuard guard(lock_);
    bool mute;
    return isOpen_ ? Check(backend_.GetVolume(target_, volume, mute), "GetVolume")
                   : kDeviceNoControl;
}

int32_t tEndpointMixerDevice::SetVolume(uint32_t volume) {
    const tLockGuard guard(lock_);
    return isOpen_ ? Check(backend_.SetVolume(target_, uint16_t(volume)), "SetVolume")
                   : kDeviceNoControl;
}

int32_t tEndpointMixerDevice::GetMute(bool& mute) const {
    const tLockGuard guard(lock_);
    uint16_t volume;
    return isOpen_ ? Check(backend_.GetVolume(target_, volume, mute), "GetMute") : kDeviceNoControl;
}

int32_t tEndpointMixerDevice::SetMute(bool mute) {
    const tLockGuard guard(lock_);
    return isOpen_ ? Check(backend_.SetMute(target_, mute), "SetMute") : kDeviceNoControl;
}
