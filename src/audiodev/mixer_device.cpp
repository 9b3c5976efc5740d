/*
 * Opens the card of the selected device and gives the opening a fresh number, which its change
 * messages carry.
 */
#include "audiodev/mixer_device.h"

#include <atomic>

int32_t tMixerDevice::Open() {
    static std::atomic<uint32_t> last{0};  // a late message of the old card means nothing
    card_.reset();
    // Cleared before the first return, so a failed Open leaves neither card nor handle.
    handle_ = 0;
    const auto device = devices_.GetDeviceOrDefault();
    if (!device) return missing_;
    // A device without a card counts as opened, with handle 0.
    if (device->card.empty()) {
        LogPrintfSafe(log_, kLogWarnings,
                      "Mixer: controls not found. Continue without gain control.");
        return kDeviceOk;
    }
    const uint32_t handle = ++last;
    CardMixer::OnChange onChange;
    if (hub_) {
        // The handle is captured by value, so a callback keeps the number of its own opening.
        onChange = [hub = hub_, handle](uint32_t control) {
            hub->Post(kMixerControlChange, handle, control);
        };
    }
    int error = 0;
    card_ = CardMixer::Open(device->card, std::move(onChange), error);
    if (!card_) {
        LogPrintfSafe(log_, kLogWarnings, "Mixer: can't open mixer; err=%d", error);
        return kDeviceFailed;
    }
    handle_ = handle;
    return kDeviceOk;
}
