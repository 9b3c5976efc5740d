/*
 * Holds the client's selection as a name and looks it up in the backend's current list at each
 * request, so no device record is kept that could grow stale. A name goes through GetResolvedName,
 * which replaces the default's placeholder, and then Find. The lock covers the selection and the
 * remembered names, and isn't held while the backend is asked; the attachment is an atomic beside
 * it.
 */
#include "audiodev/wave_device_enum.h"

#include <algorithm>

#include "audiodev/device_names.h"
#include "base/text.h"

namespace {

constexpr size_t kNameSize = 256;
constexpr size_t kShortName = 31;  // stored selections may hold only so much of a name

}  // namespace

tWaveDeviceEnum::tWaveDeviceEnum(AudioBackend& backend, Dir direction)
    : backend_(backend),
      direction_(direction),
      lock_(LockRank::DeviceLists, direction == Dir::Capture ? "input devices" : "output devices"),
      selected_(kDefaultDeviceName) {}

std::string tWaveDeviceEnum::GetDeviceName() const {
    const tLockGuard guard(lock_);
    return selected_;
}

std::string tWaveDeviceEnum::GetResolvedName() const {
    const std::string selected = GetDeviceName();
    return selected == kDefaultDeviceName ? DefaultName() : selected;
}

bool tWaveDeviceEnum::SetDeviceName(const char* name) {
    const std::string wanted = IsStrEmpty(name) ? kDefaultDeviceName : name;
    if (wanted.size() >= kNameSize) return false;
    const tLockGuard guard(lock_);
    // Choosing the default again also drops the kept attachment, because another device may stand
    // behind the same name by now.
    if (wanted != selected_ || wanted == kDefaultDeviceName) attached_ = Attached::Unknown;
    selected_ = wanted;
    return true;
}

// Long names often differ only at their ends: a part of one counts only when no more is known.
std::optional<AudioDevice> tWaveDeviceEnum::Find(const std::string& name) const {
    if (name.empty()) return std::nullopt;
    const std::vector<AudioDevice> devices = backend_.Devices(direction_);
    auto found = std::ranges::find(devices, name, &AudioDevice::name);
    // Only a name of exactly 31 bytes may be a cut one, and then the first device that starts with
    // it is taken. One of 30 bytes needs an exact match.
    if (found == devices.end() && name.size() == kShortName) {
        found = std::ranges::find_if(
            devices, [&](const AudioDevice& device) { return device.name.starts_with(name); });
    }
    return found == devices.end() ? std::nullopt : std::optional(*found);
}

std::string tWaveDeviceEnum::DefaultName() const {
    const std::vector<AudioDevice> devices = backend_.Devices(direction_);
    const auto found = std::ranges::find(devices, backend_.DefaultId(direction_), &AudioDevice::id);
    if (found != devices.end()) return found->name;
    // A default that isn't in the list gives way to the first device. The empty name of an empty
    // list makes Find return nothing.
    return devices.empty() ? "" : devices.front().name;
}

std::optional<AudioDevice> tWaveDeviceEnum::GetDeviceOrDefault() {
    if (auto device = Find(GetResolvedName())) return device;
    auto other = Find(DefaultName());
    if (!other || other->isStandIn) return other;
    const tLockGuard guard(lock_);
    selected_ = kDefaultDeviceName;
    attached_ = Attached::Unknown;
    return other;
}

std::string tWaveDeviceEnum::GetDefaultDeviceName(bool* changed) {
    const std::string name = DefaultName();
    if (changed) {
        // lastDefault_ moves only for callers that ask for `changed`, so a plain query can't use
        // up the news. It starts empty, so the first such call reports any named default as a
        // change.
        const tLockGuard guard(lock_);
        *changed = lastDefault_ != name;
        lastDefault_ = name;
    }
    return name;
}

std::vector<std::string> tWaveDeviceEnum::EnumNames() const {
    std::vector<std::string> names;
    for (const AudioDevice& device : backend_.Devices(direction_)) {
        // Inside the loop, so that an empty list gets no placeholder either; two devices give
        // three names.
        if (names.empty()) names.emplace_back(kDefaultDeviceName);
        names.push_back(device.name.substr(0, kNameSize - 1));
    }
    return names;
}

bool tWaveDeviceEnum::Refresh() {
    std::vector<std::string> names;
    for (AudioDevice& device : backend_.Devices(direction_))
        names.push_back(std::move(device.name));
    const tLockGuard guard(lock_);
    names_.swap(names);
    // After the swap `names` holds the former list. Order counts too: the same devices listed
    // differently are a change.
    return names_ != names;
}

bool tWaveDeviceEnum::IsUsbOrBluetooth(bool refresh) {
    Attached attached = attached_;
    // The search may itself reset attached_ when it falls back to the default device; the
    // assignment comes after that and stores the result.
    if (refresh || attached == Attached::Unknown) attached_ = attached = FindAttachment();
    return attached == Attached::Usb;
}

tWaveDeviceEnum::Attached tWaveDeviceEnum::FindAttachment() {
    std::string path;
    // Goes before GetResolvedName, since this lookup may switch a vanished selection to the
    // default, and the name must be that of the device then in use.
    if (!GetDeviceInterfacePath(path)) path.clear();
    const std::string name = GetResolvedName();
    const auto contains = [](const std::string& text, const char* word) {
        return !text.empty() && StrContainsNoCase(text, word);
    };
    // The name is consulted only when there is no path; a path without either word settles it as
    // not USB, whatever the name says.
    const bool isUsb = path.empty() ? IsUsbAudioDeviceName(name) || contains(name, "bluetooth")
                                    : contains(path, "\\USB") || contains(path, "bluetooth");
    return isUsb ? Attached::Usb : Attached::Otherwise;
}

bool tWaveDeviceEnum::GetDeviceInterfacePath(std::string& path) {
    const auto device = GetDeviceOrDefault();
    if (!device || device->path.empty()) return false;
    path = device->path;
    return true;
}
