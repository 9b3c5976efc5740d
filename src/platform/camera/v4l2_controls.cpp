/*
 * Reads and sets camera properties through a table that gives each one its driver control and,
 * where there can be one, its automatic switch. Get and Set look the property up there and then
 * ask the driver each time, since nothing is remembered between calls.
 */
#include "platform/camera/v4l2_controls.h"

#include <linux/videodev2.h>

#include <algorithm>

namespace {

struct Control {
    CameraProperty property;
    uint32_t id;
    uint32_t automatic = 0;  // the switch, if there can be one
};

// An entry without a third value has 0 there, which Get and Set take as having no switch.
constexpr Control kControls[] = {
    {CameraProperty::Brightness, V4L2_CID_BRIGHTNESS, V4L2_CID_AUTOBRIGHTNESS},
    {CameraProperty::Contrast, V4L2_CID_CONTRAST},
    {CameraProperty::Hue, V4L2_CID_HUE, V4L2_CID_HUE_AUTO},
    {CameraProperty::Saturation, V4L2_CID_SATURATION},
    {CameraProperty::Sharpness, V4L2_CID_SHARPNESS},
    {CameraProperty::Gamma, V4L2_CID_GAMMA},
    {CameraProperty::WhiteBalance, V4L2_CID_WHITE_BALANCE_TEMPERATURE, V4L2_CID_AUTO_WHITE_BALANCE},
    {CameraProperty::BacklightCompensation, V4L2_CID_BACKLIGHT_COMPENSATION},
    {CameraProperty::Gain, V4L2_CID_GAIN, V4L2_CID_AUTOGAIN},
    {CameraProperty::Pan, V4L2_CID_PAN_ABSOLUTE},
    {CameraProperty::Tilt, V4L2_CID_TILT_ABSOLUTE},
    {CameraProperty::Zoom, V4L2_CID_ZOOM_ABSOLUTE},
    {CameraProperty::Exposure, V4L2_CID_EXPOSURE_ABSOLUTE, V4L2_CID_EXPOSURE_AUTO},
    {CameraProperty::Iris, V4L2_CID_IRIS_ABSOLUTE},
    {CameraProperty::Focus, V4L2_CID_FOCUS_ABSOLUTE, V4L2_CID_FOCUS_AUTO},
};

const Control* Find(CameraProperty property) {
    const auto* found = std::ranges::find(kControls, property, &Control::property);
    return found == std::end(kControls) ? nullptr : found;
}

// Exposure is a menu, in which the lens may be automatic on its own; the others are yes or no.
bool IsAutomatic(uint32_t control, int32_t value) {
    if (control != V4L2_CID_EXPOSURE_AUTO) return value != 0;
    // With shutter priority the exposure time is set by hand, so it counts as not automatic.
    return value == V4L2_EXPOSURE_AUTO || value == V4L2_EXPOSURE_APERTURE_PRIORITY;
}

}  // namespace

std::optional<CameraControl> V4l2Controls::Get(CameraProperty property) const {
    const Control* const control = Find(property);
    if (!control) return std::nullopt;
    v4l2_queryctrl range{};
    range.id = control->id;
    // A driver may list a control and still mark it as disabled; both that and a refusal mean that
    // the camera doesn't have it.
    if (!calls_.Ask(fd_, VIDIOC_QUERYCTRL, &range) || range.flags & V4L2_CTRL_FLAG_DISABLED)
        return std::nullopt;
    const std::optional<int32_t> value = Read(control->id);
    if (!value) return std::nullopt;
    // A switch that is missing or can't be read counts as off, and the property is still reported.
    const std::optional<int32_t> state =
        control->automatic ? Read(control->automatic) : std::nullopt;
    return CameraControl{
        *value,     range.minimum,       range.maximum,
        range.step, range.default_value, state && IsAutomatic(control->automatic, *state)};
}

// A value that the camera sets itself can't be written.
bool V4l2Controls::Set(CameraProperty property, int32_t value,
                       std::optional<bool> automatic) const {
    const Control* const control = Find(property);
    if (!control) return false;
    // Without a switch the wish for automatic is passed over and the value is written: Contrast
    // with 50 and true still writes 50.
    if (automatic && control->automatic) {
        // The switch goes first, since a driver may refuse a value while it sets it itself. When
        // switching on, the value isn't used. When switching off fails, the write below decides
        // the result.
        const bool isSwitched = WriteSwitch(control->automatic, *automatic);
        if (*automatic) return isSwitched;
    }
    return Write(control->id, value);
}

bool V4l2Controls::WriteSwitch(uint32_t control, bool automatic) const {
    if (control != V4L2_CID_EXPOSURE_AUTO) return Write(control, automatic);
    if (!automatic) return Write(control, V4L2_EXPOSURE_MANUAL);
    // Cameras differ in which of the two they offer, so the second is tried when the first is
    // refused.
    return Write(control, V4L2_EXPOSURE_APERTURE_PRIORITY) || Write(control, V4L2_EXPOSURE_AUTO);
}

std::optional<int32_t> V4l2Controls::Read(uint32_t control) const {
    v4l2_control answer{control, 0};
    if (!calls_.Ask(fd_, VIDIOC_G_CTRL, &answer)) return std::nullopt;
    return answer.value;
}

bool V4l2Controls::Write(uint32_t control, int32_t value) const {
    v4l2_control wanted{control, value};
    return calls_.Ask(fd_, VIDIOC_S_CTRL, &wanted);
}
