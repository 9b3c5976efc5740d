#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "image/image_format.h"
#include "platform/lock.h"

// One picture on its way from a producer to its listeners. It belongs to the producer and is gone
// when the call returns: a listener that wants it later copies it.
struct tSourceFrame {
    tPictureView picture;
    uint32_t timeMs = 0;
};

struct tFrameSourceParams {
    tImageFormat format{0, 0, kI420, {}};
    uint32_t rateNumerator = 0;  // pictures per second = numerator / denominator
    uint32_t rateDenominator = 0;
};

// Who takes pictures: a channel's encoder, a render sink, a tile of a window. Called on the
// producer's thread under the source's lock, so be short, and take no lock that a caller of the
// source may hold.
class tiFrameListener {
public:
    static constexpr uint32_t kFormatChanged = 1;
    static constexpr uint32_t kRateChanged = 2;

    virtual void OnFrameSourceParamsChanged(uint32_t changed, const tFrameSourceParams& params) = 0;
    virtual void OnFrameReady(const tSourceFrame& frame) = 0;
    // The source ends and forgets all its listeners. RemoveListener may be called in here.
    virtual void OnFrameSourceClosed() = 0;

protected:
    ~tiFrameListener() = default;
};

// Whoever makes pictures, as listeners see it: the camera, or one participant of a channel.
class tiFrameSource {
public:
    // A new listener first hears the present format and rate.
    virtual bool AddListener(tiFrameListener* listener) = 0;
    // When it returns, the listener isn't called any more.
    virtual bool RemoveListener(tiFrameListener* listener) = 0;
    virtual float GetFrameRate() = 0;
    virtual uint32_t GetListenerCount() const = 0;

protected:
    ~tiFrameSource() = default;
};

// The list of listeners and what they are told. Producers derive from it.
class tFrameSourceImpl : public tiFrameSource {
public:
    tFrameSourceImpl() = default;
    virtual ~tFrameSourceImpl();
    tFrameSourceImpl(const tFrameSourceImpl&) = delete;
    tFrameSourceImpl& operator=(const tFrameSourceImpl&) = delete;

    bool AddListener(tiFrameListener* listener) override;
    bool RemoveListener(tiFrameListener* listener) override;
    float GetFrameRate() override;
    uint32_t GetListenerCount() const override { return count_; }

protected:
    // Both tell the listeners, also when nothing is new.
    void SetFrameRate(uint32_t numerator, uint32_t denominator);
    void SetImageFormat(const tImageFormat& format);
    void NotifyFrameReady(const tSourceFrame& frame);
    void RemoveAllListeners();

private:
    void NotifyParams(uint32_t changed);

    tLock lock_{LockRank::FrameSource, "frame source"};
    std::vector<tiFrameListener*> listeners_;
    std::atomic<uint32_t> count_{0};
    tFrameSourceParams params_;
};
