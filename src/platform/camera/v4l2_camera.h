#pragma once

#include <linux/videodev2.h>

#include <atomic>
#include <span>

#include "platform/camera/v4l2_controls.h"
#include "platform/camera/v4l2_modes.h"
#include "platform/thread.h"

// A camera of the kernel, read through buffers that it shares.
class V4l2Camera final : public Camera {
public:
    static constexpr uint32_t kPatienceMs = 3000;

    // Takes the open descriptor. A camera that gives no picture for so long begins anew; when that
    // doesn't help, it is lost.
    V4l2Camera(const V4l2Calls& calls, int fd, uint32_t patienceMs = kPatienceMs);
    ~V4l2Camera() override;

    const std::vector<CameraMode>& Modes() const override { return shownModes_; }
    CameraError SetMode(size_t mode, uint32_t& interval) override;
    CameraError Start(Sink sink) override;
    void Stop() override;
    bool IsLost() const override;
    std::optional<CameraControl> GetControl(CameraProperty property) override {
        return controls_.Get(property);
    }
    bool SetControl(CameraProperty property, int32_t value,
                    std::optional<bool> automatic) override {
        return controls_.Set(property, value, automatic);
    }

private:
    using Buffer = std::span<uint8_t>;

    CameraError TakeMode(size_t index, uint32_t& interval);
    bool SetInterval(const V4l2Mode& mode, uint32_t& interval);
    CameraError MapBuffers();
    void UnmapBuffers();
    bool QueueBuffer(uint32_t index);
    tPictureView ViewBuffer(uint8_t* data) const;
    size_t CountPictureBytes() const;

    void Run(Event& stop);
    void RestartStream();
    bool TakePicture();
    void DeliverPicture(const v4l2_buffer& buffer);
    uint8_t* Repack(const uint8_t* data, size_t bytes);

    const V4l2Calls& calls_;
    const int fd_;
    const uint32_t patienceMs_;
    const V4l2Controls controls_{calls_, fd_};
    const std::vector<V4l2Mode> modes_;
    std::vector<CameraMode> shownModes_;

    size_t mode_ = 0;  // these two as they were asked for
    uint32_t interval_ = 0;
    V4l2Mode::Repack repack_ = V4l2Mode::Repack::None;
    tImageFormat format_;  // with the driver's strides
    std::vector<uint8_t> repacked_;
    std::vector<Buffer> buffers_;
    std::atomic<bool> isSilent_{false};  // for good

    Sink sink_;
    tFunctionThread thread_{"zel-camera", LockRank::CaptureFormat, [this](Event& s) { Run(s); }};
};
