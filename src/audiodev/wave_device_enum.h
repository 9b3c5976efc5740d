#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "platform/audio/audio.h"
#include "platform/lock.h"

// Which device the client has selected for one direction, and which there are. Clients know devices
// by name; "Windows Default Device" stands for whatever the system prefers at the moment.
// Any thread.
class tWaveDeviceEnum {
public:
    tWaveDeviceEnum(AudioBackend& backend, Dir direction);

    std::string GetDeviceName() const;    // as selected
    std::string GetResolvedName() const;  // of the device behind it; empty without any

    // Null and "" select the default device. A name of 256 bytes or more is refused.
    bool SetDeviceName(const char* name);

    // A selected device that has vanished gives way to the default device, for good; but not while
    // there is no real one, as when the sound server begins anew.
    std::optional<AudioDevice> GetDeviceOrDefault();

    // The system's preferred device. `changed`: whether it is another one than at the last call
    // that asked so.
    std::string GetDefaultDeviceName(bool* changed = nullptr);

    // The first one stands for the default device. Empty without any device.
    std::vector<std::string> EnumNames() const;

    // Whether the list has changed since the last call.
    bool Refresh();

    bool IsUsbOrBluetooth(bool refresh = false);  // cheap unless it has to be found out anew
    bool GetDeviceInterfacePath(std::string& path);

private:
    enum class Attached { Unknown, Usb, Otherwise };

    std::optional<AudioDevice> Find(const std::string& name) const;
    std::string DefaultName() const;
    Attached FindAttachment();

    AudioBackend& backend_;
    const Dir direction_;
    mutable tLock lock_;
    std::string selected_;
    std::string lastDefault_;
    std::vector<std::string> names_;
    std::atomic<Attached> attached_{Attached::Unknown};
};
