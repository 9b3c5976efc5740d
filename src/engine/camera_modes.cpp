/*
 * Collects what an open camera offers: its formats, a bounded list of distinct sizes, and the
 * frame rates of one size at a time. Update must run before GetUsualSize, which picks from the
 * sizes by their rates. Rates are asked of the camera on demand and kept for the last size, until
 * Update or ForgetRates clears ratesOf_.
 */
#include "engine/camera_modes.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>

namespace {

constexpr size_t kMostSizes = 64;
constexpr size_t kMostRates = 32;
// Those of the camera's pixel formats that can be used.
constexpr uint32_t kCameraFormats[] = {kRgb24, kRgb32, kI420, kYuy2, kMjpg};
// Those of a camera that has none of these. Beside them its sizes would get the rates of others.
constexpr uint32_t kRareFormats[] = {kRgb565, kRgb555, kYv12};

bool IsSame(const tZelSize& a, const tZelSize& b) {
    return a.width == b.width && a.height == b.height;
}

}  // namespace

void tCameraModes::Update(tCaptureImpl& capture) {
    formats_.clear();
    sizes_.clear();
    ratesOf_ = {};
    for (const uint32_t format : kCameraFormats) AddFormat(capture, format);
    if (!formats_.empty()) return;
    for (const uint32_t format : kRareFormats) AddFormat(capture, format);
}

void tCameraModes::AddFormat(tCaptureImpl& capture, uint32_t format) {
    for (const tImageFormat& offered : capture.EnumFormats(format)) {
        formats_.push_back(offered);
        AddSize({offered.width, offered.height});
    }
}

void tCameraModes::AddSize(const tZelSize& size) {
    const bool known =
        std::ranges::any_of(sizes_, [&](const tZelSize& other) { return IsSame(size, other); });
    if (size.width == 0 || size.height == 0 || known || sizes_.size() == kMostSizes) return;
    // The new size goes before the first that it covers in both directions: 1280x720 lands before
    // 640x480. One that covers none goes to the end.
    const auto smaller = std::ranges::find_if(sizes_, [&](const tZelSize& other) {
        return other.width <= size.width && other.height <= size.height;
    });
    sizes_.insert(smaller, size);
}

tZelSize tCameraModes::GetUsualSize(tCaptureImpl& capture) {
    const FrameRate asked = capture.GetParams().rate;
    const auto usual = std::ranges::find_if(sizes_, [&](const tZelSize& size) {
        const std::vector<float>& rates = GetRates(capture, size);
        // Rounding lets 29.97 pass for 30/1, as 30 * 1 >= 30. Without it such a camera would miss
        // by a hair.
        return !rates.empty() && std::lround(rates.front()) * asked.denominator >= asked.numerator;
    });
    return usual == sizes_.end() ? sizes_.front() : *usual;
}

const std::vector<float>& tCameraModes::GetRates(tCaptureImpl& capture, const tZelSize& size) {
    if (IsSame(size, ratesOf_)) return rates_;
    rates_.clear();
    for (const uint32_t format : kCameraFormats) {
        std::ranges::copy(capture.EnumFrameRates(MakeImageFormat(format, size.width, size.height)),
                          std::back_inserter(rates_));
    }
    std::ranges::sort(rates_, std::greater<>());
    // Unique drops only neighbours, hence the sort before it; the cut below then loses the slowest
    // rates.
    const auto repeated = std::ranges::unique(rates_);
    rates_.erase(repeated.begin(), repeated.end());
    rates_.resize(std::min(rates_.size(), kMostRates));
    ratesOf_ = size;
    return rates_;
}
