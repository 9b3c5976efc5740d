#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/camera/camera.h"
#include "video/capture/capture_source.h"

// Which of a camera's modes makes the wanted pictures best. Pure functions.

// The rate of a camera's interval in 100 ns.
FrameRate FrameDurationToRate(uint32_t duration);

// How well a camera's pixel format serves the wanted one: 1 best, 255 not at all.
uint8_t GetFormatPreference(uint32_t format, uint32_t wanted);

// Smaller modes than wanted are far away.
uint64_t GetSizeDistance(uint32_t width, uint32_t height, const tImageFormat& wanted);

bool IsCompatibleMode(const CameraMode& mode, const tImageFormat& wanted);
bool IsBetterMode(const CameraMode& mode, const CameraMode& than, const tCaptureSettings& wanted);

// The index of the best mode; none when the camera has nothing that can be converted. Those that
// are marked in `refused` are left out.
std::optional<size_t> SelectCompatibleMode(std::span<const CameraMode> modes,
                                           const tCaptureSettings& wanted,
                                           const std::vector<bool>& refused = {});

// The slowest interval that is still fast enough, else the fastest.
uint32_t SelectFrameDuration(const CameraMode& mode, FrameRate wanted);
