#pragma once

#include <cstdint>

// Codes of the device layer beside those of GetErrorText.
enum DeviceError : int32_t {
    kDeviceOk = 0,
    kDeviceBadParameter = -2,
    kDeviceFailed = -3,
    kDeviceOutOfSync = -4,
    kDeviceAudioStopped = -5,
    kDeviceNoMicrophone = -12,
    kDeviceNoOutput = -13,
    kDeviceOtherInstance = -22,
    kDeviceBusy = -23,
    kDeviceNotAvailable = -29,
    kDeviceNoControl = -30,
};

struct tAudioDeviceParams {
    uint32_t referenceEnabled = 1;  // each render buffer also carries a reference for the canceller
    uint32_t captureRate = 0;       // Hz; everything is 16-bit mono
    uint32_t renderRate = 0;
    uint32_t captureBytes = 0;  // of one buffer
    uint32_t renderBytes = 0;
    uint32_t referenceBytes = 0;
    uint16_t inputBuffers = 100;  // kept within 50 and 500
    uint16_t outputBuffers = 100;
};
