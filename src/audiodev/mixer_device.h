#pragma once

#include <memory>

#include "audiodev/audio_device_params.h"
#include "audiodev/wave_device_enum.h"
#include "base/log.h"
#include "base/message_hub.h"
#include "platform/audio/card_mixer.h"

// The card behind the selected device of one direction. Its owner's lock guards it.
class tMixerDevice {
public:
    // `hub` brings the card's changes as kMixerControlChange; it may be null. `missing` is the
    // answer when there is no device.
    tMixerDevice(tLog* log, tMessageHub* hub, tWaveDeviceEnum& devices, int32_t missing)
        : log_(log), hub_(hub), devices_(devices), missing_(missing) {}

    // A device may belong to no card, such as a Bluetooth headset: it works without controls.
    int32_t Open();
    CardMixer* Card() const { return card_.get(); }
    uint32_t GetHandle() const { return handle_; }

private:
    tLog* const log_;
    tMessageHub* const hub_;
    tWaveDeviceEnum& devices_;
    const int32_t missing_;
    uint32_t handle_ = 0;
    std::unique_ptr<CardMixer> card_;
};
